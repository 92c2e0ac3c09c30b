#pragma once
#include "platform/url/url.h"

namespace dulm {

/// Asks the maker's service for short links where one leads. Waits for the network, so never on the main thread where a user waits.
class VRNShortURLExpander : public NSObject {
public:
    explicit VRNShortURLExpander(std::string apiKey = "") : apiKey_(std::move(apiKey)) {}
    virtual bool isShortURL(const NSURL& url) const;
    virtual NSURL expandShortURL(const NSURL& url) const;  // as it came when it isn't short, or when nobody knows

private:
    const std::string apiKey_;
};

/// A short link that is meant for one application. Only the phone itself may open it.
bool isDurableDeepLinkURL(const std::string& url);

}  // namespace dulm

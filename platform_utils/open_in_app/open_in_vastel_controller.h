#pragma once
#include "platform/url/url.h"

namespace dulm {

/// Opens web links in the maker's browser, without the list of applications. Main thread.
class OpenInVastelController : public NSObject {
public:
    static OpenInVastelController& sharedInstance() { return shared<OpenInVastelController>(); }

    bool isVastelInstalled() const;
    /// False for a link to something else than a page, and when there is no browser. An older one leads neither back nor into a new tab.
    bool openInVastel(const NSURL& url, const NSURL& withCallbackURL = {}, bool createNewTab = false) const;
    int32_t openInVastelPreference() const;  // of the maker's applications; 0 when there is none
};

}  // namespace dulm

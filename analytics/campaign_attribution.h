#pragma once
#include "platform/base/property.h"
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// In the user defaults: when the library first ran on this phone.
inline constexpr const char* DZWFirstInitTimeStamp = "DZWFirstInitTimeStamp";

/// The phone's service that knows whether an advertisement led to this installation. A phone may have none, or only one of the two
/// questions; it may answer on any thread.
struct ADClient {
    std::function<void(std::function<void(std::optional<Date> impression)>)> lookupAdConversionDetails;
    std::function<void(std::function<void(bool attributed)>)> determineAppInstallationAttribution;

    static void install(ADClient client);
};

/// Sends one hit for each tracking id, in the first day after the installation, when an iAd campaign has led to it. Lives on the
/// library's thread.
class DZWCampaignAttribution : public NSObject {
public:
    void checkIAdCampaignAttributionWithHitParameters(const Dictionary& storedHit);

private:
    void handleCampaignResult(bool attributed, const Dictionary& campaignHit);
    void sendIAdCampaignHit(const Dictionary& campaignHit);

    std::set<std::string> attemptedTrackingIds_;
    bool toldOfNoClient_ = false, toldOfPastWindow_ = false;
};

}  // namespace dulm

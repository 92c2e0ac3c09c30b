/*
 * Turns an ordinary stored hit into at most one campaign hit for its tracking id, if the phone
 * says that an iAd advertisement led to the installation. A check first looks at the age of the
 * installation, then for an answer kept in the user defaults, and asks the installed client only
 * when there is none. The client's answer returns to the library's thread, is kept, and leads to a
 * hit that goes through the normal tracker.
 */
#include "analytics/campaign_attribution.h"

#include "analytics/dzw.h"
#include "analytics/fields.h"
#include "analytics/properties_store.h"
#include "analytics/thread.h"
#include "foundation/config/hosts.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* campaignAnswerKey = "DZWCampaignInfoIAd";
constexpr const char* iAdSource = "iAd";
constexpr double campaignWindowSeconds = 86400;

// Holds no client until install is called, and the check then ends early.
struct InstalledADClient : NSObject {
    Property<std::optional<ADClient>> client;
};

void ADClient::install(ADClient client) { shared<InstalledADClient>().client = std::move(client); }

// Copies only the fields that identify the user and the app, and dates the hit to the first start.
// Without a client id or tracking id there is nothing to attribute, so the result is empty.
static std::optional<Dictionary> campaignHitLike(const Value& hit, Date firstStart) {
    if (hit[kDZWClientId].isNull() || hit[kDZWTrackingId].isNull()) return std::nullopt;
    Dictionary campaignHit{
        {kDZWHitType, kDZWData}, {kDZWCampaignSource, iAdSource}, {kDZWNonInteraction, "1"}, {kDZWTimestamp, firstStart}};
    for (const char* key : {kDZWClientId, kDZWTrackingId, kDZWAdTargetingEnabled, kDZWAppId, kDZWAppInstallerId, kDZWAppName,
                            kDZWAppVersion, kDZWIdfa, kDZWUserId})
        if (!hit[key].isNull()) campaignHit[key] = hit[key];
    return campaignHit;
}

void DZWCampaignAttribution::checkIAdCampaignAttributionWithHitParameters(const Dictionary& storedHit) {
    // The campaign hit is itself sent through a tracker; without this line it could start a check
    // of its own.
    if (const auto source = storedHit.find(kDZWCampaignSource); source != storedHit.end() && source->second == iAdSource) return;
    const auto client = shared<InstalledADClient>().client.get();
    if (!client) {
        if (!std::exchange(toldOfNoClient_, true))
            dzw::verbose("iAd campaign tracking disabled because the iAd framework is not linked. See %@ for instructions.",
                         hosts::https(hosts::support, "/analytics/iad"));
        return;
    }
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const auto firstStart = defaults.dateForKey(DZWFirstInitTimeStamp);
    if (!firstStart) return dzw::error("iAd campaign tracking disabled because the DZW init time was not found.");
    // The absolute value also closes the window when the clock was set back by more than a day.
    // This comes before the kept answer, so even a positive one sends nothing later.
    if (std::abs(firstStart->sinceNow()) > campaignWindowSeconds) {
        if (!std::exchange(toldOfPastWindow_, true))
            dzw::verbose("iAd campaign tracking disabled because the current date is past the campaign window.");
        return;
    }
    const auto hit = campaignHitLike(storedHit, *firstStart);
    if (!hit) return;
    // A kept false is an answer too, and saves asking again.
    if (const Value known = defaults.objectForKey(campaignAnswerKey); !known.isNull()) return handleCampaignResult(known.boolean(), *hit);
    // The object may be gone when the client answers, or before the job has its turn, so both
    // steps hold it weakly. The hit is copied into them.
    const std::function<void(bool)> answer = weakly(this, [this, hit](bool attributed) {
        DZWThread::get().perform(weakly(this, [this, attributed, hit] { handleCampaignResult(attributed, *hit); }));
    });
    if (client->lookupAdConversionDetails)
        client->lookupAdConversionDetails([answer](std::optional<Date> impression) { answer(impression.has_value()); });
    else if (client->determineAppInstallationAttribution)
        client->determineAppInstallationAttribution(answer);
}

void DZWCampaignAttribution::handleCampaignResult(bool attributed, const Dictionary& campaignHit) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Several hits may ask before the first answer comes; later answers do not overwrite the kept
    // one.
    if (defaults.objectForKey(campaignAnswerKey).isNull()) {
        defaults.setObject(attributed, campaignAnswerKey);
        defaults.synchronize();
    }
    if (attributed) sendIAdCampaignHit(campaignHit);
}

void DZWCampaignAttribution::sendIAdCampaignHit(const Dictionary& campaignHit) {
    const std::string trackingId = campaignHit.at(kDZWTrackingId).string();
    // The set stops repeats while this object lives, and the properties store is marked before
    // sending, so an interruption costs a hit and does not double it.
    if (!attemptedTrackingIds_.insert(trackingId).second) return;
    if (!DZWAnalyticsPropertiesStore::sharedInstance().setCheckedIAdCampaignForTrackingId(trackingId)) return;
    dzw::verbose("Sending iAd campaign attribution.");
    if (const auto tracker = DZW::sharedInstance().trackerWithTrackingId(trackingId)) tracker->send(campaignHit);
}

}  // namespace dulm

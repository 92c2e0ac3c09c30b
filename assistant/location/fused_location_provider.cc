/*
 * Answers the watch's messages about location and passes the phone's fixes on to it. A request
 * list that isn't empty turns the watch's wish on in the preferences, gets the last known fix sent
 * at once and starts a short retrieval if that fix is stale. New fixes come in through
 * offerLocationToWatch and reach maybeSendLocationToWatch, where the wish and the time since the
 * last sent fix decide. Both ways of sending end in sendLocationIfConnected, which checks the
 * connection and the permission to report.
 */
#include "assistant/location/fused_location_provider.h"

#include <cmath>

#include "assistant/location/location_manager.h"
#include "foundation/config/user_preferences.h"
#include "messages/link/connect.proto.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* capabilityQueryAction = "com/quemba/brisken/location/fused/wearable/CAPABILITY_QUERY";
constexpr const char* capabilityAction = "com/quemba/brisken/location/fused/wearable/CAPABILITY";
constexpr const char* locationRequestsAction = "com/quemba/brisken/location/fused/wearable/LOCATION_REQUESTS";
constexpr const char* locationsAction = "com/quemba/brisken/location/fused/wearable/LOCATIONS";
constexpr double staleAfterSeconds = 120;
constexpr double secondsBetweenSentFixes = 20;
constexpr double secondsForAFix = 4, goodEnoughInMeters = 100;  // the wearer is waiting

static void sendFieldToWatch(const BFZAppKeyProto& appKey, const char* action, const BXRDataBundleUtil::Field& field) {
    const auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(field);
    const auto& link = BXRWearableService::sharedInstance();
    const auto watch = link.wireProcessor()->connectOfPeer();
    link.rpcService()->sendMessageWithAppKey(appKey, watch ? watch->nodeId() : "", action, bundle->data());
}

void BXRFusedLocationProvider::didMake() {
    locationService_->timeoutInterval = secondsForAFix;
    locationService_->shortCircuitAccuracy = goodEnoughInMeters;
    // The dates of these fixes may be another clock's: beside them, no new one would seem new.
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationSignificantTimeChangeNotification, nullptr, [this](auto&) {
        *lastKnownLocation_ = nullptr;
        // Say the last sent fix is dated 1000 and the clock goes back to 500: the difference of
        // -500 is below 20, so without this reset new fixes would be held back until 1020.
        lastLocationTimeReported_.reset();
    });
}

void BXRFusedLocationProvider::handleMessageWithRequestId(int32_t, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                                          const Data& data) {
    if (action == capabilityQueryAction) handleCapabilityQueryWithAppKey(*appKey);
    if (action == locationRequestsAction) handleLocationRequests(data);
}

void BXRFusedLocationProvider::handleCapabilityQueryWithAppKey(const BFZAppKeyProto& appKey) {
    sendFieldToWatch(appKey, capabilityAction, BXRDataBundleUtil::buildBooleanFieldWithName("CAPABILITY_LOCATION", true));
}

void BXRFusedLocationProvider::handleLocationRequests(const Data& data) {
    const auto bundle = dataBundleFromData(data);
    // A null bundle counts as an empty request list, so it turns the wish off.
    const bool wanted = bundle && !valueInBundle(*bundle, "REQUEST_LIST")->valueArrayListArray().empty();
    BXRUserPreferences::defaultUserPreferences().setValue(wanted ? 1 : 0, kJEUPrefWatchWantsLocationUpdates);
    if (!wanted) return;
    // Asking anew gets an answer even within 20 seconds of the last sent fix, as this path skips
    // that check.
    if (*lastKnownLocation_) sendLocationIfConnected(**lastKnownLocation_);
    // Another start would clear the running retrieval's fix and restart its timeout, so a watch
    // that asks often could put off its own answer.
    if (locationService_->isUpdatingLocation() || !lastKnownLocationIsStale()) return;
    if (!JEULocationManager::sharedLocationManager().mayReportLocation()) return;
    locationService_->retrieveLocationWithCompletion([](auto&, auto&) {});  // it offers the fix to the watch itself
}

void BXRFusedLocationProvider::maybeSendLocationToWatch(const std::shared_ptr<CLLocation>& fix) {
    livesOn(mainQueue());
    // Checked before the fix is kept, so that one that may not be reported never gets into
    // lastKnownLocation_. A permitted fix is kept even when the watch wants none, ready for its
    // next request.
    if (!JEULocationManager::sharedLocationManager().mayReportLocation()) return;
    *lastKnownLocation_ = fix;
    const bool wanted = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefWatchWantsLocationUpdates).boolean();
    if (wanted && !lastLocationTimeReportedTooCloseToNewLocationTime(fix->timestamp)) sendLocationIfConnected(*fix);
}

bool BXRFusedLocationProvider::lastKnownLocationIsStale() const {
    return !*lastKnownLocation_ || isTimeAgain((*lastKnownLocation_)->timestamp, staleAfterSeconds);
}

bool BXRFusedLocationProvider::lastLocationTimeReportedTooCloseToNewLocationTime(Date time) const {
    // Compares the fixes' own times, not the times of sending: after one dated 100, one of 119 is
    // held back and one of 120 goes.
    return lastLocationTimeReported_ && time - *lastLocationTimeReported_ < secondsBetweenSentFixes;
}

void BXRFusedLocationProvider::sendLocationIfConnected(const CLLocation& fix) {
    if (BXRWearableService::sharedInstance().connectionState() != BXRConnectionStateConnected) return;
    // Asked again because a kept fix may come from a time when reporting was still allowed.
    if (!JEULocationManager::sharedLocationManager().mayReportLocation()) return;
    // Set only past both checks, so that a fix dropped for want of a connection doesn't hold back
    // the next one.
    lastLocationTimeReported_ = fix.timestamp;
    const auto list = BXRDataBundleUtil::buildDataBundleArrayListFieldWithName("LOCATION_LIST", {buildDataBundleForLocation(fix)});
    sendFieldToWatch(*appKeyProtoForHvqCoreApp(), locationsAction, list);
}

std::shared_ptr<BFZDataBundle> BXRFusedLocationProvider::buildDataBundleForLocation(const CLLocation& fix) {
    using Util = BXRDataBundleUtil;
    const int64_t milliseconds = Number(std::floor(fix.timestamp.since1970() * 1000)).int64();
    const auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({
        Util::buildStringFieldWithName("PROVIDER", "ios_dulm_companion"),
        Util::buildDoubleFieldWithName("LATITUDE", fix.coordinate.latitude),
        Util::buildDoubleFieldWithName("LONGITUDE", fix.coordinate.longitude),
        Util::buildLongFieldWithName("TIME_NS", milliseconds),  // what the watch expects, despite the name
        Util::buildLongFieldWithName("ELAPSED_REALTIME_NS", 1),
        Util::buildFloatFieldWithName("ACCURACY", float(fix.horizontalAccuracy)),
        Util::buildFloatFieldWithName("SPEED", float(fix.speed)),
        Util::buildBooleanFieldWithName("MOCK", false),
    });
    return bundle;
}

void offerLocationToWatch(const std::shared_ptr<CLLocation>& fix) {
    // The cast gives null for no provider as well as for one of another class; the fix is then
    // dropped.
    const auto provider = std::dynamic_pointer_cast<BXRFusedLocationProvider>(BXRWearableService::sharedInstance().locationProvider());
    if (provider) provider->maybeSendLocationToWatch(fix);
}

}  // namespace dulm

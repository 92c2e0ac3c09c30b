/*
 * Builds the parts that requests to the assistant share: executed actions, interests and the
 * phone's position. A position passes from jeu_addCurrentLocation through jeu_addLocation to
 * timestampedLocationFromLocation, and a null one adds no entry.
 */
#include "assistant/client/request_payload.h"

#include "assistant/location/location_categories.h"
#include "assistant/location/location_manager.h"

namespace dulm {

std::shared_ptr<HXBRequestPayload> jeu_payloadWithExecutedActions(const std::vector<std::shared_ptr<HXBExecutedUserAction>>& actions) {
    const auto payload = make<HXBRequestPayload>();
    for (const auto& action : actions) payload->actionsQuery()->executedUserActionArray().add(action);
    return payload;
}

// Each call adds an interest of its own with one entry type, so two calls give two interests and
// don't widen the first.
void jeu_addInterestWithType(HXBRequestPayload& payload, HXBEntryType type, HXBInterest_TargetDisplay targetDisplay) {
    const auto interest = make<HXBInterest>();
    interest->entryTypeRestrictArray().add(type);
    interest->setTargetDisplay(targetDisplay);
    payload.entryQuery()->interestArray().add(interest);
}

void jeu_addLocation(HXBRequestPayload& payload, const std::shared_ptr<CLLocation>& fix) {
    if (fix) payload.sensorSignals()->timestampedLocationArray().add(timestampedLocationFromLocation(fix));
}

void jeu_addCurrentLocation(HXBRequestPayload& payload) {
    jeu_addLocation(payload, JEULocationManager::sharedLocationManager().currentLocation());
}

std::shared_ptr<HXBTimestampedLocation> timestampedLocationFromLocation(const std::shared_ptr<CLLocation>& fix) {
    if (!fix) return nullptr;
    const auto made = make<HXBTimestampedLocation>();
    made->location()->setLat(fix->coordinate.latitude);
    made->location()->setLng(fix->coordinate.longitude);
    // The cast cuts off the fraction: a fix at 1000.9 seconds is sent as 1000.
    made->setTimestampSeconds(int64_t(fix->timestamp.since1970()));
    made->setAccuracyMeters(accuracyInWholeMeters(*fix));
    made->setSource(HXBTimestampedLocation_Source::Unknown);
    return made;
}

}  // namespace dulm

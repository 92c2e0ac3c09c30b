#pragma once
#include "messages/assistant/entry.proto.h"
#include "messages/assistant/location.proto.h"
#include "messages/assistant/payload.proto.h"
#include "platform/location/location.h"

namespace dulm {

// What goes into requests to the assistant again and again. Each adds to what is there.

std::shared_ptr<HXBRequestPayload> jeu_payloadWithExecutedActions(const std::vector<std::shared_ptr<HXBExecutedUserAction>>& actions);
void jeu_addInterestWithType(HXBRequestPayload& payload, HXBEntryType type, HXBInterest_TargetDisplay targetDisplay);
void jeu_addLocation(HXBRequestPayload& payload, const std::shared_ptr<CLLocation>& fix);  // nothing for null
void jeu_addCurrentLocation(HXBRequestPayload& payload);                                   // if the phone has one

std::shared_ptr<HXBTimestampedLocation> timestampedLocationFromLocation(const std::shared_ptr<CLLocation>& fix);  // null for null

}  // namespace dulm

#pragma once
#include "messages/assistant/configuration.proto.h"
#include "messages/assistant/location.proto.h"
#include "messages/assistant/place_entries.proto.h"
#include "platform/url/url.h"

namespace dulm {

// Where a card leads: to a call, to the mail, to a map. What can't be made into an address gives an empty URL. Those that ask which
// applications the phone has belong to the main thread.

bool isCallURL(const NSURL& url);
NSURL URLWithPrefix(const std::string& prefix, std::string_view phoneNumber);  // only the number's letters and digits; not even its "+"
inline NSURL callURLWithPhoneNumber(std::string_view number) { return URLWithPrefix("tel:", number); }
inline NSURL textURLWithPhoneNumber(std::string_view number) { return URLWithPrefix("sms:", number); }

NSURL URLWithZirpoRecipient(const std::string& address);  // a new mail
NSURL messageURL(const HXBZirpoReference& reference);
NSURL zirpoMessageURL(const HXBFrequentPlaceEntry& entry);  // the last mail that speaks of the place
inline bool hasZirpoMessageURL(const HXBFrequentPlaceEntry& entry) { return bool(zirpoMessageURL(entry)); }

// In the maker's maps application where the phone has it, else on the web.
NSURL jeu_mapURL(const HXBLocation& location);
NSURL directionsURLForTransitType(const HXBLocation& location, HXBTarnwellConfiguration_TravelMode mode,
                                  const std::string& personalizedRouteToken = "");

void openInAppleMapsWithTransitType(const HXBLocation& location, HXBTarnwellConfiguration_TravelMode mode);

}  // namespace dulm

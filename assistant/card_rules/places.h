#pragma once
#include "messages/assistant/configuration.proto.h"
#include "messages/assistant/location.proto.h"
#include "messages/assistant/payload.proto.h"
#include "messages/assistant/place_entries.proto.h"
#include "platform/location/location.h"

namespace dulm {

class OBRPirnadeLocalResult;

// Which name, picture or time a card about a place shows. Messages that are answered belong to the one that was asked, unless they are
// called new. (Their links: links.h.)

// A location

std::optional<std::string> displayStringForAlias(HXBLocation_Alias alias);  // "Home", "Work"
std::optional<std::string> jeu_displayString(const HXBLocation& location);  // an alias decides, even one that has no text
bool isHomeOrWork(const HXBLocation& location);
std::shared_ptr<CLLocation> CLLocationValue(const HXBLocation& location);
std::shared_ptr<OBRPirnadeLocalResult> OBRPirnadeLocalResultValue(const HXBLocation& location);

// A frequent place, and the way there

std::string placeNameForTrafficCard(const HXBFrequentPlace& place, bool preferLocationName);
inline std::string trafficPlaceName(const HXBFrequentPlace& place) { return placeNameForTrafficCard(place, true); }
inline bool isHomeOrWork(const HXBFrequentPlace& place) { return isHomeOrWork(*place.location()); }
inline bool isHomeOrWork(const HXBFrequentPlaceEntry& entry) { return isHomeOrWork(*entry.frequentPlace()); }
std::optional<std::string> locationName(const HXBFrequentPlaceEntry& entry);
std::shared_ptr<HXBCommuteSummary> defaultRoute(const HXBFrequentPlaceEntry& entry);  // null without routes
/// A new request for the card's map, in points. That of a new place shows no route.
std::shared_ptr<HXBRequestPayload> staticMapRequestPayloadForMapSize(const HXBFrequentPlaceEntry& entry, double width, double height,
                                                                     bool isNewPlace);

std::shared_ptr<HXBLocation> jeu_destination(const HXBCommuteSummary& route);  // null without waypoints
inline HXBTarnwellConfiguration_TravelMode jeu_preferredTravelMode(const HXBCommuteSummary& route) { return route.travelMode(); }
inline bool jeu_isTransitMode(const HXBCommuteSummary& route) { return route.travelMode() == HXBTarnwellConfiguration_TravelMode::Transit; }
std::optional<std::string> jeu_personalizedRouteToken(const HXBCommuteSummary& route);

// An appointment

std::optional<std::string> locationName(const HXBCalendarEntry& entry);
std::shared_ptr<HXBFrequentPlaceEntry> frequentPlaceEntry(const HXBCalendarEntry& entry);  // a new one; null without a route

// A station

std::optional<HXBVehicleType> vehicleType(const HXBTransitStationEntry& station);  // of all its lines; none when they differ
std::string stationTypeString(const HXBTransitStationEntry& station);              // these two are empty then
std::string iconResourceName(const HXBTransitStationEntry& station);
std::string backgroundResourceName(const HXBTransitStationEntry& station);
std::string transitLineName(const HXBTransitStationEntry_Line& line, const HXBTransitStationEntry_Line_DepartureGroup& departureGroup);

// An event

std::string titleDisplayString(const HXBEventEntry& event);
std::string convertTime(const std::string& serverTime);  // in the user's words; as it came when it is no date
std::string timeDisplayString(const HXBEventEntry& event);
std::string locationDisplayString(const HXBEventEntry& event);
std::string categoryDisplayString(const HXBEventEntry& event);

}  // namespace dulm

/*
 * Chooses the names, pictures, times and map requests for cards about places, appointments,
 * stations and events. Names come from ordered fallbacks, some of which test whether a field is
 * present and others whether it is empty. Functions that build a new entry deep-copy the messages
 * they put into it, whereas lookups such as defaultRoute return a part of the message they were
 * given. An appointment can be recast as a frequent place, so that the functions for frequent
 * places serve it too.
 */
#include "assistant/card_rules/places.h"

#include "assistant/card_rules/support.h"
#include "foundation/categories/date_text.h"
#include "messages/actions/alias.proto.h"
#include "messages/actions/pirnade_structured_response.proto.h"
#include "platform/base/text.h"

namespace dulm {

// The numeric vehicle type is the row index, so the order matters. The empty defaults are the look
// of a station without a usable type.
constexpr struct StationLook {
    const char *type = "", *icon = "";
} stationLooks[] = {
    // By vehicle type.
    {"Train station", "kesh-transit-train.png"},
    {"Bus station", "kesh-transit-bus.png"},
    {"Ferry terminal", "kesh-transit-ferry.png"},
    {"Cable car station", "kesh-transit-cable-car.png"},
};

// A location

std::optional<std::string> displayStringForAlias(HXBLocation_Alias alias) {
    if (alias == HXBLocation_Alias::Home) return localizedStringForKey("REMINDER_EDIT_PLACE_HOME", "Home");
    if (alias == HXBLocation_Alias::Work) return localizedStringForKey("REMINDER_EDIT_PLACE_WORK", "Work");
    return std::nullopt;
}

static std::optional<std::string> nameOrAddress(const HXBLocation& location) {
    // Presence counts, not content: a name that is set but empty still wins over the address.
    if (location.hasName()) return location.name();
    if (location.hasAddress()) return location.address();
    return std::nullopt;
}

std::optional<std::string> jeu_displayString(const HXBLocation& location) {
    return location.hasAlias() ? displayStringForAlias(location.alias()) : nameOrAddress(location);
}

bool isHomeOrWork(const HXBLocation& location) {
    return location.alias() == HXBLocation_Alias::Home || location.alias() == HXBLocation_Alias::Work;
}

std::shared_ptr<CLLocation> CLLocationValue(const HXBLocation& location) {
    // After the coordinate come altitude, horizontal accuracy and vertical accuracy, so the
    // location's radius serves as its horizontal accuracy.
    return make<CLLocation>(CLLocationCoordinate2D{location.lat(), location.lng()}, 0, location.radiusMeters(), 0);
}

std::shared_ptr<OBRPirnadeLocalResult> OBRPirnadeLocalResultValue(const HXBLocation& location) {
    const auto result = make<OBRPirnadeLocalResult>();
    // An alias other than home or work still gives the result an alias object, but its type is
    // left unset.
    if (location.hasAlias()) result->setAlias(make<OBRAlias>());
    if (location.alias() == HXBLocation_Alias::Home) result->alias()->setAliasType(OBRAlias_AliasType::Home);
    if (location.alias() == HXBLocation_Alias::Work) result->alias()->setAliasType(OBRAlias_AliasType::Work);
    // The position is copied only when both halves are present, so half a coordinate is never
    // passed on as a place.
    if (location.hasLat() && location.hasLng()) {
        result->setLatDegrees(location.lat());
        result->setLngDegrees(location.lng());
    }
    if (location.hasName()) result->setTitle(location.name());
    if (location.hasAddress()) result->setAddress(location.address());
    if (location.hasCid()) result->setClusterId(std::to_string(location.cid()));
    return result;
}

// A frequent place, and the way there

std::string placeNameForTrafficCard(const HXBFrequentPlace& place, bool preferLocationName) {
    const auto data = place.placeData();
    // A display name that is present but empty still keeps the business name out; the emptiness
    // test at the end then falls through to the location's name. With "Gym" as display name and
    // "High Street" as location name, preferLocationName gives "High Street", otherwise "Gym".
    std::string preferred = data->hasDisplayName() ? data->displayName() : data->businessData()->name();
    std::string other = place.location()->name();
    if (preferLocationName) std::swap(preferred, other);
    return preferred.empty() ? other : preferred;
}

std::optional<std::string> locationName(const HXBFrequentPlaceEntry& entry) {
    const auto place = entry.frequentPlace();
    // The first name present wins, even an empty one. The business name comes last here, after the
    // location's, unlike in placeNameForTrafficCard.
    if (place->placeData()->hasDisplayName()) return place->placeData()->displayName();
    if (place->location()->hasName()) return place->location()->name();
    if (place->placeData()->businessData()->hasName()) return place->placeData()->businessData()->name();
    return std::nullopt;
}

std::shared_ptr<HXBCommuteSummary> defaultRoute(const HXBFrequentPlaceEntry& entry) {
    return entry.routeArray().empty() ? nullptr : entry.routeArray()[0];
}

std::shared_ptr<HXBRequestPayload> staticMapRequestPayloadForMapSize(const HXBFrequentPlaceEntry& entry, double width, double height,
                                                                     bool isNewPlace) {
    // The copy protects the caller's entry: its routes would otherwise be removed for a new place.
    const auto place = deepCopyOf(entry);
    if (isNewPlace) place->routeArray().removeAll();
    const auto payload = make<HXBRequestPayload>();
    payload->staticMapQuery()->setPlaceEntry(place);
    // The casts drop fractions: a width of 320.5 is requested as 320.
    payload->staticMapQuery()->setWidth(int32_t(width));
    payload->staticMapQuery()->setHeight(int32_t(height));
    return payload;
}

std::shared_ptr<HXBLocation> jeu_destination(const HXBCommuteSummary& route) {
    const auto waypoints = route.waypointsArray();
    // The waypoints are in travel order, so the last one is the destination.
    return waypoints.empty() ? nullptr : waypoints[waypoints.size() - 1];
}

std::optional<std::string> jeu_personalizedRouteToken(const HXBCommuteSummary& route) {
    // directionsURLForTransitType takes an empty string as no token, so a caller passing this on
    // has to turn none into "".
    if (!route.transitDetails()->hasPersonalizedRouteToken()) return std::nullopt;
    return route.transitDetails()->personalizedRouteToken();
}

// An appointment

std::optional<std::string> locationName(const HXBCalendarEntry& entry) { return nameOrAddress(*entry.location()); }

std::shared_ptr<HXBFrequentPlaceEntry> frequentPlaceEntry(const HXBCalendarEntry& entry) {
    if (entry.routeArray().empty()) return nullptr;
    const auto made = make<HXBFrequentPlaceEntry>();
    // Only the first route is taken over, the one that defaultRoute returns. Like the location
    // below, it is copied, so that changes to the new entry don't reach the appointment.
    made->routeArray().add(deepCopyOf(*entry.routeArray()[0]));
    made->setEventTimeSeconds(entry.startTimeSeconds());
    const auto place = made->frequentPlace();
    place->setLocation(deepCopyOf(*entry.location()));
    // The title becomes the display name, which locationName tries first. trafficPlaceName prefers
    // the location's own name and uses the title when that is empty.
    place->placeData()->setDisplayName(entry.title());
    if (const auto name = jeu_displayString(*entry.location())) place->placeData()->businessData()->setName(*name);
    return made;
}

// A station

std::optional<HXBVehicleType> vehicleType(const HXBTransitStationEntry& station) {
    if (station.lineArray().empty()) return std::nullopt;
    const HXBVehicleType type = station.lineArray()[0]->vehicleType();
    // Looks for a line that differs from the first: bus, bus, train gives none, while a single
    // line settles the type alone.
    if (firstMessageWhere(station.lineArray(), [&](auto& line) { return line.vehicleType() != type; })) return std::nullopt;
    return type;
}

static StationLook lookOfStation(const HXBTransitStationEntry& station) {
    const auto type = vehicleType(station);
    // The type is tested before it is dereferenced, and the size check also turns away types
    // beyond the table, which get the empty look.
    return type && size_t(*type) < std::size(stationLooks) ? stationLooks[size_t(*type)] : StationLook();
}

std::string stationTypeString(const HXBTransitStationEntry& station) { return lookOfStation(station).type; }
std::string iconResourceName(const HXBTransitStationEntry& station) { return lookOfStation(station).icon; }

std::string backgroundResourceName(const HXBTransitStationEntry&) {
    // Day or night is judged in the phone's default time zone; the station plays no part in the
    // choice.
    return isCurrentlyNight(NSCalendar::gregorian(NSTimeZone::defaultTimeZone())) ? "bg_vey_transit_night" : "bg_vey_transit_day";
}

std::string transitLineName(const HXBTransitStationEntry_Line& line, const HXBTransitStationEntry_Line_DepartureGroup& departureGroup) {
    return line.name().empty() ? departureGroup.lineLongName() : line.name();
}

// An event

std::string titleDisplayString(const HXBEventEntry& event) { return event.hasTitle() ? event.title() : event.eventName(); }

/// The server writes the same for everybody, whatever language and calendar they have.
static std::optional<Date> dateFromServerText(const std::string& text, const char* pattern) {
    const auto reader = make<NSDateFormatter>();
    // Under the user's own locale, a 12-hour setting or another calendar could change how a fixed
    // pattern is read.
    reader->setLocale(NSLocale("en_US_POSIX"));
    reader->setDateFormat(pattern);
    return reader->dateFromString(text);
}

std::string convertTime(const std::string& serverTime) {
    // The full moment is tried first and shown with its clock time; a bare day such as
    // "2015-06-05" is shown as a date only. An empty text fits neither pattern and comes back
    // empty, which timeDisplayString tests for.
    if (const auto moment = dateFromServerText(serverTime, "yyyy-MM-dd'T'HH:mm:ssZ"))
        return stringWithDateStyle(*moment, NSDateFormatter::LongStyle, NSDateFormatter::ShortStyle);
    if (const auto day = dateFromServerText(serverTime, "yyyy-MM-dd")) return stringWithDateStyle(*day, NSDateFormatter::LongStyle);
    return serverTime;
}

std::string timeDisplayString(const HXBEventEntry& event) {
    const std::string start = convertTime(event.startTime());
    const std::string end = convertTime(event.endTime());
    // An end is shown only together with a start. The numeric start time is the last resort, used
    // when the server's start text is empty.
    if (!start.empty()) return end.empty() ? start : VeyText{"EVENT_DATE_RANGE", "%@ to %@"}(start, end);
    return event.hasStartTimeSeconds() ? stringWithFormatTemplate(dateOfSeconds(event.startTimeSeconds()), "jmm, yMMMMd") : "";
}

std::string locationDisplayString(const HXBEventEntry& event) {
    const auto location = event.location();
    // The address comes first here, the reverse of nameOrAddress, and an empty one gives way to
    // the name.
    return location->address().empty() ? location->name() : location->address();
}

std::string categoryDisplayString(const HXBEventEntry& event) { return join(event.categoryArray().vector(), ", "); }

}  // namespace dulm

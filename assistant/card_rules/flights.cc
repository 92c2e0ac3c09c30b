/*
 * Turns a flight message into the texts, colour and progress of its card. Displayed times use the
 * offset sent with each airport's time, and an actual time takes precedence over the scheduled
 * one. The status code picks a row of one table for the label, colour and visibility flags, while
 * delay, countdown and progress are computed from the dates. Several functions read the current
 * time for themselves, so texts made one after another may fall on either side of a departure or
 * of midnight.
 */
#include "assistant/card_rules/flights.h"

#include "assistant/card_rules/support.h"
#include "foundation/categories/date_text.h"
#include "messages/assistant/location.proto.h"

namespace dulm {

using FlightCode = HXBFlightStatusEntry_Flight_StatusCode;

constexpr int32_t themeGreen = 3, themeRed = 6;
// 64,800 seconds. timeZone clamps to it on both sides, so an offset of INT32_MIN becomes -64,800.
constexpr int32_t largestZoneOffsetInSeconds = 18 * 3600;
// These are templates, not fixed patterns: "j" asks for the hour in the locale's own 12-hour or
// 24-hour form.
constexpr const char *clockTemplate = "jmm", *clockAndDayTemplate = "jmm, yMMMMd";

// The numeric status code is the row index, so the rows must stay in the order of the codes,
// without gaps.
constexpr struct FlightStatusLook {
    VeyText text;
    int32_t color;
    bool showsDetail, showsAirports;
} flightStatusLooks[] = {
    // By status code.
    {{"FLIGHT_UNKNOWN", "Unknown"}, themeRed, false, false},
    {{"FLIGHT_SCHEDULED", "Scheduled"}, themeGreen, false, true},
    {{"FLIGHT_ON_TIME", "On time"}, themeGreen, true, true},
    {{"FLIGHT_LANDED", "Landed"}, themeGreen, false, true},
    {{"FLIGHT_DELAYED", "Delayed"}, themeRed, true, true},
    {{"FLIGHT_CANCELED", "Canceled"}, themeRed, false, true},
    {{"FLIGHT_DIVERTED", "Diverted"}, themeRed, true, true},
    {{"FLIGHT_REDIRECTED", "Redirected"}, themeRed, true, true},
    {{"FLIGHT_NOT_OPERATIONAL", "Not Operational"}, themeRed, false, false},
};

// Times

NSTimeZone timeZone(const HXBFlightTime& time) {
    const int32_t offset = std::clamp(time.timeZoneOffsetSeconds(), -largestZoneOffsetInSeconds, largestZoneOffsetInSeconds);
    return NSTimeZone::timeZoneForSecondsFromGMT(offset);
}

Date scheduledFlightDate(const HXBFlightTime& time) { return dateOfSeconds(time.scheduledTimeSecondsSinceEpoch()); }

Date actualFlightDate(const HXBFlightTime& time) {
    return time.hasActualTimeSecondsSinceEpoch() ? dateOfSeconds(time.actualTimeSecondsSinceEpoch()) : scheduledFlightDate(time);
}

std::string flightTimeString(const HXBFlightTime& time, Date date) { return stringWithFormatTemplate(date, clockTemplate, timeZone(time)); }

// Counts calendar days in the airport's zone, not spans of 24 hours: at 23:30 there, a flight 40
// minutes away is already 1 day off.
static int daysFromToday(const HXBFlightTime& time) { return numberOfDaysFromDate(calendar(time), Date::now(), actualFlightDate(time)); }

static std::string clockAndDayText(const HXBFlightTime& time) {
    return stringWithFormatTemplate(actualFlightDate(time), clockAndDayTemplate, timeZone(time));
}

/// No calendar is needed: an airport's zone has a fixed offset.
static std::string flightDurationText(const char* keyPrefix, Date from, Date to) {
    // Whole minutes, rounded down: 7,320 seconds are 122 minutes, shown as 2 hours 2 minutes. The
    // cap keeps huge spans within unsigned; callers must make sure that from is before to, because
    // a negative span would not fit.
    const auto minutes = unsigned(std::min((to - from) / 60, double(INT32_MAX)));
    return localizedTimeStringWithKeyPrefix(keyPrefix, minutes / 60, minutes % 60);
}

// The clock alone decides, whatever the status code says. terminalAndGate and
// nextImportantTimeText both use it, so they switch from departure to arrival by the same rule.
static bool isStillToDepart(const HXBFlight& flight) { return isAfter(actualDepartureDate(flight), Date::now()); }

// The status

static const FlightStatusLook* lookOfStatus(const HXBFlight& flight) {
    // As size_t a negative code becomes huge, so one comparison rejects both ends. Code 9 is one
    // past the last row and gives null.
    const auto code = size_t(flight.statusCode());
    return code < std::size(flightStatusLooks) ? &flightStatusLooks[code] : nullptr;
}

std::string flightDescriptor(const HXBFlight& flight) {
    return VeyText{"FLIGHT_DESCRIPTOR_FORMAT", "%1$@ flight %2$@"}(flight.airlineName(), flight.flightNumber());
}

std::optional<std::string> statusText(const HXBFlight& flight) {
    // Without an actual time both dates are equal, and the table's plain "Delayed" is used instead
    // of a delay of zero.
    if (flight.statusCode() == FlightCode::Delayed && isBefore(scheduledDepartureDate(flight), actualDepartureDate(flight)))
        return flightDurationText("FLIGHT_DELAYED", scheduledDepartureDate(flight), actualDepartureDate(flight));
    const auto* look = lookOfStatus(flight);
    return look ? std::optional(look->text()) : std::nullopt;
}

// A code without a row is passed on as the colour number itself: 9 gives 9.
int32_t statusColor(const HXBFlight& flight) { return lookOfStatus(flight) ? lookOfStatus(flight)->color : int32_t(flight.statusCode()); }
bool shouldShowStatusDetail(const HXBFlight& flight) { return lookOfStatus(flight) && lookOfStatus(flight)->showsDetail; }
bool shouldShowAirports(const HXBFlight& flight) { return lookOfStatus(flight) && lookOfStatus(flight)->showsAirports; }

std::optional<std::string> statusDetailText(const HXBFlight& flight) {
    if (!shouldShowStatusDetail(flight)) return std::nullopt;
    // Read once, so that the comparisons and the subtractions agree and the span handed to
    // flightDurationText is positive.
    const Date now = Date::now();
    if (isBefore(now, actualDepartureDate(flight))) return flightDurationText("FLIGHT_DEPARTS_IN", now, actualDepartureDate(flight));
    if (isBefore(now, actualArrivalDate(flight))) return flightDurationText("FLIGHT_ARRIVES_IN", now, actualArrivalDate(flight));
    return VeyText{"FLIGHT_HAS_ARRIVED", "flight has arrived"}();
}

double percentTraveled(const HXBFlight& flight) {
    const Date departure = actualDepartureDate(flight);
    const Date arrival = actualArrivalDate(flight);
    // An arrival that is not after the departure would make the divisor below zero or negative.
    if (flight.statusCode() == FlightCode::Cancelled || !isAfter(arrival, departure)) return 0;
    // 90 minutes into a flight of 120 gives 0.75; the clamp holds 0 before departure and 1 after
    // arrival.
    return std::clamp((Date::now() - departure) / (arrival - departure), 0.0, 1.0);
}

// The two airports

static std::string airportBlockTitle(const HXBFlightStatusEntry_Airport& airport, const std::string& prefix, const HXBFlightTime& time) {
    const std::string name = airport.location()->name();
    // What has happened gets no "tomorrow": a landed flight whose arrival is dated tomorrow takes
    // the full date below, as does any past day.
    const bool hasHappened = prefix == "FLIGHT_DEPARTED" || prefix == "FLIGHT_ARRIVED";
    const int days = daysFromToday(time);
    if (days == 0) return VeyText{prefix + "_TODAY"}(name);
    if (days == 1 && !hasHappened) return VeyText{prefix + "_TOMORROW"}(name);
    return VeyText{prefix + "_ON_DATE"}(name, clockAndDayText(time));
}

std::string departureBlockTitle(const HXBFlight& flight) {
    // A cancelled flight keeps "Departs" even when its time has passed.
    const bool hasDeparted = isBefore(actualDepartureDate(flight), Date::now()) && flight.statusCode() != FlightCode::Cancelled;
    return airportBlockTitle(*flight.departureAirport(), hasDeparted ? "FLIGHT_DEPARTED" : "FLIGHT_DEPARTS", *flight.departureTime());
}

std::string arrivalBlockTitle(const HXBFlight& flight) {
    const auto airport = flight.hasDiversionAirport() ? flight.diversionAirport() : flight.arrivalAirport();
    // Here the status decides, not the clock: an overdue flight still "Arrives" until its code is
    // Landed.
    const bool hasLanded = flight.statusCode() == FlightCode::Landed;
    return airportBlockTitle(*airport, hasLanded ? "FLIGHT_ARRIVED" : "FLIGHT_ARRIVES", *flight.arrivalTime());
}

std::string stringForTerminal(const std::string& terminal) { return VeyText{"TERMINAL_TEMPLATE", "Terminal: %@"}(terminal); }
std::string stringForGate(const std::string& gate) { return VeyText{"GATE_TEMPLATE", "Gate: %@"}(gate); }

std::string terminalAndGate(const HXBFlight& flight) {
    const bool departs = isStillToDepart(flight);
    const std::string& terminal = departs ? flight.departureTerminal() : flight.arrivalTerminal();
    const std::string& gate = departs ? flight.departureGate() : flight.arrivalGate();
    // With one half missing the other stands alone, without the comma; with both missing the text
    // is empty.
    if (terminal.empty()) return gate.empty() ? "" : stringForGate(gate);
    if (gate.empty()) return stringForTerminal(terminal);
    return VeyText{"TERMINAL_AND_GATE_FLIGHT_TEMPLATE", "%@, %@"}(stringForTerminal(terminal), stringForGate(gate));
}

std::string nextImportantTimeText(const HXBFlight& flight) {
    const bool departs = isStillToDepart(flight);
    const auto time = departs ? flight.departureTime() : flight.arrivalTime();
    const VeyText text = departs ? VeyText{"DEPARTURE_TEMPLATE", "Depart: %@"} : VeyText{"ARRIVAL_TEMPLATE", "Arrival: %@"};
    return text(daysFromToday(*time) == 0 ? actualFlightTimeString(*time) : clockAndDayText(*time));
}

}  // namespace dulm

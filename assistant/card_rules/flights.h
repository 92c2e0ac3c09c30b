#pragma once
#include "messages/assistant/flight_status_entry.proto.h"
#include "platform/text/calendar.h"

namespace dulm {

// The texts of a flight's card. Times, "today" and "tomorrow" are those of the airport, not of the phone.

using HXBFlight = HXBFlightStatusEntry_Flight;
using HXBFlightTime = HXBFlightStatusEntry_Time;

inline bool isBefore(Date date, Date other) { return date < other; }
inline bool isAfter(Date date, Date other) { return date > other; }

NSTimeZone timeZone(const HXBFlightTime& time);
inline NSCalendar calendar(const HXBFlightTime& time) { return NSCalendar::gregorian(timeZone(time)); }
Date scheduledFlightDate(const HXBFlightTime& time);
Date actualFlightDate(const HXBFlightTime& time);                    // the scheduled one while no other is known
std::string flightTimeString(const HXBFlightTime& time, Date date);  // "10:00 AM"
inline std::string actualFlightTimeString(const HXBFlightTime& time) { return flightTimeString(time, actualFlightDate(time)); }

inline Date scheduledDepartureDate(const HXBFlight& flight) { return scheduledFlightDate(*flight.departureTime()); }
inline Date actualDepartureDate(const HXBFlight& flight) { return actualFlightDate(*flight.departureTime()); }
inline Date scheduledArrivalDate(const HXBFlight& flight) { return scheduledFlightDate(*flight.arrivalTime()); }
inline Date actualArrivalDate(const HXBFlight& flight) { return actualFlightDate(*flight.arrivalTime()); }

std::string flightDescriptor(const HXBFlight& flight);           // "Alpine Air flight 90"
std::optional<std::string> statusText(const HXBFlight& flight);  // none for a code that this phone doesn't know
int32_t statusColor(const HXBFlight& flight);                    // a colour number of the cards' theme
bool shouldShowStatusDetail(const HXBFlight& flight);
bool shouldShowAirports(const HXBFlight& flight);
std::optional<std::string> statusDetailText(const HXBFlight& flight);  // "departs in 5 minutes"
double percentTraveled(const HXBFlight& flight);                       // from 0 to 1

std::string departureBlockTitle(const HXBFlight& flight);  // "Departs Zurich tomorrow"
std::string arrivalBlockTitle(const HXBFlight& flight);

std::string stringForTerminal(const std::string& terminal);
std::string stringForGate(const std::string& gate);
// Of the departure until the flight has left, then of the arrival.
std::string terminalAndGate(const HXBFlight& flight);
std::string nextImportantTimeText(const HXBFlight& flight);

}  // namespace dulm

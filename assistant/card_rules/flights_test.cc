/*
 * Checks the flight texts against a simulated clock and a fixed region. Evening moves the clock to
 * 18:00 UTC and builds two-hour flights relative to that moment, so the expected texts can be
 * written out. The tests go from status and progress to days and times in two zones, and end with
 * extreme field values.
 */
#include "assistant/card_rules/flights.h"

#include <gmock/gmock.h>

#include "message_runtime/testing/from_text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

using Code = HXBFlightStatusEntry_Flight_StatusCode;
using testing::ContainsRegex;

/// It is 18:00 UTC on the phone, and 23:30 at the airport of departure.
struct Evening : SimulatedWorld {
    Evening() {
        currentRegion() = Region{.locale = "en_GB"};
        // The start of the UTC day lies at most 24 hours back, so adding 24 and 18 hours runs the
        // clock forward, to 18:00 on the next day.
        run(durationFromSeconds(NSCalendar::gregorian(NSTimeZone::utc()).startOfDay(Date::now()).sinceNow()) + 24h + 18h);
    }
    static int64_t in(int minutes) { return int64_t(Date::now().since1970()) + 60 * minutes; }

    /// Of two hours.
    static std::shared_ptr<HXBFlight> flight(Code code, int departsInMinutes, int minutesLate = 0) {
        // 19,800 seconds put Pune 5 hours 30 minutes ahead of UTC. Leeds gets no offset, and its
        // times are expected in UTC.
        auto made = fromText<HXBFlight>(R"(
            departure_airport { location { name: "Pune" } } departure_time { time_zone_offset_seconds: 19800 } departure_gate: "A1"
            arrival_airport { location { name: "Leeds" } } arrival_terminal: "2" arrival_gate: "B7")");
        made->setStatusCode(code);
        // departsInMinutes is the real departure; the schedule lies minutesLate before it. When
        // that is 0 the actual time stays unset, which exercises the fallback to the schedule.
        made->departureTime()->setScheduledTimeSecondsSinceEpoch(in(departsInMinutes - minutesLate));
        if (minutesLate) made->departureTime()->setActualTimeSecondsSinceEpoch(in(departsInMinutes));
        made->arrivalTime()->setScheduledTimeSecondsSinceEpoch(in(departsInMinutes + 120));
        return made;
    }
};

TEST(Flights, TheStatusFollowsTheClock) {
    Evening world;
    // The first row was due 27 minutes from now and leaves in 122, hence a delay of 95 minutes.
    // The third has flown 90 of its 120 minutes, hence 0.75. Code 9 lies just past the table of
    // looks.
    const struct {
        Code code;
        int departsIn, late;
        std::optional<std::string> status, detail;
        double share;
    } cases[] = {
        {Code::Delayed, 122, 95, "Delayed 1 hour 35 minutes", "departs in 2 hours 2 minutes", 0},
        {Code::Delayed, 1, 0, "Delayed", "departs in 1 minute", 0},
        {Code::OnTime, -90, 0, "On time", "arrives in 30 minutes", 0.75},
        {Code::Diverted, -180, 0, "Diverted", "flight has arrived", 1},
        {Code::Cancelled, -90, 0, "Canceled", std::nullopt, 0},
        {Code(9), 10, 0, std::nullopt, std::nullopt, 0},
    };
    for (const auto& one : cases) {
        const auto flight = world.flight(one.code, one.departsIn, one.late);
        EXPECT_EQ(statusText(*flight), one.status);
        EXPECT_EQ(statusDetailText(*flight), one.detail);
        EXPECT_DOUBLE_EQ(percentTraveled(*flight), one.share);
    }
    EXPECT_EQ(statusColor(*world.flight(Code(9), 0)), 9);
}

TEST(Flights, DaysAndTimesAreTheAirports) {
    Evening world;
    const auto soon = world.flight(Code::OnTime, 20);
    EXPECT_EQ(departureBlockTitle(*soon), "Departs Pune today");
    EXPECT_EQ(nextImportantTimeText(*soon), "Depart: 23:50");
    EXPECT_EQ(terminalAndGate(*soon), "Gate: A1");

    // 18:40 UTC is 00:10 in Pune, so the departure is tomorrow there, while the arrival at 20:40
    // UTC is still today in Leeds.
    const auto afterMidnight = world.flight(Code::OnTime, 40);
    EXPECT_EQ(departureBlockTitle(*afterMidnight), "Departs Pune tomorrow");
    EXPECT_EQ(arrivalBlockTitle(*afterMidnight), "Arrives at Leeds today");
    EXPECT_THAT(nextImportantTimeText(*afterMidnight), ContainsRegex("^Depart: 5 June 2015.* 0?0:10$"));

    const auto left = world.flight(Code::Diverted, -10);
    mergeTextForm(*left, R"(diversion_airport { location { name: "York" } })");
    EXPECT_EQ(departureBlockTitle(*left), "Departed Pune today");
    EXPECT_EQ(arrivalBlockTitle(*left), "Arrives at York today");
    // Ten minutes after departure 110 are left, and 18:00 plus 110 minutes is 19:50.
    EXPECT_EQ(nextImportantTimeText(*left), "Arrival: 19:50");
    EXPECT_EQ(terminalAndGate(*left), "Terminal: 2, Gate: B7");

    EXPECT_EQ(departureBlockTitle(*world.flight(Code::Cancelled, -10)), "Departs Pune today");
    // This arrival is at 06:00 on the next day, and the "Arrived" form has no text for tomorrow.
    EXPECT_THAT(arrivalBlockTitle(*world.flight(Code::Landed, 600)), ContainsRegex("^Arrived at Leeds on 5 June"));
}

TEST(Flights, AbsurdTimesDoNoHarm) {
    Evening world;
    const auto flight = world.flight(Code::Delayed, 0);
    // These extremes pass through the minute cap in flightDurationText and the offset clamp in
    // timeZone. Only the start of each text is matched, since the exact figures don't matter.
    flight->departureTime()->setScheduledTimeSecondsSinceEpoch(INT64_MIN);
    flight->departureTime()->setActualTimeSecondsSinceEpoch(INT64_MAX);
    flight->departureTime()->setTimeZoneOffsetSeconds(INT32_MIN);
    EXPECT_THAT(*statusText(*flight), ContainsRegex("^Delayed [0-9]+ hours"));
    EXPECT_THAT(departureBlockTitle(*flight), testing::StartsWith("Departs Pune"));
}

}  // namespace
}  // namespace dulm

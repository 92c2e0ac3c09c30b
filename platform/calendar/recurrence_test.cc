/*
 * Checks rules against dates written as yymmdd, from the rule's text through Series::timesBetween
 * and back to text. Each case is asked several times, with the start of the span moving from one
 * expected date to the next. So the later spans also test jumping ahead to a period and counting
 * from the first one.
 */
#include "platform/calendar/recurrence.h"

#include <gtest/gtest.h>

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {
namespace {

using namespace std::chrono;

WallTime dayOf(const std::string& text) {
    return local_days(year(2000 + std::stoi(text.substr(0, 2))) / std::stoi(text.substr(2, 2)) / std::stoi(text.substr(4)));
}

TEST(Recurrence, FollowsTheRule) {
    // The two weekly cases differ only in WKST: with weeks from Monday, Sunday the 12th still
    // belongs to the first week, with weeks from Sunday it falls into the one that is skipped.
    const struct {
        std::string first, rule, next;
    } cases[] = {
        {"200131", "FREQ=MONTHLY", "200331 200531 200731 200831"},
        {"200229", "FREQ=YEARLY", "240229 280229 320229 360229"},
        {"200101", "FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1", "200131 200228 200331 200430"},
        {"200101", "FREQ=MONTHLY;INTERVAL=2;BYDAY=1SU,-1SU", "200105 200126 200301 200329"},
        {"200101", "FREQ=MONTHLY;BYMONTHDAY=-2", "200130 200228 200330 200429"},
        {"200101", "FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13", "200313 201113 210813 220513"},
        {"200101", "FREQ=YEARLY;BYDAY=20MO", "200518 210517 220516 230515"},
        {"200101", "FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3,10", "200329 201025 210328 211031"},
        {"200101", "FREQ=YEARLY;BYWEEKNO=1,53;BYDAY=MO", "201228 210104 220103 230102"},
        {"200101", "FREQ=YEARLY;BYYEARDAY=60,-1", "200229 201231 210301 211231"},
        {"200107", "FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=MO", "200112 200121 200126 200204"},
        {"200107", "FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=SU", "200119 200121 200202 200204"},
        {"200101", "FREQ=DAILY;INTERVAL=10;BYMONTH=2,3", "200210 200220 200301 200311"},
        {"200101", "FREQ=DAILY;INTERVAL=7;COUNT=3", "200108 200115"},
    };
    for (const auto& one : cases) {
        const Series series{.first = dayOf(one.first), .rules = {{icalrecurrencetype_from_string(one.rule.c_str()), std::nullopt}}};
        const auto expected = split(one.next, " ");
        for (size_t from = 0; from < expected.size(); ++from) {  // also when the question is about later times only
            // Renewed for each question, because timesBetween uses it up.
            Effort effort = 100'000;
            std::vector<std::string> times;
            // The first question starts a day late to leave out the first time, which the series
            // would return as well. COUNT=3 therefore shows only two dates.
            for (const WallTime time :
                 series.timesBetween(from ? dayOf(expected[from]) : series.first + days(1), dayOf(expected.back()), effort)) {
                const year_month_day date(floor<days>(time));
                times.push_back(format("%02d%02d%02d", int(date.year()) - 2000, int(unsigned(date.month())), int(unsigned(date.day()))));
            }
            // A date and its space take 7 characters, so this cuts off the dates before the span.
            EXPECT_EQ(join(times, " "), one.next.substr(7 * from)) << one.first << " " << one.rule;
        }
    }
}

}  // namespace
}  // namespace dulm

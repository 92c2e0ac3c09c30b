#pragma once
#include <libical/ical.h>

#include <chrono>
#include <optional>
#include <set>
#include <vector>

namespace dulm {

/// What a clock on the wall shows, wherever it hangs.
using WallTime = std::chrono::local_seconds;
using Seconds = std::chrono::seconds;

/// What one look at a file may still cost: about as many steps as there are days to look at. Other people's files know no measure.
using Effort = int64_t;

struct RecurrenceRule {
    icalrecurrencetype parts;
    std::optional<WallTime> last;  // instead of UNTIL, by the clock of the series
};

/// The times of something that may repeat, by its own clock.
struct Series {
    WallTime first;
    bool takesWholeDays = false;
    std::vector<RecurrenceRule> rules, exceptionRules;
    std::set<WallTime> extraTimes, exceptions;

    /// From one time to the other, both included. What repeats by rules does so only as long as there is effort left.
    std::set<WallTime> timesBetween(WallTime from, WallTime to, Effort& effort) const;
};

/// Not with what comes more often than hourly, and only in the usual calendar.
bool canReckonWith(const icalrecurrencetype& rule);

}  // namespace dulm

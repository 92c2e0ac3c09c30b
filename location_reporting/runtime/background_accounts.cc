/*
 * Adds up run loop spins and ticks spent in the background and keeps the sums in the user
 * defaults. openPeriod() and closePeriod() take turns: each looks at the stretch since the other's
 * moment and saves if a second has gone by since the last save. countSpin() compares with the
 * start of the open period, and so comes before closePeriod(). load() belongs before the counting,
 * because it overwrites the counters.
 */
#include "location_reporting/runtime/background_accounts.h"

#include "location_reporting/runtime/clocks.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr double shortestSleepInSeconds = 1.5;
constexpr double secondsBetweenCounterSaves = 1;

// load(), save() and reset() walk this list; a counter missing here would be lost with the
// process.
constexpr std::pair<const char*, uint64_t ULRBackgroundAccounts::Counters::*> savedBackgroundCounters[] = {
    {"ULRBackgroundObserverULRWorkRunloopSpins", &ULRBackgroundAccounts::Counters::ulrWorkRunloopSpins},
    {"ULRBackgroundObserverULRWorkAbsoluteTicks", &ULRBackgroundAccounts::Counters::ulrWorkAbsoluteTicks},
    {"ULRBackgroundObserverTotalRunloopSpins", &ULRBackgroundAccounts::Counters::totalRunloopSpins},
    {"ULRBackgroundObserverTotalAbsoluteTicks", &ULRBackgroundAccounts::Counters::totalAbsoluteTicks},
};

ULRBackgroundAccounts::Moment ULRBackgroundAccounts::momentOf(Situation now) { return {now, ULRAbsoluteTime(), ULRSystemUptime()}; }

void ULRBackgroundAccounts::openPeriod(Situation now) {
    start_ = momentOf(now);
    if (const auto end = std::exchange(end_, std::nullopt)) {
        // Uptime goes on during sleep and the ticks do not, so the difference is the time asleep:
        // 10 s of uptime against 4 s of ticks make 6, and the gap is left out.
        const double asleep = start_->uptime - end->uptime - ULRSecondsFromTicks(start_->ticks - end->ticks);
        if (asleep <= shortestSleepInSeconds) countBetween(*end, *start_);
    }
    saveIfDue(start_->ticks);
}

void ULRBackgroundAccounts::countSpin(Situation now) {
    const Situation start = start_ ? Situation(*start_) : now;
    if (!start.inBackground && !now.inBackground) return;
    ++counters_.totalRunloopSpins;
    if (start.hasWork || now.hasWork) ++counters_.ulrWorkRunloopSpins;
}

void ULRBackgroundAccounts::closePeriod(Situation now) {
    end_ = momentOf(now);
    // Needs an open period.
    countBetween(*start_, *end_);
    start_.reset();
    saveIfDue(end_->ticks);
}

void ULRBackgroundAccounts::countBetween(const Moment& from, const Moment& to) {
    if (!from.inBackground && !to.inBackground) return;
    counters_.totalAbsoluteTicks += to.ticks - from.ticks;
    if (from.hasWork || to.hasWork) counters_.ulrWorkAbsoluteTicks += to.ticks - from.ticks;
}

void ULRBackgroundAccounts::saveIfDue(uint64_t ticks) {
    if (lastSaveTicks_ && ULRSecondsFromTicks(ticks - *lastSaveTicks_) < secondsBetweenCounterSaves) return;
    save();
    // Set after save(), which clears it.
    lastSaveTicks_ = ticks;
}

void ULRBackgroundAccounts::load() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    for (auto& [key, counter] : savedBackgroundCounters) counters_.*counter = uint64_t(defaults.integerForKey(key));
    // Makes the next open or close save at once.
    lastSaveTicks_.reset();
}

void ULRBackgroundAccounts::save() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    for (auto& [key, counter] : savedBackgroundCounters) defaults.setObject(counters_.*counter, key);
    defaults.synchronize();
    lastSaveTicks_.reset();
}

void ULRBackgroundAccounts::reset() {
    counters_ = {};
    auto& defaults = NSUserDefaults::standardUserDefaults();
    for (auto& [key, counter] : savedBackgroundCounters) defaults.removeObject(key);
    defaults.synchronize();
}

}  // namespace dulm

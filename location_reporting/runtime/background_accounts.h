#pragma once
#include <cstdint>
#include <optional>

namespace dulm {

/// How long and how often the application ran in the background, and how much of that was the location library's doing. Time is cut into
/// periods, in which some thread is busy, and the gaps between them. Either counts when one of its ends lies in the background, and is the
/// library's when that had work at one of them; a gap in which the phone slept doesn't count. The background observer's lock guards it.
class ULRBackgroundAccounts {
public:
    struct Counters {
        uint64_t ulrWorkRunloopSpins = 0, ulrWorkAbsoluteTicks = 0, totalRunloopSpins = 0, totalAbsoluteTicks = 0;
    };
    struct Situation {
        bool inBackground, hasWork;
    };

    const Counters& counters() const { return counters_; }
    bool isPeriodOpen() const { return start_.has_value(); }

    void openPeriod(Situation now);
    void creditOpenPeriodToLibrary() { start_->hasWork = true; }
    void countSpin(Situation now);
    void closePeriod(Situation now);

    // The counters are kept in the user defaults, and go there by themselves at most once a second.
    void load();
    void save();
    void reset();

private:
    struct Moment : Situation {
        uint64_t ticks;
        double uptime;
    };
    static Moment momentOf(Situation now);
    void countBetween(const Moment& from, const Moment& to);
    void saveIfDue(uint64_t ticks);

    Counters counters_;
    std::optional<Moment> start_, end_;  // of the open period, or of the last one
    std::optional<uint64_t> lastSaveTicks_;
};

}  // namespace dulm

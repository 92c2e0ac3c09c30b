#include "platform/text/region.h"
#include "simulator/week/testing/life.h"

/// A phone that is killed in the middle of a request leaves that request behind, as a killed process leaves its memory.
extern "C" int __lsan_is_turned_off() { return 1; }

namespace dulm {
namespace {

constexpr uint64_t oneInSoManyIsLong = 16;

TEST(Week, OnCalmDaysEverythingWorksAndMemoryDoesNotGrow) {
    constexpr size_t differenceBetweenDays = 5'000'000;  // bytes, by what was used last; eight days measured end where they began
    Life life(1);
    std::vector<size_t> bytes;
    for (int day = 0; day < 3 && !HasFailure(); ++day) {
        life.goOn(24h, Life::Calm);
        bytes.push_back(life.bytesInUse());
    }
    if (HasFailure()) return;
    EXPECT_LT(std::min(bytes[1], bytes[2]), bytes[0] + differenceBetweenDays);
    life.comeToRest();
    life.expectAllInOrder();
}

/// Nothing may depend on what the seed doesn't decide: addresses, this machine's clock, what has run before.
TEST(Week, TheSameSeedIsTheSameDay) {
    uint64_t traces[2];
    for (uint64_t& trace : traces) {
        Life life(1);
        life.goOn(3h, Life::WithTroubles);
        trace = life.engine.trace;
    }
    EXPECT_EQ(traces[0], traces[1]);
}

/// Summer time ends or begins in its first night.
static void liveTwoWeeks(Life& life, bool inAutumn) {
    constexpr double beforeWinterTime = 1445688000, beforeSummerTime = 1458993600;
    life.zoneAtHome = "Europe/Berlin";
    currentRegion() = Region{.timeZone = life.zoneAtHome};
    life.engine.setWallClock(Date::since1970(inAutumn ? beforeWinterTime : beforeSummerTime));
    life.goOn(14 * 24h, Life::WithTroubles);
}

/// The first so many seeds, or the one that somebody wants to see again: DULM_SEED=17.
TEST(Week, AfterADayOfTroublesEverythingIsInOrder) {
    const char* only = std::getenv("DULM_SEED");
    const uint64_t first = only ? std::strtoull(only, nullptr, 10) : 1;
    const uint64_t last = only ? first : uint64_t(seeds(2));
    for (uint64_t seed = first; seed <= last && !HasFailure(); ++seed) {
        Life life(seed);
        if (seed % oneInSoManyIsLong == 0)
            liveTwoWeeks(life, seed % (2 * oneInSoManyIsLong) == 0);
        else
            life.goOn(24h, Life::WithTroubles);
        if (HasFailure()) return;
        life.comeToRest();
        life.expectAllInOrder();
        life.startAgain();
        life.goOn(2h, Life::Calm);
        life.run(10min);
        life.expectAllInOrder();
    }
}

}  // namespace
}  // namespace dulm

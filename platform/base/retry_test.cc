/*
 * Runs on simulated time and checks that Retry doubles its pauses up to the longest and starts
 * over after a success, and when a date counts as due again.
 */
#include "platform/base/retry.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

struct Writer : NSObject {
    void save() {
        triedAt.push_back(int(seconds(Process::current().engine.now() - began) + 0.5));
        if (works) return retry.stop();
        retry.later(mainQueue(), weakly(this, [this] { save(); }));
    }
    const Duration began = Process::current().engine.now();
    std::vector<int> triedAt;
    bool works = false;
    Retry retry{{10s, 30s}};
};

TEST(Retry, PausesGrowAndBeginAnewOnceItHasWorked) {
    SimulatedWorld world;
    auto writer = make<Writer>();
    writer->save();
    world.run(5s);
    writer->save();  // a change, which puts nothing off
    world.run(90s);
    // The failure at 0 sets a try for 10, and the one at 5 leaves it there. Then come pauses of
    // 20, 30 (the cap, not 40) and 30.
    EXPECT_EQ(writer->triedAt, (std::vector{0, 5, 10, 30, 60, 90}));
    writer->works = true;
    writer->save();
    EXPECT_FALSE(writer->retry.isWaiting());
    writer->works = false;
    writer->triedAt.clear();
    writer->save();
    world.run(12s);
    EXPECT_EQ(writer->triedAt, (std::vector{95, 105}));
    // A try still waits for 125 here; its weakly held job must not keep the writer alive.
    std::weak_ptr<Writer> gone = writer;
    writer = nullptr;
    EXPECT_FALSE(gone.lock());
}

TEST(Date, WhatIsDueAgain) {
    SimulatedWorld world;
    const Date now = Date::now();
    EXPECT_TRUE(isTimeAgain(std::nullopt, 60));
    EXPECT_FALSE(isTimeAgain(now, 60));
    EXPECT_FALSE(isTimeAgain(now - 59, 60));
    EXPECT_TRUE(isTimeAgain(now - 60, 60));
    EXPECT_TRUE(isTimeAgain(now + 3600, 60)) << "a clock was wrong";
}

}  // namespace
}  // namespace dulm

/*
 * Runs random launches over one home folder and compares what each finds with a small model:
 * `last` is the value set last, and `isOnDisk` tells whether it must have reached the disk. Every
 * launch ends with a kill, so the next can only find what the files hold.
 */
#include "platform/storage/revocable_value.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <random>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

/// Launches one after the other, each killed while the disk may be full, and some that can open no file for a while.
TEST(RevocableValue, IsAfterAKillWhatWasSetLastOrNone) {
    for (int seed = 0; seed < seeds(60); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random{unsigned(seed)};
        const TemporaryFolder home;
        Value last;
        bool isOnDisk = true;
        for (int launch = 0; launch < 10; ++launch) {
            SimulatedWorld world(seed);
            auto& files = NSFileManager::defaultManager();
            files.setHomeFolder(home.path);
            auto& value = RevocableValue::named("someone's/word");
            std::optional<NoDescriptors> nothingOpens;
            const auto look = [&] {
                // The value may be missing only if it couldn't be written, and then there must be
                // none, not an older one. The model goes on from there.
                if (value.get() == last) return;
                EXPECT_TRUE(!isOnDisk && value.get().isNull()) << value.get().description();
                last = Value();
                isOnDisk = true;
            };
            // In a third of the launches nothing opens at first, so values are set before the old
            // one was ever read.
            if (random() % 3 == 0)
                nothingOpens.emplace();
            else
                look();
            for (int step = 0; step < 4; ++step) {
                const bool isFull = random() % 2;
                files.setWriteFault([isFull](auto&) { return isFull ? ENOSPC : 0; });
                if (random() % 2) nothingOpens.reset();
                if (random() % 2 == 0) continue;
                last = random() % 3 ? Value(int(random() % 3)) : Value();
                // Setting what is already there writes nothing, so `isOnDisk` then stays as it
                // was.
                const bool isNews = !value.isRead() || value.get() != last;
                value.set(last);
                ASSERT_EQ(value.get(), last);
                // Null needs no new file and so counts as on the disk even when that is full.
                if (isNews) isOnDisk = last.isNull() || (!isFull && !nothingOpens);
            }
            // With all obstacles gone, a minute of simulated time must be enough for a waiting
            // save.
            if (random() % 3 == 0) {
                nothingOpens.reset();
                files.setWriteFault(nullptr);
                world.run(61s);
                look();
                isOnDisk = true;
            }
            world.phone.kill();
        }
    }
}

}  // namespace
}  // namespace dulm

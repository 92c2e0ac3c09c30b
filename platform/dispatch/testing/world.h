#pragma once
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"

namespace dulm {

/// A test's world: an engine and the phone's process, whose main thread is the test's. `SimulatedWorld world(seed);` and
/// then whatever the phone does; `world.run(5s)` lets five virtual seconds pass in no time.
template <class E>
struct World {
    template <class... A>
    explicit World(A... arguments) : engine(arguments...) {
        NSFileManager::defaultManager().useThrowawayHome();  // no test touches the files of whoever runs it
    }
    E engine;
    Process phone{engine, "phone"};

    void run(Duration duration) { phone.run(duration); }
    /// What `holds` reads may change on any queue.
    bool runUntil(const std::function<bool()>& holds, Duration atMost = 10s) {
        for (const Duration deadline = engine.now() + atMost; engine.now() < deadline;)
            if (phone.run(10ms, holds)) return true;
        return holds();
    }
};
using SimulatedWorld = World<Simulation>;
using RealWorld = World<RealEngine>;

/// How many seeds a test tries that would like `wanted`. DULM_SEED_PERCENT=5 makes it fewer for a slow build, 1000 more for a long night.
inline int seeds(int wanted) {
    const char* percent = std::getenv("DULM_SEED_PERCENT");
    return percent ? std::max(1, wanted * std::atoi(percent) / 100) : wanted;
}

}  // namespace dulm

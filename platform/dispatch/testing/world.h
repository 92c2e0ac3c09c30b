#pragma once
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"

namespace dulm {

/// Fails the running test at every complaint (platform/base/fail.h) that wasn't expected, but for those of a disk without room and of too
/// many open files. Prints the seed when the test fails or aborts. Every world is one; a test that makes its engine and processes by hand
/// makes one first.
class Witness {
public:
    explicit Witness(std::optional<uint64_t> seed = std::nullopt);
    ~Witness();
    Witness(const Witness&) = delete;

    /// From now on, complaints that contain this text are in order, and at least one has to come.
    void expectComplaint(const std::string& part);
    void allowComplaint(const std::string& part);  // the same, but none has to come
    std::vector<std::string> complaints() const;

private:
    struct State;
    const std::unique_ptr<State> state_;
};

/// A test's world: an engine and the phone's process, whose main thread is the test's. `SimulatedWorld world(seed);` and
/// then whatever the phone does; `world.run(5s)` lets five virtual seconds pass in no time.
template <class E>
struct World : Witness {
    World() : Witness(std::is_same_v<E, Simulation> ? std::optional(Simulation::usualSeed) : std::nullopt) {
        NSFileManager::defaultManager().useThrowawayHome();  // no test touches the files of whoever runs it
    }
    template <class Seed>
    explicit World(Seed seed) : Witness(uint64_t(seed)), engine(uint64_t(seed)) {}
    E engine;
    Process phone{engine, "phone"};

    static constexpr Duration patience = std::is_same_v<E, Simulation> ? 10s : 60s;  // a busy machine is slow

    void run(Duration duration) { phone.run(duration); }
    /// What `holds` reads may change on any queue.
    bool runUntil(const std::function<bool()>& holds, Duration atMost = patience) {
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

#pragma once
#include "platform/dispatch/testing/world.h"

namespace dulm {

/// What the completion of a fetch has heard so far.
struct Outcome {
    int calls = 0;
    std::optional<Data> data;
    NSError error;
    std::string text() const { return data ? data->string() : "(none)"; }
};

template <class Fetcher>
std::shared_ptr<Outcome> beginFetch(const std::shared_ptr<Fetcher>& fetcher) {
    auto outcome = std::make_shared<Outcome>();
    fetcher->beginFetchWithCompletionHandler([outcome](auto& data, auto& error) {
        ++outcome->calls;
        outcome->data = data;
        outcome->error = error;
    });
    return outcome;
}

/// Lets the world go on until the fetch is over, and a second more.
template <class Fetcher>
Outcome finishFetch(SimulatedWorld& world, const std::shared_ptr<Fetcher>& fetcher, Duration atMost = std::chrono::hours(3)) {
    const auto outcome = beginFetch(fetcher);
    world.runUntil([&] { return outcome->calls > 0; }, atMost);
    world.run(1s);
    return *outcome;
}

}  // namespace dulm

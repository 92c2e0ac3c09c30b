/*
 * Keeps a process-wide table of delays by name, filled on first lookup, with one spare for names
 * that come when it is full.
 */
#include "net/runtime/synthetic_delay.h"

#include <map>

#include "platform/dispatch/process.h"

namespace net {

namespace {

constexpr size_t kMostSyntheticDelays = 32;

struct SyntheticDelayRegistry : dulm::NSObject {
    std::mutex mutex;
    std::map<std::string, SyntheticDelay> named;
    SyntheticDelay spare;
};

}  // namespace

SyntheticDelay& SyntheticDelayLookup(std::string_view name) {
    auto& registry = dulm::shared<SyntheticDelayRegistry>();
    const std::string key(name);
    std::lock_guard guard(registry.mutex);
    // Known names still find their own entry in a full table. std::map doesn't move entries, so
    // references handed out survive later insertions.
    return registry.named.size() < kMostSyntheticDelays || registry.named.contains(key) ? registry.named[key] : registry.spare;
}

void ResetSyntheticDelays() {
    auto& registry = dulm::shared<SyntheticDelayRegistry>();
    std::lock_guard guard(registry.mutex);
    for (auto& [name, delay] : registry.named) delay.SetTargetDuration({});
}

}  // namespace net

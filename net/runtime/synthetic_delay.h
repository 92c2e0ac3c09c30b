#pragma once
#include <mutex>
#include <string_view>

#include "net/runtime/time.h"

namespace net {

/// How much longer a named piece of work is to seem in a trace. Tracing sets them; no work in the stack waits for one. For any thread.
class SyntheticDelay {
public:
    enum Mode { kStatic, kOneShot, kAlternating };

    void SetTargetDuration(Duration duration) { Change(&Settings::target_duration, duration); }
    void SetMode(Mode mode) { Change(&Settings::mode, mode); }

    struct Settings {
        Mode mode = kStatic;
        Duration target_duration;
    };
    Settings settings() const {
        std::lock_guard guard(mutex_);
        return settings_;
    }

private:
    template <class T>
    void Change(T Settings::*field, T value) {
        std::lock_guard guard(mutex_);
        settings_.*field = value;
    }

    mutable std::mutex mutex_;  // a leaf
    Settings settings_;
};

/// The process's delay of that name. After 32 names, all further ones share one.
SyntheticDelay& SyntheticDelayLookup(std::string_view name);
void ResetSyntheticDelays();  // their durations; names and modes stay

}  // namespace net

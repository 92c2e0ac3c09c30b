#pragma once
#include "platform/base/value.h"

namespace dulm {

/// What a host application may hand to the location library to watch it at work, for debugging. Called on the main thread.
class ULRMonitor {
public:
    virtual ~ULRMonitor() = default;
    virtual void runningInBackgroundWithIdentifiers(const std::vector<std::string>&) {}  // the oldest work first
    virtual void stoppedInBackgroundSinceDate(Date) {}
};

/// A component that tells the monitor what it does.
class ULRMonitorable {
public:
    virtual ~ULRMonitorable() = default;
    virtual void updateMonitorState() = 0;  // at once, whether or not anything has changed
};

/// Who knows the monitor. Asked on any thread, with the component's lock held.
class ULRMonitorableDelegate {
public:
    virtual ~ULRMonitorableDelegate() = default;
    virtual std::shared_ptr<ULRMonitor> monitor() = 0;  // mostly null
};

}  // namespace dulm

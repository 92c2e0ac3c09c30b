/*
 * Lets the host watch the library at work, through a weakly held monitor, two log levels and an
 * alarm in the background observer.
 */
#include "location_reporting/manager/manager.h"

namespace dulm {

std::shared_ptr<ULRMonitor> ULRManager::monitor() {
    std::lock_guard guard(monitorLock_);
    return monitor_.lock();
}

void ULRManager::setMonitor(const std::shared_ptr<ULRMonitor>& monitor) {
    {
        // monitorLock_ is a leaf, so it is let go before the components are called below.
        std::lock_guard guard(monitorLock_);
        monitor_ = monitor;
    }
    for (ULRMonitorable* component :
         std::initializer_list<ULRMonitorable*>{backgroundObserver_.get(), triggerManager_.get(), basicLocationCollector_.get(),
                                                deferredLocationCollector_.get(), ulrServer_.get()})
        component->updateMonitorState();
}

void ULRManager::setLogToFile(bool logs) {
    auto& level = ULRLogger::sharedLogger().fileLogLevel;
    // A level already on the wanted side stays: any file level above Off survives a call with
    // true.
    if (logs != isLoggingToFile()) level = logs ? ULRLogLevel::Trace : ULRLogLevel::Off;
}

void ULRManager::setLogDebugToConsole(bool logs) {
    auto& level = ULRLogger::sharedLogger().consoleLogLevel;
    if (logs != isLoggingDebugToConsole()) level = logs ? ULRLogLevel::Trace : ULRLogLevel::Event;
}

void ULRManager::setSuspensionFailureAlarm(Job alarm) {
    // Observation is switched on even for an empty alarm, and nothing here switches it off again.
    backgroundObserver_->setObservationEnabled(true);
    backgroundObserver_->setSuspensionFailureAlarm(std::move(alarm));
}

}  // namespace dulm

#pragma once
#include <memory>

#include "net/runtime/process_instance.h"
#include "net/runtime/threading/thread_safe_observer_list.h"

namespace net {

/// Tells of the device's sleep and its source of power, each observer on the thread where it began to watch. Whoever learns of these
/// things makes it; it is the process's for as long as it lives, and must outlive its observers.
class PowerStateMonitor {
public:
    class Observer {
    public:
        virtual ~Observer() = default;
        virtual void PowerSourceChanged(bool /* is_on_battery */) {}
        virtual void SystemSuspending() {}
        virtual void SystemResumed() {}
    };

    void Watch(Observer* observer) { observers_->AddObserver(observer); }
    void StopWatching(Observer* observer) { observers_->RemoveObserver(observer); }

    void NotifyPowerSource(bool is_on_battery) { observers_->NotifyObservers(&Observer::PowerSourceChanged, is_on_battery); }
    void NotifySuspend() { observers_->NotifyObservers(&Observer::SystemSuspending); }
    void NotifyResume() { observers_->NotifyObservers(&Observer::SystemResumed); }

private:
    const std::shared_ptr<ThreadSafeObserverList<Observer>> observers_ = std::make_shared<ThreadSafeObserverList<Observer>>();
    const ProcessInstance<PowerStateMonitor> instance_{this};
};

/// Null when nobody has made one, as in the application.
inline PowerStateMonitor* GetPowerStateMonitor() { return ProcessInstance<PowerStateMonitor>::Get(); }

}  // namespace net

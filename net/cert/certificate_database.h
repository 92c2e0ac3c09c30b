#pragma once
#include "net/runtime/threading/thread_safe_observer_list.h"
#include "platform/dispatch/process.h"

namespace net {

/// Tells who is interested, each on the thread where it was added, that certificates or the trust in them have changed. Whoever changes
/// them calls `NotifyObservers`.
class CertificateDatabase : public dulm::NSObject {
public:
    class Observer {
    public:
        virtual ~Observer() = default;
        virtual void OnCertAdded() {}
        virtual void OnCertRemoved() {}
        virtual void OnCACertChanged() {}
    };
    static CertificateDatabase& Get() { return dulm::shared<CertificateDatabase>(); }

    void AddObserver(Observer* observer) { observers_->AddObserver(observer); }
    void RemoveObserver(Observer* observer) { observers_->RemoveObserver(observer); }
    void NotifyObservers(void (Observer::*what)()) { observers_->NotifyObservers(what); }

private:
    const std::shared_ptr<ThreadSafeObserverList<Observer>> observers_ = std::make_shared<ThreadSafeObserverList<Observer>>();
};

}  // namespace net

#pragma once
#include "net/runtime/threading/thread_safe_observer_list.h"
#include "platform/dispatch/process.h"

namespace net {

/// Tells who is interested that certificates or the trust in them have changed. Whoever changes them calls `NotifyObservers`.
class CertificateDatabase : public dulm::NSObject {
public:
    /// Is told for as long as it lives, on the thread where it was made.
    class Observer {
    public:
        Observer() { database_->observers_->AddObserver(this); }
        virtual ~Observer() { database_->observers_->RemoveObserver(this); }
        Observer(const Observer&) = delete;
        virtual void OnCertAdded() {}
        virtual void OnCertRemoved() {}
        virtual void OnCACertChanged() {}

    private:
        const std::shared_ptr<CertificateDatabase> database_ = dulm::strong(&Get());  // which may end before it
    };
    static CertificateDatabase& Get() { return dulm::shared<CertificateDatabase>(); }

    void NotifyObservers(void (Observer::*what)()) { observers_->NotifyObservers(what); }

private:
    const std::shared_ptr<ThreadSafeObserverList<Observer>> observers_ = std::make_shared<ThreadSafeObserverList<Observer>>();
};

}  // namespace net

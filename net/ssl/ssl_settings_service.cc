#include "net/ssl/ssl_settings_service.h"

#include "net/runtime/threading/lock.h"
#include "platform/dispatch/process.h"

namespace net {

/// Of each process one.
template <class T>
struct SharedReference : dulm::NSObject {
    static SharedReference& Get() { return dulm::shared<SharedReference>(); }
    std::shared_ptr<const T> Load() {
        AutoLock guard(lock_);
        return object_;
    }
    void Store(std::shared_ptr<const T> object) {
        AutoLock guard(lock_);
        object_.swap(object);
    }

private:
    Lock lock_;
    std::shared_ptr<const T> object_;
};

CRLSetRef GetCRLSet() { return SharedReference<CRLSet>::Get().Load(); }
void SetCRLSet(CRLSetRef set) { SharedReference<CRLSet>::Get().Store(std::move(set)); }
EVCertificateWhitelistRef GetEVCertificateWhitelist() { return SharedReference<EVCertificateWhitelist>::Get().Load(); }
void SetEVCertificateWhitelist(EVCertificateWhitelistRef whitelist) {
    SharedReference<EVCertificateWhitelist>::Get().Store(std::move(whitelist));
}

}  // namespace net

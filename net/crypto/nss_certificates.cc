#include "net/crypto/nss_certificates.h"

#include <dlfcn.h>

#include "net/crypto/nss_util.h"
#include "net/runtime/logging.h"
#include "platform/dispatch/run_loop.h"

// NSS exports it under this name alone.
extern "C" CERTCertificate* __CERT_DecodeDERCertificate(SECItem* der, PRBool copies_der, char* nickname);

namespace net {

/// NSS's own function, which the one below hides.
static auto FindCommonFunction() {
    const auto function = reinterpret_cast<decltype(&CERT_NewTempCertificate)>(dlsym(RTLD_NEXT, "CERT_NewTempCertificate"));
    Check(function, "CERT_NewTempCertificate");
    return function;
}

static CERTCertificate* MakeCommonCertificate(SECItem* der) {
    static const auto make = FindCommonFunction();
    return make(CERT_GetDefaultCertDB(), der, nullptr, PR_FALSE, PR_TRUE);
}

static CERTCertificate* MakeCertificateApart(SECItem* der) {
    const NSSCertificate made(__CERT_DecodeDERCertificate(der, PR_TRUE, nullptr));
    return made ? CERT_DupCertificate(made.get()) : nullptr;  // only that completes it
}

void KeepNSSCertificatesApart() {
    FindCommonFunction();
    const bool is_ours = dlsym(RTLD_DEFAULT, "CERT_NewTempCertificate") == reinterpret_cast<void*>(CERT_NewTempCertificate);
    Check(is_ours, "NSS comes to this program's CERT_NewTempCertificate");  // else it was linked so that libraries can't see it
}

NSSCertificate MakeCommonNSSCertificate(std::string_view der) {
    InitializeNSSOnce();
    SECItem item = NSSItemOver(der, siDERCertBuffer);
    return NSSCertificate(MakeCommonCertificate(&item));
}

struct PlaceOfThread {
    bool is_common = false;
    static bool& IsCommon() { return dulm::Thread::current().local<PlaceOfThread>().is_common; }
};

CommonNSSCertificates::CommonNSSCertificates(const std::vector<std::shared_ptr<const std::string>>& chain) {
    for (const auto& certificate : chain) chain_.push_back(MakeCommonNSSCertificate(*certificate));
    PlaceOfThread::IsCommon() = true;
}
CommonNSSCertificates::~CommonNSSCertificates() { PlaceOfThread::IsCommon() = false; }

}  // namespace net

// A program's functions go before those of the libraries that it uses, also for these libraries themselves: NSS comes here with whatever a
// server shows.
extern "C" __attribute__((visibility("default"))) CERTCertificate* CERT_NewTempCertificate(CERTCertDBHandle*, SECItem* der, char*, PRBool,
                                                                                           PRBool) {
    return net::PlaceOfThread::IsCommon() ? net::MakeCommonCertificate(der) : net::MakeCertificateApart(der);
}

/*
 * Starts NSPR and NSS for the process and translates NSS's errors and times. The two starting
 * functions each hang on a local static, so simultaneous first callers wait for one run and later
 * calls do nothing. An NSS that is too old or won't start is logged as fatal, while missing root
 * certificates are logged as an error only.
 */
#include "net/crypto/nss_util.h"

#include <nss.h>
#include <prerror.h>
#include <prinit.h>
#include <secmod.h>
#include <secoid.h>

#include <memory>

#include "net/crypto/nss_certificates.h"
#include "net/runtime/logging.h"

namespace net {

constexpr const char* kOldestNSS = "3.14.3";

/// Without it, no chain ends anywhere, and every certificate is refused.
static void LoadRootCerts() {
    // An array rather than a literal, because NSS takes the specification as a non-const char
    // pointer.
    char spec[] = "name=\"Root Certs\" library=\"libnssckbi.so\" ";
    SECMODModule* roots = SECMOD_LoadUserModule(spec, nullptr, PR_FALSE);
    if (!roots) {
        LogRecord(kLogError) << "Error loading Root Certs module into NSS: " << NSSErrorMessage();
        return;
    }
    // The reference is deliberately not given back here, so the module stays loaded.
    if (roots->loaded) return;
    LogRecord(kLogError) << "After loading Root Certs, loaded==false: " << NSSErrorMessage();
    SECMOD_DestroyModule(roots);
}

static void InitializeNSS() {
    EnsureNSPRInit();
    KeepNSSCertificatesApart();
    if (!NSS_VersionCheck(kOldestNSS))
        LogRecord(kLogFatal)
            << "NSS_VersionCheck(\"" << kOldestNSS << "\") failed. NSS >= " << kOldestNSS
            << " is required. Please upgrade to the latest NSS, and if you still get this error, contact your distribution "
               "maintainer.";
    if (NSS_NoDB_Init(nullptr) != SECSuccess) {
        // Read before anything is logged, since logging may itself change these codes.
        const int nss_error = PR_GetError(), os_error = PR_GetOSError();
        LogRecord(kLogError) << "Error initializing NSS without a persistent database: " << NSSErrorMessage();
        LogRecord(kLogFatal) << "nss_error=" << nss_error << ", os_error=" << os_error;
    }
    LoadRootCerts();
    // Takes away the use of MD5 in certificate signatures and leaves its other uses alone.
    for (const SECOidTag algorithm : {SEC_OID_MD5, SEC_OID_PKCS1_MD5_WITH_RSA_ENCRYPTION})
        NSS_SetAlgorithmPolicy(algorithm, 0, NSS_USE_ALG_IN_CERT_SIGNATURE);
}

void EnsureNSPRInit() { [[maybe_unused]] static const bool is_ready = (PR_Init(PR_USER_THREAD, PR_PRIORITY_NORMAL, 0), true); }

void InitializeNSSOnce() { [[maybe_unused]] static const bool is_ready = (InitializeNSS(), true); }

std::string NSSErrorMessage() {
    const int32_t length = PR_GetErrorTextLength();
    if (length <= 0) return "NSS error code: " + std::to_string(PR_GetError());
    // PR_GetErrorText also writes a closing zero, hence one byte more; the resize then cuts the
    // text to the length it returns.
    std::string text(size_t(length) + 1, '\0');
    text.resize(size_t(PR_GetErrorText(text.data())));
    return text;
}

Time PRTimeToBaseTime(int64_t nss_time) { return Time::UnixEpoch() + Duration::Microseconds(nss_time); }
int64_t BaseTimeToPRTime(Time time) { return (time - Time::UnixEpoch()).InMicroseconds(); }

ProcessorInfo ProbeProcessor() {
    ProcessorInfo processor;
#ifdef __x86_64__
    processor.has_avx = __builtin_cpu_supports("avx");
    processor.has_aesni = __builtin_cpu_supports("aes");
#endif
    return processor;
}

}  // namespace net

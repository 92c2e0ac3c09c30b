#pragma once
#include <cstdint>

#include "net/base/net_errors.h"

namespace net {

/// What was found about a certificate: errors in the lower half, information in the upper. Files hold it.
using CertStatus = uint32_t;
enum : CertStatus {
    CERT_STATUS_COMMON_NAME_INVALID = 0x1,
    CERT_STATUS_DATE_INVALID = 0x2,
    CERT_STATUS_AUTHORITY_INVALID = 0x4,
    CERT_STATUS_NO_REVOCATION_MECHANISM = 0x10,
    CERT_STATUS_UNABLE_TO_CHECK_REVOCATION = 0x20,
    CERT_STATUS_REVOKED = 0x40,
    CERT_STATUS_INVALID = 0x80,
    CERT_STATUS_WEAK_SIGNATURE_ALGORITHM = 0x100,
    CERT_STATUS_NON_UNIQUE_NAME = 0x400,
    CERT_STATUS_WEAK_KEY = 0x800,
    CERT_STATUS_PINNED_KEY_MISSING = 0x2000,
    CERT_STATUS_NAME_CONSTRAINT_VIOLATION = 0x4000,
    CERT_STATUS_VALIDITY_TOO_LONG = 0x8000,
    CERT_STATUS_ALL_ERRORS = 0xFFFF,

    CERT_STATUS_IS_EV = 0x10000,
    CERT_STATUS_REV_CHECKING_ENABLED = 0x20000,
    CERT_STATUS_SHA1_SIGNATURE_PRESENT = 0x80000,
};

/// The worst of the errors; ERR_UNEXPECTED where there is none.
int NetErrorFromCertStatus(CertStatus status);
CertStatus CertStatusFromNetError(int error);  // 0 for what is no certificate error

/// Whether nothing is wrong with a certificate but that nobody could say whether it is revoked.
inline bool IsMinorCertError(int result, CertStatus status) {
    constexpr CertStatus kMinor = CERT_STATUS_NO_REVOCATION_MECHANISM | CERT_STATUS_UNABLE_TO_CHECK_REVOCATION;
    return IsCertificateError(result) && (status & CERT_STATUS_ALL_ERRORS & ~kMinor) == 0;
}

/// What a verification is asked to do.
enum CertVerifyFlags : int {
    CERT_VERIFY_REVOCATION = 1,
    CERT_VERIFY_EV = 2,
    CERT_VERIFY_NETWORK_FETCH = 4,             // missing intermediates, and news of revocation
    CERT_VERIFY_EV_REVOCATION = 8,             // set along with CERT_VERIFY_EV by the procedure itself
    CERT_VERIFY_LOCAL_ANCHOR_REVOCATION = 16,  // chains that end in a root which isn't built in
};

}  // namespace net

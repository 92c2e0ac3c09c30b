/*
 * Translates between status bits and net errors through one table. From bits to an error the first
 * matching row wins, so the order of the rows decides which of several errors is reported. Moving
 * a row changes what callers see.
 */
#include "net/cert/cert_status.h"

namespace net {

/// The worst first.
constexpr struct {
    CertStatus status;
    NetError error;
} kCertificateErrors[] = {
    {CERT_STATUS_REVOKED, ERR_CERT_REVOKED},
    {CERT_STATUS_INVALID, ERR_CERT_INVALID},
    {CERT_STATUS_PINNED_KEY_MISSING, ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN},
    {CERT_STATUS_AUTHORITY_INVALID, ERR_CERT_AUTHORITY_INVALID},
    {CERT_STATUS_COMMON_NAME_INVALID, ERR_CERT_COMMON_NAME_INVALID},
    {CERT_STATUS_NAME_CONSTRAINT_VIOLATION, ERR_CERT_NAME_CONSTRAINT_VIOLATION},
    {CERT_STATUS_WEAK_SIGNATURE_ALGORITHM, ERR_CERT_WEAK_SIGNATURE_ALGORITHM},
    {CERT_STATUS_WEAK_KEY, ERR_CERT_WEAK_KEY},
    {CERT_STATUS_DATE_INVALID, ERR_CERT_DATE_INVALID},
    {CERT_STATUS_VALIDITY_TOO_LONG, ERR_CERT_VALIDITY_TOO_LONG},
    {CERT_STATUS_UNABLE_TO_CHECK_REVOCATION, ERR_CERT_UNABLE_TO_CHECK_REVOCATION},
    {CERT_STATUS_NO_REVOCATION_MECHANISM, ERR_CERT_NO_REVOCATION_MECHANISM},
};

int NetErrorFromCertStatus(CertStatus status) {
    // Date and name bits together, 0x3, give ERR_CERT_COMMON_NAME_INVALID, whose row comes first.
    for (const auto& known : kCertificateErrors)
        if (status & known.status) return known.error;
    // Also for a status with information bits only.
    return ERR_UNEXPECTED;
}

CertStatus CertStatusFromNetError(int error) {
    // Shares its bit with ERR_CERT_INVALID, so translating back gives that error instead.
    if (error == ERR_CERT_CONTAINS_ERRORS) return CERT_STATUS_INVALID;
    if (error == ERR_CERT_NON_UNIQUE_NAME) return CERT_STATUS_NON_UNIQUE_NAME;  // this way only: it is no reason to refuse
    for (const auto& known : kCertificateErrors)
        if (error == known.error) return known.status;
    return 0;
}

}  // namespace net

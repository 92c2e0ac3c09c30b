#pragma once
#include "net/cert/ct/signed_certificate_timestamp.h"

namespace net {

/// Extended-validation certificates that were issued before logs had to list them.
class EVCertificateWhitelist {
public:
    virtual ~EVCertificateWhitelist() = default;
    virtual bool ContainsCertificateHash(std::string_view first_8_bytes_of_sha256) const = 0;
    virtual bool IsValid() const = 0;
    virtual std::string Version() const = 0;  // empty when it isn't known
};
using EVCertificateWhitelistRef = std::shared_ptr<const EVCertificateWhitelist>;

/// Tells whether a certificate with extended validation may keep that mark: enough public logs must have listed it.
class CertPolicyEnforcer {
public:
    virtual ~CertPolicyEnforcer() = default;
    /// There may be no whitelist.
    virtual bool CheckEVCertificateCTPolicy(const X509Certificate& certificate, const EVCertificateWhitelist* whitelist,
                                            const CTVerifyResult& ct_result, const BoundNetLog& net_log);
};

}  // namespace net

#pragma once
#include <memory>
#include <string>

#include "net/base/log/net_log.h"
#include "net/cert/cert_verify_result.h"
#include "net/cert/crl_set.h"

namespace net {

/// Tells whether a server's certificates may be trusted for a host. Lives on the network thread. When it dies, requests that still wait are
/// never answered.
class CertVerifier {
public:
    /// A request that waits; destroying it cancels.
    struct Request {
        virtual ~Request() = default;
    };

    virtual ~CertVerifier() = default;

    /// OK, or why not, a certificate error for instance; or ERR_IO_PENDING, and then the callback tells. The result must live that long.
    /// `ocsp_response` is what the server sent along, or empty; `flags` are CertVerifyFlags; there may be no CRL set.
    virtual int Verify(X509CertificateRef certificate, const std::string& host, const std::string& ocsp_response, int flags,
                       CRLSetRef crl_set, CertificateVerifyResult* result, CompletionCallback callback, std::unique_ptr<Request>* request,
                       const BoundNetLog& net_log) = 0;
    /// Whether it makes use of what servers send along.
    virtual bool SupportsOCSPStapling() { return false; }
};

/// Trusts the machine's authorities and those of the platform's settings.
std::unique_ptr<CertVerifier> CreateDefaultCertVerifier();

}  // namespace net

#pragma once
#include <memory>

#include "net/cert/cert_policy.h"
#include "net/cert/cert_verify_result.h"
#include "net/cert/crl_set.h"

namespace net {

/// Verifies a server's certificate: a library builds and judges the chain, then the stack's own rules have their say. It may wait for the
/// network, so it runs on worker threads, several at a time.
class CertVerifyProc {
public:
    static std::shared_ptr<CertVerifyProc> CreateDefault();
    explicit CertVerifyProc(CertPolicy policy) : policy_(std::move(policy)) {}
    virtual ~CertVerifyProc() = default;

    /// OK, or a certificate error, or another one if it couldn't be verified. The result is always filled.
    int Verify(const X509CertificateRef& certificate, const std::string& host, const std::string& ocsp_response, int flags,
               const CRLSetRef& crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
               CertificateVerifyResult* result) const;

    virtual bool AcceptsExtraTrustAnchors() const = 0;
    virtual bool SupportsOCSPStapling() const = 0;

private:
    virtual int VerifyInternal(const X509Certificate& certificate, const std::string& host, const std::string& ocsp_response, int flags,
                               const CRLSet* crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
                               CertificateVerifyResult* result) const = 0;
    const CertPolicy policy_;
};

}  // namespace net

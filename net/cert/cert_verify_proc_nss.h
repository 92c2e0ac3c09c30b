#pragma once
#include "net/cert/cert_verify_proc.h"
#include "net/cert/ev_root_ca_metadata.h"

namespace net {

/// Has NSS build and judge the chain. Trusted are its built-in roots, what this machine's owner has added to them, and the anchors that
/// come with each question.
class CertVerifyProcNSS : public CertVerifyProc {
public:
    explicit CertVerifyProcNSS(CertPolicy policy = {}, const std::vector<EVRootCAMetadata::Root>& ev_roots = {})
        : CertVerifyProc(std::move(policy)), ev_roots_(ev_roots) {}

    bool AcceptsExtraTrustAnchors() const override { return true; }
    bool SupportsOCSPStapling() const override { return true; }

    /// Of a verification. What a connection's errors mean is told elsewhere.
    static int MapNSSErrorToNetError(int nss_error);

private:
    int VerifyInternal(const X509Certificate& certificate, const std::string& host, const std::string& ocsp_response, int flags,
                       const CRLSet* crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
                       CertificateVerifyResult* result) const override;
    const EVRootCAMetadata ev_roots_;
};

}  // namespace net

#pragma once
#include "net/cert/cert_status.h"
#include "net/cert/hash_value.h"
#include "net/cert/x509_certificate.h"

namespace net {

/// What a verification found out. It is filled also when the certificate is refused.
struct CertificateVerifyResult {
    X509CertificateRef verified_cert;  // the chain as it was built: leaf, intermediates, root
    CertStatus cert_status = 0;
    // Digests with which certificates of the chain are signed.
    bool has_md2 = false, has_md4 = false, has_md5 = false, has_sha1 = false;
    HashValueVector public_key_hashes;  // for each certificate two: SHA-1, SHA-256
    bool is_issued_by_known_root = false;
    bool is_issued_by_additional_trust_anchor = false;
    bool common_name_fallback_used = false;  // the certificate names no host but in its subject
    bool lacks_an_answer = false;            // nobody answered a question that could have changed it; later somebody may
};

/// For the event log.
DictValue MakeCertVerifyResultLogParameters(const CertificateVerifyResult& result);

}  // namespace net

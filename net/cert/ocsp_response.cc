/*
 * Decides whether an OCSP response proves a certificate revoked. The response is parsed and its
 * signature checked against the issuer alone; then its statements are searched for a revocation
 * that IsAbout matches to the certificate. Input that can't be parsed or verified yields false, so
 * false doesn't mean that the certificate is good.
 */
#include "net/cert/ocsp_response.h"

#include "net/crypto/openssl_pointers.h"

namespace net {

using OCSPResponse = OpenSSLPointer<OCSP_RESPONSE, OCSP_RESPONSE_free>;
using OCSPStatements = OpenSSLPointer<OCSP_BASICRESP, OCSP_BASICRESP_free>;
using OCSPCertificateID = OpenSSLPointer<OCSP_CERTID, OCSP_CERTID_free>;

/// The statement names the certificate by digests of its own choice.
static bool IsAbout(const OCSP_SINGLERESP* statement, const X509* certificate, const X509* issuer) {
    OCSP_CERTID* const id = const_cast<OCSP_CERTID*>(OCSP_SINGLERESP_get0_id(statement));
    ASN1_OBJECT* digest = nullptr;
    OCSP_id_get0_info(nullptr, &digest, nullptr, nullptr, id);
    const EVP_MD* const known_digest = EVP_get_digestbyobj(digest);
    if (!known_digest) return false;
    // IDs can only be compared if made with the same digest: for a SHA-256 statement, a SHA-256 ID
    // is computed here.
    const OCSPCertificateID wanted(OCSP_cert_to_id(known_digest, certificate, issuer));
    return wanted && OCSP_id_cmp(id, wanted.get()) == 0;
}

bool IsRevokedByOCSPResponse(const std::string& response, const std::string& certificate, const std::string& issuer) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(response.data());
    const OCSPResponse answer(d2i_OCSP_RESPONSE(nullptr, &bytes, long(response.size())));
    const OCSPStatements statements(answer ? OCSP_response_get1_basic(answer.get()) : nullptr);
    const X509Pointer subject = X509FromDER(certificate), authority = X509FromDER(issuer);
    const X509Store trusted(X509_STORE_new());
    const X509Stack signers(sk_X509_new_null());
    if (!statements || !subject || !authority || !trusted || !signers) return false;
    sk_X509_push(signers.get(), authority.get());
    X509_STORE_add_cert(trusted.get(), authority.get());
    // The issuer may be an intermediate, which without PARTIAL_CHAIN couldn't end a chain. Its own
    // dates don't matter here.
    X509_STORE_set_flags(trusted.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
    // OpenSSL returns 0 or a negative number on failure, hence the comparison with 1.
    if (OCSP_basic_verify(statements.get(), signers.get(), trusted.get(), 0) != 1) return false;

    for (int i = 0; i < OCSP_resp_count(statements.get()); ++i) {
        OCSP_SINGLERESP* const statement = OCSP_resp_get0(statements.get(), i);
        const int status = OCSP_single_get0_status(statement, nullptr, nullptr, nullptr, nullptr);
        if (status == V_OCSP_CERTSTATUS_REVOKED && IsAbout(statement, subject.get(), authority.get())) return true;
    }
    return false;
}

}  // namespace net

/*
 * Answers who is trusted, from NSS's default certificate database and from PEM texts of the
 * settings and the machine. Certificates travel as DER strings: PEM text is decoded first,
 * FindInNSS looks up the exact bytes, and the questions about distrust and built-in roots read the
 * flags or the slot of what it finds. TrustAuthoritiesOfMachine joins these steps: it reads the
 * machine's file, leaves out what NSS holds in a slot and marks the rest as trusted.
 */
#include "net/cert/trust_anchors.h"

#include <fstream>
#include <sstream>

#include "net/cert/decoded_certificate.h"
#include "net/crypto/nss_certificates.h"
#include "net/crypto/nss_util.h"
#include "platform/base/encoding.h"
#include "platform/system/network_settings.h"

namespace net {

constexpr const char* kAuthoritiesOfMachine = "/etc/ssl/certs/ca-certificates.crt";

std::vector<std::string> DecodePEMCertificates(std::string_view pem) {
    constexpr std::string_view kBegin = "-----BEGIN CERTIFICATE-----", kEnd = "-----END CERTIFICATE-----";
    std::vector<std::string> certificates;
    // The search goes on from behind the marker just found, so no block is seen twice. A block
    // without an end stops the loop, and one that isn't base64 is skipped.
    for (size_t begin = 0; (begin = pem.find(kBegin, begin)) != pem.npos;) {
        begin += kBegin.size();
        const size_t end = pem.find(kEnd, begin);
        if (end == pem.npos) break;
        if (auto der = dulm::bytesFromBase64(pem.substr(begin, end - begin))) certificates.push_back(std::move(*der));
    }
    return certificates;
}

std::vector<CertificateHandle> FindTrustedAuthorities(std::string_view name, const std::vector<X509CertificateRef>& more) {
    std::vector<CertificateHandle> found;
    // The given ones come first. One that NSS trusts as well is listed twice.
    for (const X509CertificateRef& authority : more)
        if (BytesOfNSSItem(DecodedCertificate(*authority->cert_handle())->derSubject) == name) found.push_back(authority->cert_handle());

    const SECItem subject = NSSItemOver(name);
    // PR_FALSE asks for expired ones, too, so their dates are left to the caller.
    const NSSCertificateList known(CERT_CreateSubjectCertList(nullptr, CERT_GetDefaultCertDB(), &subject, 0, PR_FALSE));
    if (!known) return found;
    CERTCertTrust trust;
    for (const CERTCertListNode* node = CERT_LIST_HEAD(known); !CERT_LIST_END(node, known); node = CERT_LIST_NEXT(node))
        if (CERT_GetCertTrust(node->cert, &trust) == SECSuccess && trust.sslFlags & CERTDB_TRUSTED_CA)
            found.push_back(CreateCertificateHandle(BytesOfNSSItem(node->cert->derCert)));
    return found;
}

/// Null when NSS doesn't know it of itself.
static NSSCertificate FindInNSS(const std::string& der) {
    InitializeNSSOnce();
    SECItem item = NSSItemOver(der);
    NSSCertificate found(CERT_FindCertByDERCert(CERT_GetDefaultCertDB(), &item));
    const bool is_same = found && BytesOfNSSItem(found->derCert) == der;  // it looks for the issuer and number alone
    return is_same ? std::move(found) : nullptr;
}

bool IsDistrustedByNSS(const std::string& der) {
    const NSSCertificate known = FindInNSS(der);
    CERTCertTrust trust;
    // A terminal record without trust bits is how NSS marks distrust; together with CERTDB_TRUSTED
    // it would mean a trusted peer.
    return known && CERT_GetCertTrust(known.get(), &trust) == SECSuccess && trust.sslFlags & CERTDB_TERMINAL_RECORD &&
           !(trust.sslFlags & (CERTDB_TRUSTED | CERTDB_TRUSTED_CA));
}

bool IsBuiltInRoot(const std::string& der) {
    const NSSCertificate known = FindInNSS(der);
    // A certificate that lives in memory alone has no slot, so that is tested before the name is
    // read.
    return known && known->slot && std::string_view(PK11_GetSlotName(known->slot)) == "NSS Builtin Objects";
}

std::vector<X509CertificateRef> GetAnchorsOfSettings() {
    std::vector<X509CertificateRef> anchors;
    for (const std::string& pem : dulm::NetworkSettings::current().trustedAuthorities())
        for (const std::string& der : DecodePEMCertificates(pem))
            if (X509CertificateRef anchor = X509Certificate::CreateFromDERCertChain({der})) anchors.push_back(std::move(anchor));
    return anchors;
}

std::vector<std::string> AuthoritiesUnknownToNSS(std::string_view pem) {
    std::vector<std::string> unknown = DecodePEMCertificates(pem);
    std::erase_if(unknown, [](const std::string& der) {
        const NSSCertificate certificate = FindInNSS(der);
        return certificate && certificate->slot;  // NSS has an opinion of its own about it
    });
    return unknown;
}

bool TrustInNSS(std::string_view der) {
    CERTCertificate* const certificate = MakeCommonNSSCertificate(der).release();
    // The fields stand for TLS, e-mail and code signing; the zeros give no trust for the last two.
    CERTCertTrust trust{CERTDB_VALID_CA | CERTDB_TRUSTED_CA, 0, 0};
    // The certificate stays: the trust in it would go with it.
    return certificate && CERT_ChangeCertTrust(CERT_GetDefaultCertDB(), certificate, &trust) == SECSuccess;
}

void TrustAuthoritiesOfMachine() {
    [[maybe_unused]] static const bool is_done = [] {
        std::ostringstream text;
        // A file that can't be opened gives an empty text, and so no authorities.
        text << std::ifstream(kAuthoritiesOfMachine).rdbuf();
        for (const std::string& authority : AuthoritiesUnknownToNSS(text.str())) TrustInNSS(authority);
        return true;
    }();
}

}  // namespace net

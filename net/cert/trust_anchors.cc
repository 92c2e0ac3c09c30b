#include "net/cert/trust_anchors.h"

#include <fstream>
#include <sstream>

#include "net/crypto/nss_pointers.h"
#include "net/crypto/nss_util.h"
#include "platform/base/encoding.h"
#include "platform/system/network_settings.h"

namespace net {

constexpr const char* kAuthoritiesOfMachine = "/etc/ssl/certs/ca-certificates.crt";

std::vector<std::string> DecodePEMCertificates(std::string_view pem) {
    constexpr std::string_view kBegin = "-----BEGIN CERTIFICATE-----", kEnd = "-----END CERTIFICATE-----";
    std::vector<std::string> certificates;
    for (size_t begin = 0; (begin = pem.find(kBegin, begin)) != pem.npos;) {
        begin += kBegin.size();
        const size_t end = pem.find(kEnd, begin);
        if (end == pem.npos) break;
        if (auto der = dulm::bytesFromBase64(pem.substr(begin, end - begin))) certificates.push_back(std::move(*der));
    }
    return certificates;
}

std::vector<X509CertificateRef> GetAnchorsOfSettings() {
    std::vector<X509CertificateRef> anchors;
    for (const std::string& pem : dulm::NetworkSettings::current().trustedAuthorities())
        for (const std::string& der : DecodePEMCertificates(pem))
            if (X509CertificateRef anchor = X509Certificate::CreateFromDERCertChain({der})) anchors.push_back(std::move(anchor));
    return anchors;
}

std::vector<std::string> AuthoritiesUnknownToNSS(std::string_view pem) {
    InitializeNSSOnce();
    std::vector<std::string> unknown = DecodePEMCertificates(pem);
    std::erase_if(unknown, [](const std::string& der) {
        SECItem item = NSSItemOver(der);
        const NSSCertificate certificate(CERT_FindCertByDERCert(CERT_GetDefaultCertDB(), &item));
        return certificate && certificate->slot;  // NSS has an opinion of its own about it
    });
    return unknown;
}

bool TrustInNSS(std::string_view der) {
    InitializeNSSOnce();
    SECItem item = NSSItemOver(der);
    CERTCertificate* const certificate = CERT_NewTempCertificate(CERT_GetDefaultCertDB(), &item, nullptr, PR_FALSE, PR_TRUE);
    CERTCertTrust trust{CERTDB_VALID_CA | CERTDB_TRUSTED_CA, 0, 0};
    // The certificate stays: the trust in it would go with it.
    return certificate && CERT_ChangeCertTrust(CERT_GetDefaultCertDB(), certificate, &trust) == SECSuccess;
}

void TrustAuthoritiesOfMachine() {
    [[maybe_unused]] static const bool is_done = [] {
        std::ostringstream text;
        text << std::ifstream(kAuthoritiesOfMachine).rdbuf();
        for (const std::string& authority : AuthoritiesUnknownToNSS(text.str())) TrustInNSS(authority);
        return true;
    }();
}

}  // namespace net

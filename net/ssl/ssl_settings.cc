#include "net/ssl/ssl_settings.h"

#include <algorithm>

namespace net {

const CertStatus* SSLSettings::FindAllowedBadCert(std::string_view der) const {
    const auto found = std::find_if(allowed_bad_certs.begin(), allowed_bad_certs.end(), [&](const auto& cert) { return cert.der == der; });
    return found == allowed_bad_certs.end() ? nullptr : &found->cert_status;
}

int CertVerifyFlagsFromSSLSettings(const SSLSettings& settings) {
    return (settings.revocation_checking ? CERT_VERIFY_REVOCATION : 0) | (settings.verify_ev_cert ? CERT_VERIFY_EV : 0) |
           (settings.cert_io_enabled ? CERT_VERIFY_NETWORK_FETCH : 0) |
           (settings.revocation_checking_for_local_anchors ? CERT_VERIFY_LOCAL_ANCHOR_REVOCATION : 0);
}

}  // namespace net

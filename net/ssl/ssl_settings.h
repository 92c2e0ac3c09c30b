#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "net/base/next_protocol.h"
#include "net/cert/cert_status.h"
#include "net/cert/x509_certificate.h"

namespace net {

constexpr uint16_t kTLS10 = 0x0301, kTLS11 = 0x0302, kTLS12 = 0x0303;

/// The highest version that the TLS library can speak for us.
uint16_t MaxSupportedTLSVersion();

/// How one TLS connection is made. A value: each socket has its own copy.
struct SSLSettings {
    // The certificate
    bool revocation_checking = false;
    bool revocation_checking_for_local_anchors = false;  // for chains that end in an authority that was added on this phone
    bool verify_ev_cert = false;
    bool cert_io_enabled = true;  // verifying may fetch what it needs
    struct AllowedBadCert {
        std::string der;
        CertStatus cert_status;  // what is wrong with it
    };
    std::vector<AllowedBadCert> allowed_bad_certs;  // that the user has accepted

    // Versions and ciphers
    uint16_t min_version = kTLS10;
    uint16_t max_version = MaxSupportedTLSVersion();
    bool version_fallback = false;           // a second try, with a lower maximum
    uint16_t fallback_min_version = kTLS11;  // the least such maximum
    std::vector<uint16_t> disabled_cipher_suites;
    bool require_ecdhe = false;

    // Extensions
    bool channel_id_enabled = true;
    bool false_start_enabled = true;
    bool signed_cert_timestamps_enabled = true;
    std::vector<NextProtocol> next_protocols;  // what to offer
    bool renegotiation_allowed_by_default = false;
    std::vector<NextProtocol> renegotiation_allowed_protocols;  // when one was agreed on

    // Only reported: client certificates are never sent.
    bool send_client_cert = false;
    X509CertificateRef client_cert;

    /// The status of a certificate that the user has accepted, or null.
    const CertStatus* FindAllowedBadCert(std::string_view der) const;
};

/// CertVerifyFlags, for the certificate's verifier.
int CertVerifyFlagsFromSSLSettings(const SSLSettings& settings);

}  // namespace net

#pragma once
#include <string>
#include <vector>

#include "net/base/host_port_pair.h"
#include "net/cert/cert_verify_result.h"
#include "net/cert/ct/signed_certificate_timestamp.h"

namespace net {

/// What is known of a TLS connection once it stands.
struct SSLInfo {
    enum HandshakeType : int32_t { HANDSHAKE_UNKNOWN, HANDSHAKE_RESUME, HANDSHAKE_FULL };

    X509CertificateRef cert;             // the chain as it was verified
    X509CertificateRef unverified_cert;  // as the server sent it
    CertStatus cert_status = 0;
    int security_bits = -1;     // -1: unknown
    int connection_status = 0;  // see ssl_connection_status.h
    bool is_issued_by_known_root = false;
    bool client_cert_sent = false;
    bool channel_id_sent = false;
    HandshakeType handshake_type = HANDSHAKE_UNKNOWN;
    HashValueVector public_key_hashes;
    std::string pinning_failure_log;
    std::vector<SignedCertificateTimestampAndStatus> signed_certificate_timestamps;

    bool is_valid() const { return cert != nullptr; }
    void Reset() { *this = {}; }
};

/// What a server wants to see when it asks for a client certificate.
struct SSLCertRequestInfo {
    HostPortPair host_and_port;
    bool is_proxy = false;
    std::vector<std::string> cert_authorities;  // names in DER
    std::vector<uint8_t> cert_key_types;
};

}  // namespace net

#pragma once
#include <openssl/types.h>

#include <memory>
#include <optional>
#include <string>

namespace dulm {

/// Vouches for servers on this machine. Nobody trusts it who isn't told to: `NetworkSettings::trustAuthority(certificate())`.
class CertificateAuthority {
public:
    CertificateAuthority();  // a new one
    static std::optional<CertificateAuthority> fromKept(const std::string& text);
    std::string kept() const;         // with its secret key
    std::string certificate() const;  // in PEM form

    /// Gives the server's end of a connection a certificate for that name.
    void vouchFor(const std::string& host, SSL* connection) const;
    struct Days {
        long first = -7300;  // in simulated worlds it is 2015
        long last = 3650;
    } validity;  // of what it vouches for, from now

private:
    CertificateAuthority(std::shared_ptr<EVP_PKEY> key, std::shared_ptr<X509> certificate)
        : key_(std::move(key)), certificate_(std::move(certificate)) {}
    std::shared_ptr<EVP_PKEY> key_;  // its own, and its servers' too
    std::shared_ptr<X509> certificate_;
};

/// For a server that has a certificate for every name that it is asked for. The authority must outlive it.
std::shared_ptr<SSL_CTX> serverTLS(const CertificateAuthority& authority);

}  // namespace dulm

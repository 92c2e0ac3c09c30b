#pragma once
#include <string>
#include <vector>

#include "net/cert/hash_value.h"
#include "net/cert/x509_certificate.h"

namespace net {

/// What the stack refuses although a chain is sound: certificates and keys that got into the wrong hands, and authorities that may vouch
/// for a few names only. The lists are data, and none come with the program.
struct CertPolicy {
    std::vector<std::string> blocked_serials;  // 16 bytes each, without leading zeros
    std::vector<std::string> blocked_keys;     // SHA-1 digests

    /// A delivery network's old certificates: for names below that domain (".cdn.test"), from before April 2014.
    std::string replaced_domain;

    struct ConstrainedAuthority {
        std::string key;                   // its SHA-1 digest
        std::vector<std::string> domains;  // "fr", "gov.example"
    };
    std::vector<ConstrainedAuthority> constrained_authorities;

    struct RestrictedAuthority {
        std::string key;                        // its SHA-256 digest
        std::vector<std::string> certificates;  // SHA-256 fingerprints, sorted
    };
    std::vector<RestrictedAuthority> restricted_authorities;

    bool IsBlacklisted(const X509Certificate& certificate) const;
    bool IsPublicKeyBlacklisted(const HashValueVector& chain) const;
    /// Whether a constrained authority in the chain has vouched for a name elsewhere. Addresses and internal names are always its to give.
    bool HasNameConstraintsViolation(const HashValueVector& chain, const std::string& common_name, const SubjectAltNames& names) const;
    /// The first restricted authority that is in the chain decides.
    bool IsLeafOutsideAuthorityAllowList(const X509Certificate& certificate, const HashValueVector& chain) const;
};

/// Whether a certificate lives longer than public authorities may let it.
bool HasExcessiveValidity(const X509Certificate& certificate);

}  // namespace net

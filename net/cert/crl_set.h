#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace net {

/// A list of revoked certificates, small enough to be kept at hand. Issuers are named by the SHA-256 digests of their public keys.
class CRLSet {
public:
    enum Result { REVOKED, UNKNOWN, NOT_REVOKED };

    std::unordered_map<std::string, std::vector<std::string>> revoked_serials;  // by issuer, without leading zeros
    std::vector<std::string> blocked_keys;
    uint64_t not_after = 0;  // seconds since 1970; 0: it never expires

    Result CheckSPKI(std::string_view key_hash) const;
    Result CheckSerial(std::string_view serial, const std::string& issuer_key_hash) const;
    bool IsExpired() const;
};
using CRLSetRef = std::shared_ptr<const CRLSet>;

}  // namespace net

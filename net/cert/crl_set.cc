/*
 * Answers from lists held in memory whether a key or a serial is revoked; an issuer without an
 * entry gives UNKNOWN.
 */
#include "net/cert/crl_set.h"

#include <algorithm>

#include "net/runtime/time.h"

namespace net {

CRLSet::Result CRLSet::CheckSPKI(std::string_view key_hash) const {
    return std::count(blocked_keys.begin(), blocked_keys.end(), key_hash) ? REVOKED : NOT_REVOKED;
}

// The sign is tested before zeros are stripped: 00 8F passes and is looked up as 8F, while 8F
// alone is refused.
CRLSet::Result CRLSet::CheckSerial(std::string_view serial, const std::string& issuer_key_hash) const {
    if (!serial.empty() && serial.front() & 0x80) return UNKNOWN;  // a negative number
    while (serial.size() > 1 && serial.front() == 0) serial.remove_prefix(1);
    const auto issuer = revoked_serials.find(issuer_key_hash);
    if (issuer == revoked_serials.end()) return UNKNOWN;
    return std::count(issuer->second.begin(), issuer->second.end(), serial) ? REVOKED : NOT_REVOKED;
}

bool CRLSet::IsExpired() const { return not_after != 0 && not_after < uint64_t(Time::Now().ToUnixSeconds()); }

}  // namespace net

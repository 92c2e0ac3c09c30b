#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace net {

/// Certificates that clients and servers both know by heart, so that none has to send them. Both ends need the same bytes; a client without
/// them says so, and gets everything in full. Immutable.
class CommonCertSets {
public:
    /// In DER form, in any order. `substrings` is what issuers' certificates have in common, for compressing the others.
    CommonCertSets(uint64_t set_hash, std::vector<std::string> certificates, std::string substrings);

    std::string GetCommonHashes() const;                                // 8 bytes for each set
    std::string_view GetCert(uint64_t set_hash, uint32_t index) const;  // empty: there is none
    bool MatchCert(std::string_view certificate, std::string_view peer_hashes, uint64_t* set_hash, uint32_t* index) const;
    std::string_view substrings() const { return substrings_; }

private:
    const uint64_t set_hash_;
    const std::vector<std::string> certificates_;  // by their bytes
    const std::string substrings_;
};

/// A server sends its chain without what the client already has:
///
///     for each certificate  1: it is among the compressed ones
///                           2, hash: one that the client has said it keeps
///                           3, hash of a set, index: a common one
///     0
///     the length of the others, then these together, compressed with the known ones as a dictionary
struct CertCompressor {
    static constexpr size_t kMaxUncompressedSize = 128 * 1024;  // of the known ones, and again of the others
    static constexpr size_t kMaxChainLength = 100;

    /// False, and no chain, when anything of it is wrong. There may be no common sets.
    static bool DecompressChain(std::string_view compressed, const std::vector<std::string>& cached_certificates,
                                const CommonCertSets* common_sets, std::vector<std::string>* chain);
    /// The known certificates of a chain, of which the others are empty.
    static std::string ZlibDictForEntries(const std::vector<std::string>& known, const CommonCertSets* common_sets);
};

}  // namespace net

/*
 * Looks a suite up by binary search in a constant table and judges it by the key exchange, cipher
 * and MAC found there. Both checks build on the lookup, and an unknown suite fails them.
 */
#include "net/ssl/cipher_suites.h"

#include <algorithm>
#include <iterator>

namespace net {

struct CipherSuiteRow {
    uint16_t suite;
    CipherProperties properties;
};
// The list has to be in ascending order of suite, or lower_bound misses rows.
constexpr CipherSuiteRow kCipherSuites[] = {
#define CIPHER_SUITE(suite, key_exchange, cipher, mac) {suite, {KeyExchange::key_exchange, SuiteCipher::cipher, SuiteMAC::mac}},
#include "net/ssl/cipher_suite_list.inc"
#undef CIPHER_SUITE
};

std::optional<CipherProperties> GetCipherProperties(uint16_t suite) {
    const auto found = std::lower_bound(std::begin(kCipherSuites), std::end(kCipherSuites), suite,
                                        [](const CipherSuiteRow& row, uint16_t number) { return row.suite < number; });
    if (found == std::end(kCipherSuites) || found->suite != suite) return std::nullopt;
    return found->properties;
}

bool IsStrongCipherSuite(uint16_t suite) {
    const auto properties = GetCipherProperties(suite);
    if (!properties) return false;
    const auto [key_exchange, cipher, mac] = *properties;
    return (key_exchange == KeyExchange::kDHERSA || key_exchange == KeyExchange::kECDHEECDSA || key_exchange == KeyExchange::kECDHERSA) &&
           (cipher == SuiteCipher::kAES128GCM || cipher == SuiteCipher::kAES256GCM || cipher == SuiteCipher::kChaCha20Poly1305) &&
           mac == SuiteMAC::kAEAD;
}

bool IsCipherSuiteAllowedForHTTP2(uint16_t suite) {
    // The second lookup needs no check of its own, since an unknown suite has already failed the
    // first.
    return IsStrongCipherSuite(suite) && GetCipherProperties(suite)->key_exchange != KeyExchange::kDHERSA;
}

}  // namespace net

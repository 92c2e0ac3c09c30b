#pragma once
#include <cstdint>
#include <optional>

namespace net {

enum class KeyExchange : uint8_t {
    kNull,
    kRSA,
    kRSAExport,
    kDHDSSExport,
    kDHDSS,
    kDHRSAExport,
    kDHRSA,
    kDHEDSSExport,
    kDHEDSS,
    kDHERSAExport,
    kDHERSA,
    kDHAnonExport,
    kDHAnon,
    kECDHECDSA,
    kECDHEECDSA,
    kECDHRSA,
    kECDHERSA,
    kECDHAnon,
};
enum class SuiteCipher : uint8_t {
    kNull,
    kRC4_40,
    kRC4_128,
    kRC2CBC40,
    kIDEACBC,
    kDES40CBC,
    kDESCBC,
    k3DESEDECBC,
    kAES128CBC,
    kAES256CBC,
    kCamellia128CBC,
    kCamellia256CBC,
    kSEEDCBC,
    kAES128GCM,
    kAES256GCM,
    kCamellia128GCM,
    kCamellia256GCM,
    kChaCha20Poly1305,
};
enum class SuiteMAC : uint8_t { kNull, kMD5, kSHA1, kSHA256, kSHA384, kAEAD = 7 };  // AEAD: the cipher authenticates by itself

struct CipherProperties {
    KeyExchange key_exchange;
    SuiteCipher cipher;
    SuiteMAC mac;
    friend bool operator==(const CipherProperties&, const CipherProperties&) = default;
};

/// Of a TLS cipher suite by its number; none when it isn't known.
std::optional<CipherProperties> GetCipherProperties(uint16_t suite);

/// Forward secrecy and an authenticating cipher.
bool IsStrongCipherSuite(uint16_t suite);
/// The same, by elliptic curves.
bool IsCipherSuiteAllowedForHTTP2(uint16_t suite);

}  // namespace net

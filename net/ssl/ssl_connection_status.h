#pragma once
#include <cstdint>

#include "net/ssl/ssl_settings.h"

// How a TLS connection turned out, in one number, which is kept in files:
//
//     bits 0-15   the cipher suite
//     bits 16-17  the compression method
//     bit  18     it was a second try, with a lower version
//     bit  19     the server knows no safe renegotiation
//     bits 20-22  the version

namespace net {

constexpr int kConnectionVersionFallback = 1 << 18;
constexpr int kConnectionNoRenegotiationExtension = 1 << 19;

constexpr int MakeConnectionStatus(uint16_t cipher_suite, int compression, uint16_t version) {
    const int version_code = version >= kTLS10 && version <= kTLS12 ? version - kTLS10 + 3 : 0;
    return cipher_suite | (compression & 3) << 16 | version_code << 20;
}
constexpr uint16_t CipherSuiteOfConnectionStatus(int status) { return uint16_t(status & 0xFFFF); }
/// The version as in SSLSettings, or 0.
constexpr uint16_t VersionOfConnectionStatus(int status) {
    const int version_code = status >> 20 & 7;
    return version_code >= 3 && version_code <= 5 ? uint16_t(kTLS10 + version_code - 3) : uint16_t(0);
}

}  // namespace net

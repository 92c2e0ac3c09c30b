#pragma once
#include "net/quic/crypto/packet_protection.h"
#include "net/runtime/random.h"

namespace net {

/// What protects one direction of a connection, and opens the other.
struct CrypterPair {
    std::unique_ptr<QuicEncrypter> encrypter;
    std::unique_ptr<QuicDecrypter> decrypter;
};

/// Cuts keys for both directions from a secret (RFC 5869 with SHA-256).
struct QuicHkdf {
    QuicHkdf(std::string_view secret, std::string_view salt, std::string_view info, size_t key_length, size_t iv_length,
             size_t subkey_length);

    std::string client_write_key, server_write_key, client_write_iv, server_write_iv, subkey_secret;
};

/// Small services of the handshake.
struct CryptoUtils {
    /// 32 bytes that never come twice: the time, the server's orbit if it has 8 bytes, and chance.
    static std::string GenerateNonce(int64_t wall_seconds, RandomSource* random, std::string_view orbit);
    /// Whether the server may be told that it is meant: a name with a dot, no address.
    static bool IsValidSNI(std::string_view host);
    /// False when the secret gives no keys for that algorithm. There may be no subkey secret.
    static bool DeriveKeys(std::string_view premaster_secret, QuicTag aead, std::string_view client_nonce, std::string_view server_nonce,
                           std::string_view hkdf_input, Perspective perspective, CrypterPair* crypters, std::string* subkey_secret);
};

}  // namespace net

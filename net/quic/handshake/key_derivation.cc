/*
 * Turns the secret of a key exchange into the keys that protect both directions of a connection.
 * DeriveKeys makes an encrypter and a decrypter, lets QuicHkdf cut one stream of bytes into keys
 * and nonce prefixes, and hands each side its half. Both ends must pass the same secret, nonces
 * and info, and differ only in perspective. The nonces that salt the stream can come from
 * GenerateNonce, and IsValidSNI decides whether a host name may be sent.
 */
#include "net/quic/handshake/key_derivation.h"

#include <openssl/hmac.h>

#include "net/base/hosts_and_ports.h"
#include "net/runtime/logging.h"
#include "net/url/url_canon.h"

namespace net {

constexpr size_t kDigestSize = 32, kNonceSize = 32, kOrbitSize = 8;

static std::string HmacSha256(std::string_view key, std::string_view data) {
    std::string digest(kDigestSize, '\0');
    Check(HMAC(EVP_sha256(), key.data(), int(key.size()), reinterpret_cast<const unsigned char*>(data.data()), data.size(),
               reinterpret_cast<unsigned char*>(digest.data()), nullptr) != nullptr,
          "HMAC");
    return digest;
}

QuicHkdf::QuicHkdf(std::string_view secret, std::string_view salt, std::string_view info, size_t key_length, size_t iv_length,
                   size_t subkey_length) {
    const std::string key = HmacSha256(salt.empty() ? std::string(kDigestSize, '\0') : std::string(salt), secret);
    std::string output, block;
    // Each block is hashed from the one before, the info and a one-byte number that starts at 1.
    // For 42 bytes two blocks of 32 are made, and the last 22 bytes go unused. The standard stops
    // at 255 blocks.
    for (char number = 1; output.size() < 2 * key_length + 2 * iv_length + subkey_length; ++number)
        output += block = HmacSha256(key, block + std::string(info) + number);

    std::string_view rest = output;
    const auto take = [&rest](size_t length) {
        const std::string_view taken = rest.substr(0, length);
        rest.remove_prefix(length);
        return std::string(taken);
    };
    // The order of the cuts is part of the protocol: a peer that cuts differently gets other keys.
    client_write_key = take(key_length);
    server_write_key = take(key_length);
    client_write_iv = take(iv_length);
    server_write_iv = take(iv_length);
    subkey_secret = take(subkey_length);
}

std::string CryptoUtils::GenerateNonce(int64_t wall_seconds, RandomSource* random, std::string_view orbit) {
    std::string nonce;
    // The low 32 bits of the time, highest byte first. With an orbit of 8 bytes 20 are left for
    // chance, otherwise 28.
    for (int shift = 24; shift >= 0; shift -= 8) nonce += char(wall_seconds >> shift);
    if (orbit.size() == kOrbitSize) nonce += orbit;
    const size_t known = nonce.size();
    nonce.resize(kNonceSize);
    random->FillBytes(nonce.data() + known, nonce.size() - known);
    return nonce;
}

bool CryptoUtils::IsValidSNI(std::string_view host) {
    HostCanonInfo info;
    // An address can be written with dots, as "0x7f.1", and shows itself only once canonicalized.
    const std::string canonical = CanonicalizeHostName(host, info);
    return !info.IsIPAddress() && IsLowercaseHostName(canonical) && host.find('.') != host.npos;
}

bool CryptoUtils::DeriveKeys(std::string_view premaster_secret, QuicTag aead, std::string_view client_nonce, std::string_view server_nonce,
                             std::string_view hkdf_input, Perspective perspective, CrypterPair* crypters, std::string* subkey_secret) {
    crypters->encrypter = QuicEncrypter::Create(aead);
    crypters->decrypter = QuicDecrypter::Create(aead);
    if (!crypters->encrypter || !crypters->decrypter) return false;
    QuicHkdf keys(premaster_secret, std::string(client_nonce) + std::string(server_nonce), hkdf_input, crypters->encrypter->GetKeySize(),
                  crypters->encrypter->GetNoncePrefixSize(), subkey_secret ? premaster_secret.size() : 0);
    // The keys are named from the client's side. After the swap, "client" means this end and
    // "server" the peer, so the code below serves both.
    if (perspective == Perspective::kServer) {
        keys.client_write_key.swap(keys.server_write_key);
        keys.client_write_iv.swap(keys.server_write_iv);
    }
    if (!crypters->encrypter->SetKey(keys.client_write_key) || !crypters->encrypter->SetNoncePrefix(keys.client_write_iv) ||
        !crypters->decrypter->SetKey(keys.server_write_key) || !crypters->decrypter->SetNoncePrefix(keys.server_write_iv))
        return false;
    if (subkey_secret) *subkey_secret = std::move(keys.subkey_secret);
    return true;
}

}  // namespace net

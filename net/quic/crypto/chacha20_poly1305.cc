/*
 * Encrypts and authenticates messages with OpenSSL's ChaCha20 and Poly1305. SetKey must succeed
 * before the first message. Seal and Open then both begin with StartMessage, which derives a
 * one-time authenticator key from the nonce and leaves the cipher at the first data block. The two
 * contexts are reused and changed by each message, so one object handles one message at a time.
 */
#include "net/quic/crypto/chacha20_poly1305.h"

#include <openssl/crypto.h>

#include <cstring>

#include "net/runtime/logging.h"

namespace net {

static const unsigned char* BytesForOpenSSL(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

ChaCha20Poly1305::ChaCha20Poly1305() : cipher_(EVP_CIPHER_CTX_new()) {
    EVP_MAC* algorithm = EVP_MAC_fetch(nullptr, "POLY1305", nullptr);
    Check(algorithm != nullptr, "algorithm != nullptr");
    authenticator_.reset(EVP_MAC_CTX_new(algorithm));
    // The context holds its own reference to the algorithm, so this one can go.
    EVP_MAC_free(algorithm);
}

bool ChaCha20Poly1305::SetKey(std::string_view key) {
    return key.size() == kKeySize && EVP_EncryptInit_ex(cipher_.get(), EVP_chacha20(), nullptr, BytesForOpenSSL(key), nullptr) == 1;
}

bool ChaCha20Poly1305::StartMessage(std::string_view nonce) {
    if (nonce.size() != kNonceSize) return false;
    // OpenSSL takes the counter and nonce as one 16-byte value. The first 8 bytes stay zero as the
    // block counter, and the nonce fills the last 8.
    unsigned char counter_and_nonce[16] = {};
    std::memcpy(counter_and_nonce + 8, nonce.data(), kNonceSize);
    // Only the counter and nonce change here; the key from SetKey stays in place.
    if (EVP_EncryptInit_ex(cipher_.get(), nullptr, nullptr, nullptr, counter_and_nonce) != 1) return false;
    unsigned char block[64] = {};
    int length = 0;
    // Encrypting 64 zero bytes gives the bare key stream of block 0 and moves the counter to 1.
    // The first 32 bytes become the authenticator's key.
    const bool is_ready = EVP_EncryptUpdate(cipher_.get(), block, &length, block, sizeof block) == 1 &&
                          EVP_MAC_init(authenticator_.get(), block, 32, nullptr) == 1;
    OPENSSL_cleanse(block, sizeof block);
    return is_ready;
}

bool ChaCha20Poly1305::ComputeTag(std::string_view associated_data, std::string_view ciphertext, unsigned char* tag) {
    for (const std::string_view part : {associated_data, ciphertext}) {
        unsigned char length[8];
        // The lengths go in as 8 bytes, lowest first: 300 becomes 2C 01 and six zeros.
        for (int i = 0; i < 8; ++i) length[i] = static_cast<unsigned char>(uint64_t(part.size()) >> (8 * i));
        if (EVP_MAC_update(authenticator_.get(), BytesForOpenSSL(part), part.size()) != 1 ||
            EVP_MAC_update(authenticator_.get(), length, sizeof length) != 1) {
            return false;
        }
    }
    size_t tag_length = 0;
    // The full 16 bytes are written, so the caller's buffer must hold them even though kTagSize is
    // 12.
    return EVP_MAC_final(authenticator_.get(), tag, &tag_length, 16) == 1;
}

bool ChaCha20Poly1305::Seal(std::string_view nonce, std::string_view associated_data, std::string_view plaintext, char* output) {
    int length = 0;
    unsigned char tag[16];
    if (!StartMessage(nonce) || EVP_EncryptUpdate(cipher_.get(), reinterpret_cast<unsigned char*>(output), &length,
                                                  BytesForOpenSSL(plaintext), int(plaintext.size())) != 1) {
        return false;
    }
    // The tag covers the ciphertext, so encryption has to come first.
    if (!ComputeTag(associated_data, {output, plaintext.size()}, tag)) return false;
    std::memcpy(output + plaintext.size(), tag, kTagSize);
    return true;
}

bool ChaCha20Poly1305::Open(std::string_view nonce, std::string_view associated_data, std::string_view ciphertext, char* output) {
    if (ciphertext.size() < kTagSize || !StartMessage(nonce)) return false;
    const std::string_view sent_tag = ciphertext.substr(ciphertext.size() - kTagSize);
    ciphertext.remove_suffix(kTagSize);
    unsigned char tag[16];
    // The tag is checked before anything is decrypted, so a mismatch leaves the output untouched.
    // The comparison takes the same time wherever the bytes differ.
    if (!ComputeTag(associated_data, ciphertext, tag) || CRYPTO_memcmp(tag, sent_tag.data(), kTagSize) != 0) return false;
    int length = 0;
    // The cipher XORs a key stream, so encrypting again decrypts.
    return EVP_EncryptUpdate(cipher_.get(), reinterpret_cast<unsigned char*>(output), &length, BytesForOpenSSL(ciphertext),
                             int(ciphertext.size())) == 1;
}

}  // namespace net

#pragma once
#include <openssl/evp.h>

#include <memory>
#include <string_view>

namespace net {

/// ChaCha20 with Poly1305 as it was before it became a standard: the nonce has 8 bytes and the block counter 64 bits, and the tag covers
/// the associated data, its length, the ciphertext and its length, without padding. Here only the first 12 bytes of the tag travel.
class ChaCha20Poly1305 {
public:
    static constexpr size_t kKeySize = 32, kNonceSize = 8, kTagSize = 12;

    ChaCha20Poly1305();
    bool SetKey(std::string_view key);
    // The output has room for the tag, or is shorter by it, and may not overlap the input.
    bool Seal(std::string_view nonce, std::string_view associated_data, std::string_view plaintext, char* output);
    bool Open(std::string_view nonce, std::string_view associated_data, std::string_view ciphertext, char* output);

private:
    template <class T, auto release>
    struct Releaser {
        void operator()(T* object) const { release(object); }
    };
    /// Leaves the cipher ready for the message, whose blocks count from 1: block 0 is the authenticator's key.
    bool StartMessage(std::string_view nonce);
    bool ComputeTag(std::string_view associated_data, std::string_view ciphertext, unsigned char* tag);

    std::unique_ptr<EVP_CIPHER_CTX, Releaser<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>> cipher_;
    std::unique_ptr<EVP_MAC_CTX, Releaser<EVP_MAC_CTX, EVP_MAC_CTX_free>> authenticator_;
};

}  // namespace net

/*
 * Implements the packet encrypters and decrypters that Create picks by tag. For AES-GCM and
 * ChaCha20-Poly1305, class templates check the lengths and build the nonce, and a small cipher
 * struct seals and opens. The key, and for AES-GCM the nonce prefix, must be set before the first
 * packet. The null pair has neither: it puts a 96-bit hash in front of the readable plaintext and
 * compares it on the way back. EncryptPacket and DecryptPacket set the output length only when
 * they succeed.
 */
#include "net/quic/crypto/packet_protection.h"

#include <cstring>

#include "net/crypto/aes_gcm.h"
#include "net/quic/crypto/chacha20_poly1305.h"
#include "net/quic/crypto/fnv_hash.h"
#include "net/quic/wire/quic_data_reader.h"
#include "net/quic/wire/quic_data_writer.h"
#include "net/runtime/logging.h"

namespace net {
namespace {

constexpr size_t kTagSize = 12;

// The templates below ask this of a cipher: the four constants, SetKey, Seal and Open. Seal and
// Open aren't told the size of the output, so their caller must check the room first.
struct Aes128GCM12 {
    static constexpr size_t kKeySize = 16, kNoncePrefixSize = 4;
    static constexpr const char* kName = "ECDHE-RSA-AES128-GCM-SHA256";
    static constexpr uint32_t kId = 0x0300C02F;

    bool SetKey(std::string_view bytes) {
        key = ImportAES128Key(bytes);
        return key != nullptr;
    }
    bool Seal(std::string_view nonce, std::string_view associated_data, std::string_view plaintext, char* output) {
        return key && Copy(AES128GCMEncrypt(key.get(), {nonce, associated_data, kTagSize}, plaintext), plaintext.size() + kTagSize, output);
    }
    // The ciphertext must have at least kTagSize bytes, or the unsigned subtraction wraps.
    // DecryptPacket sees to that.
    bool Open(std::string_view nonce, std::string_view associated_data, std::string_view ciphertext, char* output) {
        return key &&
               Copy(AES128GCMDecrypt(key.get(), {nonce, associated_data, kTagSize}, ciphertext), ciphertext.size() - kTagSize, output);
    }
    static bool Copy(const std::optional<std::string>& result, size_t expected_size, char* output) {
        // An empty result means that the AES call failed, as it does when the tag doesn't match.
        // Nothing is written to the output then.
        if (!result || result->size() != expected_size) return false;
        result->copy(output, expected_size);
        return true;
    }

    NSSSymmetricKey key;
};

// The key size, SetKey, Seal and Open come from the base. With no prefix, the nonce is the 8-byte
// packet number alone.
struct ChaCha20Poly1305With12ByteTag : ChaCha20Poly1305 {
    static constexpr size_t kNoncePrefixSize = 0;
    static constexpr const char* kName = "ECDHE-RSA-CHACHA20-POLY1305";
    static constexpr uint32_t kId = 0x0300CC13;
};

/// What both directions have in common. A packet's nonce is the prefix and its number.
template <class Cipher, class Interface>
class AeadProtection : public Interface {
public:
    bool SetKey(std::string_view key) override {
        // The length is checked before the cipher sees the key, and key_ changes only once the
        // cipher has taken it.
        if (key.size() != Cipher::kKeySize || !cipher_.SetKey(key)) return false;
        key_ = key;
        return true;
    }
    bool SetNoncePrefix(std::string_view prefix) override {
        if (prefix.size() != Cipher::kNoncePrefixSize) return false;
        nonce_prefix_ = prefix;
        return true;
    }
    std::string_view GetKey() const override { return key_; }
    std::string_view GetNoncePrefix() const override { return nonce_prefix_; }

protected:
    // The number follows the prefix, lowest byte first: prefix "pppp" and number 7 give 70707070
    // 0700000000000000, the 12 bytes of AES-GCM. A number used again with the same key would
    // repeat the nonce, and neither cipher withstands that.
    std::string Nonce(QuicSequenceNumber number) const {
        // The length follows the prefix that was set, not kNoncePrefixSize. AES-GCM without
        // SetNoncePrefix would get 8 bytes instead of 12.
        std::string nonce(nonce_prefix_.size() + sizeof number, '\0');
        QuicDataWriter writer(nonce.size(), nonce.data());
        writer.WriteBytes(nonce_prefix_);
        writer.WriteU64(number);
        return nonce;
    }
    Cipher cipher_;

private:
    // Own copies, as the setters get only views. GetKey and GetNoncePrefix return views into them,
    // which a later setter call may invalidate.
    std::string key_, nonce_prefix_;
};

template <class Cipher>
class AeadPacketEncrypter : public AeadProtection<Cipher, QuicEncrypter> {
public:
    bool EncryptPacket(QuicSequenceNumber number, std::string_view associated_data, std::string_view plaintext, char* output,
                       size_t* output_length, size_t max_output_length) override {
        // Must come before Seal, which writes 12 bytes more than the plaintext has: 100 become
        // 112.
        if (max_output_length < GetCiphertextSize(plaintext.size())) return false;
        if (!this->cipher_.Seal(this->Nonce(number), associated_data, plaintext, output)) return false;
        *output_length = GetCiphertextSize(plaintext.size());
        return true;
    }
    size_t GetKeySize() const override { return Cipher::kKeySize; }
    size_t GetNoncePrefixSize() const override { return Cipher::kNoncePrefixSize; }
    // The size must be at least 12, as the result is unsigned.
    size_t GetMaxPlaintextSize(size_t ciphertext_size) const override { return ciphertext_size - kTagSize; }
    size_t GetCiphertextSize(size_t plaintext_size) const override { return plaintext_size + kTagSize; }
};

template <class Cipher>
class AeadPacketDecrypter : public AeadProtection<Cipher, QuicDecrypter> {
public:
    bool DecryptPacket(QuicSequenceNumber number, std::string_view associated_data, std::string_view ciphertext, char* output,
                       size_t* output_length, size_t max_output_length) override {
        // The first test also guards the second: 11 - 12 would wrap to a huge number, and no room
        // would seem enough.
        if (ciphertext.size() < kTagSize || max_output_length < ciphertext.size() - kTagSize) return false;
        if (!this->cipher_.Open(this->Nonce(number), associated_data, ciphertext, output)) return false;
        *output_length = ciphertext.size() - kTagSize;
        return true;
    }
    const char* cipher_name() const override { return Cipher::kName; }
    uint32_t cipher_id() const override { return Cipher::kId; }
};

using Aes128GCM12Encrypter = AeadPacketEncrypter<Aes128GCM12>;
using Aes128GCM12Decrypter = AeadPacketDecrypter<Aes128GCM12>;
using ChaCha20Poly1305Encrypter = AeadPacketEncrypter<ChaCha20Poly1305With12ByteTag>;
using ChaCha20Poly1305Decrypter = AeadPacketDecrypter<ChaCha20Poly1305With12ByteTag>;

// Takes no key but the empty one and ignores the packet number, so a packet opens under any
// number. The hash involves no secret: whoever changes the bytes can compute a fitting one.
class NullEncrypter : public QuicEncrypter {
public:
    bool SetKey(std::string_view key) override { return key.empty(); }
    bool SetNoncePrefix(std::string_view prefix) override { return prefix.empty(); }
    bool EncryptPacket(QuicSequenceNumber, std::string_view associated_data, std::string_view plaintext, char* output,
                       size_t* output_length, size_t max_output_length) override {
        if (max_output_length < plaintext.size() + kTagSize) return false;
        // The hash runs over the associated data and then the plaintext. Its low 64 bits and the
        // next 32 are written, 8 + 4 = 12 bytes, and the top 32 are dropped.
        const QuicUint128 hash = Fnv1a128(associated_data, plaintext);
        QuicDataWriter writer(max_output_length, output);
        writer.WriteU64(uint64_t(hash));
        writer.WriteU32(uint32_t(hash >> 64));
        writer.WriteBytes(plaintext);
        *output_length = writer.length();
        return true;
    }
    size_t GetKeySize() const override { return 0; }
    size_t GetNoncePrefixSize() const override { return 0; }
    size_t GetMaxPlaintextSize(size_t ciphertext_size) const override { return ciphertext_size - kTagSize; }
    size_t GetCiphertextSize(size_t plaintext_size) const override { return plaintext_size + kTagSize; }
    std::string_view GetKey() const override { return {}; }
    std::string_view GetNoncePrefix() const override { return {}; }
};

class NullDecrypter : public QuicDecrypter {
public:
    bool SetKey(std::string_view key) override { return key.empty(); }
    bool SetNoncePrefix(std::string_view prefix) override { return prefix.empty(); }
    bool DecryptPacket(QuicSequenceNumber, std::string_view associated_data, std::string_view ciphertext, char* output,
                       size_t* output_length, size_t max_output_length) override {
        QuicDataReader reader(ciphertext);
        uint64_t low;
        uint32_t high;
        // A packet with fewer than 12 bytes fails here. One with exactly 12 has an empty
        // plaintext.
        if (!reader.ReadU64(&low) || !reader.ReadU32(&high)) return false;
        const std::string_view plaintext = reader.ReadRest();
        if (plaintext.size() > max_output_length) {
            LogError("Output buffer must be larger than the plaintext.");
            return false;
        }
        const QuicUint128 hash = Fnv1a128(associated_data, plaintext);
        // These are the 96 bits that NullEncrypter wrote, in the same order, so the two classes
        // can only change together.
        if (uint64_t(hash) != low || uint32_t(hash >> 64) != high) return false;
        // Copied only after the hash agreed, so a mismatch leaves the output untouched.
        plaintext.copy(output, plaintext.size());
        *output_length = plaintext.size();
        return true;
    }
    const char* cipher_name() const override { return "NULL"; }
    uint32_t cipher_id() const override { return 0; }
    std::string_view GetKey() const override { return {}; }
    std::string_view GetNoncePrefix() const override { return {}; }
};

}  // namespace

// QuicDecrypter::Create must know the same tags, or what one side seals the other can't open. No
// key is set here: an "AESG" object refuses packets until SetKey succeeds.
std::unique_ptr<QuicEncrypter> QuicEncrypter::Create(QuicTag algorithm) {
    switch (algorithm) {
        case "AESG"_tag:
            return std::make_unique<Aes128GCM12Encrypter>();
        case "CC12"_tag:
            return std::make_unique<ChaCha20Poly1305Encrypter>();
        case "NULN"_tag:
            return std::make_unique<NullEncrypter>();
    }
    LogRecord(kLogFatal) << "Unsupported algorithm: " << algorithm;
    return nullptr;
}

std::unique_ptr<QuicDecrypter> QuicDecrypter::Create(QuicTag algorithm) {
    switch (algorithm) {
        case "AESG"_tag:
            return std::make_unique<Aes128GCM12Decrypter>();
        case "CC12"_tag:
            return std::make_unique<ChaCha20Poly1305Decrypter>();
        case "NULN"_tag:
            return std::make_unique<NullDecrypter>();
    }
    LogRecord(kLogFatal) << "Unsupported algorithm: " << algorithm;
    return nullptr;
}

}  // namespace net

#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "net/quic/protocol/quic_protocol.h"

// What encrypts packets, and opens them. Before the handshake has made keys, "NULN" only finds damage. A tag of 12 bytes stands behind the
// encrypted bytes; "NULN" has it in front.

namespace net {

class QuicEncrypter {
public:
    virtual ~QuicEncrypter() = default;
    /// Of "AESG", "CC12" or "NULN".
    static std::unique_ptr<QuicEncrypter> Create(QuicTag algorithm);

    // False unless they are exactly as long as they must be.
    virtual bool SetKey(std::string_view key) = 0;
    virtual bool SetNoncePrefix(std::string_view prefix) = 0;
    /// Writes to the output, which may not overlap the plaintext. Never twice the same number with one key.
    virtual bool EncryptPacket(QuicSequenceNumber number, std::string_view associated_data, std::string_view plaintext, char* output,
                               size_t* output_length, size_t max_output_length) = 0;

    virtual size_t GetKeySize() const = 0;
    virtual size_t GetNoncePrefixSize() const = 0;
    virtual size_t GetMaxPlaintextSize(size_t ciphertext_size) const = 0;
    virtual size_t GetCiphertextSize(size_t plaintext_size) const = 0;
    virtual std::string_view GetKey() const = 0;
    virtual std::string_view GetNoncePrefix() const = 0;
};

class QuicDecrypter {
public:
    virtual ~QuicDecrypter() = default;
    static std::unique_ptr<QuicDecrypter> Create(QuicTag algorithm);

    virtual bool SetKey(std::string_view key) = 0;
    virtual bool SetNoncePrefix(std::string_view prefix) = 0;
    /// False when anybody has changed a bit of it.
    virtual bool DecryptPacket(QuicSequenceNumber number, std::string_view associated_data, std::string_view ciphertext, char* output,
                               size_t* output_length, size_t max_output_length) = 0;

    virtual const char* cipher_name() const = 0;  // as TLS would call it
    virtual uint32_t cipher_id() const = 0;
    virtual std::string_view GetKey() const = 0;
    virtual std::string_view GetNoncePrefix() const = 0;
};

}  // namespace net

#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "net/crypto/ec_private_key.h"
#include "net/quic/protocol/quic_tag.h"
#include "net/runtime/random.h"

namespace net {

/// One side's pair of keys. Both sides tell each other their public values, and each computes the same secret, which nobody else can.
class QuicKeyExchange {
public:
    virtual ~QuicKeyExchange() = default;
    /// Fresh keys for "C255" or "P256"; null for anything else.
    static std::unique_ptr<QuicKeyExchange> Create(QuicTag method, RandomSource* random);

    virtual std::unique_ptr<QuicKeyExchange> NewKeyPair(RandomSource* random) const = 0;  // of the same kind
    /// False, and no secret, when the peer's value is none that an honest peer would send.
    virtual bool ComputeSharedKey(std::string_view peer_public_value, std::string* shared_key) const = 0;
    virtual std::string_view PublicValue() const = 0;
    virtual QuicTag Tag() const = 0;
};

/// The function X25519: 32 bytes of a point, times 32 of a secret. All zeros for points that make no secret.
std::string Curve25519ScalarMult(std::string_view secret, std::string_view point);

class Curve25519KeyExchange : public QuicKeyExchange {
public:
    static std::string NewPrivateKey(RandomSource* random);
    static std::unique_ptr<Curve25519KeyExchange> New(std::string_view private_key);  // null unless it has 32 bytes

    std::unique_ptr<QuicKeyExchange> NewKeyPair(RandomSource* random) const override { return New(NewPrivateKey(random)); }
    bool ComputeSharedKey(std::string_view peer_public_value, std::string* shared_key) const override;
    std::string_view PublicValue() const override { return public_key_; }
    QuicTag Tag() const override { return "C255"_tag; }

private:
    explicit Curve25519KeyExchange(std::string_view private_key);
    const std::string private_key_, public_key_;
};

class P256EcdhExchange : public QuicKeyExchange {
public:
    // A key pair as bytes. Whoever has them has the key: they are for memory only, never for files or logs.
    static std::string NewPrivateKeyText();  // empty when there is no key to be had
    static std::unique_ptr<P256EcdhExchange> Create(std::string_view private_key_text);

    std::unique_ptr<QuicKeyExchange> NewKeyPair(RandomSource*) const override { return Create(NewPrivateKeyText()); }
    bool ComputeSharedKey(std::string_view peer_public_value, std::string* shared_key) const override;
    std::string_view PublicValue() const override { return public_value_; }
    QuicTag Tag() const override { return "P256"_tag; }

private:
    explicit P256EcdhExchange(std::unique_ptr<ECPrivateKey> key_pair);
    const std::unique_ptr<ECPrivateKey> key_pair_;
    const std::string public_value_;  // 4, then X and Y
};

}  // namespace net

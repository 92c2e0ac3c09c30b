#pragma once
#include <openssl/sha.h>

#include <memory>
#include <string>
#include <string_view>

#include "net/runtime/pickle.h"

namespace net {

/// SHA-256 of bytes that come piece by piece, whose state can be kept and taken up again. For bytes at hand: `dulm::sha256`.
class SecureHash {
public:
    enum Algorithm { SHA256 };
    static std::unique_ptr<SecureHash> Create(Algorithm algorithm);  // null for any other

    void Update(std::string_view input);
    std::string Finish(size_t length = SHA256_DIGEST_LENGTH);  // the first bytes of the digest

    void Serialize(Pickle& pickle) const;
    bool Deserialize(PickleReader& reader);  // false leaves it as it was

private:
    SecureHash();
    SHA256_CTX context_;
};

}  // namespace net

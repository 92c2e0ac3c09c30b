#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "platform/base/encoding.h"

namespace net {

enum HashValueTag : int32_t { HASH_VALUE_SHA1 = 0, HASH_VALUE_SHA256 = 1 };

/// The digest of a public key, by which chains, pins and policies name it.
struct HashValue {
    HashValueTag tag = HASH_VALUE_SHA1;
    std::string digest;  // 20 or 32 bytes

    std::string ToString() const { return (tag == HASH_VALUE_SHA1 ? "sha1/" : "sha256/") + dulm::base64FromBytes(digest); }
    friend bool operator==(const HashValue&, const HashValue&) = default;
};
using HashValueVector = std::vector<HashValue>;

}  // namespace net

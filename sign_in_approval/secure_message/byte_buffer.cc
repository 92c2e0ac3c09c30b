/*
 * Implements the joining, slicing, comparing and wiping of buffers that may hold secrets, leaving
 * the erasing itself to OpenSSL.
 */
#include "sign_in_approval/secure_message/byte_buffer.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstdint>

namespace dulm::sm {

void wipe(void* bytes, size_t size) { OPENSSL_cleanse(bytes, size); }

ByteBuffer ByteBuffer::Concat(std::string_view first, std::string_view second) {
    ByteBuffer both(first.size() + second.size());
    const auto middle = std::copy(first.begin(), first.end(), both.bytes_.begin());
    std::copy(second.begin(), second.end(), middle);
    return both;
}

std::optional<ByteBuffer> ByteBuffer::SubArray(size_t start, size_t length) const {
    if (length == 0) return ByteBuffer();
    // Subtracting from the end avoids the overflow that start + length could have. Of 10 bytes,
    // start 8 and length 3 give none, because only 2 remain.
    const size_t end = std::min<size_t>(size(), UINT32_MAX);
    if (start > end || length > end - start) return std::nullopt;
    return ByteBuffer(view().substr(start, length));
}

bool ByteBuffer::operator==(const ByteBuffer& other) const {
    return size() == other.size() && (empty() || CRYPTO_memcmp(data(), other.data(), size()) == 0);
}

}  // namespace dulm::sm

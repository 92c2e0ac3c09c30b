/*
 * Computes SHA-256 with an OpenSSL context and carries its state through a Pickle as a version, a
 * kind and a fixed block of 296 bytes. Deserialize reads these in the order in which Serialize
 * writes them, and touches the context only after all three are accepted. The kept form counts
 * bytes but OpenSSL counts bits, so both convert.
 */
#include "net/crypto/secure_hash.h"

#include <algorithm>
#include <cstring>

#include "net/runtime/logging.h"

// Only OpenSSL's older functions let one see the state between two pieces.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace net {

constexpr int32_t kStateVersion = 1;
constexpr const char* kStateKind = "NSS";

/// The state as files hold it, in the machine's byte order.
struct KeptSHA256 {
    uint8_t block[SHA256_CBLOCK];  // what has come of the next block
    uint8_t unused[192];
    uint32_t chaining[8];
    uint32_t byte_count_high, byte_count_low;
};
// 64 + 192 + 32 + 8 bytes. Another size or order of fields would make states already kept
// unreadable.
static_assert(sizeof(KeptSHA256) == 296);

std::unique_ptr<SecureHash> SecureHash::Create(Algorithm algorithm) {
    if (algorithm == SHA256) return std::unique_ptr<SecureHash>(new SecureHash);
    LogError("Not implemented reached in static crypto::SecureHash *crypto::SecureHash::Create(crypto::SecureHash::Algorithm)");
    return nullptr;
}

SecureHash::SecureHash() { SHA256_Init(&context_); }

void SecureHash::Update(std::string_view input) { SHA256_Update(&context_, input.data(), input.size()); }

std::string SecureHash::Finish(size_t length) {
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256_Final(reinterpret_cast<uint8_t*>(digest.data()), &context_);
    // A length above 32 simply gives the whole digest.
    return digest.substr(0, length);
}

void SecureHash::Serialize(Pickle& pickle) const {
    KeptSHA256 kept{};
    // Only the first num bytes of the block are pending input; the rest stays zero.
    std::memcpy(kept.block, context_.data, context_.num);
    std::copy(std::begin(context_.h), std::end(context_.h), kept.chaining);
    const uint64_t byte_count = (uint64_t(context_.Nh) << 32 | context_.Nl) / 8;
    kept.byte_count_high = uint32_t(byte_count >> 32);
    kept.byte_count_low = uint32_t(byte_count);

    pickle.WriteInt(kStateVersion);
    pickle.WriteString(kStateKind);
    pickle.WriteBytes({reinterpret_cast<const char*>(&kept), sizeof kept});
}

bool SecureHash::Deserialize(PickleReader& reader) {
    int32_t version = 0;
    std::string kind;
    std::string_view bytes;
    if (!reader.ReadInt(version) || version > kStateVersion || !reader.ReadString(kind) || kind != kStateKind ||
        !reader.ReadBytes(sizeof(KeptSHA256), bytes))
        return false;
    KeptSHA256 kept;
    std::memcpy(&kept, bytes.data(), sizeof kept);

    const uint64_t bit_count = (uint64_t(kept.byte_count_high) << 32 | kept.byte_count_low) * 8;
    std::copy(std::begin(kept.chaining), std::end(kept.chaining), context_.h);
    context_.Nh = uint32_t(bit_count >> 32);
    context_.Nl = uint32_t(bit_count);
    // The number of pending bytes isn't kept but follows from the count: 150 bytes leave 150 % 64
    // = 22. The high half can be ignored, as 2^32 is a multiple of 64.
    context_.num = kept.byte_count_low % SHA256_CBLOCK;
    std::memcpy(context_.data, kept.block, SHA256_CBLOCK);
    return true;
}

}  // namespace net

#pragma GCC diagnostic pop

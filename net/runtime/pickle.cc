/*
 * Builds and reads records of fields padded to four bytes. All writing ends in WriteBytes, which
 * grows the buffer and brings the size field up to date each time, and all reading ends in
 * ReadBytes, which does the bounds checks.
 */
#include "net/runtime/pickle.h"

#include <algorithm>
#include <cstring>

#include "net/runtime/logging.h"

namespace net {

constexpr size_t kCapacityUnit = 64;

static constexpr size_t RoundedUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

Pickle::Pickle(size_t header_size) : header_size_(RoundedUp(std::max<size_t>(header_size, 4), 4)) { Resize(kCapacityUnit); }

Pickle Pickle::ReadOnly(std::string_view bytes) {
    Pickle pickle;
    pickle.buffer_.clear();
    pickle.header_size_ = 0;
    // A view that isn't null marks the pickle as read-only for Bytes and WriteBytes, also when the
    // input is refused below.
    pickle.bytes_ = "";
    uint32_t payload_size;
    if (bytes.size() < sizeof payload_size) return pickle;
    std::memcpy(&payload_size, bytes.data(), sizeof payload_size);
    if (payload_size > bytes.size() - sizeof payload_size || (bytes.size() - payload_size) % 4) return pickle;
    pickle.bytes_ = bytes;
    // The header's size isn't stored but is what the payload leaves over: 24 bytes with a payload
    // of 16 have a header of 8.
    pickle.header_size_ = bytes.size() - payload_size;
    pickle.size_ = payload_size;
    return pickle;
}

void Pickle::Resize(size_t capacity) { buffer_.resize(header_size_ + RoundedUp(capacity, kCapacityUnit)); }

void Pickle::WriteBytes(std::string_view bytes) {
    Check(!bytes_.data(), "capacity_after_header_ != kCapacityReadOnly");
    const size_t size = size_ + RoundedUp(bytes.size(), 4), capacity = buffer_.size() - header_size_;
    Check(size <= UINT32_MAX, "the payload fits its size field");
    // Doubling keeps many small writes from copying the buffer each time.
    if (size > capacity) Resize(std::max(2 * capacity, size));
    bytes.copy(buffer_.data() + header_size_ + size_, bytes.size());  // what follows is zero already
    size_ = size;
    const uint32_t payload_size = uint32_t(size);
    std::memcpy(buffer_.data(), &payload_size, sizeof payload_size);
}

void Pickle::WriteString(std::string_view bytes) {
    Check(bytes.size() <= INT32_MAX, "a string fits its length field");
    WriteInt(int32_t(bytes.size()));
    WriteBytes(bytes);
}

bool PickleReader::ReadBytes(int64_t count, std::string_view& bytes) {
    if (count < 0 || size_t(count) > rest_.size()) {
        // Dropping the rest makes each later read that needs a byte fail too.
        rest_ = rest_.substr(rest_.size());
        return false;
    }
    bytes = rest_.substr(0, count);
    // The last field may lack its padding: with 5 bytes left, a field of 5 would skip 8.
    rest_.remove_prefix(std::min(RoundedUp(count, 4), rest_.size()));
    return true;
}

bool PickleReader::ReadBool(bool& value) {
    std::string_view byte;
    if (!ReadBytes(1, byte)) return false;
    value = byte[0] != 0;
    return true;
}

bool PickleReader::ReadData(std::string_view& bytes) {
    // Cleared first, so that a failure leaves no old view behind; ReadString leaves its text
    // untouched instead.
    bytes = {};
    int32_t size;
    return ReadInt(size) && ReadBytes(size, bytes);
}

bool PickleReader::ReadString(std::string& text) {
    std::string_view bytes;
    if (!ReadData(bytes)) return false;
    text = bytes;
    return true;
}

}  // namespace net

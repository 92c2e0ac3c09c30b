/*
 * Gathers written bytes in one vector that stands for a stretch of the stream from start_ on.
 * Write checks no limit, so FitsWrite has to agree first; it may raise capacity_, which is a
 * budget agreed with the backend and not the size of the vector. Reset empties the buffer for the
 * next stretch, and the destructor returns what was reserved.
 */
#include "net/disk_cache/blockfile/stream_buffer.h"

#include "net/disk_cache/blockfile/backend_impl.h"

namespace net {

constexpr int64_t kSmallestGrowth = 65536;
constexpr int64_t kLargestTailBuffer = 1 << 20;
constexpr int64_t kLargestStreamBuffer = kLargestTailBuffer * 6 / 5;

StreamBuffer::~StreamBuffer() { ReleaseGrowth(); }

void StreamBuffer::ReleaseGrowth() {
    // The first kLargestBlockCell bytes were never reserved, so they aren't given back either;
    // without growth this releases 0.
    backend_.ReleaseBufferBytes(capacity_ - kLargestBlockCell);
    capacity_ = kLargestBlockCell;
}

bool StreamBuffer::Grow(int64_t required, int64_t limit) {
    if (required <= capacity_) return true;
    if (required > limit) return false;
    // At least doubles, so that many small writes ask the backend rarely: 100000 bytes that must
    // hold 110000 become 200000, if the limit allows.
    const int64_t growth = std::max({required - capacity_, kSmallestGrowth, capacity_});
    const int64_t new_capacity = std::min(capacity_ + growth, limit);
    // A refusal is remembered until Reset, which then gives up the grown capacity instead of
    // keeping it for reuse.
    is_growth_allowed_ = backend_.ReserveBufferBytes(capacity_, new_capacity);
    if (is_growth_allowed_) capacity_ = new_capacity;
    return is_growth_allowed_;
}

bool StreamBuffer::FitsWrite(int64_t offset, int64_t length) {
    if (offset < start_) return false;
    if (offset + length <= capacity_) return true;
    // Write will let the empty buffer begin at this offset, so only the length needs room. Both
    // methods must test the same condition.
    if (data_.empty() && offset >= kLargestBlockCell) return Grow(length, kLargestTailBuffer);
    return Grow(offset - start_ + length, kLargestStreamBuffer);
}

void StreamBuffer::Write(int32_t offset, const char* bytes, int32_t length) {
    if (data_.empty() && offset >= kLargestBlockCell) start_ = offset;
    const size_t begin = size_t(offset - start_), end = begin + size_t(length);
    // Growing also fills a gap between the old end and this write with zeros.
    if (data_.size() < end) data_.resize(end);
    std::copy_n(bytes, length, data_.begin() + ptrdiff_t(begin));
}

bool StreamBuffer::ServesRead(int32_t eof, int32_t offset, int32_t length) const {
    return eof == 0 || (offset >= start_ && int64_t(offset) + length <= end());
}

int32_t StreamBuffer::Read(int32_t offset, char* bytes, int32_t length) const {
    // With a start of 100000, a read of 20 bytes at 99990 gets 10 zeros, then up to 10 bytes from
    // the front of the data.
    const int32_t zeros = std::clamp(start_ - offset, 0, length);
    std::fill_n(bytes, zeros, 0);
    const int32_t begin = offset + zeros - start_, count = std::min(length - zeros, size() - begin);
    if (count <= 0) return zeros;
    std::copy_n(data_.begin() + begin, count, bytes + zeros);
    return zeros + count;
}

void StreamBuffer::Truncate(int32_t offset) {
    if (size() >= offset - start_) data_.resize(size_t(offset - start_));
}

void StreamBuffer::Reset() {
    if (!is_growth_allowed_) ReleaseGrowth();
    is_growth_allowed_ = true;
    start_ = 0;
    data_.clear();
}

}  // namespace net

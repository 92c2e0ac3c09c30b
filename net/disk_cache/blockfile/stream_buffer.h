#pragma once
#include <vector>

#include "net/disk_cache/blockfile/disk_format.h"

namespace net {

class BackendImpl;

/// The part of a stream that isn't written to the disk yet: small writes gather here. It begins at the stream's start, or at the first
/// write when that lies beyond what a block cell holds. Its memory counts against the cache's budget.
class StreamBuffer {
public:
    explicit StreamBuffer(BackendImpl& backend) : backend_(backend) {}
    ~StreamBuffer();
    StreamBuffer(const StreamBuffer&) = delete;

    int32_t start() const { return start_; }
    int32_t size() const { return int32_t(data_.size()); }
    int32_t end() const { return start_ + size(); }
    const char* data() const { return data_.data(); }

    bool FitsWrite(int64_t offset, int64_t length);  // it grows for that, if it may
    void Write(int32_t offset, const char* bytes, int32_t length);

    /// Whether a read needs nothing that is on the disk only. `eof` is how much lies there.
    bool ServesRead(int32_t eof, int32_t offset, int32_t length) const;
    int32_t Read(int32_t offset, char* bytes, int32_t length) const;  // zeros in front of the start

    void Truncate(int32_t offset);
    void Reset();

private:
    bool Grow(int64_t required, int64_t limit);
    void ReleaseGrowth();

    BackendImpl& backend_;
    int32_t start_ = 0;
    std::vector<char> data_;
    int64_t capacity_ = kLargestBlockCell;
    bool is_growth_allowed_ = true;
};

}  // namespace net

#pragma once
#include <vector>

#include "platform/storage/input_stream.h"

namespace dulm {

/// Reads blocks of bytes one after the other as one stream, without joining them. It can be moved to any offset, and has
/// nothing to wait for.
class BVKGatherInputStream : public NSInputStream {
public:
    explicit BVKGatherInputStream(std::vector<Data> blocks) : blocks_(std::move(blocks)) {}

    void open() override;
    int64_t read(void* into, size_t atMost) override;
    bool hasBytesAvailable() override { return true; }  // only a read can tell
    void close() override { status_ = Closed; }

    int64_t absoluteOffset() const;
    void setAbsoluteOffset(int64_t offset);  // before the beginning: the beginning; beyond the end: the end

    enum Status { NotOpen = 0, Open = 2, AtEnd = 5, Closed = 6 };
    Status streamStatus() const { return status_; }

private:
    const std::vector<Data> blocks_;
    size_t block_ = 0, offset_ = 0;  // in that block
    Status status_ = NotOpen;
};

}  // namespace dulm

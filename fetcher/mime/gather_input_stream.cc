/*
 * Serves a list of blocks as one stream by keeping a block number and an offset in that block,
 * which reading moves on and seeking recomputes from the start.
 */
#include "fetcher/mime/gather_input_stream.h"

#include <cstring>

namespace dulm {

void BVKGatherInputStream::open() {
    block_ = offset_ = 0;
    status_ = Open;
}

int64_t BVKGatherInputStream::read(void* into, size_t atMost) {
    size_t copied = 0;
    while (copied < atMost && block_ < blocks_.size()) {
        const Data piece = blocks_[block_].subdata(offset_, atMost - copied);
        if (!piece.empty()) std::memcpy(static_cast<char*>(into) + copied, piece.bytes(), piece.size());
        copied += piece.size();
        offset_ += piece.size();
        if (offset_ < blocks_[block_].size()) continue;
        ++block_;
        offset_ = 0;
    }
    // Set by the read that takes the last byte, not by the one after it.
    if (block_ >= blocks_.size()) status_ = AtEnd;
    return int64_t(copied);
}

int64_t BVKGatherInputStream::absoluteOffset() const {
    size_t before = 0;
    for (size_t i = 0; i < block_; ++i) before += blocks_[i].size();
    return int64_t(before + offset_);
}

void BVKGatherInputStream::setAbsoluteOffset(int64_t offset) {
    offset_ = size_t(std::max<int64_t>(offset, 0));
    // With blocks of 2, 0 and 3 bytes, offset 2 lands at the start of the third; 7 runs out of
    // blocks and becomes 5.
    for (block_ = 0; block_ < blocks_.size() && offset_ >= blocks_[block_].size(); ++block_) offset_ -= blocks_[block_].size();
    if (block_ == blocks_.size()) offset_ = 0;
}

}  // namespace dulm

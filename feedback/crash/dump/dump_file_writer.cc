/*
 * Gives out places by moving a counter and fills them with pwrite, so a block can refer to another
 * before either is written. Of the two sizes, allocated_ is the end of the blocks and fileSize_
 * that of the file, which grows ahead of them. The destructor cuts off the surplus.
 */
#include "feedback/crash/dump/dump_file_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include "feedback/crash/dump/page_arena.h"
#include "platform/base/text.h"
#include "platform/system/process_info.h"

namespace dulm::quemba_shunwick {

DumpFileWriter::~DumpFileWriter() {
    if (file_ < 0) return;
    std::ignore = ftruncate(file_, off_t(allocated_));
    close(file_);
}

bool DumpFileWriter::open(const char* path) {
    file_ = ::open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    return file_ >= 0;
}

std::optional<minidump::Location> DumpFileWriter::allocate(size_t size) {
    const size_t aligned = roundedUp(size, 8);
    if (size > UINT32_MAX || allocated_ + aligned > UINT32_MAX) return std::nullopt;
    if (allocated_ + aligned > fileSize_) {
        // The first allocate(10) takes 16 bytes and returns size 10 at offset 0; the file grows by
        // a whole page, which serves later blocks.
        const size_t grown = fileSize_ + std::max(pageSize(), aligned);
        if (ftruncate(file_, off_t(grown)) != 0) return std::nullopt;
        fileSize_ = grown;
    }
    return minidump::Location{uint32_t(size), uint32_t(std::exchange(allocated_, allocated_ + aligned))};
}

bool DumpFileWriter::copy(size_t offset, const void* bytes, size_t size) {
    return offset + size <= fileSize_ && pwrite(file_, bytes, size, off_t(offset)) == ssize_t(size);
}

std::optional<minidump::Location> DumpFileWriter::writeString(std::string_view text) {
    // UTF-16 never needs more units than UTF-8 has bytes; one more is for the closing zero.
    const auto place = allocate(sizeof(uint32_t) + sizeof(char16_t) * (text.size() + 1));
    if (!place) return std::nullopt;
    uint32_t length = 0;
    const auto put = [&](char32_t unit) {
        return copy(place->offset + sizeof length + std::exchange(length, length + sizeof(char16_t)), char16_t(unit));
    };
    for (size_t at = 0; at < text.size();) {
        const char32_t point = nextCodePoint(text, at);
        if (point == invalidCodePoint) return std::nullopt;
        // 0x1F600 becomes 0xD83D and 0xDE00.
        const bool isWritten = point < 0x10000 ? put(point) : put(0xD800 + ((point - 0x10000) >> 10)) && put(0xDC00 + (point & 0x3FF));
        if (!isWritten) return std::nullopt;
    }
    return copy(place->offset, length) ? place : std::nullopt;
}

}  // namespace dulm::quemba_shunwick

#pragma once
#include <optional>
#include <string_view>

#include "feedback/crash/dump/minidump_format.h"

namespace dulm::quemba_shunwick {

/// A new file, for its owner's eyes only, in which blocks are first given a place and then filled, in any order. Uses no heap.
class DumpFileWriter {
public:
    DumpFileWriter() = default;
    DumpFileWriter(const DumpFileWriter&) = delete;
    ~DumpFileWriter();  // cuts the file to what was allocated

    bool open(const char* path);                              // fails when there is such a file
    std::optional<minidump::Location> allocate(size_t size);  // zeros, at the next multiple of 8
    bool copy(size_t offset, const void* bytes, size_t size);
    std::optional<minidump::Location> writeString(std::string_view text);  // as UTF-16; fails for what isn't UTF-8

    template <class Record>
    bool copy(size_t offset, const Record& record) {
        return copy(offset, &record, sizeof record);
    }
    template <class Record>
    std::optional<minidump::Location> append(const Record& record) {
        const auto place = allocate(sizeof record);
        return place && copy(place->offset, record) ? place : std::nullopt;
    }

private:
    int file_ = -1;
    size_t allocated_ = 0, fileSize_ = 0;
};

}  // namespace dulm::quemba_shunwick

#pragma once
#include <cstdint>
#include <fstream>
#include <string>

namespace dulm::quemba_shunwick {

/// Reads a minidump by offsets, as a server would: it knows none of the writer's records.
struct DumpReader {
    std::string bytes;
    static DumpReader ofFile(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        return {std::string(std::istreambuf_iterator<char>(file), {})};
    }

    uint64_t number(size_t offset, size_t size) const {
        uint64_t value = 0;
        bytes.copy(reinterpret_cast<char*>(&value), size, offset);
        return value;
    }
    uint32_t u32(size_t offset) const { return uint32_t(number(offset, 4)); }
    uint64_t u64(size_t offset) const { return number(offset, 8); }
    DumpReader at(const DumpReader& record, size_t location) const {
        return {bytes.substr(record.u32(location + 4), record.u32(location))};
    }
    DumpReader stream(uint32_t type) const {  // empty when there is none
        for (size_t index = 0; index < u32(8); ++index)
            if (const size_t entry = u32(12) + 12 * index; u32(entry) == type) return at(*this, entry + 4);
        return {};
    }
    DumpReader item(size_t index, size_t size) const { return {bytes.substr(8 + index * size, size)}; }  // of a list
    std::u16string text(size_t offset) const {
        std::u16string units;
        for (size_t at = 0; at < u32(offset); at += 2) units += char16_t(number(offset + 4 + at, 2));
        return units;
    }
};

}  // namespace dulm::quemba_shunwick

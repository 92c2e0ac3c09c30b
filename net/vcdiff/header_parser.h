#pragma once
#include <string>

#include "net/vcdiff/chunk.h"

namespace net::vcdiff {

/// Reads the fields of a header one after the other. The first that fails decides the result; the later ones are 0.
class VCDiffHeaderParser {
public:
    explicit VCDiffHeaderParser(std::span<const uint8_t> data) : chunk_(data) {}

    uint8_t ParseByte();
    uint32_t ParseInt32(const std::string& description);
    uint32_t ParseUInt32(const std::string& description);

    int Result() const { return result_; }
    size_t ParsedSize() const { return chunk_.ParsedSize(); }

private:
    int64_t ParseNumber(int64_t (*read)(VCDiffChunk&), const std::string& description);

    VCDiffChunk chunk_;
    int result_ = kSuccess;
};

}  // namespace net::vcdiff

/*
 * Reads header fields in order from one chunk, keeping the first failure in a shared result that
 * turns every later read into a 0 without moving the position.
 */
#include "net/vcdiff/header_parser.h"

#include "net/runtime/logging.h"

namespace net::vcdiff {

uint8_t VCDiffHeaderParser::ParseByte() {
    if (result_ == kSuccess && chunk_.Empty()) result_ = kEndOfData;
    if (result_ != kSuccess) return 0;
    const uint8_t byte = chunk_.Unparsed().front();
    chunk_.Advance(1);
    return byte;
}

uint32_t VCDiffHeaderParser::ParseInt32(const std::string& description) {
    return uint32_t(ParseNumber(ReadBigEndianVarint32, description));
}

uint32_t VCDiffHeaderParser::ParseUInt32(const std::string& description) {
    // Read as 64 bits first, so that 4294967296 is refused instead of being cut to 0.
    const int64_t value = ParseNumber(ReadBigEndianVarint64, description);
    if (value <= UINT32_MAX) return uint32_t(value);
    LogError("Value of " + description + "(" + std::to_string(value) + ") is too large for unsigned 32-bit integer");
    result_ = kError;
    return 0;
}

int64_t VCDiffHeaderParser::ParseNumber(int64_t (*read)(VCDiffChunk&), const std::string& description) {
    if (result_ != kSuccess) return 0;
    const int64_t value = read(chunk_);
    if (value >= 0) return value;
    if (value == kError) LogError("Expected " + description + "; found invalid variable-length integer");
    // A negative value is itself the result code; running out of bytes is passed on without a log
    // line.
    result_ = int(value);
    return 0;
}

}  // namespace net::vcdiff

#pragma once
#include <cstdint>

namespace net::webp {

/// What every decoding operation answers.
enum class DecodeStatus : int32_t {
    kOk,
    kNoMemory,     // an allocation failed or was too large
    kBadArgument,  // options or an output buffer that don't fit the picture
    kCorruptData,
    kUnsupported,  // valid data that this decoder does not handle
    kPaused,       // goes on when more data has come
    kAborted,
    kNeedMoreData,  // the data ends before the item being read
};

}  // namespace net::webp

#pragma once
#include <cstdint>
#include <string_view>

namespace net {

/// The size in front of a chunk, without extensions and line end: hexadecimal digits, then perhaps spaces, and nothing else. What a proxy
/// might read differently is refused, and the size stays as it is.
bool ParseChunkSize(std::string_view text, int32_t& size);

}  // namespace net

#pragma once
#include "foundation/data/string_encoding.h"

namespace dulm {

// Bytes as text, and back, as containers ask for it.

using TAGBVKStringEncoding = BVKStringEncoding;

inline constexpr const char* TAGIllegalArgumentException = "IllegalArgumentException";

namespace TAGBase16 {
std::string encode(const Data& data);  // in capitals
Data decode(std::string_view text);    // raises TAGIllegalArgumentException
}  // namespace TAGBase16

/// Stricter than platform/base/encoding.h: white space and bits left over make a text invalid. Padding may always be missing.
namespace TAGBase64Encoder {
std::string encode(const Data& data, bool noPadding);
std::string encodeWebSafe(const Data& data, bool noPadding);
std::optional<Data> decode(std::string_view text);
std::optional<Data> decodeWebSafe(std::string_view text);
}  // namespace TAGBase64Encoder

}  // namespace dulm

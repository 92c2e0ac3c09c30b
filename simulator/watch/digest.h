#pragma once
#include "platform/system/security.h"

#include "platform/base/encoding.h"

namespace dulm::watch {

/// The name of a message or an asset: its SHA-1 in 27 characters.
inline std::string digestOf(std::string_view bytes) { return base64FromBytes(sha1(bytes), Base64::webSafe, Padding::without); }

}  // namespace dulm::watch

#pragma once
#include "platform/base/data.h"
#include "platform/system/security.h"

namespace dulm {

/// The 20 bytes by which messages and assets are named.
inline Data SHA1Hash(const Data& data) { return Data(sha1(data.view())); }

}  // namespace dulm

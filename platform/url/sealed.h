#pragma once
#include <optional>

#include "platform/base/data.h"

namespace dulm {

/// Bytes that only this program can read again, for what it leaves on the disk.
std::optional<Data> sealedForThisPhone(const Data& bytes);
std::optional<Data> unsealedForThisPhone(const Data& sealed);

}  // namespace dulm

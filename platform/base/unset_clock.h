#pragma once
#include "platform/base/date.h"

namespace dulm {

/// What is dated earlier was dated before somebody set the clock, for this phone is newer. It says nothing about how old a thing is.
inline constexpr Date firstLikelyDate = Date::since1970(1'388'534'400);

}  // namespace dulm

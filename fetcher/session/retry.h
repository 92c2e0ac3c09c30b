#pragma once

namespace dulm {

// What all fetchers' back-off has in common.

inline constexpr double defaultRetryFactor = 2;
inline constexpr double ceilingsUntilGivingUp = 3;  // of the longest interval

}  // namespace dulm

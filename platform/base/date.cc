/*
 * Turns seconds into a Duration, with limits because casting an out-of-range double is undefined.
 */
#include "platform/base/date.h"

namespace dulm {

Duration durationFromSeconds(double seconds) {
    const double nanoseconds = seconds * 1e9;
    // Negated so that NaN lands here too.
    if (!(nanoseconds < 9.2e18)) return Duration::max();
    if (nanoseconds < -9.2e18) return Duration::min();
    return Duration(int64_t(nanoseconds));
}

}  // namespace dulm

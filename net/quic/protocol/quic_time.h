#pragma once
#include <limits>

#include "net/runtime/time.h"

namespace net {

// What QUIC measures in. A time of 0 isn't set.
using QuicTime = TimeTicks;
using QuicTimeDelta = Duration;

/// Longer than any wait. It can still be added to any time.
constexpr QuicTimeDelta kInfiniteSpan = Duration::Microseconds(std::numeric_limits<int64_t>::max() / 10);

/// Cut towards zero to whole microseconds.
constexpr QuicTimeDelta ScaleSpan(QuicTimeDelta span, double factor) {
    return Duration::Microseconds(int64_t(double(span.InMicroseconds()) * factor));
}

/// A bandwidth, in whole bits per second.
class QuicBitRate {
public:
    constexpr QuicBitRate() = default;
    static constexpr QuicBitRate FromBytesPerSecond(int64_t bytes) { return QuicBitRate(bytes * 8); }
    /// 0 when the span is.
    static constexpr QuicBitRate FromBytesAndSpan(uint64_t bytes, QuicTimeDelta span) {
        return QuicBitRate(span == QuicTimeDelta() ? 0 : int64_t(bytes * 1000000 / uint64_t(span.InMicroseconds()) * 8));
    }

    constexpr int64_t ToBitsPerSecond() const { return bits_per_second_; }
    constexpr int64_t ToBytesPerPeriod(QuicTimeDelta period) const { return bits_per_second_ / 8 * period.InMicroseconds() / 1000000; }
    constexpr QuicBitRate Scale(float factor) const { return QuicBitRate(int64_t(float(bits_per_second_) * factor)); }
    /// How long these bytes take; no time at all when the rate is 0.
    constexpr QuicTimeDelta TransferTime(uint64_t bytes) const {
        return Duration::Microseconds(bits_per_second_ == 0 ? 0 : int64_t(bytes * 8000000 / uint64_t(bits_per_second_)));
    }
    constexpr bool IsZero() const { return bits_per_second_ == 0; }

    friend constexpr auto operator<=>(QuicBitRate, QuicBitRate) = default;

private:
    explicit constexpr QuicBitRate(int64_t bits_per_second) : bits_per_second_(bits_per_second) {}
    int64_t bits_per_second_ = 0;
};

/// Where a connection reads the time. Tests put a clock of their own in its place.
class QuicClock {
public:
    virtual ~QuicClock() = default;
    virtual QuicTime ApproximateTime() const { return PreciseTime(); }  // for alarms and timestamps
    virtual QuicTime PreciseTime() const { return TimeTicks::Now(); }   // for what is measured
    virtual int64_t WallNow() const { return Time::Now().ToUnixSeconds(); }
};

}  // namespace net

/*
 * Holds what transports share: closing with a report to the delegate, and the inactivity timeout.
 * Progress only moves a deadline, which one repeating timer compares with the clock every second.
 */
#include "voice/speech/transport.h"

namespace dulm {

constexpr Duration transportInactivityLimit = 300s;
constexpr Duration transportCheckInterval = 1s;

void PNTTransport::disconnectWithError(const PNTError& error) {
    // The delegate may drop the last reference during its call, so this one keeps the object until
    // the method returns.
    const auto alive = strong(this);
    disconnect();
    if (const auto listener = delegate()) listener->transportDidCloseWithError(*this, error);
}

void PNTTransport::restartTimeout() {
    timeoutDate_ = Process::current().engine.now() + transportInactivityLimit;
    if (timeoutTimer_) return;
    timeoutTimer_ = RunLoop::current().after(transportCheckInterval, weakly(this, [this] { checkForTimeout(); }), transportCheckInterval);
}

void PNTTransport::cancelTimeout() {
    if (timeoutTimer_) std::exchange(timeoutTimer_, nullptr)->invalidate();
}

void PNTTransport::checkForTimeout() {
    if (timeoutDate_ > Process::current().engine.now()) return;
    disconnectWithError(PNTError::errorWithType(PNTErrorTypeNetwork, "Connection timed out."));
    cancelTimeout();
}

}  // namespace dulm

/*
 * Runs a repeating timer just while there is a block, a mode and no pause; each change of these
 * goes through updateTimer().
 */
#include "platform/ui/display_link.h"

namespace dulm {

void CADisplayLink::start(LoopMode mode) {
    livesOn(mainQueue());
    if (!mode_) mode_ = mode;
    updateTimer();
}

void CADisplayLink::setPaused(bool paused) {
    paused_ = paused;
    updateTimer();
}

void CADisplayLink::invalidate() {
    block_ = nullptr;
    updateTimer();
}

void CADisplayLink::updateTimer() {
    if (!block_ || !mode_ || paused_) {
        if (auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
        return;
    }
    if (timer_) return;
    const auto tick = [this, alive = strong(this)] {
        timestamp_ = CACurrentMediaTime();
        // The copy keeps the block alive if it calls invalidate(), which empties block_ while it
        // runs.
        if (const auto block = block_) block(*this);
    };
    timer_ = RunLoop::current().after(frame, tick, frame, *mode_);
}

}  // namespace dulm

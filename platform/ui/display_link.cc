#include "platform/ui/display_link.h"

namespace dulm {

void CADisplayLink::start() {
    livesOn(mainQueue());
    if (timer_ || !block_) return;
    timer_ = mainQueue()->after(
        frame,
        [this, alive = strong(this)] {
            timestamp_ = CACurrentMediaTime();
            if (const auto block = block_) block(*this);
        },
        frame);
}

void CADisplayLink::invalidate() {
    block_ = nullptr;
    if (auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

}  // namespace dulm

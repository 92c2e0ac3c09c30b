#pragma once
#include "platform/dispatch/process.h"
#include "platform/ui/animation.h"

namespace dulm {

/// Calls before every new picture of the screen, also while something scrolls, until it is invalidated. Holds what the block
/// holds until then. Main thread.
class CADisplayLink : public NSObject {
public:
    static constexpr Duration frame = Duration(1s) / 60;

    explicit CADisplayLink(std::function<void(CADisplayLink&)> block) : block_(std::move(block)) {}
    void start();  // the first call comes with the next picture
    void invalidate();
    double timestamp() const { return timestamp_; }     // of this picture
    double duration() const { return seconds(frame); }  // until the next one

private:
    std::function<void(CADisplayLink&)> block_;
    std::shared_ptr<Timer> timer_;
    double timestamp_ = 0;
};

}  // namespace dulm

#pragma once
#include "platform/dispatch/process.h"
#include "platform/ui/animation.h"

namespace dulm {

/// Calls before every new picture of the screen until it is invalidated. Holds what the block holds until then. Main thread.
class CADisplayLink : public NSObject {
public:
    static constexpr Duration frame = Duration(1s) / 60;

    explicit CADisplayLink(std::function<void(CADisplayLink&)> block) : block_(std::move(block)) {}
    /// The first call comes with the next picture. In the default mode there are none while the user drags something.
    void start(LoopMode mode = LoopMode::Common);
    bool isPaused() const { return paused_; }
    void setPaused(bool paused);  // a paused link wakes nobody, and lives only as long as somebody holds it
    void invalidate();
    double timestamp() const { return timestamp_; }     // of this picture
    double duration() const { return seconds(frame); }  // until the next one

private:
    void updateTimer();
    std::function<void(CADisplayLink&)> block_;
    std::optional<LoopMode> mode_;  // once it is started
    std::shared_ptr<Timer> timer_;
    bool paused_ = false;
    double timestamp_ = 0;
};

}  // namespace dulm

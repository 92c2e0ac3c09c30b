#pragma once
#include "platform/dispatch/process.h"
#include "platform/ui/touch_screen.h"

namespace dulm {

/// Plays a finger after what a mouse does. Points are the screen's. Main thread.
class MouseFinger : public NSObject {
public:
    void press(CGPoint at);
    void move(CGPoint to);
    void release();
    /// A finger that drags as long as the wheel turns, and is then called off, so that it taps nothing. Above 0: further down the page.
    void turnWheel(CGPoint at, int clicks);

private:
    void endWheel();
    std::shared_ptr<UITouch> pressed_, wheeled_;
    CGPoint wheeledTo_;
    std::shared_ptr<Timer> wheelRests_;
};

}  // namespace dulm

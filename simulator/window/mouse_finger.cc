#include "simulator/window/mouse_finger.h"

#include "platform/ui/keyboard.h"

namespace dulm {

constexpr double pointsPerWheelClick = 40;
constexpr Duration wheelRestsAfter = 200ms;

void MouseFinger::press(CGPoint at) {
    endWheel();
    release();
    pressed_ = UITouchScreen::current().down(at);
}

void MouseFinger::move(CGPoint to) { UITouchScreen::current().move(pressed_, to); }
void MouseFinger::release() { UITouchScreen::current().up(std::exchange(pressed_, nullptr)); }

void MouseFinger::turnWheel(CGPoint at, int clicks) {
    UITouchScreen& screen = UITouchScreen::current();
    if (pressed_ || UIKeyboard::current().frame().contains(at)) return;
    if (!wheeled_) {
        wheeled_ = screen.down(at);
        wheeledTo_ = at;
    }
    for (int half = 0; half < 2; ++half) {  // the first move only begins the drag
        wheeledTo_.y -= clicks * pointsPerWheelClick / 2;
        screen.move(wheeled_, wheeledTo_);
    }
    if (wheelRests_) wheelRests_->invalidate();
    wheelRests_ = mainQueue()->after(wheelRestsAfter, weakly(this, [this] { endWheel(); }));
}

void MouseFinger::endWheel() { UITouchScreen::current().cancel(std::exchange(wheeled_, nullptr)); }

}  // namespace dulm

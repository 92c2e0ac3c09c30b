#include "simulator/window/mouse_finger.h"

#include "platform/ui/keyboard.h"

namespace dulm {

constexpr double pointsPerWheelClick = 39;  // 40 drag a sheet away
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
    const int moves = wheeled_ ? 1 : 2;  // the first one only begins the drag
    if (!wheeled_) {
        wheeled_ = screen.down(at);
        wheeledTo_ = at;
    }
    for (int i = 0; i < moves; ++i) {
        wheeledTo_.y -= clicks * pointsPerWheelClick;
        screen.move(wheeled_, wheeledTo_);
    }
    if (wheelRests_) wheelRests_->invalidate();
    wheelRests_ = mainQueue()->after(wheelRestsAfter, weakly(this, [this] { endWheel(); }));
}

void MouseFinger::endWheel() { UITouchScreen::current().cancel(std::exchange(wheeled_, nullptr)); }

}  // namespace dulm

#pragma once
#include "platform/ui/keyboard.h"
#include "platform/ui/touch_screen.h"

namespace dulm {

/// The phone's user, for tests: every touch takes its time, and the world goes on meanwhile. Points are the screen's.
///
///     User user;
///     user.tap("Connect");
///     user.drag({180, 500}, {180, 100});
class User {
public:
    /// The front-most visible view with that accessibility label or identifier; null when there is none. A name that ends with "…" is the
    /// beginning of one.
    std::shared_ptr<UIView> find(const std::string& name) const;

    void tap(CGPoint point) { press(point, 50ms); }
    void tap(const UIView& view) { tap(middleOf(view)); }
    /// Scrolls to it first, also to a row that has no cell yet. False, and nothing is touched, when there is no such view, or when a
    /// finger can't reach it: it is off the screen, covered or switched off, an animation or a transition holds touches back, or it would
    /// count as an impatient second tap.
    bool tap(const std::string& name);
    bool canReach(const std::string& name) const;
    void press(CGPoint point, Duration duration);
    /// In a straight line, sixty steps a second; rests at the end for as long as it is told.
    void drag(CGPoint from, CGPoint to, Duration duration = 200ms, Duration rest = 0ms);
    bool type(const std::string& text) { return UIKeyboard::current().type(text); }
    bool rotate(UIInterfaceOrientation to);  // and waits until all has turned
    static CGPoint middleOf(const UIView& view);

private:
    std::shared_ptr<UIView> leafThrough(UIView& view, const std::string& name);
};

}  // namespace dulm

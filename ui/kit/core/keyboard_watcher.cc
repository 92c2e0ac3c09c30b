/*
 * Turns the system's three keyboard notifications into the watcher's own, with the same user info.
 * keyboardFrame_ is updated before the post, so an observer that reads it in its block gets the
 * new frame. animateWithKeyboard takes duration and curve from that same user info.
 */
#include "ui/kit/core/keyboard_watcher.h"

#include "platform/ui/window.h"
#include "ui/kit/core/animation_curve.h"

namespace dulm {

constexpr struct {
    const char *ofSystem, *ofWatcher;
    bool hides;
} keyboardNotifications[] = {{UIKeyboardWillShowNotification, FUEKeyboardWatcherKeyboardWillShowNotification, false},
                             {UIKeyboardWillHideNotification, FUEKeyboardWatcherKeyboardWillHideNotification, true},
                             {UIKeyboardWillChangeFrameNotification, FUEKeyboardWatcherKeyboardWillChangeFrameNotification, false}};

static CGRect dockedKeyboardFrame(const Value& userInfo) {
    const auto frame = userInfo[UIKeyboardFrameEndUserInfoKey].object<Boxed<CGRect>>();
    const CGRect screen = UIScreen::mainScreen().bounds();
    // Docked means that the bottom edges meet exactly. On a screen 568 high, a frame from 352 to
    // 568 counts; one that ends at 500, or no frame at all, gives an empty rectangle.
    return frame && frame->value.maxY() == screen.maxY() ? screen.intersection(frame->value) : CGRect();
}

void FUEKeyboardWatcher::didMake() {
    for (const auto& names : keyboardNotifications)
        NSNotificationCenter::defaultCenter().addObserver(this, names.ofSystem, nullptr, [this, names](const NSNotification& notification) {
            // Hiding empties the frame whatever end frame the notification carries.
            keyboardFrame_ = names.hides ? CGRect() : dockedKeyboardFrame(notification.userInfo);
            NSNotificationCenter::defaultCenter().post(names.ofWatcher, strong(this), notification.userInfo);
        });
}

void FUEKeyboardWatcher::addObserver(NSObject* observer, const NSNotificationCenter::Block& block) {
    for (const auto& names : keyboardNotifications)
        NSNotificationCenter::defaultCenter().addObserver(observer, names.ofWatcher, strong(this), block);
}

void FUEKeyboardWatcher::animateWithKeyboard(const Dictionary& userInfo, const UIView::Changes& changes) {
    const Value info = userInfo;
    const unsigned curve = FUEAnimationOptionsForCurve(unsigned(info[UIKeyboardAnimationCurveUserInfoKey].int64()));
    // Starting from the current state lets a change in mid-animation continue from what is on
    // screen.
    UIView::animateWithDuration(info[UIKeyboardAnimationDurationUserInfoKey].real(), 0, curve | UIViewAnimationOptionBeginFromCurrentState,
                                changes);
}

}  // namespace dulm

#pragma once
#include "platform/system/notification_center.h"
#include "platform/ui/keyboard.h"
#include "platform/ui/view.h"

namespace dulm {

// Sent by the watcher once it is up to date, with the user info of the system's notification.
inline constexpr const char* FUEKeyboardWatcherKeyboardWillShowNotification = "FUEKeyboardWatcherKeyboardWillShowNotification";
inline constexpr const char* FUEKeyboardWatcherKeyboardWillHideNotification = "FUEKeyboardWatcherKeyboardWillHideNotification";
inline constexpr const char* FUEKeyboardWatcherKeyboardWillChangeFrameNotification =
    "FUEKeyboardWatcherKeyboardWillChangeFrameNotification";

/// Knows how much of the screen the keyboard covers. One that floats covers nothing. It has to be there before the keyboard first comes,
/// so `registerKitClasses` makes it. Main thread.
class FUEKeyboardWatcher : public NSObject {
public:
    static FUEKeyboardWatcher& sharedKeyboardWatcher() { return shared<FUEKeyboardWatcher>(); }

    const CGRect& keyboardFrame() const { return keyboardFrame_; }  // on the screen
    double keyboardOffset() const { return keyboardFrame_.height; }

    /// For all three notifications.
    void addObserver(NSObject* observer, const NSNotificationCenter::Block& block);
    /// At the pace of the keyboard whose notification had that user info.
    static void animateWithKeyboard(const Dictionary& userInfo, const UIView::Changes& changes);

protected:
    void didMake() override;

private:
    CGRect keyboardFrame_;
};

}  // namespace dulm

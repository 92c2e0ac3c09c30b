#pragma once
#include "platform/dispatch/process.h"
#include "platform/ui/responder.h"

namespace dulm {

// Posted on the main thread, with the keys below.
inline constexpr const char* UIKeyboardWillShowNotification = "UIKeyboardWillShowNotification";
inline constexpr const char* UIKeyboardDidShowNotification = "UIKeyboardDidShowNotification";
inline constexpr const char* UIKeyboardWillHideNotification = "UIKeyboardWillHideNotification";
inline constexpr const char* UIKeyboardDidHideNotification = "UIKeyboardDidHideNotification";
inline constexpr const char* UIKeyboardWillChangeFrameNotification = "UIKeyboardWillChangeFrameNotification";
// The frames are CGRects on the screen, and take in the first responder's accessory view.
inline constexpr const char* UIKeyboardFrameBeginUserInfoKey = "UIKeyboardFrameBeginUserInfoKey";
inline constexpr const char* UIKeyboardFrameEndUserInfoKey = "UIKeyboardFrameEndUserInfoKey";
inline constexpr const char* UIKeyboardAnimationDurationUserInfoKey = "UIKeyboardAnimationDurationUserInfoKey";
inline constexpr const char* UIKeyboardAnimationCurveUserInfoKey = "UIKeyboardAnimationCurveUserInfoKey";

/// Comes up while the first responder takes text, and brings it what the user types.
class UIKeyboard : public NSObject {
public:
    static UIKeyboard& current() { return shared<UIKeyboard>(); }
    static constexpr double animationDuration = 0.25, height = 216;

    bool isVisible() const { return visible_; }
    CGRect frame() const;  // of its keys, on the screen; below it while the keyboard is hidden
    /// What the user types: character by character, "\n" for the return key and "\b" to delete. False when nobody takes it.
    bool type(const std::string& text);

    /// While the first responder changes.
    class Pause {
    public:
        Pause() { ++current().pauses_; }
        ~Pause() {
            if (!--current().pauses_) current().update();
        }
        Pause(const Pause&) = delete;
    };

private:
    void update();
    CGRect frameWithAccessory() const;
    void showAccessory(const std::shared_ptr<UIView>& accessory);
    std::shared_ptr<UIView> accessory_;
    bool visible_ = false;
    int pauses_ = 0;
};

}  // namespace dulm

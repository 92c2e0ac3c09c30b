#pragma once

namespace dulm {

// What the screens announce, all on the main thread. Whoever only listens needn't link their library.

// By UIViewController's own viewDidAppear and viewDidDisappear, with the controller as sender: so not for one that overrides them without
// calling its parent's.
inline constexpr const char* UIViewControllerDidAppearNotification = "UIViewControllerDidAppearNotification";
inline constexpr const char* UIViewControllerDidDisappearNotification = "UIViewControllerDidDisappearNotification";
inline constexpr const char* UIViewControllerTitleKey = "UIViewControllerTitleKey";

// By the keyboard, with the keys below.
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

}  // namespace dulm

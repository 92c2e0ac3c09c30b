#pragma once

namespace dulm {

// Posted on the main thread by UIViewController's own viewDidAppear and viewDidDisappear, with the controller as sender: so not for one
// that overrides them without calling its parent's. Whoever only listens needn't link the screens' library.
inline constexpr const char* UIViewControllerDidAppearNotification = "UIViewControllerDidAppearNotification";
inline constexpr const char* UIViewControllerDidDisappearNotification = "UIViewControllerDidDisappearNotification";
inline constexpr const char* UIViewControllerTitleKey = "UIViewControllerTitleKey";

}  // namespace dulm

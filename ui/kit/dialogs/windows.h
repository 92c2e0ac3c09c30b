#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

// Where dialogs find their place. Main thread.

CGRect FUEDialogsApplicationFrame();  // of the key window, else of the screen
/// The window of the application's screens, also while a dialog's window is key; null when none shows.
std::shared_ptr<UIWindow> fue_applicationWindow();
std::shared_ptr<UIViewController> fue_topPresentedViewController(const UIWindow& window);  // else its root; null without one
std::shared_ptr<UIView> fue_rootView(const std::shared_ptr<UIView>& view);  // it or the one around it that lies directly in a window

}  // namespace dulm

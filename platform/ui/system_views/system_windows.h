#pragma once
#include "platform/ui/window.h"

namespace dulm {

/// From now on the phone shows its own things over the application's: a banner for each notification, which can be tapped, and a cover
/// while the application is in the background, on which a tap brings it back. Main thread.
void showSystemWindows();

/// One of those. It never becomes the key window.
class SystemWindow : public UIWindow {
public:
    using UIWindow::UIWindow;
};

}  // namespace dulm

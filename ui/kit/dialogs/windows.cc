/*
 * Walks the window list, the chain of presented controllers and the superviews to find where a
 * dialog belongs.
 */
#include "ui/kit/dialogs/windows.h"

namespace dulm {

CGRect FUEDialogsApplicationFrame() {
    const UIScreen& screen = UIScreen::mainScreen();
    return screen.keyWindow() ? screen.keyWindow()->frame() : screen.bounds();
}

std::shared_ptr<UIWindow> fue_applicationWindow() {
    const auto& windows = UIScreen::mainScreen().windows();
    const auto hasScreens = [](auto& window) { return window->windowLevel() == UIWindowLevelNormal && window->rootViewController(); };
    // Searched from the back, so of several that qualify the last in the list wins; with none, the
    // key window stands in.
    const auto found = std::find_if(windows.rbegin(), windows.rend(), hasScreens);
    return found == windows.rend() ? UIScreen::mainScreen().keyWindow() : *found;
}

std::shared_ptr<UIViewController> fue_topPresentedViewController(const UIWindow& window) {
    auto top = window.rootViewController();
    while (top && top->presentedViewController()) top = top->presentedViewController();
    return top;
}

std::shared_ptr<UIView> fue_rootView(const std::shared_ptr<UIView>& view) {
    const auto superview = view->superview();
    // A window itself, or a view whose chain ends without one, gives null.
    if (!superview) return nullptr;
    return dynamic_cast<UIWindow*>(superview.get()) ? view : fue_rootView(superview);
}

}  // namespace dulm

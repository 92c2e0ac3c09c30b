/*
 * Answers which ways a screen may turn, animates changes of the status bar, and keeps the view's
 * accessibility flag in step with the wish stored in the controller. That wish can precede the
 * view; viewDidLoad() applies it then.
 */
#include "ui/framework/base/view_controller.h"

#include "foundation/categories/device_metrics.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

unsigned JEUViewController::supportedInterfaceOrientations() const {
    return DeviceIsTablet() ? UIInterfaceOrientationMaskAll : UIInterfaceOrientationMaskAllButUpsideDown;
}

void JEUViewController::animateStatusBarAppearanceUpdateWithDuration(double duration, UIView::Completion completion) {
    UIView::animateWithDuration(
        duration, [this] { setNeedsStatusBarAppearanceUpdate(); }, std::move(completion));
}

void JEUViewController::setExposedToAccessibility(bool exposed) {
    // exchange() stores the new value and yields the old one. Asking for view() would load it too
    // early, hence the check.
    if (std::exchange(exposedToAccessibility_, exposed) != exposed && isViewLoaded()) updateExposedToAccessibilityIfNecessary();
}

void JEUViewController::updateExposedToAccessibilityIfNecessary() {
    // A view that already agrees is left alone, so the screen reader gets no needless notification
    // of a new screen.
    if (view()->accessibilityElementsHidden == !exposedToAccessibility_) return;
    view()->accessibilityElementsHidden = !exposedToAccessibility_;
    if (exposedToAccessibility_) UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification);
}

std::string JEUViewController::debugDescription() {
    std::string text = description();
    if (isViewLoaded()) text += format("\n view: %@", view());
    std::vector<std::string> children;
    for (auto& child : childViewControllers()) {
        // Screens of this class print their own subtree recursively; others give one description.
        auto* ours = dynamic_cast<JEUViewController*>(child.get());
        children.push_back(ours ? ours->debugDescription() : child->description());
    }
    if (!children.empty()) text += format("\n %tu child controllers: {\n%@\n}\n", children.size(), join(children, "\n"));
    return text;
}

}  // namespace dulm

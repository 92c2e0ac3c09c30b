/*
 * Shows a titled message with buttons through a UIAlertController in a window of its own at alert
 * level. Each button leads to answer(), which hides the window and then tells the delegate the
 * button's index.
 */
#include "platform/ui/presentation/alert_view.h"

#include "platform/ui/presentation/alert_controller.h"

namespace dulm {

UIAlertView::UIAlertView(std::string title, std::string message, std::weak_ptr<UIAlertViewDelegate> delegate,
                         std::optional<std::string> cancelButtonTitle, std::vector<std::string> otherButtonTitles)
    : title(std::move(title)), message(std::move(message)), delegate(std::move(delegate)), buttonTitles_(std::move(otherButtonTitles)) {
    if (!cancelButtonTitle) return;
    // The cancel title moves the others up by one: with it, the first of them is button 1.
    buttonTitles_.insert(buttonTitles_.begin(), std::move(*cancelButtonTitle));
    cancelButtonIndex_ = 0;
}

void UIAlertView::show() {
    if (isVisible()) return;
    const auto alert = make<UIAlertController>(title, message, UIAlertControllerStyleAlert);
    for (size_t i = 0; i < buttonTitles_.size(); ++i) {
        const auto style = i == cancelButtonIndex_ ? UIAlertActionStyleCancel : UIAlertActionStyleDefault;
        // The handlers hold this object, so it lives on while the alert can still be answered,
        // even if the caller drops it.
        alert->addAction({buttonTitles_[i], style, [alive = strong(this), i] { alive->answer(i); }});
    }
    const auto window = make<UIWindow>();
    window_ = window;
    window->accessibilityViewIsModal = true;
    window->setWindowLevel(UIWindowLevelAlert);
    window->setRootViewController(make<UIViewController>());
    window->setHidden(false);
    window->rootViewController()->presentViewController(alert, true);
}

bool UIAlertView::isVisible() const {
    const auto window = window_.lock();
    return window && !window->isHidden();
}

void UIAlertView::dismiss() {
    // window_ is emptied first, so a second call does nothing.
    if (const auto window = std::exchange(window_, {}).lock()) window->setHidden(true);
}

void UIAlertView::answer(size_t index) {
    // Comes before the delegate, which may therefore call show() again.
    dismiss();
    if (const auto told = delegate.lock()) told->alertViewClickedButtonAtIndex(*this, index);
}

}  // namespace dulm

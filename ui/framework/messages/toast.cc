/*
 * Shows a bar with a line of text at the bottom of the key window. The views are built at the
 * first show and then kept, so later shows and dismissals only change the bar's alpha. They sit on
 * a background as large as the screen, which is a subview of the window, so the destructor has to
 * take it out.
 */
#include "ui/framework/messages/toast.h"

#include "ui/framework/base/colors.h"
#include "ui/framework/base/geometry.h"
#include "ui/kit/core/typography.h"

namespace dulm {

constexpr double toastBarHeight = 44, toastBarMargin = 10, toastBarPadding = 15, toastBarFadeSeconds = 0.3;

class BXEToastBackgroundView : public UIView {
public:
    using UIView::UIView;
    // The view covers the whole screen, so it must let touches through to what lies beneath.
    bool pointInside(CGPoint, const UIEvent*) const override { return false; }
};

BXEToast::~BXEToast() {
    if (backgroundView_ && !Process::current().isEnding()) backgroundView_->removeFromSuperview();
}

void BXEToast::showAnimated(bool animated) {
    if (isVisible()) return;
    if (!backgroundView_) {
        const auto window = UIScreen::mainScreen().keyWindow();
        // Nothing is built without a key window, so a later call can try again.
        if (!window) return;
        build(*window);
    }
    fadeTo(1, animated);
}

void BXEToast::dismissAnimated(bool animated) {
    if (isVisible()) fadeTo(0, animated);
}

void BXEToast::build(UIView& window) {
    const CGRect screen = UIScreen::mainScreen().bounds();
    backgroundView_ = make<BXEToastBackgroundView>(screen);
    window.addSubview(backgroundView_);

    // On a screen 375 wide the bar is 355 wide and its text 325.
    const double width = screen.width - 2 * toastBarMargin, textWidth = width - 2 * toastBarPadding;
    toastView_ = make<UIView>(CGRect(toastBarMargin, screen.maxY() - toastBarHeight - toastBarMargin, width, toastBarHeight));
    toastView_->setBackgroundColor(jeu_blackColorWithAlpha(0.9));
    toastView_->layer()->setCornerRadius(toastBarHeight / 2);
    // Starts invisible, so that the first fade has something to change.
    toastView_->setAlpha(0);
    backgroundView_->addSubview(toastView_);

    toastLabel_ = make<UILabel>();
    toastLabel_->setTextColor(UIColor::whiteColor());
    toastLabel_->setAdjustsFontSizeToFitWidth(true);
    toastLabel_->setTextAlignment(NSTextAlignmentNatural);
    toastLabel_->setFont(FUETypography::fenlixRegularWithSize(14));
    // The title is read here, so it has to be set before the first show.
    toastLabel_->setText(title);
    const double textHeight = toastLabel_->sizeThatFits({textWidth, toastBarHeight}).height;
    toastLabel_->setFrame({toastBarPadding, JEURoundToPixel((toastBarHeight - textHeight) / 2), textWidth, textHeight});
    toastView_->addSubview(toastLabel_);
}

void BXEToast::fadeTo(double alpha, bool animated) {
    // Without animation the same call gets a duration of 0, which applies the alpha at once.
    UIView::animateWithDuration(animated ? toastBarFadeSeconds : 0, [&] { toastView_->setAlpha(alpha); });
}

}  // namespace dulm

/*
 * Shows a help bubble, lays it out by hand and fades it away. Showing one first removes its
 * predecessor, then fills the new view, adds it, measures it, animates it in and announces it to
 * VoiceOver. A shared weak reference is how the static calls find the popup on show. Hiding runs
 * once per popup: it fades the bubble, takes the view off and only then tells the delegate.
 */
#include "ui/framework/help/help_popup.h"

#include "platform/text/strings_table.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

namespace {
struct PopupLooks {
    const char* bubble;
    double titleSize, bodySize, width, margin, spacing, topMargin;
};

// Remembers the latest popup weakly, so this record doesn't keep a view alive after its superview
// has let go of it.
struct CurrentHelpPopup : NSObject {
    std::weak_ptr<JEUHelpPopupView> popup;
};
}  // namespace

// Text gets the width less both margins: 280 - 2 * 34 = 212 points on a phone, 480 - 2 * 30 = 420
// on a tablet.
constexpr PopupLooks phonePopup{"zeq-iphone-tip-bg.png", 16, 12, 280, 34, 10, 25},
    tabletPopup{"zeq-ipad-tip-bg.png", 24, 18, 480, 30, 20, 50};
constexpr JEUPopIn popupPopIn{.duration = 0.4, .fromScale = 0.8, .peakScale = 1.1, .peakTime = 0.6};
constexpr double popupTallestText = 200, popupFadeSeconds = 0.2;

static const PopupLooks& popupLooks() { return DeviceIsTablet() ? tabletPopup : phonePopup; }

std::shared_ptr<UILabel> JEUHelpPopupView::labelWithFont(const UIFont& font, const UIColor& textColor, const UIColor& shadowColor) {
    const auto label = make<UILabel>();
    label->setTextAlignment(NSTextAlignmentCenter);
    label->setFont(font);
    label->setTextColor(textColor);
    label->setBackgroundColor(UIColor::clearColor());
    label->setNumberOfLines(0);
    label->setShadowColor(shadowColor);
    label->setShadowOffset({0, 1});
    return label;
}

JEUHelpPopupView::JEUHelpPopupView()
    : titleView(
          labelWithFont(JEUFontProvider::semiBoldSearchFontOfSize(popupLooks().titleSize), UIColor::whiteColor(), UIColor::blackColor())),
      bodyTextView(labelWithFont(JEUFontProvider::searchFontOfSize(popupLooks().bodySize), UIColor::whiteColor(), UIColor::blackColor())) {
    autoresizingMask = UIViewAutoresizingFlexibleSize;
    accessibilityViewIsModal = innerView->accessibilityViewIsModal = true;
    innerView->setImage(imageStretchableInTheMiddle(searchImage(popupLooks().bubble)));
    innerView->autoresizingMask = UIViewAutoresizingFlexibleMargins;
    innerView->setIsAccessibilityElement(true);
    innerView->setAccessibilityIdentifier("kJEUAutomationHelpPopupTipView");
    innerView->setAccessibilityTraits(UIAccessibilityTraitStaticText);
    innerView->setAccessibilityHint(localizedStringForKey("VOICEOVER_HELP_POPUP_HINT", "Double-tap to dismiss", "Accessible"));
    innerView->addSubview(imageView);
    innerView->addSubview(titleView);
    innerView->addSubview(bodyTextView);
    UIView::addSubview(innerView);
}

std::shared_ptr<JEUHelpPopupView> JEUHelpPopupView::currentPopup() {
    const auto popup = shared<CurrentHelpPopup>().popup.lock();
    // A popup that something still holds but that has left its superview counts as gone.
    return popup && popup->superviewOrNull() ? popup : nullptr;
}

void JEUHelpPopupView::showPopupInView(UIView& view, std::shared_ptr<UIImage> image, const std::string& title, const std::string& body,
                                       std::weak_ptr<JEUHelpPopupViewDelegate> delegate) {
    // Taken off directly rather than through hiding, so the old popup's delegate isn't told.
    if (const auto old = currentPopup()) old->removeFromSuperview();
    const auto popup = make<JEUHelpPopupView>();
    shared<CurrentHelpPopup>().popup = popup;
    popup->titleView->setText(title);
    popup->innerView->setAccessibilityLabel(title);
    popup->bodyTextView->setText(body);
    popup->imageView->setImage(std::move(image));
    popup->delegate = std::move(delegate);
    view.addSubview(popup);
    // Needs the texts and the picture for measuring, and a superview for converting coordinates,
    // so it comes after both are in place.
    popup->doLayout();
    popupPopIn.addTo(*popup->layer());
    UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification, popup);
}

// Stacks picture, title and body downwards from the top margin, each starting from the bottom of
// the one before, and then sizes the bubble to fit them.
void JEUHelpPopupView::doLayout() {
    const PopupLooks& looks = popupLooks();
    const auto place = [&](UIView& view, double top, double tallest) {
        const CGSize size = view.sizeThatFits({looks.width - 2 * looks.margin, tallest});
        // Centres the view across the bubble and caps its height: a text that needs 260 points
        // gets 200.
        view.setFrame({std::ceil((looks.width - size.width) / 2), top, size.width, std::min(size.height, tallest)});
        return frameBottom(view);
    };
    double bottom = place(*imageView, looks.topMargin, INFINITY);
    bottom = place(*titleView, std::ceil(bottom + looks.spacing), popupTallestText);
    bodyTextView->setHidden(bodyTextView->text().empty());
    // Without a body its spacing is left out too, so the bubble ends one margin below the title.
    if (!bodyTextView->isHidden()) bottom = place(*bodyTextView, bottom + looks.spacing, popupTallestText);
    const double height = bottom + looks.margin;

    const UIScreen& screen = UIScreen::mainScreen();
    const CGRect belowStatusBar = screen.bounds().insetBy({.top = screen.statusBarFrame().height});
    // Covers the screen below the status bar, whatever the superview's own size, so a tap beside
    // the bubble lands on the popup as well.
    setFrame(superviewOrNull()->convertRectFromView(belowStatusBar, screen.keyWindow().get()));
    // Rounded up to whole points: in bounds of 375 by 647, a bubble of 280 by 99 goes to (48,
    // 274), the first from 47.5.
    innerView->setFrame({std::ceil((bounds().width - looks.width) / 2), std::ceil((bounds().height - height) / 2), looks.width, height});
}

void JEUHelpPopupView::hidePopupAfterDelay(double delay) {
    if (const auto popup = currentPopup()) popup->hideAfterDelay(delay);
}

void JEUHelpPopupView::hideAfterDelay(double delay) {
    // Once a hide is pending, later calls change nothing, not even the time: a tap during a delay
    // of 5 seconds doesn't shorten it.
    if (std::exchange(isHiding_, true)) return;
    const auto shrink = [this] {
        innerView->setAlpha(0);
        innerView->setTransform(CGAffineTransform::scaling(0.8, 0.8));
    };
    const auto leave = weakly(this, [this](bool) {
        // A popup that was replaced while waiting or fading is already off, and ends here without
        // telling its delegate.
        if (!superviewOrNull()) return;
        removeFromSuperview();
        // Told after the removal, so the delegate already finds no popup visible and may show
        // another.
        if (const auto told = delegate.lock()) told->helpPopupViewDidHide(*this);
    });
    animateWithDuration(popupFadeSeconds, delay, UIViewAnimationOptionAllowUserInteraction | UIViewAnimationOptionLayoutSubviews, shrink,
                        leave);
}

}  // namespace dulm

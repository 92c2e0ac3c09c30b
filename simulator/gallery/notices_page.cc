/*
 * Shows the application's menus, toasts, snackbars, tips, popups and overlays, one button for
 * each, above a sample card and the card icons. Most of them are laid over the parent's view
 * through screen(), while the lost connection panel goes into the page's own view. The menu, the
 * toast and the card are members because later taps come back to them; the other notices are made
 * afresh on each tap. The page is also the delegate of the lost connection panel and takes it away
 * on retry.
 */
#include "analytics/lost_connection/lost_connection_view_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/cards/card_border_view.h"
#include "ui/framework/cards/vey_theme.h"
#include "ui/framework/help/help_popup.h"
#include "ui/framework/help/help_tip.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/framework/kit_additions/text_input_dialog.h"
#include "ui/framework/menu/overflow_menu.h"
#include "ui/framework/messages/confirmation_toast.h"
#include "ui/framework/messages/snackbar.h"
#include "ui/framework/messages/toast.h"
#include "ui/framework/progress/activity_overlay_view.h"
#include "ui/kit/core/icon.h"

namespace dulm::gallery {

namespace {

/// What the application lays over its screens, and one of the assistant's cards.
class NoticesPage : public Sheet, public JEULostConnectionViewControllerDelegate {
    void viewDidLoad() override {
        // Anchors the menu near the top right corner, 8 points from the edge: at x = 367 on a
        // screen 375 points wide.
        addButton("Menu", [this] { menu_->presentFromAnchorPoint({screen().bounds().width - 8, 28}); });
        // The one toast is used again and again, so a second tap while it is visible dismisses it
        // instead of stacking another.
        addButton("Toast", [this] { toast_->isVisible() ? toast_->dismissAnimated(true) : toast_->showAnimated(true); });
        // No reference to the controller is kept here once the call returns, so its life during
        // the display is not in the page's hands.
        addButton("Confirm",
                  [] { make<JEUConfirmationToastController>()->startDisplayWithText("The assistant is not available in your country"); });
        addButton("Snackbar", [this] { showSnackbars(); });
        addButton("Popup", [this] { showPopup(); });
        addButton("Tips", [this] { showTips(); });
        addButton("Wait", [this] { showOverlay(); });
        addButton("Offline", [this] { showLostConnection(); });
        addButton("Ask", [] { JEUTextInputDialog::textInputDialogWithAction({}, "Rename", "Name of the watch", "My watch")->show(); });
        addButton("Blue", [this] { presentBlueHeader(); });
        endRow();
        addCard();
        // A chosen item shows up as the page's title, which proves that the tap arrived. Capturing
        // the bare pointer is enough, because string literals live as long as the program; a
        // temporary string would not do.
        for (const char* title : {"Pair with a new watch", "Watch settings", "Help and feedback"})
            menu_->addItemWithTitle(title, title, [this, title] { setTitle(title); });
    }
    // The page's own view is the scrolling paper, which would carry an overlay along with its
    // content; the parent's view stays put. The parent is not checked for null, so this may only
    // be called once the page sits in a container.
    UIView& screen() { return *parentViewController()->view(); }

    void addCard() {
        const auto title = make<UILabel>(), detail = make<UILabel>();
        title->setText("Dentist &amp; errands");
        detail->setText("Tomorrow at <b>9:30</b>");
        JEUVeyTheme::themeLabel(*title, JEUVeyTheme::Title);
        JEUVeyTheme::themeLabel(*detail, JEUVeyTheme::Body);
        const auto line = JEUVeyTheme::horizontalSeparator();
        const auto action = make<UIButton>();
        action->setTitle("Remind me", UIControlStateNormal);
        JEUVeyTheme::themeButton(*action, JEUVeyTheme::RemindAnimated);

        card_->setTopShadowAlpha(1);
        card_->setPaddingInsets({12, 16, 12, 16});
        // The views go in before the equations are added, since Auto Layout needs both sides of a
        // constraint to share an ancestor.
        addConstrainedSubviews(*card_->maskedContainerView, {title, detail, line, action});
        // The card supplies the names "padding" and "border". The four views join them under the
        // names that the equations use, so a renamed entry has to be renamed in the equations,
        // too.
        auto views = card_->cardBorderLayoutGuides();
        views.insert({{"title", title}, {"detail", detail}, {"line", line}, {"action", action}});
        // Two chains that do not meet: title and detail hang from the top padding, while the
        // button, 44 high, stands on the bottom border with the line on top of it. The space
        // between detail and line is whatever the card's height of 126 leaves over, so a longer
        // text needs a taller card.
        addEquations(*card_,
                     {"title.top = padding.top", "title.left = padding.left", "detail.top = title.bottom", "detail.left = padding.left",
                      "line.left = border.left", "line.right = border.right", "line.bottom = action.top", "action.left = border.left",
                      "action.right = border.right", "action.bottom = border.bottom", "action.height = 44"},
                     views);
        add(card_);
        endRow();
        // Counts from Calendar to Wallet by number, so an icon type shows here only if its number
        // lies between those two.
        for (int64_t icon = JEUVeyTheme::Calendar; icon <= JEUVeyTheme::Wallet; ++icon)
            add(make<UIImageView>(JEUVeyTheme::buttonImageForIconType(JEUVeyTheme::IconType(icon), JEUVeyTheme::NormalIcon)));
    }

    // Both are shown from a single tap: the first slides in without an anchor, and the second,
    // with its "Undo", points at the card. That is why the card is a member and not local to
    // addCard().
    void showSnackbars() {
        make<JEUSnackbar>("The face is on its way")->showInView(screen(), nullptr, JEUSnackbarAnimationSlide);
        const auto pointing = make<JEUSnackbar>("Cards like this one will now show on your watch, too", "Undo");
        pointing->setStyle(JEUSnackbarStyleYellow);
        pointing->setReferenceView(card_);
        pointing->showInView(screen(), card_, JEUSnackbarAnimationFade);
    }

    void showPopup() {
        JEUHelpPopupView::showPopupInView(screen(), BWLIcon::imageWithType(BWLIconHelp, UIColor::whiteColor()), "Swipe to dismiss",
                                          "A card that you swipe away on the watch is gone from the phone, too.");
    }

    // Surrounds one target with four tips. The target is 40 wide and centred, so on a screen 375
    // points wide it begins at 167.5. An arrow points from the tip to the target, which puts the
    // tip on the opposite side: with an arrow up, it sits below.
    void showTips() {
        const CGRect target(screen().bounds().width / 2 - 20, 520, 40, 70);
        const auto star = BWLIcon::imageWithType(BWLIconStar, jeu_localRatingLabelColor());
        // Capturing by reference is fine only because the lambda is called within this function
        // and not stored.
        const auto show = [&](UIPopoverArrowDirection direction, const char* text, JEUHelpTipAppearance appearance) {
            const auto tip = make<JEUHelpTipController>(text, direction == UIPopoverArrowDirectionUp ? star : nullptr, appearance);
            tip->presentTipFromRect(target, screen(), direction, JEUHelpTipTransitionPop);
        };
        show(UIPopoverArrowDirectionUp, "Below ", JEUHelpTipAppearanceDark);
        show(UIPopoverArrowDirectionDown, "Above it, with a text that takes a second line", JEUHelpTipAppearanceLight);
        show(UIPopoverArrowDirectionLeft, "Right", JEUHelpTipAppearanceDark);
        show(UIPopoverArrowDirectionRight, "Left", JEUHelpTipAppearanceLight);
    }

    void showOverlay() {
        const auto overlay = make<JEUActivityOverlayView>(screen().bounds());
        overlay->setText("Signing in…");
        overlay->startAnimatingAfterDelay();
        screen().addSubview(overlay);
        // The timer shares ownership of the overlay, so it is still there after the 3 seconds. The
        // inner callback gets a bare pointer instead, so that an overlay that stores the callback
        // does not own itself. It leaves the screen only when that callback runs.
        mainQueue()->after(
            3s, [overlay] { overlay->stopAnimatingImmediately(false, [view = overlay.get()] { view->removeFromSuperview(); }); });
    }

    void showLostConnection() {
        const auto panel = make<JEULostConnectionViewController>(JEULostConnectionViewController::WebPage);
        // Weak, so that the panel does not keep the page alive.
        panel->delegate = weak(this);
        panel->showConnectionErrorInView(*view(), *this);
    }
    // No connection is tried again here; the panel just goes away.
    void retryLostConnection(JEULostConnectionViewController& panel) override { panel.removeConnectionError(); }

    void presentBlueHeader() {
        const auto page = make<Sheet>();
        page->setTitle("Accounts");
        // The action belongs to the presenting page, whose dismiss call closes what it has
        // presented.
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        page->navigationItem()->setRightBarButtonItem(barButtonWithType(FUEBarButtonTypeDone, done));
        presentViewController(jeu_navigationControllerWithRootViewController(page), true);
    }

    const std::shared_ptr<JEUOverflowMenuController> menu_ = make<JEUOverflowMenuController>();
    const std::shared_ptr<BXEToast> toast_ = make<BXEToast>("Looking for your watch…");
    const std::shared_ptr<JEUCardBorderView> card_ = make<JEUCardBorderView>(CGRect(0, 0, 343, 126));
};

}  // namespace

Page noticesPage() { return make<NoticesPage>(); }

Scenes noticesScenes() {
    // These two scenes leave the toast up under a second notice. The taps are a second apart, and
    // the short waits after the last one catch that notice early. "Toast" is tapped just once in
    // each, as a second tap would hide it.
    Scenes scenes{tapping({"Toast", "Confirm"}, 500ms), tapping({"Toast", "Menu"}, 180ms)};
    // Each name must match a button's title in viewDidLoad.
    for (const char* button : {"Menu", "Snackbar", "Popup", "Tips", "Wait", "Offline", "Ask", "Blue"}) scenes.push_back(tapping({button}));
    return scenes;
}

}  // namespace dulm::gallery

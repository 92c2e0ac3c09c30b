/*
 * Shows a small panel with a spinner and a line of text while a picture is fetched and saved, then
 * a check mark or an error dialog. displayFetchStarted puts the view into the application's
 * overlay window, the later steps change the panel, and both success and failure end in
 * dismissControllerAfterDelay, which fades the view and takes it out of that window. The steps may
 * come before the view has loaded, so the helpers load it first.
 */
#include "app/screens/browser/save_image_view_controller.h"

#include "platform/graphics/photo_album.h"
#include "platform/graphics/stretchable_image.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/help/help_popup.h"
#include "ui/framework/layout/constraints.h"
#include "ui/kit/core/overlay_window.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

namespace {
// Measures in points for one kind of device. The spinner is as high as it is wide; spinnerTop
// counts from the panel's top, labelBottom from its bottom.
struct SavePanelLooks {
    double width, height, spinner, spinnerTop, labelBottom, fontSize;
    const char* check;
};
}  // namespace

// On the phone the spinner reaches from 32 to 102 of the panel's 170 points, and the label ends at
// 170 - 28 = 142.
constexpr SavePanelLooks phoneSavePanel{215, 170, 70, 32, 28, 18, "tlm-iphone-check.png"};
constexpr SavePanelLooks tabletSavePanel{345, 280, 94, 60, 48, 28, "tlm-ipad-check.png"};
constexpr JEUPopIn savePanelPopIn{.duration = 0.4, .fromScale = 0.8, .peakScale = 1.1, .peakTime = 0.8};
// After a success the panel stays for 1.25 seconds and fades for 0.2, so it is gone after 1.45.
constexpr double savePanelFadeSeconds = 0.2, savedStaysSeconds = 1.25, savePanelGoneScale = 0.8;

static const SavePanelLooks& savePanelLooks() { return DeviceIsTablet() ? tabletSavePanel : phoneSavePanel; }

// The names in the equations must match the keys of the two tables below them. The background goes
// in first so that the spinner and the label lie above it, and a missing picture just leaves it
// empty.
void JEUSaveImageViewController::viewDidLoad() {
    JEUViewController::viewDidLoad();
    // The left and top 48 points of the picture keep their size when it is stretched, so the
    // corners aren't distorted.
    constexpr int64_t cap = 48;
    const SavePanelLooks& looks = savePanelLooks();
    panelView_ = make<UIView>();
    panelView_->setBackgroundColor(UIColor::clearColor());
    const auto background = make<UIImageView>();
    if (const auto image = searchImage("zeq-ipad-tip-bg.png")) background->setImage(vrn_stretchableImageWithLeftCapWidth(*image, cap, cap));
    activityIndicator_ = make<BWLActivityIndicator>(CGRect(0, 0, looks.spinner, looks.spinner));
    // Half the width fills the frame: 35 for the phone's 70.
    activityIndicator_->setSpinnerRadius(looks.spinner / 2);
    label_ =
        JEUHelpPopupView::labelWithFont(JEUFontProvider::searchFontOfSize(looks.fontSize), UIColor::whiteColor(), UIColor::blackColor());
    addConstrainedSubviews(*view(), {panelView_});
    addConstrainedSubviews(*panelView_, {background, activityIndicator_, label_});
    addEquations(
        *view(),
        {"panelView.width = panelWidth", "panelView.height = panelHeight", "panelView.center = super.center",
         "backgroundView.frame = panelView.frame", "activityIndicator.width = activityIndicatorSize",
         "activityIndicator.height = activityIndicatorSize", "activityIndicator.centerX = panelView.centerX",
         "activityIndicator.top = panelView.top + activityIndicatorTopMargin", "label.bottom = panelView.bottom - labelBottomMargin",
         "label.leading = panelView.leading", "label.trailing = panelView.trailing"},
        {{"panelView", panelView_}, {"backgroundView", background}, {"activityIndicator", activityIndicator_}, {"label", label_}},
        {{"panelWidth", looks.width},
         {"panelHeight", looks.height},
         {"activityIndicatorSize", looks.spinner},
         {"activityIndicatorTopMargin", looks.spinnerTop},
         {"labelBottomMargin", looks.labelBottom}});
}

// Asking for the view runs viewDidLoad if it hasn't run yet. Without that, label_ would still be
// null at the first step.
void JEUSaveImageViewController::say(const char* key, const char* english) {
    view();
    label_->setText(localizedStringForKey(key, english));
}

// The spinner is null once the check mark has replaced it, and this is called again at the end of
// the fade.
void JEUSaveImageViewController::stopSpinner() {
    view();
    if (activityIndicator_) activityIndicator_->stopAnimating();
}

// Steps

void JEUSaveImageViewController::displayFetchStarted() {
    say("IMAGE_WILL_FETCH", "Fetching…");
    // The key window is still that of the sheet in which the user has chosen to save.
    if (const auto window = std::dynamic_pointer_cast<FUEOverlayWindow>(fue_applicationWindow()))
        window->activateOverlay(view(), UIWindowLevelStatusBar);
    // Only the panel pops in, not the view around it. say() has loaded the view by now, so the
    // panel and the spinner exist.
    savePanelPopIn.addTo(*panelView_->layer());
    activityIndicator_->startAnimating();
}

// The spinner goes on turning from the fetch; only the text changes.
void JEUSaveImageViewController::displaySaveStarted() { say("IMAGE_WILL_SAVE", "Saving…"); }

void JEUSaveImageViewController::displaySaveCompleted() {
    stopSpinner();
    const SavePanelLooks& looks = savePanelLooks();
    const auto image = searchImage(looks.check);
    const auto check = make<UIImageView>(image);
    // The top of the check mark lies where the spinner's was. On the phone, a picture 70 points
    // high gets its centre at 107.5 across and 32 + 35 = 67 down.
    check->setCenter({looks.width / 2, looks.spinnerTop + (image ? image->size().height / 2 : 0)});
    check->setAccessibilityIdentifier("kJEUAutomationImageViewerSaveSuccessIndicator");
    // Clears the field as well, so that stopSpinner() finds nothing to stop when the panel leaves.
    if (const auto spinner = std::exchange(activityIndicator_, nullptr)) spinner->removeFromSuperview();
    panelView_->addSubview(check);
    say("IMAGE_DID_SAVE", "Saved to camera roll");
    dismissControllerAfterDelay(savedStaysSeconds);
}

void JEUSaveImageViewController::displayFetchFailedError() {
    displayErrorWithMessage(localizedStringForKey("IMAGE_FETCH_FAILED", "Image fetch failed"));
}

// Domain and code must both match. The same number from another domain gets the general message,
// since advice about permissions wouldn't help there.
void JEUSaveImageViewController::displaySaveFailedWithError(const NSError& error) {
    constexpr int64_t noAccess[] = {-3310, -3311, -3312};  // no data; the user's wish; likewise, for all applications
    const bool isForbidden = error.domain() == "ALAssetsLibraryErrorDomain" &&
                             std::find(std::begin(noAccess), std::end(noAccess), error.code()) != std::end(noAccess);
    displayErrorWithMessage(
        isForbidden
            ? localizedStringForKey("IMAGE_SAVE_FAILED_DUE_TO_PERMISSIONS",
                                    "Quemba needs permission to save photos to your device.  Please open the Settings app, browse to "
                                    "Privacy > Photos, and turn on permissions for Quemba.")
            : localizedStringForKey("IMAGE_SAVE_FAILED", "Image save failed"));
}

void JEUSaveImageViewController::displayShareFailedError() {
    displayErrorWithMessage(localizedStringForKey("IMAGE_SHARE_FAILED", "Could not send image. Please check your network connection."));
}

// The panel starts to fade at once, and the dialog, which doesn't depend on it, takes over the
// message.
void JEUSaveImageViewController::displayErrorWithMessage(const std::string& message) {
    stopSpinner();
    dismiss();
    const auto dialog = FUEAlertView::errorDialog();
    dialog->setSubtitle(message.empty() ? localizedStringForKey("IMAGE_UNKNOWN_ERROR", "Something went wrong. Please try again.")
                                        : message);
    dialog->show();
}

// The delay comes before the fade, so zero starts the fade right away.
void JEUSaveImageViewController::dismissControllerAfterDelay(double seconds) {
    const auto fade = [this] {
        view()->setAlpha(0);
        view()->setTransform(CGAffineTransform::scaling(savePanelGoneScale, savePanelGoneScale));
    };
    // Holds the controller until the animation has ended, as the caller may have let go of it by
    // then. If the view isn't in an overlay window, there is nothing to deactivate.
    const auto leave = [alive = strong(this)](bool) {
        alive->stopSpinner();
        if (const auto window = std::dynamic_pointer_cast<FUEOverlayWindow>(alive->view()->window()))
            window->deactivateOverlay(alive->view());
    };
    UIView::animateWithDuration(savePanelFadeSeconds, seconds, UIViewAnimationOptionCurveEaseIn, fade, leave);
}

}  // namespace dulm

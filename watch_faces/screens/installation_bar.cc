/*
 * Shows one package's installation state and lets the user start, call off or undo it. The package
 * reports to `updateTransferProgress`, which rebuilds the bar through `configureForState` only
 * when the status or the obstacle has changed, and otherwise just refreshes the numbers. An
 * obstacle takes precedence over the status in what is shown. The track is drawn in
 * `layoutSubviews`, from the stored status and the package's own progress. The button only calls
 * the package; the bar changes when the package reports back.
 */
#include "watch_faces/screens/installation_bar.h"

#include "foundation/drawing/web_colors.h"
#include "platform/text/number_text.h"
#include "platform/text/strings_table.h"
#include "platform/ui/second_tap.h"
#include "platform/url/doubtful_date.h"
#include "ui/framework/layout/constraints.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/dialogs/messages/refused_wish.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr double sweepLength = 180, sweepSeconds = 2, installationTrackHeight = 4;

static std::shared_ptr<BXRLabel> installationLabel() {
    return watchFaceLabel("", FUETypography::fenlixLightWithSize(14), bxr_colorFromRGB(0x8D8D8D, 1));
}

// The initialiser of `waitsForRoom_` already reads the package, so `package_` has to stay declared
// before it.
BXEWatchFaceInstallationBarView::BXEWatchFaceInstallationBarView(BXRWatchFacePackage::Ref package)
    : package_(std::move(package)),
      progressBarLeftLabel_(installationLabel()),
      progressBarRightLabel_(installationLabel()),
      installingUninstallingLabel_(installationLabel()) {
    const UIColor buttonColor = makersColorOr(bxr_mainButtonBackgroundColor, 0x4CA9CF);
    installUninstallButton_->setUnderlyingColor(watchFaceScreenBackground());
    installUninstallButton_->setColorGroup(BWLColorGroup::colorGroupFromTargetColor(buttonColor));
    installUninstallButton_->setBackgroundColor(buttonColor);
    installUninstallButton_->setCustomTitleColor(makersColorOr(bxr_mainButtonTextColor, 0xFFFFFF));
    installUninstallButton_->titleLabel()->setFont(FUETypography::fenlixRegularWithSize(16));

    progressBarView_->setBackgroundColor(bxr_colorFromRGB(0xCCCCCC, 1));
    // The sweeping piece starts and ends beyond the edges of the track, and would be drawn outside
    // it without clipping.
    progressBarView_->setClipsToBounds(true);
    progressBarView_->addSubview(progressBarFilledView_);
    progressBarFilledView_->setBackgroundColor(makersColorOr(bxr_mainButtonBackgroundColor, 0x009999));
    progressBarRightLabel_->setTextAlignment(NSTextAlignmentRight);
    // Beside the button the label has only the remaining width, so a longer obstacle may need the
    // second line.
    installingUninstallingLabel_->setNumberOfLines(2);
}

void BXEWatchFaceInstallationBarView::didMake() {
    UIView::didMake();
    installUninstallButton_->addTarget({this, &BXEWatchFaceInstallationBarView::userDidSelectInstallUninstallButton},
                                       UIControlEventTouchUpInside);
    // The bar takes on the present state first, so that the first report is compared with a real
    // status and not with the initial value.
    configureForState(package_->getInstallationStatus());
    // The listener gets the status first, whereas `updateTransferProgress` takes the percentage
    // first.
    package_->setProgressListener(weakly(this, [this](Status status, double percentage) { updateTransferProgress(percentage, status); }));
}

// Following the package

static std::string textOfFailureIn(BXRWatchFaceInstallationStatus status) {
    // An empty text means that a failure in this step is not announced.
    switch (status) {
        case BXRWatchFaceInstallationStatusDownloading:
            return unlessDateIsWrong(localizedStringForKey("DOWNLOAD_FAILED", "The watch face can't be downloaded now."));
        case BXRWatchFaceInstallationStatusTransferring:
            return localizedStringForKey("TRANSFER_FAILED", "The watch face can't be sent to the watch now.");
        case BXRWatchFaceInstallationStatusInstalling:
            return localizedStringForKey("INSTALLATION_FAILED", "The watch hasn't installed the watch face.");
        default:
            return "";
    }
}

static std::string obstacleOf(const BXRPkgInstallationTransfer& installation) {
    // Lack of room is asked about first, so it is the text shown when the watch is away as well.
    // An empty result means that nothing is in the way, which is what the other methods test for.
    if (installation.waitsForRoom()) return textOfRefusedWish(RefusedWish::IsLost);
    return installation.waitsForWatch() ? localizedStringForKey("WAITING_FOR_WATCH_LABEL", "Waiting for the watch") : "";
}

void BXEWatchFaceInstallationBarView::updateTransferProgress(double percentage, Status status) {
    const auto& installation = *package_->installation();
    // `exchange` returns the former value, so the message comes once, on the change from room to
    // no room: false to true tells, true to true stays silent. A bar made while the package
    // already waits starts with true and says nothing.
    const bool hadRoom = !std::exchange(waitsForRoom_, installation.waitsForRoom());
    if (waitsForRoom_ && hadRoom)
        tellOfRefusedWish(installation.outlastsProgram() ? RefusedWish::ComesLater : RefusedWish::EndsWithProgram);
    // The obstacle can change while the status stays the same, for instance when the watch goes
    // away in the middle of a transfer, so both are compared. Failures are announced only on such
    // a change, which keeps repeated reports from repeating the message.
    if (status != status_ || obstacle_ != obstacleOf(installation)) {
        configureForState(status);
        const auto failedIn = package_->installation()->failedIn();
        const std::string failure = failedIn ? textOfFailureIn(*failedIn) : "";
        if (!failure.empty()) FUEHUDManager::showMessage(FUEHUDMessage::messageWithText(failure));
    }
    // While something is in the way the track is not on screen, so the percentage is left alone.
    if (status == BXRWatchFaceInstallationStatusTransferring && obstacle_.empty()) showTransferProgress(percentage);
}

// Both fields are stored before anything else, because the methods called below read them instead
// of taking arguments.
void BXEWatchFaceInstallationBarView::configureForState(Status status) {
    status_ = status;
    obstacle_ = obstacleOf(*package_->installation());
    if (!obstacle_.empty()) {
        showThatItWaits();
    } else {
        swapSubviewsForState(status);
        styleSubviewsForState(status);
    }
    // The sweep repeats without end and the same view serves as the filled part of a transfer, so
    // it has to be stopped here. Its completion then runs with false and clears the flag, which
    // lets a later download sweep again.
    if (!shouldShowIndeterminateProgress()) progressBarFilledView_->layer()->removeAllAnimations();
    setNeedsLayout();
    tellIfServerIsSlow();
}

// Runs after each change of state and each move into or out of a window, so a bar that is off
// screen gives no notice. `end` is also called when nothing has begun, as for a package that is
// not installed.
void BXEWatchFaceInstallationBarView::tellIfServerIsSlow() {
    const bool isWaitedFor = window() && obstacle_.empty() && status_ == BXRWatchFaceInstallationStatusDownloading;
    isWaitedFor ? slowServer_.begin() : slowServer_.end();
}

void BXEWatchFaceInstallationBarView::showThatItWaits() {
    installingUninstallingLabel_->setText(obstacle_);
    const bool canBeCalledOff = status_ != BXRWatchFaceInstallationStatusUninstalling;
    // A removal gets the centred label without a button. `styleSubviewsForState` is left out on
    // purpose here, since it would replace the obstacle with the ordinary word for uninstalling.
    if (!canBeCalledOff) return swapSubviewsForState(status_);
    installUninstallButton_->setTitle(localizedStringForKey("CANCEL_INSTALLATION_BUTTON_LABEL", "CANCEL"), UIControlStateNormal);
    showOnly(
        {installingUninstallingLabel_, installUninstallButton_},
        {"installingUninstallingLabel.left = super.left", "installingUninstallingLabel.right = installUninstallButton.left",
         "installingUninstallingLabel.top = super.top", "installingUninstallingLabel.height = installUninstallButtonHeight",
         "installUninstallButton.right = super.right", "installUninstallButton.top = super.top",
         "installUninstallButton.width = installUninstallButtonWidth", "installUninstallButton.height = installUninstallButtonHeight"});
}

void BXEWatchFaceInstallationBarView::swapSubviewsForState(Status status) {
    switch (status) {
        case BXRWatchFaceInstallationStatusInstalled:
        case BXRWatchFaceInstallationStatusNotInstalled:
            return showOnly({installUninstallButton_},
                            {"installUninstallButton.right = super.right", "installUninstallButton.top = super.top",
                             "installUninstallButton.width = installUninstallButtonWidth",
                             "installUninstallButton.height = installUninstallButtonHeight"});
        case BXRWatchFaceInstallationStatusInstalling:
        case BXRWatchFaceInstallationStatusUninstalling:
            return showOnly({installingUninstallingLabel_},
                            {"installingUninstallingLabel.top = super.top", "installingUninstallingLabel.centerx = super.centerx"});
        // These three share one set of views, so going from one to the next leaves the track in
        // place, and a running sweep goes on from preparing into downloading.
        case BXRWatchFaceInstallationStatusPreparing:
        case BXRWatchFaceInstallationStatusDownloading:
        case BXRWatchFaceInstallationStatusTransferring:
            return showOnly({progressBarView_, progressBarLeftLabel_, progressBarRightLabel_},
                            {"progressBarView.left = super.left", "progressBarView.bottom = super.bottom",
                             "progressBarView.width = super.width", "progressBarView.height = progressBarHeight",
                             "progressBarLeftLabel.left = super.left", "progressBarLeftLabel.top = super.top",
                             "progressBarLeftLabel.width = progressLabelWidth", "progressBarLeftLabel.height = progressLabelHeight",
                             "progressBarRightLabel.right = super.right", "progressBarRightLabel.top = super.top",
                             "progressBarRightLabel.width = progressLabelWidth", "progressBarRightLabel.height = progressLabelHeight"});
    }
}

// The list of views identifies the layout: if the same views are there in the same order, the
// equations are not looked at. A new arrangement of the same views would therefore be ignored;
// each set of views must belong to one set of equations.
void BXEWatchFaceInstallationBarView::showOnly(const std::vector<std::shared_ptr<UIView>>& views,
                                               const std::vector<std::string>& equations) {
    if (subviews() == views) return;
    // Goes through a copy, because each removal changes the list of subviews. The views themselves
    // live on in the fields of the bar.
    for (const auto& former : std::vector(subviews())) former->removeFromSuperview();
    addConstrainedSubviews(*this, views);
    addEquations(*this, equations,
                 {{"installUninstallButton", installUninstallButton_},
                  {"installingUninstallingLabel", installingUninstallingLabel_},
                  {"progressBarView", progressBarView_},
                  {"progressBarLeftLabel", progressBarLeftLabel_},
                  {"progressBarRightLabel", progressBarRightLabel_}},
                 {{"installUninstallButtonWidth", 140},
                  {"installUninstallButtonHeight", 36},
                  {"progressBarHeight", installationTrackHeight},
                  {"progressLabelWidth", 150},
                  {"progressLabelHeight", 20}});
}

void BXEWatchFaceInstallationBarView::styleSubviewsForState(Status status) {
    switch (status) {
        case BXRWatchFaceInstallationStatusInstalled:
            return installUninstallButton_->setTitle(localizedStringForKey("UNINSTALL_BUTTON_LABEL", "UNINSTALL"), UIControlStateNormal);
        case BXRWatchFaceInstallationStatusNotInstalled:
            return installUninstallButton_->setTitle(localizedStringForKey("INSTALL_BUTTON_LABEL", "INSTALL"), UIControlStateNormal);
        case BXRWatchFaceInstallationStatusPreparing:
        case BXRWatchFaceInstallationStatusDownloading:
            progressBarLeftLabel_->setText(localizedStringForKey("DOWNLOADING_STATUS_LABEL", "Downloading"));
            // The label is used again for each installation and may still hold the percentage of
            // an earlier transfer.
            return progressBarRightLabel_->setText("");
        case BXRWatchFaceInstallationStatusTransferring:
            // A change of state brings no percentage along, so it is read from the package.
            return showTransferProgress(package_->transferProgress());
        case BXRWatchFaceInstallationStatusInstalling:
            return installingUninstallingLabel_->setText(localizedStringForKey("INSTALLING_STATUS_LABEL", "Installing"));
        case BXRWatchFaceInstallationStatusUninstalling:
            return installingUninstallingLabel_->setText(localizedStringForKey("UNINSTALLING_STATUS_LABEL", "Uninstalling"));
    }
}

// Takes a percentage from 0 to 100, not a fraction. With a size of 2,000,000 bytes and 37.5, the
// left label gets 750,000 bytes of 2,000,000 and the right one the fraction 0.375. The width of
// the filled part is set only during layout, hence the request at the end.
void BXEWatchFaceInstallationBarView::showTransferProgress(double percentage) {
    const uint64_t size = package_->fileSize();
    const auto sent = uint64_t(percentage / 100 * double(size));
    progressBarLeftLabel_->setText(format("%@ / %@", byteCountText(sent), byteCountText(size)));
    progressBarRightLabel_->setText(percentText(percentage / 100));
    setNeedsLayout();
}

// The track

void BXEWatchFaceInstallationBarView::layoutSubviews() {
    // The sweep starts from here because it needs the width of the track, which is known only once
    // the track has been laid out.
    if (shouldShowIndeterminateProgress()) showIndeterminateProgress();
    if (status_ != BXRWatchFaceInstallationStatusTransferring) return;
    const CGRect track = progressBarView_->bounds();
    // At 40 percent of a track 300 wide the filled part is 120 wide.
    progressBarFilledView_->setFrame({0, 0, package_->transferProgress() / 100 * track.width, track.height});
}

bool BXEWatchFaceInstallationBarView::shouldShowIndeterminateProgress() const {
    const bool hasNoMeasure = status_ == BXRWatchFaceInstallationStatusPreparing || status_ == BXRWatchFaceInstallationStatusDownloading;
    return hasNoMeasure && obstacle_.empty();
}

void BXEWatchFaceInstallationBarView::showIndeterminateProgress() {
    const double trackWidth = progressBarView_->bounds().width;
    // Layout may run many times during one sweep, and the flag keeps each run from starting it
    // over. With no width yet there is no end point, so the start is left to a later layout.
    if (showingIndeterminateProgress_ || trackWidth == 0) return;
    showingIndeterminateProgress_ = true;
    const CGRect start(-sweepLength, 0, sweepLength, installationTrackHeight);
    // Layout may itself run inside an animation, which would make the piece glide to its starting
    // place.
    UIView::performWithoutAnimation([&] { progressBarFilledView_->setFrame(start); });
    // The centre ends half a sweep beyond the right edge, so the piece has just left the track. On
    // a track 300 wide the centre goes from -90 to 390, which is 480 points in two seconds.
    const auto sweep = [&] { progressBarFilledView_->setCenter({trackWidth + sweepLength / 2, start.center().y}); };
    // An interrupted sweep only asks for layout; whether another one begins is decided there, by
    // the state of that moment.
    const auto ended = [this](bool finished) {
        showingIndeterminateProgress_ = false;
        if (!finished) setNeedsLayout();  // it finishes only while animations are switched off, and would do so for ever
    };
    UIView::animateWithDuration(sweepSeconds, 0, UIViewAnimationOptionRepeat, sweep, weakly(this, ended));
}

// The button

void BXEWatchFaceInstallationBarView::userDidSelectInstallUninstallButton() {
    ignoreSecondTap();  // it would call off what the first has begun, or begin again what it has called off
    // With an obstacle the button reads CANCEL, and calling off takes the same path as removing.
    // This has to be tested before the status, which still names the step that waits.
    if (!obstacle_.empty()) return package_->uninstallFromWatch();
    if (status_ == BXRWatchFaceInstallationStatusInstalled) return confirmUninstallation();
    // Without an obstacle the button is on screen only for an installed or a not installed
    // package, so what remains here is the wish to install.
    package_->sendToWatch();
}

void BXEWatchFaceInstallationBarView::confirmUninstallation() {
    // The action holds the package and not the bar, so a confirmation still works if the bar has
    // gone in the meantime.
    const auto dialog = FUEAlertView::confirmationDialogWithAction([package = package_] { package->uninstallFromWatch(); },
                                                                   localizedStringForKey("OK", "OK"));
    dialog->setSubtitle(localizedStringForKey("UNINSTALL_PROMPT_TEXT", "Do you want to uninstall this watch face?"));
    dialog->subtitleLabel()->setTextColor(UIColor::blackColor());
    dialog->subtitleLabel()->setFont(FUETypography::fenlixLightWithSize(18));
    dialog->setActionButtonColorGroup(BWLColorGroup::colorGroupFromTargetColor(bxr_colorFromRGB(0x40B9EB, 1)));
    dialog->show();
}

}  // namespace dulm

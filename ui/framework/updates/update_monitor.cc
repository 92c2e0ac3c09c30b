/*
 * Checks for a newer build when made and on returns to the foreground, and offers it unless the
 * user has declined within the interval. The checker's answer lowers isChecking_, and a found
 * address is kept in downloadURLString_ until the user chooses. Declining stores the date that
 * later answers are held against; accepting opens the address. The subclass changes only how the
 * offer is shown.
 */
#include "ui/framework/updates/update_monitor.h"

#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

// The date outlives the run under this key, so another key would forget an earlier refusal.
constexpr const char* kLastRejectedUpdateDatePreferenceKey = "kLastRejectedBrindletUpdateDatePreferenceKey";
constexpr const char *offerTitle = "New Version Available", *offerMessage = "Would you like to upgrade now?";
constexpr const char *declineTitle = "Not now", *upgradeTitle = "Upgrade";
constexpr double secondsOfMessage = 10;

VRNDogfoodUpdateMonitor::VRNDogfoodUpdateMonitor(const std::string& appIdentifier, const std::string& currentVersion, double alertInterval)
    : dogfoodVersionChecker_(make<VRNDogfoodVersionChecker>(appIdentifier, currentVersion)), alertInterval_(alertInterval) {}

void VRNDogfoodUpdateMonitor::didMake() {
    // Set before the first check, because the checker drops an answer when it has no delegate, and
    // isChecking_ would stay true.
    dogfoodVersionChecker_->delegate = weak(this);
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                                                      [this](auto&) { checkForNewVersion(); });
    checkForNewVersion();
}

void VRNDogfoodUpdateMonitor::checkForNewVersion() {
    // The exchange raises the flag and tells whether it was up; either answer, found or failed,
    // has to lower it or no check would start again.
    if (!std::exchange(isChecking_, true)) dogfoodVersionChecker_->checkForNewVersion();
}

void VRNDogfoodUpdateMonitor::dogfoodVersionCheckerFoundNewVersion(VRNDogfoodVersionChecker&, bool found,
                                                                   const std::string& downloadURLString) {
    isChecking_ = false;
    if (!found || !shouldShowAlertAboutNewVersion()) return;
    downloadURLString_ = downloadURLString;
    showOffer();
}

bool VRNDogfoodUpdateMonitor::shouldShowAlertAboutNewVersion() const {
    const auto declined = NSUserDefaults::standardUserDefaults().dateForKey(kLastRejectedUpdateDatePreferenceKey);
    return isTimeAgain(declined, alertInterval_);
}

void VRNDogfoodUpdateMonitor::updateLastCheckedDate() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(Date::now(), kLastRejectedUpdateDatePreferenceKey);
    defaults.synchronize();
}

/// The maker's browser, where there is one, has the account that may load internal builds.
void VRNDogfoodUpdateMonitor::gotoDownloadLink() {
    auto& application = UIApplication::sharedApplication();
    std::string link = downloadURLString_;
    // An https link gets the scheme with the s and an http link the one without; the rest stays.
    if (application.canOpenURL("quembavastel:"))
        link = replaceAll(replaceAll(link, "https://", "quembavastels://"), "http://", "quembavastel://");
    application.openURL(link);
}

void VRNDogfoodUpdateMonitor::showOffer() {
    make<UIAlertView>(offerTitle, offerMessage, weak(this), declineTitle, std::vector<std::string>{upgradeTitle})->show();
}

void VRNDogfoodUpdateMonitor::alertViewClickedButtonAtIndex(UIAlertView& alert, size_t index) {
    // Only declining stores a date here, so after a tap on the upgrade button the next check may
    // offer again.
    if (index == alert.cancelButtonIndex())
        updateLastCheckedDate();
    else
        gotoDownloadLink();
}

void FUEDogfoodUpdateMonitor::showOffer() {
    const Job upgrade = weakly(this, [this] { gotoDownloadLink(); }), decline = weakly(this, [this] { updateLastCheckedDate(); });
    if (type_ == Alert) {
        const auto alert = FUEAlertView::dialog();
        alert->setTitle(offerTitle);
        alert->setSubtitle(offerMessage);
        alert->addTitleWithCancelAction(declineTitle, decline);
        alert->addTitle(upgradeTitle, upgrade);
        return alert->show();
    }
    const auto message = FUEHUDMessage::messageWithText("New version available");
    message->setDuration(secondsOfMessage);
    message->actions = {{upgradeTitle, upgrade}};
    // The message has no button for declining, so its end stores the date, whatever the bool says.
    message->completionHandler = [decline](bool) { decline(); };
    FUEHUDManager::showMessage(message);
}

}  // namespace dulm

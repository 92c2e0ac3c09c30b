#include "platform/system/bundle.h"
#include "platform/text/strings_table.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform_utils/open_in_app/intents_kit_texts.h"
#include "platform_utils/open_in_app/open_in_app_controller.h"

namespace dulm {

VRNOpenInAppController::Anchor VRNOpenInAppController::atRect(const CGRect& rect, const std::shared_ptr<UIView>& inView) {
    return [=](UIPopoverPresentationController& popover) {
        popover.sourceView = inView;
        popover.sourceRect = rect;
    };
}
VRNOpenInAppController::Anchor VRNOpenInAppController::atView(const std::shared_ptr<UIView>& view) { return atRect(view->bounds(), view); }
VRNOpenInAppController::Anchor VRNOpenInAppController::atBarButtonItem(const std::shared_ptr<UIBarButtonItem>& item) {
    return [=](UIPopoverPresentationController& popover) { popover.barButtonItem = item; };
}

void VRNOpenInAppController::presentOpenInMenuForURL(const NSURL& url, const std::optional<std::set<std::string>>& withTags,
                                                     const Anchor& anchor, const std::string& title) {
    const bool isOpen = alertController_ != nullptr;
    if (!isOpen) prepareActionSheet(url, withTags, title);
    if (shouldOpenTheOnlyApp()) {
        openCurrentURLInApp(currentApps_.front());
        return resetCurrentURL();
    }
    anchor(*alertController_->popoverPresentationController());
    const bool isShown = present(alertController_) || isOpen;
    if (!isShown) resetCurrentURL();
}

void VRNOpenInAppController::dismissMenu() {
    if (const auto presenter = delegate.lock()) presenter->openInAppControllerDismissViewController(*this);
    resetCurrentURL();
}

void VRNOpenInAppController::prepareActionSheet(const NSURL& url, const std::optional<std::set<std::string>>& tags,
                                                const std::string& title) {
    alertController_ = make<UIAlertController>(title.empty() ? url.absoluteString() : title, "", UIAlertControllerStyleActionSheet);
    currentURL_ = url;
    for (const App& app : allowsAppsDownload ? knownAppsForURL(url) : availableAppsForURL(url)) {
        if (tags && !app->hasAnyOfTags(*tags)) continue;
        const bool installed = app->isInstalled();
        if (!installed && !app->canOpenInAppStore()) continue;
        currentApps_.push_back(app);
        const std::string offer = installed ? intentsKitText("INTENTS_KIT_OPEN_IN_STRING_FORMAT", "Open in %@")
                                            : intentsKitText("INTENTS_KIT_DOWNLOAD_STRING_FORMAT", "Download %@");
        alertController_->addAction({format(offer, app->localizedName()), UIAlertActionStyleDefault, weakly(this, [this, app] {
                                         openCurrentURLInApp(app);
                                         resetCurrentURL();
                                     })});
    }
    alertController_->addAction(
        {intentsKitText("INTENTS_KIT_CANCEL_BUTTON", "Cancel"), UIAlertActionStyleCancel, weakly(this, [this] { resetCurrentURL(); })});
}

bool VRNOpenInAppController::shouldOpenTheOnlyApp() const {
    return !showsMenuForSingleApp && currentApps_.size() == 1 && currentApps_.front()->isInstalled();
}

void VRNOpenInAppController::openCurrentURLInApp(const App& app) {
    const NSURL url = currentURL_;
    if (app->isInstalled() ? openURLWithXCallbackURL(url, app, hashedUserId) || openURL(url, app) : openInAppStore(*app)) return;
    const auto told = delegate.lock();
    if (told && told->notifyErrorOpeningURL(url)) return;
    const std::string message =
        format(intentsKitText("INTENTS_KIT_UNABLE_TO_OPEN_URL_STRING_FORMAT", "Unable to open URL: %@"), url.absoluteString());
    const auto alert = make<UIAlertController>(intentsKitText("INTENTS_KIT_ERROR_TITLE", "Error"), message, UIAlertControllerStyleAlert);
    alert->addAction({intentsKitText("INTENTS_KIT_OK_BUTTON_TITLE", "OK")});
    present(alert);
}

bool VRNOpenInAppController::present(const std::shared_ptr<UIViewController>& controller) {
    const auto presenter = delegate.lock();
    return presenter && presenter->openInAppControllerPresentViewController(*this, controller);
}

void VRNOpenInAppController::resetCurrentURL() {
    alertController_ = nullptr;
    currentURL_ = {};
    currentApps_.clear();
}

}  // namespace dulm

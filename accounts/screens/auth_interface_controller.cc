#include "accounts/screens/auth_interface_controller.h"

#include "accounts/screens/auth_error.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "analytics/gateway/analytics.h"
#include "foundation/categories/errors.h"
#include "foundation/config/vey_locale.h"
#include "sso/screens/account_manager_view_controller.h"
#include "ui/framework/additions/controllers.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/kit/core/leaving.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

using Controller = JEUAuthInterfaceController;

void JEUAuthNavigationController::viewDidDisappear(bool animated) {
    FUENavigationController::viewDidDisappear(animated);
    if (isBeingDismissed() && dismissalCallback) dismissalCallback();
}

Controller::JEUAuthInterfaceController()
    : authService_(serviceInstance<JEUAuthService>()),
      currentAccountManager_(serviceInstance<JEUCurrentAccountManager>()),
      ssoInterfaceController_(make<SSOInterfaceController>(authService_->ssoService)) {}

void Controller::didMake() { ssoInterfaceController_->delegate = weak(this); }

// ---- A flow

void Controller::startSignInWithSource(JEUAccountSource source, ErrorCallback callback) {
    authenticateWithSource(source, std::move(callback), [this](Completion done) { ssoInterfaceController_->startSignIn(std::move(done)); });
}

void Controller::startSwitchAccount(const SSOIdentity::Ref& identity, JEUAccountSource source, ErrorCallback callback) {
    authenticateWithSource(source, std::move(callback), [=, this](Completion done) {
        const auto chosen = [=, this](const SSOIdentity::Ref&, const SSOIdentity::Ref& to, const NSError& error) {
            if (error) return done(error);
            if (to) return done(to);
            currentAccountManager_->removeCurrentAccountFromSource(source, [done] { done(SSOIdentity::Ref()); });
        };
        ssoInterfaceController_->startSwitchAccount(identity, weakly(this, chosen));
    });
}

void Controller::authenticateWithSource(JEUAccountSource source, ErrorCallback callback,
                                        const std::function<void(Completion)>& startSignIn) {
    if (!callback) callback = [](const NSError&) {};
    if (pendingCallback_) return callback({});
    pendingCallback_ = std::move(callback);
    Process::current().hold(strong(this));  // all that is under way refers to it weakly
    const auto webViewsLeftAlone = std::make_shared<WebViewsLeftAlone>();
    startSignIn(weakly(this, [=, this, countBefore = identityCount()](const Result<SSOIdentity::Ref>& identity) {
        logAccountChangeWithExistingCount(countBefore);
        webViewsLeftAlone->end();
        if (!identity || !*identity) return signInCompleteWithError(identity.error());
        switchToIdentity(*identity, source);
    }));
}

void Controller::switchToIdentity(const SSOIdentity::Ref& identity, JEUAccountSource source) {
    currentAccountManager_->updateCurrentAccountWithIdentity(identity, source, weakly(this, [this] {
                                                                 if (navigationController() && shouldShowVeyConsentScreen())
                                                                     presentConsentPopup();
                                                                 else
                                                                     completeSoon();
                                                             }));
}

/// The screens that have led here are still at work.
void Controller::completeSoon() {
    mainQueue()->async(weakly(this, [this] { signInCompleteWithError({}); }));
}

void Controller::signInCompleteWithError(const NSError& error) {
    dismissSignInViewController();
    const NSError authError = authErrorWithUnderlyingError(error);
    if (authError) jeu_showAlert(authError);
    Process::current().letGo(this);
    if (const auto callback = std::exchange(pendingCallback_, nullptr)) callback(authError);
}

size_t Controller::identityCount() const { return authService_->identities().size(); }

void Controller::logAccountChangeWithExistingCount(size_t countBefore) const {
    const size_t count = identityCount();
    if (count > countBefore) JEUAnalytics::addedAccountForTotalCount(int64_t(count));
    if (count < countBefore) JEUAnalytics::removedAccountForTotalCount(int64_t(count));
}

// ---- The library's screens

std::shared_ptr<UINavigationController> Controller::navigationController() const {
    const auto hosts = answers()->authNavigationController();
    return hosts ? hosts : navigationController_;
}

bool Controller::interfaceControllerPushViewController(Driver&, const Screen& screen) {
    if (const auto navigation = navigationController())
        navigation->pushViewController(screen, true);
    else
        presentScreen(screen);
    return true;
}

void Controller::presentScreen(const Screen& screen) {
    const auto window = fue_applicationWindow();
    Screen presenter = window && window->rootViewController() ? topPresentedController(*window->rootViewController()) : nullptr;
    if (presenter && presenter->isBeingDismissed()) presenter = presenter->presentingViewController();
    if (!presenter) return;
    navigationController_ = make<JEUAuthNavigationController>(screen, jeu_navigationStyle());
    if (DeviceIsTablet()) navigationController_->setModalPresentationStyle(UIModalPresentationFormSheet);
    navigationController_->dismissalCallback = weakly(this, [this] { navigationController_ = nullptr; });
    presenter->presentViewController(navigationController_, true);
}

/// At the end of a flow they stay until the account has been switched.
bool Controller::interfaceControllerDismissPushedViewControllers(Driver& driver, const SSOIdentities&, bool) {
    if (driver.isCanceling()) dismissSignInViewController();
    return true;
}

void Controller::dismissSignInViewController() {
    if (answers()->dismissAuthViewControllers()) return;
    const auto presented = std::exchange(navigationController_, nullptr);
    if (presented && presented->presentingViewController()) presented->presentingViewController()->dismissViewControllerAnimated(true);
}

Controller::Screen Controller::presentingViewControllerForInterfaceController(Driver&) {
    return answers()->presentingViewControllerForSSOController();
}

bool Controller::interfaceControllerShouldDisplayCancelButton(Driver&) { return answers()->shouldDisplayCloseButtonForAuth(); }

std::optional<bool> Controller::interfaceControllerShouldRequireSignIn(Driver&) { return answers()->shouldRequireSignIn(); }

void Controller::interfaceControllerShowAccountManager(Driver& driver) {
    const auto manager =
        make<SSOAccountManagerViewController>(authService_->ssoService, SSOAccountManagerViewController::Extensions(), true);
    const auto presenter = presentingViewControllerForInterfaceController(driver);
    if (presenter) presenter->presentViewController(make<FUENavigationController>(manager, FUENavigationStyle::defaultStyle()), true);
}

// ---- The assistant's consent

bool Controller::shouldShowVeyConsentScreen() const {
    const auto account = currentAccountManager_->currentAccount();
    if (!bxe_isVeySupported(NSLocale::currentLocale()) || !account || account->isOptedInToVey()) return false;
    return answers()->shouldShowVeyConsentScreen().value_or(!account->hasSeenVeyConsentScreen());
}

namespace {
/// When the screens under it are taken away, the question has no answer, and the flow goes on.
struct ConsentInSignIn : JEUVeyConsentViewController {
    void viewWillDisappear(bool animated) override {
        JEUVeyConsentViewController::viewWillDisappear(animated);
        const auto asking = delegate.lock();
        if (asking && isLeavingForGood(*this)) asking->consentViewControllerDidCancel(*this);
    }
};
}  // namespace

void Controller::presentConsentPopup() {
    consentScreen_ = make<ConsentInSignIn>();
    consentScreen_->delegate = weak(this);
    consentScreen_->showOver(navigationController());
}

void Controller::dismissConsentController(JEUVeyConsentViewController& shown) {
    const auto screen = std::exchange(consentScreen_, nullptr);
    if (screen.get() != &shown) return;  // a second tap
    screen->delegate.reset();
    screen->removeFromHost();
    completeSoon();
}

}  // namespace dulm

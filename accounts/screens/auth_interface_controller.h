#pragma once
#include "accounts/current_account_manager.h"
#include "accounts/screens/auth_interface_delegate.h"
#include "assistant/consent/consent_screen.h"
#include "sso/screens/interface_controller.h"

namespace dulm {

/// The stack in which the sign-in's screens are presented where nobody has one for them.
class JEUAuthNavigationController : public FUENavigationController {
public:
    using FUENavigationController::FUENavigationController;
    Job dismissalCallback;
    void viewDidDisappear(bool animated) override;
};

/// Leads through one sign-in or switch at a time, and calls back once at its end, whatever that is; no error also means that the user has
/// given up. Failures have been shown to the user by then. It keeps itself alive meanwhile. Main thread.
///
///     library's screens ─┬→ an identity ─→ the account is switched, and the user asked for the assistant ─┬→ screens go → callback
///                        └→ given up, none chosen, or failed ──────────────────────────────────────────────┘
class JEUAuthInterfaceController : public NSObject, public SSOInterfaceControllerDelegate, public JEUVeyConsentViewControllerDelegate {
public:
    JEUAuthInterfaceController();
    std::weak_ptr<JEUAuthInterfaceDelegate> interfaceDelegate;
    const std::shared_ptr<SSOInterfaceController>& ssoInterfaceController() const { return ssoInterfaceController_; }

    /// While a flow runs, another gives up at once.
    void startSignInWithSource(JEUAccountSource source, ErrorCallback callback);
    void startSwitchAccount(const SSOIdentity::Ref& identity, JEUAccountSource source, ErrorCallback callback);

    size_t identityCount() const;
    void logAccountChangeWithExistingCount(size_t count) const;
    bool shouldShowVeyConsentScreen() const;

    // For the library
    bool interfaceControllerPushViewController(Driver& driver, const Screen& screen) override;
    bool interfaceControllerDismissPushedViewControllers(Driver& driver, const SSOIdentities& selected, bool animated) override;
    Screen presentingViewControllerForInterfaceController(Driver& driver) override;
    bool interfaceControllerShouldDisplayCancelButton(Driver& driver) override;
    std::optional<bool> interfaceControllerShouldRequireSignIn(Driver& driver) override;
    void interfaceControllerShowAccountManager(Driver& driver) override;

    void consentViewControllerDidOptIn(JEUVeyConsentViewController& screen) override { dismissConsentController(screen); }
    void consentViewControllerDidCancel(JEUVeyConsentViewController& screen) override { dismissConsentController(screen); }

protected:
    void didMake() override;

private:
    using Completion = SSOInterfaceController::SignInCallback;  // a null identity: none was chosen
    std::shared_ptr<JEUAuthInterfaceDelegate> answers() const {
        return orStandardAnswers<JEUAuthInterfaceDelegate>(interfaceDelegate.lock());
    }
    std::shared_ptr<UINavigationController> navigationController() const;

    void authenticateWithSource(JEUAccountSource source, ErrorCallback callback, const std::function<void(Completion)>& startSignIn);
    void switchToIdentity(const SSOIdentity::Ref& identity, JEUAccountSource source);
    void completeSoon();
    void signInCompleteWithError(const NSError& error);
    void presentScreen(const Screen& screen);
    void dismissSignInViewController();
    void presentConsentPopup();
    void dismissConsentController(JEUVeyConsentViewController& screen);

    const std::shared_ptr<JEUAuthService> authService_;
    const std::shared_ptr<JEUCurrentAccountManager> currentAccountManager_;
    const std::shared_ptr<SSOInterfaceController> ssoInterfaceController_;
    std::shared_ptr<JEUAuthNavigationController> navigationController_;  // that it has presented
    std::shared_ptr<JEUVeyConsentViewController> consentScreen_;
    ErrorCallback pendingCallback_;  // while a flow runs
};

}  // namespace dulm

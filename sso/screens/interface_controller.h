#pragma once
#include "sso/screens/account_selector_view_controller.h"
#include "sso/screens/sign_in_context.h"
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

namespace dulm {

class SSOInterfaceController;

/// Says where the screens of a sign-in go and which identities will do. All of it is optional.
class SSOInterfaceControllerDelegate {
public:
    using Driver = SSOInterfaceController;
    using Screen = std::shared_ptr<UIViewController>;
    virtual ~SSOInterfaceControllerDelegate() = default;

    // Whoever shows the screens himself answers true, and is asked to take them away, too.
    virtual bool interfaceControllerPushViewController(Driver&, const Screen&) { return false; }
    virtual bool interfaceControllerPresentViewController(Driver&, const Screen&, const Job& /*completion*/) { return false; }
    virtual bool interfaceControllerDismissPushedViewControllers(Driver&, const SSOIdentities& /*selected*/, bool /*animated*/) {
        return false;
    }
    virtual void interfaceControllerDidDismissPushedViewControllers(Driver&) {}

    virtual Screen presentingViewControllerForInterfaceController(Driver&) { return nullptr; }        // null: the application's root
    virtual FUENavigationStyleRef navigationStyleForInterfaceController(Driver&) { return nullptr; }  // null: blue
    virtual bool interfaceControllerShouldDisplayCancelButton(Driver&) { return true; }
    virtual SSOAccountSelectorAppearance interfaceControllerAccountSelectorAppearance(Driver&) { return SSOAccountSelectorAppearanceList; }
    virtual bool interfaceControllerShouldAllowRotation(Driver&) { return true; }
    virtual unsigned supportedOrientationsForInterfaceController(Driver&) { return UIInterfaceOrientationMaskAll; }
    virtual std::optional<bool> interfaceControllerShouldRequireSignIn(Driver&) { return {}; }  // none: as configured
    virtual std::string interfaceControllerTitleForAccountsList(Driver&) { return ""; }

    /// One that answers true to the first is asked for each identity; the driver is null when a screen asks without one.
    virtual bool interfaceControllerFiltersIdentities() { return false; }
    virtual void interfaceControllerShouldFilterIdentity(Driver*, const SSOIdentity::Ref& identity, const SSOProfile&,
                                                         const SSOFilterCallback& callback) {
        callback(identity, SSOFilterVerdictAllowed, "", "");
    }

    virtual Screen accountManagerForInterfaceController(Driver&) { return nullptr; }  // to be pushed; null: the next one is told
    virtual void interfaceControllerShowAccountManager(Driver&) {}
};

/// Leads the user through the screens of a sign-in and calls back once, however that ends; the user's giving up is the error -204. Only a
/// selection of several accounts that is given up calls nobody. One flow at a time; main thread.
///
///     driver->startSignIn([](const Result<SSOIdentity::Ref>& identity) { … });
///
/// It keeps itself alive until the flow has ended.
///
///     account selector ─┬→ an identity is picked ───────────────────────────┬→ screens go → callback
///        ↑ closed page  └→ "add" ─→ advice ─→ sign-in page ─→ accepted? ────┘
class SSOInterfaceController : public NSObject,
                               public FUEBottomSheetControllerDelegate,
                               public FUEAlertViewDelegate,
                               public SSOAccountSelectorDelegate,
                               public SSOServiceSignInUIDelegate {
public:
    using SignInCallback = SSOService::SignInCallback;
    using SignInMultipleCallback = ResultCallback<SSOIdentities>;
    /// No new identity and no error: the user goes on without an account.
    using SwitchCallback = std::function<void(const SSOIdentity::Ref& from, const SSOIdentity::Ref& to, const NSError&)>;
    using SelectCallback = std::function<void(const SSOIdentities& from, const SSOIdentities& to, const NSError&)>;
    enum Options : unsigned { DisableAccountManagement = 1 };

    explicit SSOInterfaceController(std::shared_ptr<SSOService> service) : service_(std::move(service)) {}
    std::weak_ptr<SSOInterfaceControllerDelegate> delegate;
    std::shared_ptr<NSObject> userObject;  // for the owner
    const std::shared_ptr<SSOService>& service() const { return service_; }

    // Flows
    void startSignIn(SignInCallback callback) { startSignInWithOptions(0, std::move(callback)); }
    void startSignInWithOptions(unsigned options, SignInCallback callback);
    void startAddAccountShowingCancelButton(bool showsCancelButton, SignInCallback callback);
    void startSwitchAccount(const SSOIdentity::Ref& current, SwitchCallback callback);  // without a current one it is a sign-in
    void startMultipleSignIn(SignInMultipleCallback callback);
    void startSelectAccounts(const SSOIdentities& selected, SelectCallback callback);
    void reauthenticateIdentity(const SSOIdentity::Ref& identity, SignInCallback callback);
    void reauthenticateUser(const std::string& email, SignInCallback callback);
    void cancelAndDismissAnimated(bool animated);
    bool isCanceling() const { return isCanceling_; }  // while the screens go because the user has given up

    // Dialogs, one at a time
    void showAlertView(const FUEAlertView::Ref& alert);
    void dismissAlertView();
    void alertViewDidDisappear(FUEAlertView& alert) override;

private:
    using Screen = std::shared_ptr<UIViewController>;
    std::shared_ptr<SSOInterfaceControllerDelegate> answers() const {
        return orStandardAnswers<SSOInterfaceControllerDelegate>(delegate.lock());
    }

    // Showing and dismissing (interface_controller_screens.cc)
    Screen presentingViewController();
    FUENavigationStyleRef navigationStyle();
    void pushViewController(const Screen& screen, const Job& completion = {});
    void presentViewController(const Screen& screen, Job completion);
    void dismissPushedViewControllers(bool animated, const SSOIdentities& selected = {});
    void dismissSelector(bool animated, const SSOIdentities& selected);
    void dismissSignInPage();
    void showLoadingShield();
    void removeLoadingShield();

    // Flows
    SSOAccountSelectorViewController::Setup selectorSetup();
    void showSelector(const SSOIdentity::Ref& signedIn, unsigned options);
    void showMultipleSelector(const SSOIdentities& selected);
    void beginSignInContext(bool showsCancelButton);
    void addedIdentity(const Result<SSOIdentity::Ref>& identity, bool showsCancelButton, const SignInCallback& callback);
    SignInCallback dismissingUnlessClosed(SignInCallback callback);
    void cancel(bool animated);
    void cancelPendingSignIn();

    template <class Block, class... Outcome>
    void finishFlow(Block& block, const Outcome&... outcome);
    void finishCanceledFlow(const SSOIdentity::Ref& signedIn);

    // For the service
    void willBeginSignInWithCallback(SSOService&, ResultHandler handler) override;
    void startSignInWithAuthAdvice(SSOService&, const SSOAuthAdvice& advice) override;
    void serviceWillInvokeSignInCallback(SSOService&) override;
    void showDialogWithTitle(SSOService&, const std::string& title, const NSError& error, Job acknowledged) override;
    void startEmbeddedSignIn(const NSURL& page);
    void showRefusal(const std::string& title, const std::string& message);
    void startSignInInBrowser(const NSURL& page);

    // For the account selector (interface_controller_selector.cc)
    void accountSelectorAddAccountButtonDidTap(Selector&, const NSIndexPath& path) override;
    void accountSelectorDidSwitchFromIdentity(Selector&, const SSOIdentity::Ref& from, const SSOIdentity::Ref& to,
                                              std::function<void(bool)> completion) override;
    void accountSelectorDidSwitchFromIdentities(Selector&, const SSOIdentities& from, const SSOIdentities& to) override;
    void accountSelectorRemoveIdentity(Selector&, const SSOIdentity::Ref& identity, ErrorCallback callback) override;
    void accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                       SSOFilterCallback callback) override;
    void accountSelectorDidCancelWithIdentity(Selector&, const SSOIdentity::Ref& signedIn) override;
    void accountSelectorWillDismissWithSelectedIdentity(Selector&, const SSOIdentity::Ref& signedIn) override;
    void accountSelectorDidCancelIdentityRemoval(Selector&) override {}  // it is done at once
    void accountSelectorShowAlertView(Selector&, const FUEAlertView::Ref& alert) override { showAlertView(alert); }
    void accountSelectorManageAccountButtonDidTap(Selector&) override;
    void signInFromSelectorFailed(Selector& selector, const NSError& error);
    void finishAddAccount(Selector& selector, const SSOIdentity::Ref& identity);
    void bottomSheetControllerDidCancel(FUEBottomSheetController& sheet) override;

    const std::shared_ptr<SSOService> service_;
    bool isCanceling_ = false;
    std::shared_ptr<SSONavigationController> navigationController_;  // that it has presented
    std::shared_ptr<SSOAccountSelectorViewController> accountSelector_;
    std::shared_ptr<FUEBottomSheetController> bottomSheetController_;  // with the selector

    // How the flow with a selector ends; at most one is there, and with it the object keeps itself.
    SignInCallback signInFinishBlock_;
    SignInMultipleCallback signInMultipleFinishBlock_;
    SelectCallback selectAccountsBlock_;
    SwitchCallback switchAccountBlock_;

    FUEAlertView::Ref visibleAlertView_;
    Job alertAcknowledged_;  // for the service
    std::shared_ptr<SSOActivityShieldView> loadingShieldView_;
    std::shared_ptr<SSOSignInContext> signInContext_;
};

template <class Block, class... Outcome>
void SSOInterfaceController::finishFlow(Block& block, const Outcome&... outcome) {
    const auto self = strong(this);
    const auto selector = std::exchange(accountSelector_, nullptr);  // before the callback, which may start the next flow
    const Block finish = std::exchange(block, nullptr);
    Process::current().letGo(this);
    if (finish) finish(outcome...);
}

}  // namespace dulm

#pragma once
#include "sso/screens/interface_controller.h"

namespace dulm {

class SSOExpressSignInViewController;

/// Hears of what the user has chosen on the panel; it takes the panel away.
class SSOExpressSignInViewControllerDelegate {
public:
    using Panel = SSOExpressSignInViewController;
    virtual ~SSOExpressSignInViewControllerDelegate() = default;
    virtual void expressSignInViewControllerDidSignInIdentity(Panel&, const Result<SSOIdentity::Ref>&) {}  // where one is chosen
    virtual void expressSignInViewControllerDidSignInIdentities(Panel&, const Result<SSOIdentities>&) {}   // where several may be
    virtual void expressSignInViewControllerDidSkipSignIn(Panel&) {}
};

/// A panel at the bottom of an application's own screen, with which the user goes on as somebody the phone knows already: as the last one
/// used, or whoever else they pick. Main thread.
class SSOExpressSignInViewController : public UIViewController, public SSOAccountSelectorDelegate {
public:
    explicit SSOExpressSignInViewController(std::shared_ptr<SSOService> service, bool multipleSelection = false,
                                            SSOAccountSelectorAppearance appearance = SSOAccountSelectorAppearanceList)
        : service_(std::move(service)), multipleSelection_(multipleSelection), appearance_(appearance) {}

    std::weak_ptr<SSOExpressSignInViewControllerDelegate> signInDelegate;
    std::weak_ptr<SSOInterfaceControllerDelegate> interfaceDelegate;  // of the flows that begin here
    const SSOIdentity::Ref& expressIdentity() const { return expressIdentity_; }
    void setExpressIdentity(SSOIdentity::Ref identity);  // null: the last one used
    bool showSkipButton() const { return showSkipButton_; }
    void setShowSkipButton(bool show);
    const std::shared_ptr<UIView>& backgroundView() const { return backgroundView_; }  // above the panel

    void viewDidLoad() override;
    void viewDidLayoutSubviews() override;
    bool shouldAutorotate() const override { return false; }
    unsigned supportedInterfaceOrientations() const override { return UIInterfaceOrientationMaskPortrait; }

protected:
    void didMake() override;

private:
    void updateSubviewFrames();
    void updateHiddenViews();
    void updateButtonTitle();
    void didTapContinueButton();
    void didTapSkipButton();
    void didTapExpandButton();
    std::shared_ptr<SSOInterfaceController> newInterfaceController();
    void tellSignedIn(const Result<SSOIdentity::Ref>& identity);

    // The embedded selector: it has no row to go on without an account, and manages none.
    void accountSelectorAddAccountButtonDidTap(Selector&, const NSIndexPath&) override;
    void accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                       SSOFilterCallback callback) override;
    void accountSelectorShowAlertView(Selector&, const FUEAlertView::Ref& alert) override { alert->show(); }
    void accountSelectorDidSwitchFromIdentity(Selector&, const SSOIdentity::Ref&, const SSOIdentity::Ref&,
                                              std::function<void(bool)>) override {}
    void accountSelectorDidSwitchFromIdentities(Selector&, const SSOIdentities&, const SSOIdentities&) override {}
    void accountSelectorRemoveIdentity(Selector&, const SSOIdentity::Ref&, ErrorCallback) override {}
    void accountSelectorDidCancelWithIdentity(Selector&, const SSOIdentity::Ref&) override {}
    void accountSelectorWillDismissWithSelectedIdentity(Selector&, const SSOIdentity::Ref&) override {}
    void accountSelectorDidCancelIdentityRemoval(Selector&) override {}
    void accountSelectorManageAccountButtonDidTap(Selector&) override {}

    const std::shared_ptr<SSOService> service_;
    const bool multipleSelection_;
    const SSOAccountSelectorAppearance appearance_;
    SSOIdentity::Ref expressIdentity_;
    bool showSkipButton_ = false;

    const std::shared_ptr<UIView> backgroundView_ = make<UIView>(), expressView_ = make<UIView>();
    std::shared_ptr<BWLButton> continueButton_, skipButton_, expandButton_;
    std::shared_ptr<SSOAccountSelectorViewController> accountSelector_;  // for several
    std::shared_ptr<SSOGradientView> gradientView_;
    std::shared_ptr<SSOIdentityContentViewObject> contentObject_;  // for one
    std::shared_ptr<SSOIdentityContentView> contentView_;
};

}  // namespace dulm

#include "sso/screens/express_sign_in_view_controller.h"

#include "sso/error.h"
#include "sso/profile_source.h"

namespace dulm {

constexpr double singlePanelHeight = 144, multiplePanelHeight = 276, skipButtonRoom = 46, widestColumn = 320;
constexpr double panelButtonHeight = 36, continueButtonRoom = 60, identityRowBand = 80;

void SSOExpressSignInViewController::didMake() {
    UIViewController::didMake();
    backgroundView_->setBackgroundColor(FUEResources::sharedInstance().backgroundColor());
    if (!multipleSelection_) {
        contentObject_ = make<SSOIdentityContentViewObject>(service_->recentlySelectedIdentity(), strong(&service_->profileSource()));
        contentObject_->profileImageCircular = true;
        return;
    }
    accountSelector_ = SSOAccountSelectorViewController::forMultipleSelection({.service = service_,
                                                                               .delegate = weak(this),
                                                                               .appearance = appearance_,
                                                                               .requiresSignIn = true,
                                                                               .supportedOrientations = supportedInterfaceOrientations()});
    accountSelector_->disableAccountManagement = true;
}

void SSOExpressSignInViewController::viewDidLoad() {
    UIViewController::viewDidLoad();
    view()->setBackgroundColor(FUEResources::sharedInstance().backgroundColor());
    view()->addSubview(backgroundView_);
    expressView_->setBackgroundColor(UIColor::whiteColor());
    view()->addSubview(expressView_);

    const auto blue = BWLColorGroup::quembaBlueColors();
    const auto addButton = [&](void (SSOExpressSignInViewController::*tapped)()) {
        const auto button = BWLButton::flatButton(blue);
        button->addTarget({this, tapped}, UIControlEventTouchUpInside);
        expressView_->addSubview(button);
        return button;
    };
    continueButton_ = addButton(&SSOExpressSignInViewController::didTapContinueButton);
    continueButton_->setFlatButtonHasOpaqueBackground(true);
    continueButton_->setTitle(ssoText(SSOStringID::ButtonContinueSignInDefault), UIControlStateNormal);
    skipButton_ = addButton(&SSOExpressSignInViewController::didTapSkipButton);
    skipButton_->setCustomTitleColor(BWLColorGroup::greyColors()->regularColor());
    skipButton_->setTitle(ssoText(SSOStringID::ButtonSkipSignIn), UIControlStateNormal);
    skipButton_->setHidden(!showSkipButton_);

    if (multipleSelection_) {
        addChildViewController(accountSelector_);
        expressView_->addSubview(accountSelector_->view());
        accountSelector_->didMoveToParentViewController(this);
        accountSelector_->styleController().setCellStyle(BWLCollectionViewCellStyleDefault);
        gradientView_ = make<SSOGradientView>();
        expressView_->addSubview(gradientView_);
    } else {
        contentView_ = make<SSOIdentityContentView>();
        contentView_->updateViewWithObject(contentObject_);
        expressView_->addSubview(contentView_);
        expandButton_ = addButton(&SSOExpressSignInViewController::didTapExpandButton);
        expandButton_->setImage(SSOResources::resources().dropDownImage(), UIControlStateNormal);
        expandButton_->setContentEdgeInsets({});
        expandButton_->setAccessibilityLabel(ssoText(SSOStringID::ButtonChooseAnotherAccount));
    }
    updateHiddenViews();
    updateSubviewFrames();
    updateButtonTitle();
}

void SSOExpressSignInViewController::viewDidLayoutSubviews() {
    UIViewController::viewDidLayoutSubviews();
    updateSubviewFrames();
}

void SSOExpressSignInViewController::updateSubviewFrames() {
    const CGRect room = view()->bounds();
    const double skip = showSkipButton_ ? skipButtonRoom : 0;
    const double height = (multipleSelection_ ? multiplePanelHeight : singlePanelHeight) + skip;
    expressView_->setFrame({0, room.height - height, room.width, height});
    backgroundView_->setFrame({0, 0, room.width, room.height - height});

    const double column = std::min(room.width, widestColumn), x = std::floor((room.width - column) / 2);
    const bool showsIdentity = multipleSelection_ || contentObject_->identity;
    if (multipleSelection_) {
        accountSelector_->view()->setFrame({x, 0, column, height - continueButtonRoom - 16 - skip});
        gradientView_->setFrame({x, height - continueButtonRoom - 73 - skip, column, 57});
    } else if (showsIdentity) {
        const double rowWidth = column - 24, rowHeight = contentView_->heightForObject(*contentObject_, rowWidth).value_or(0);
        contentView_->setFrame({x, std::floor((identityRowBand - rowHeight) / 2) + 4, rowWidth, rowHeight});
        expandButton_->setFrame({contentView_->frame().maxX() - 28, 32, 48, 48});
    }

    const double buttonWidth = column - 32, buttonX = std::floor((room.width - buttonWidth) / 2);
    const double top = showsIdentity ? height - continueButtonRoom - skip : std::floor(height / 2) - panelButtonHeight / 2 - skip;
    continueButton_->setFrame({buttonX, top, buttonWidth, panelButtonHeight});
    skipButton_->setFrame({buttonX, height - panelButtonHeight - 10, buttonWidth, panelButtonHeight});
}

// What it says

void SSOExpressSignInViewController::updateHiddenViews() {
    if (multipleSelection_) return;
    contentView_->setHidden(!contentObject_->identity);
    expandButton_->setHidden(!contentObject_->identity);
}

void SSOExpressSignInViewController::updateButtonTitle() {
    const auto setTitle = [this](const std::string& title) { continueButton_->setTitle(title, UIControlStateNormal); };
    if (multipleSelection_) return setTitle(ssoText(SSOStringID::ButtonContinueSignInDefault));
    const SSOIdentity::Ref identity = contentObject_->identity;
    if (!identity) return setTitle(ssoText(SSOStringID::ButtonSignIn));
    service_->profileSource().fetchProfileForIdentity(
        identity, weakly(this, [this, identity, setTitle](const Result<SSOProfile>& profile) {
            if (identity != contentObject_->identity) return;
            const auto name = profile ? SSOProfileReader::primaryGivenNameForProfile(*profile) : "";
            setTitle(name.empty() ? ssoText(SSOStringID::ButtonContinueSignInDefault)
                                  : format(ssoText(SSOStringID::ButtonContinueSignInFullName), name));
        }));
}

void SSOExpressSignInViewController::setExpressIdentity(SSOIdentity::Ref identity) {
    expressIdentity_ = std::move(identity);
    if (multipleSelection_) return;
    contentObject_->identity = expressIdentity_ ? expressIdentity_ : service_->recentlySelectedIdentity();
    if (!isViewLoaded()) return;
    contentView_->updateViewWithObject(contentObject_);
    updateHiddenViews();
    updateButtonTitle();
    view()->setNeedsLayout();
}

void SSOExpressSignInViewController::setShowSkipButton(bool show) {
    if (std::exchange(showSkipButton_, show) == show || !isViewLoaded()) return;
    skipButton_->setHidden(!show);
    view()->setNeedsLayout();
}

// The user

std::shared_ptr<SSOInterfaceController> SSOExpressSignInViewController::newInterfaceController() {
    const auto driver = make<SSOInterfaceController>(service_);
    driver->delegate = interfaceDelegate;
    return driver;
}

void SSOExpressSignInViewController::tellSignedIn(const Result<SSOIdentity::Ref>& identity) {
    if (const auto told = signInDelegate.lock()) told->expressSignInViewControllerDidSignInIdentity(*this, identity);
}

void SSOExpressSignInViewController::didTapContinueButton() {
    if (multipleSelection_) {
        if (const auto told = signInDelegate.lock())
            told->expressSignInViewControllerDidSignInIdentities(*this, accountSelector_->selectedIdentities());
        return;
    }
    if (contentObject_->identity) return tellSignedIn(contentObject_->identity);
    newInterfaceController()->startSignIn(weakly(this, [this](const Result<SSOIdentity::Ref>& identity) {
        if (!SSOError::isCanceledError(identity.error())) tellSignedIn(identity);
    }));
}

void SSOExpressSignInViewController::didTapSkipButton() {
    if (const auto told = signInDelegate.lock()) told->expressSignInViewControllerDidSkipSignIn(*this);
}

void SSOExpressSignInViewController::didTapExpandButton() {
    newInterfaceController()->startSignInWithOptions(SSOInterfaceController::DisableAccountManagement,
                                                     weakly(this, [this](const Result<SSOIdentity::Ref>& identity) {
                                                         if (identity) tellSignedIn(identity);
                                                     }));
}

void SSOExpressSignInViewController::accountSelectorAddAccountButtonDidTap(Selector& selector, const NSIndexPath&) {
    newInterfaceController()->startAddAccountShowingCancelButton(true,
                                                                 weakly(&selector, [&selector](const Result<SSOIdentity::Ref>& identity) {
                                                                     if (identity) selector.addAndSelectIdentity(*identity);
                                                                 }));
}

void SSOExpressSignInViewController::accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                                                   SSOFilterCallback callback) {
    mainQueue()->async(weakly(this, [=, this] {
        orStandardAnswers<SSOInterfaceControllerDelegate>(interfaceDelegate.lock())
            ->interfaceControllerShouldFilterIdentity(nullptr, identity, profile, callback);
    }));
}

}  // namespace dulm

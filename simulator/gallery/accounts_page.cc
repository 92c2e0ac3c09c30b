#include "location_reporting/screens/settings_screen.h"
#include "location_reporting/testing/scripted_reporting.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "sso/keychain.h"
#include "sso/screens/account_manager_view_controller.h"
#include "sso/screens/express_sign_in_view_controller.h"
#include "sso/screens/fast_setup_view_controller.h"
#include "sso/screens/sign_in_toast.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm::gallery {
namespace {

/// The screens of the sign-in library, with three identities that no server knows. They lie in the gallery's own keychain.
class AccountsPage : public Sheet, public SSOInterfaceControllerDelegate, public SSOExpressSignInViewControllerDelegate {
    void viewDidLoad() override {
        SSOKeychain::joinSharedAccessGroup();
        service_ = make<SSOService>(make<SSOConfiguration>("1-gallery.apps.test"));
        for (const auto& [name, email] : {std::pair("Ada Sample", "ada.sample@zirpo.test"), std::pair("Ben Second", "ben@example.test"),
                                          std::pair("Cleo Third", "cleo@school.test")})
            addIdentity(name, email);

        heading("Account selector");
        addButton("Sign in", [this] { flow()->startSignIn([](auto&) {}); });
        addButton("Switch", [this] { flow()->startSwitchAccount(identities().front(), [](auto&, auto&, auto&) {}); });
        addButton("Several", [this] { flow()->startSelectAccounts({identities().front()}, [](auto&, auto&, auto&) {}); });
        addButton("Bottom sheet", [this] {
            appearance_ = SSOAccountSelectorAppearanceBottomSheet;
            flow()->startSignIn([](auto&) {});
        });
        heading("Account manager");
        addButton("Manage", [this] {
            const auto manager = make<SSOAccountManagerViewController>(service_, SSOAccountManagerViewController::Extensions(), true);
            presentViewController(make<FUENavigationController>(manager, FUENavigationStyle::defaultStyle()), true);
        });
        heading("Express sign-in");
        addButton("One", [this] { showPanel(false, identities().front()); });
        addButton("Many", [this] { showPanel(true, nullptr); });
        heading("Location history");
        addButton("Location library", [this] {
            const auto navigation = make<FUENavigationController>(accountsPage());
            navigation->shouldSpecialCaseFUEHeaderViewController = true;
            ULRSettings::create({service_, identities().front(), locationLibrary_})->pushSettingsOnNavigationController(navigation, false);
            presentViewController(navigation, true);
        });
        heading("More");
        addButton("Toast", [this] {
            make<SSOSignInToastController>(strong(&service_->profileSource()))->showToastForIdentity(*identities().front());
        });
        addButton("Waiting", [this] {
            SSOActivityShieldView::shieldWithCaption(SSOStringID::MessageRemovingAccount)->displayAndAnimateInView(view());
        });
        addButton("Fast setup", [this] { showFastSetup(); });
    }

    void addIdentity(const std::string& name, const std::string& email) {
        const auto auth = SSOBVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope("", "client", "");
        auth->setRefreshToken("of " + email);
        auth->setUserID("of " + email);
        auth->setUserEmail(email);
        const auto identity = make<SSOIdentityPrivate>(service_->configuration);
        identity->setAuth(auth);
        if (const auto stored = service_->writeAndAuthorizeIdentity(identity)) SSOIdentityPrivate::of(*stored)->setUserFullName(name);
    }
    SSOIdentities identities() { return service_->identitiesSortedForDisplay(); }

    std::shared_ptr<SSOInterfaceController> flow() {
        const auto driver = make<SSOInterfaceController>(service_);
        driver->delegate = weak(this);
        return driver;
    }
    SSOAccountSelectorAppearance interfaceControllerAccountSelectorAppearance(Driver&) override { return std::exchange(appearance_, {}); }
    bool interfaceControllerFiltersIdentities() override { return true; }
    void interfaceControllerShouldFilterIdentity(Driver*, const SSOIdentity::Ref& identity, const SSOProfile&,
                                                 const SSOFilterCallback& callback) override {
        const bool isPupil = identity->userEmail().ends_with("@school.test");
        callback(identity, isPupil ? SSOFilterVerdictNotSelectable : SSOFilterVerdictAllowed, "", isPupil ? "Not for schools" : "");
    }

    void showPanel(bool multipleSelection, const SSOIdentity::Ref& identity) {
        const auto panel = make<SSOExpressSignInViewController>(service_, multipleSelection);
        panel->setExpressIdentity(identity);
        panel->setShowSkipButton(true);
        panel->signInDelegate = weak(this);
        presentViewController(panel, true);
    }
    void expressSignInViewControllerDidSignInIdentity(Panel& panel, const Result<SSOIdentity::Ref>&) override { close(panel); }
    void expressSignInViewControllerDidSignInIdentities(Panel& panel, const Result<SSOIdentities>&) override { close(panel); }
    void expressSignInViewControllerDidSkipSignIn(Panel& panel) override { close(panel); }
    static void close(Panel& panel) { panel.dismissViewControllerAnimated(true); }

    void showFastSetup() {
        const auto page = make<SSOFastSetupSignInViewController>(service_->configuration, nullptr);
        page->closeItem = closeItemFor(*page);
        page->fastSetupHeaderView()->updateWithTitle("Sign in to your watch");
        presentViewController(make<SSONavigationController>(page, FUENavigationStyle::defaultStyle()), true);
    }

    std::shared_ptr<SSOService> service_;
    const std::shared_ptr<ScriptedReporting> locationLibrary_ = ScriptedReporting::with(50, 21);
    SSOAccountSelectorAppearance appearance_ = SSOAccountSelectorAppearanceList;
};

}  // namespace

Page accountsPage() { return make<AccountsPage>(); }

Scenes accountsScenes() {
    return {tapping({"Sign in"}),
            tapping({"Switch"}),
            tapping({"Switch", "Manage"}),
            tapping({"Switch", "Manage", "Remove"}),
            tapping({"Several"}),
            tapping({"Bottom sheet"}),
            tapping({"Manage"}),
            tapping({"Manage", "Ada Sample, ada.sample@zirpo.test"}),
            tapping({"Manage", "Ada Sample, ada.sample@zirpo.test", kSSOAccessibilityIdentifierRemoveAccountButton}),
            tapping({"One"}),
            tapping({"Many"}),
            tapping({"Location library"}, 6s),
            tapping({"Toast"}),
            tapping({"Waiting"}),
            tapping({"Fast setup"})};
}

}  // namespace dulm::gallery

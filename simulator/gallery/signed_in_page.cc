/*
 * Shows the parts in which an application speaks of its account: header buttons, account rows, a
 * greeting banner and a consent screen. One made-up account is created when the page loads, and
 * the "Greet" button keeps it for the banner. The page is the delegate of the banner and of the
 * consent screen, and takes them away when they report that they are done. While a greeting is up,
 * banner_ and picture_ hold its two views.
 */
#include "accounts/screens/account_profile_button.h"
#include "accounts/screens/account_view.h"
#include "accounts/screens/sign_in_banner_view.h"
#include "assistant/consent/consent_screen.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "sso/resources.h"

namespace dulm::gallery {
namespace {

/// What the application says of the account for which it works. There is none here, so the names are made up.
class SignedInPage : public Sheet, public JEUSignInBannerViewDelegate, public JEUVeyConsentViewControllerDelegate {
    void viewDidLoad() override {
        const auto account = make<JEUAccount>("nobody");
        account->setProfileName("Ada Sample");
        account->setProfileNameGiven("Ada");

        heading("In a header");
        // The second reference is null, which shows the button with nobody signed in. Such a
        // button gets no picture either.
        for (const auto& shown : {account, JEUAccount::Ref()}) {
            const auto button = JEUAccountProfileButton::buttonWithInkColor(UIColor::whiteColor());
            button->setCurrentAccount(shown);
            if (shown) button->setProfileImage(SSOResources::resources().defaultAvatar());
            // The button is sized within 240 by 100 beforehand, because add() leaves a view that
            // already has a size as it is.
            button->setFrame({{}, button->sizeThatFits({240, 100})});
            add(button);
        }
        endRow();
        heading("In a row");
        for (const char* email : {"ada.sample@zirpo.test", ""}) {
            const auto row = make<JEUAccountView>("Ada Sample", email, SSOResources::resources().defaultAvatar());
            row->setFrame({0, 0, 280, 72});
            add(row);
            endRow();
        }
        heading("After a sign-in");
        addButton("Greet", [this, account] { greet(account); });
        addButton("Ask for consent", [this] {
            const auto consent = make<JEUVeyConsentViewController>();
            consent->delegate = weak(this);
            consent->showOver(navigationController());
        });
    }

    void greet(const JEUAccount::Ref& account) {
        // A banner that is still set means a greeting is running, so further taps do nothing until
        // it has finished.
        if (banner_) return;
        const auto screen = navigationController()->view();
        // The lowest 64 points of the whole navigation view: at a height of 844 the banner starts
        // at 780. The picture is 32 high and starts 16 lower, at 796, which leaves 16 below it.
        const CGRect place(0, screen->bounds().height - 64, screen->bounds().width, 64);
        picture_ = make<UIImageView>(SSOResources::resources().defaultAvatar());
        picture_->setFrame({16, place.y + 16, 32, 32});
        // Half of the side of 32, which makes the square a circle. The clipping below is needed
        // for the image to be cut to it.
        picture_->layer()->setCornerRadius(16);
        picture_->setClipsToBounds(true);
        banner_ = make<JEUSignInBannerView>(place, picture_, weak(this));
        banner_->setAccount(account);
        screen->addSubview(banner_);
        // Added after the banner so that it lies on top.
        screen->addSubview(picture_);
        banner_->animateIn();
    }
    void signInBannerViewDidCompleteSignInAnimation(JEUSignInBannerView&) override {
        // Taking the pointer out leaves banner_ null, which lets greet() run again, while the
        // temporary keeps the view alive during its own removal.
        std::exchange(banner_, nullptr)->removeFromSuperview();
        std::exchange(picture_, nullptr)->removeFromSuperview();
    }

    void consentViewControllerDidOptIn(JEUVeyConsentViewController& screen) override { dismiss(screen); }
    void consentViewControllerDidCancel(JEUVeyConsentViewController& screen) override { dismiss(screen); }
    // Agreeing and cancelling end the same way. The completion holds the screen strongly, so it
    // still exists when the animation is over and it is taken from its host.
    static void dismiss(JEUVeyConsentViewController& screen) {
        screen.animateDismissalWithCompletion([shown = strong(&screen)] { shown->removeFromHost(); });
    }

    std::shared_ptr<UIImageView> picture_;
    std::shared_ptr<JEUSignInBannerView> banner_;
};

}  // namespace

Page signedInPage() { return make<SignedInPage>(); }

Scenes signedInScenes() {
    return {tapping({"Greet"}), tapping({"Ask for consent"}), tapping({"Ask for consent", "kJEUAutomationVeyCardConsentLearnMoreButton"})};
}

}  // namespace dulm::gallery

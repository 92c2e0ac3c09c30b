#include <gtest/gtest.h>

#include "accounts/screens/account_profile_button.h"
#include "accounts/screens/account_selection_controller.h"
#include "accounts/screens/sign_in_banner_view.h"
#include "accounts/screens/testing/screens_world.h"

namespace dulm {
namespace {

using services::sampleUser;

struct AccountViews : testing::Test, AccountScreensWorld {};

TEST_F(AccountViews, TheHeadersButtonFetchesAPictureOnceAndOnlyForItsAccount) {
    const auto button = JEUAccountProfileButton::buttonWithInkColor(UIColor::whiteColor());
    root->view()->addSubview(button);
    EXPECT_EQ(button->sizeThatFits({500, 500}).height, 36);
    EXPECT_FALSE(button->profileImage());

    const std::string folder = "https://pictures.test/ada/";
    network->on(folder, [](auto&) { return services::textAnswer(404, "none"); });
    const auto account = signIn();
    account->setProfilePictureUrl(NSURL::fromString(folder + "photo.jpg"));
    button->setCurrentAccount(account);
    EXPECT_EQ(button->sizeThatFits({500, 500}).height, 56);
    button->updateProfileImage();
    run(1s);
    EXPECT_EQ(requestsFor(folder + "s80-c/photo.jpg").size(), 1u);
}

TEST_F(AccountViews, APictureThatWasCutOffComesWhenItsViewIsBack) {
    const auto account = signIn();
    const std::string picture = make<UIImage>(std::make_shared<Bitmap>(2, 2))->pngRepresentation()->string();
    network->on("https://pictures.test/", [=](auto&) { return ServerAnswer{.body = picture, .delay = 2s}; });
    const auto button = JEUAccountProfileButton::buttonWithInkColor(UIColor::whiteColor());
    account->setProfilePictureUrl(NSURL::fromString("https://pictures.test/photo"));
    root->view()->addSubview(button);
    button->setCurrentAccount(account);
    const auto silhouette = button->profileImage();
    run(1s);
    button->removeFromSuperview();
    run(10s);
    root->view()->addSubview(button);
    run(10s);
    EXPECT_NE(button->profileImage(), silhouette);
}

TEST_F(AccountViews, ASuggestedIdentityThatHasGoneLeadsToTheSignIn) {
    signIn();
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    run(30s);
    const auto selection = make<JEUAccountSelectionController>();
    int calls = 0;
    selection->selectSuggestedAccountWithCallback([&] { ++calls; });
    run(30s);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(JEUAccount::isSignedIn());

    authService().forgetIdentity(identityOf(sampleUser()), {});
    run(30s);
    selection->selectSuggestedAccountWithCallback([&] { ++calls; });
    run(5s);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(tap("Close"));
    run(5s);
    EXPECT_EQ(calls, 2);
}

struct Host : NSObject, JEUSignInBannerViewDelegate {
    void signInBannerViewDidCompleteSignInAnimation(JEUSignInBannerView&) override { ++gone; }
    int gone = 0;
};

TEST_F(AccountViews, TheBannerGoesByItselfOrAtATap) {
    const auto picture = make<UIImageView>(CGRect(10, 10, 40, 40));
    const auto host = make<Host>();
    const auto show = [&] {
        const auto banner = make<JEUSignInBannerView>(CGRect(0, 0, 320, 60), picture, host);
        root->view()->addSubview(banner);
        banner->setAccount(signIn());
        banner->animateIn();
        return banner;
    };
    const auto first = show();
    run(3200ms);
    EXPECT_EQ(host->gone, 0);
    run(1s);
    EXPECT_EQ(host->gone, 1);
    EXPECT_TRUE(picture->layer()->animationKeys().empty());
    first->removeFromSuperview();

    const auto second = show();
    run(1s);
    user.tap(CGPoint{200, 30});
    run(1s);
    EXPECT_EQ(host->gone, 2);
    second->removeFromSuperview();
    run(1min);
    EXPECT_EQ(host->gone, 2) << "the three seconds passed without it";
}

}  // namespace
}  // namespace dulm

#include <gmock/gmock.h>

#include "accounts/screens/auth_controller.h"
#include "accounts/screens/auth_error.h"
#include "accounts/screens/testing/screens_world.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "analytics/gateway/network_monitor.h"
#include "ui/kit/dialogs/modal_window_controller.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;

struct SignIn : testing::Test, AccountScreensWorld {
    SignIn() { keepACookie(); }
    static void keepACookie() {
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(
            *NSHTTPCookie::fromSetCookie(NSURL::fromString("https://a.test/"), "app=mine; Max-Age=100000"));
    }
    static bool applicationsCookieIsThere() {
        return NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookiesForURL(NSURL::fromString("https://a.test/")).size() == 1;
    }
    bool screensAreGone() { return !root->presentedViewController() && !FUEModalWindowController::sharedController().window(); }
    static std::string current() {
        const auto account = JEUAccount::currentAccount();
        return account ? account->username() : "nobody";
    }
    /// The error's code; 0 for none.
    ErrorCallback heard() {
        return [this](const NSError& error) { outcomes.push_back(error ? error.code() : 0); };
    }
    void answerConsent(const char* button) { EXPECT_TRUE(tap(button)) << button; }

    std::vector<int64_t> outcomes;
};

constexpr const char *yes = "kJEUAutomationVeyOptInYesImInButton", *no = "kJEUAutomationVeyOptInNoMaybeLaterButton";

TEST_F(SignIn, EndsWhenTheAccountIsCurrentAndTheUserHasAnsweredForTheAssistant) {
    make<JEUAuthController>()->performAuthenticatedBlock(heard());
    goThroughPages(9);
    run(1min);
    EXPECT_EQ(current(), sampleUser().email);
    EXPECT_TRUE(outcomes.empty());
    answerConsent(yes);
    run(5s);
    EXPECT_EQ(outcomes, std::vector<int64_t>{0});
    EXPECT_TRUE(screensAreGone());
    EXPECT_TRUE(JEUAccount::currentAccount()->isOptedInToVey());
    EXPECT_TRUE(JEUWebViewAuthorizationHandler::isEnabled());

    make<JEUAuthController>()->performAuthenticatedBlock(heard());
    EXPECT_EQ(outcomes.size(), 2u) << "at once for somebody who is signed in";
    EXPECT_TRUE(screensAreGone());
}

TEST_F(SignIn, WhoIsAskedForTheAssistantAwaitsNoServer) {
    make<JEUAuthController>()->performAuthenticatedBlock(heard());
    goThroughPages(4);
    run(1s);
    network->on("http", [this](const ServerRequest& request) {
        ServerAnswer answer = services.answer(request);
        answer.delay += 8s;
        return answer;
    });
    ASSERT_TRUE(tap("Allow"));
    for (int seconds = 0; seconds < 60 && !user.find(yes); ++seconds) run(1s);
    for (int seconds = 0; seconds < 60; ++seconds) {
        if (seconds == 30) answerConsent(yes);
        run(1s);
        EXPECT_FALSE(user.find("Still waiting for the server.")) << "after " << seconds << " s";
    }
}

/// Wherever the user is: one outcome, the guest's cookies while they stay one, web views that are signed in again, and no half account.
TEST_F(SignIn, EndsOnceAndCleanlyWhereverItIsBrokenOff) {
    enum Way { Cancels, GoesOffline, Dies };
    constexpr size_t allPages = 6;
    for (const Way way : {Cancels, GoesOffline, Dies})
        for (size_t steps = 0; steps <= allPages; ++steps) {
            SCOPED_TRACE(format("way %d after %lu steps", way, steps));
            outcomes.clear();
            keepACookie();  // a user who has left has taken them along
            make<JEUAuthController>()->performAuthenticatedBlock(heard());
            EXPECT_FALSE(JEUWebViewAuthorizationHandler::isEnabled());
            goThroughPages(steps);
            if (steps == allPages) run(10s);  // the consent screen
            if (way == Dies) {
                killAndRelaunch();
                EXPECT_TRUE(outcomes.empty());
            } else {
                if (way == GoesOffline) {
                    setOffline(true);
                    goThroughPages(9);
                    run(2min);
                }
                run(5s);
                for (const char* button : {"Close", no, "OK"})  // the last one may be the alert that tells of the failure
                    if (user.tap(button)) run(5s);
                run(1min);
                setOffline(false);
                EXPECT_EQ(outcomes.size(), 1u);
                EXPECT_TRUE(screensAreGone());
            }
            EXPECT_EQ(applicationsCookieIsThere(), !JEUAccount::isSignedIn()) << "a guest's aren't the new account's";
            EXPECT_TRUE(JEUWebViewAuthorizationHandler::isEnabled());
            EXPECT_EQ(JEUAccount::isSignedIn(), !authService().identities().empty());
            if (const auto identity = identityOf(sampleUser())) authService().forgetIdentity(identity, {});
            run(30s);
            EXPECT_EQ(current(), "nobody");
            for (const auto& account : controller().accounts()) account->setHasSeenVeyConsentScreen(false);
        }
}

TEST_F(SignIn, SwitchesAddsAndGoesOnWithoutAnAccount) {
    signIn(sampleUser());
    const auto next = [&](const std::function<void()>& userDoes) {
        make<JEUAuthController>()->startSwitchAccountWithSource(JEUAccountSource::Settings, heard());
        run(1s);
        userDoes();
        run(1min);
        EXPECT_EQ(std::exchange(outcomes, {}), std::vector<int64_t>{0});
        EXPECT_TRUE(screensAreGone());
        EXPECT_TRUE(JEUWebViewAuthorizationHandler::isEnabled());
        return current();
    };
    EXPECT_EQ(next([&] { tap("Close"); }), sampleUser().email);
    EXPECT_EQ(next([&] {
                  tap("Add another account");
                  goThroughPages(9, secondUser());
                  run(10s);
                  answerConsent(no);
              }),
              secondUser().email);
    EXPECT_FALSE(JEUAccount::currentAccount()->isOptedInToVey());
    EXPECT_EQ(next([&] { tap(kSSOAccessibilityIdentifierSignOutButton); }), "nobody");
    EXPECT_EQ(authService().identities().size(), 2u);
}

TEST_F(SignIn, SaysWhetherTheNetworkIsToBlame) {
    const auto monitor = serviceInstance<JEUNetworkConnectionMonitor>();
    const NSError timeout(NSURLErrorDomain, NSURLErrorTimedOut), refusal(kJEUAuthErrorDomain, 7);
    const auto titleOf = [&](const NSError& error, JEUNetworkConnectionStatus status) {
        monitor->setCurrentNetworkStatus(status);
        return authErrorWithUnderlyingError(error).localizedDescription();
    };
    EXPECT_EQ(titleOf(timeout, JEUNetworkConnectionStatus::NotConnected), "No network connection");
    EXPECT_EQ(titleOf(timeout, JEUNetworkConnectionStatus::WiFi), "Sign in error");
    EXPECT_EQ(titleOf(refusal, JEUNetworkConnectionStatus::NotConnected), "Sign in error");
    EXPECT_FALSE(authErrorWithUnderlyingError(SSOService::errorForCancelWithDismissal(true)));
}

TEST_F(SignIn, OfAPageAboveOthersEndsWithThem) {
    signIn();
    struct Settings : UIViewController, JEUAuthInterfaceDelegate {
        std::shared_ptr<UINavigationController> authNavigationController() override { return navigationController(); }
        bool dismissAuthViewControllers() override { return true; }
    };
    const auto settings = make<Settings>();
    root->presentViewController(make<FUENavigationController>(settings, FUENavigationStyle::defaultStyle()), false);
    run(1s);
    const auto controller = make<JEUAuthController>();
    controller->setInterfaceDelegate(settings);
    controller->startSwitchAccountWithSource(JEUAccountSource::Settings, heard());
    EXPECT_TRUE(tap("Add another account"));
    goThroughPages(9, secondUser());
    run(10s);
    ASSERT_TRUE(user.find(yes));
    root->dismissViewControllerAnimated(true);  // as a notification's tap does
    run(1min);
    EXPECT_EQ(outcomes, std::vector<int64_t>{0});
    EXPECT_EQ(current(), secondUser().email);
    EXPECT_FALSE(JEUAccount::currentAccount()->hasSeenVeyConsentScreen()) << "they haven't answered";
}

TEST_F(SignIn, CanBeLeftWhileAServiceIsSilentAndDoesNotWaitForTheWebViews) {
    accountsService()->misbehave({.kind = services::Fault::Ignore, .path = "/oauth2/v3/authadvice"});
    root->presentViewController(make<UIViewController>(), false);
    run(1s);
    make<JEUAuthController>()->performAuthenticatedBlock(heard());
    run(2s);
    root->dismissViewControllerAnimated(true);
    run(2s);
    EXPECT_EQ(std::exchange(outcomes, {}), std::vector<int64_t>{0});
    run(3min);
    EXPECT_TRUE(screensAreGone());

    accountsService()->misbehave({.kind = services::Fault::Ignore, .times = 9, .path = "/accounts/OAuthLogin"});
    make<JEUAuthController>()->performAuthenticatedBlock(heard());
    goThroughPages(9);
    answerConsent(yes);
    run(2s);
    EXPECT_EQ(outcomes, std::vector<int64_t>{0});
    EXPECT_TRUE(screensAreGone());
    EXPECT_EQ(current(), sampleUser().email);
    run(3min);
    EXPECT_EQ(outcomes.size(), 1u);
}

TEST_F(SignIn, ASecondOneGivesUpAtOnce) {
    const auto controller = make<JEUAuthController>();
    controller->performAuthenticatedBlock(heard());
    controller->performAuthenticatedBlock([this](const NSError&) { outcomes.push_back(2); });
    EXPECT_EQ(outcomes, std::vector<int64_t>{2});
    make<JEUAuthController>()->performAuthenticatedBlock([this](const NSError&) { outcomes.push_back(3); });
    run(5s);
    EXPECT_EQ(outcomes, (std::vector<int64_t>{2, 3}));
    EXPECT_FALSE(JEUWebViewAuthorizationHandler::isEnabled()) << "the first one still runs";
    EXPECT_TRUE(tap("Close"));
    run(5s);
    EXPECT_EQ(outcomes, (std::vector<int64_t>{2, 3, 0}));
    EXPECT_TRUE(JEUWebViewAuthorizationHandler::isEnabled());
}

}  // namespace
}  // namespace dulm

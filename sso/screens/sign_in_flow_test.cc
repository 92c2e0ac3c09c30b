/*
 * Plays whole sign-in flows through SSOInterfaceController, with a test accounts service and a
 * simulated user, and checks what the caller hears and what is left behind. A test starts a flow,
 * taps or goes through pages, lets time run and then looks at the outcome, the screens, the
 * identities and the shared cookie storage. SignInFlow lets the driver show its screens itself;
 * HostedSignInFlow hands them to a navigation of the host's. Time has to run before the looks,
 * since answers and animations take some.
 */
#include <gmock/gmock.h>

#include "sso/screens/interface_controller.h"
#include "sso/screens/testing/screens_world.h"
#include "sso/screens/views.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::IsEmpty;

struct SignInFlow : testing::Test, SSOScreensWorld {
    using Driver = SSOInterfaceController;
    SignInFlow() { keepACookie(); }

    /// Of the application, to last.
    static void keepACookie() {
        // Max-Age makes it a lasting cookie rather than one of the session, so it must still be
        // there after killAndRelaunch().
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(
            *NSHTTPCookie::fromSetCookie(NSURL::fromString("https://a.test/"), "app=mine; Max-Age=100000"));
    }
    static std::string cookies() {
        std::string all;
        for (const auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies())
            all += cookie.name() + "=" + cookie.value() + ";";
        return all;
    }
    bool screensAreGone() { return !root->presentedViewController() && !FUEModalWindowController::sharedController().window(); }
};

TEST_F(SignInFlow, WithoutIdentitiesTheUserSignsInOnThePage) {
    const Heard<SSOIdentity::Ref> heard;
    make<Driver>(service)->startSignIn(heard);
    goThroughPages(9);
    run(10s);
    ASSERT_EQ(heard.code(), 0);
    EXPECT_EQ(heard.value()->userEmail(), sampleUser().email);
    EXPECT_TRUE(screensAreGone());
    EXPECT_EQ(cookies(), "app=mine;");
    EXPECT_EQ(service->recentlySelectedIdentity(), heard.value());
}

/// Wherever the user is: one outcome, no half account, and the application's own cookies.
TEST_F(SignInFlow, EndsOnceAndCleanlyWhereverItIsBrokenOff) {
    enum Way { ClosesThePage, Cancels, GoesOffline, Dies };
    // Each way is tried after 0 to 5 steps, 24 rounds in one world, so a round has to leave no
    // identity to the next.
    for (const Way way : {ClosesThePage, Cancels, GoesOffline, Dies})
        for (size_t steps = 0; steps <= 5; ++steps) {
            SCOPED_TRACE(format("way %d after %lu steps", way, steps));
            accountsService()->behave();
            accountsService()->misbehave(
                {.kind = services::Fault::Delay, .path = "/o/oauth2/token"});  // so that there is time to break off
            const Heard<SSOIdentity::Ref> heard;
            auto driver = make<Driver>(service);
            driver->startAddAccountShowingCancelButton(true, heard);
            goThroughPages(steps);
            if (way == Dies) {
                // The driver goes first, as it would with its process. Nobody is left to hear an
                // outcome, so this way expects no call and skips the checks below, which want
                // exactly one.
                driver = nullptr;
                killAndRelaunch();
                EXPECT_EQ(heard.calls(), 0u);
                EXPECT_EQ(cookies(), "app=mine;");
                EXPECT_THAT(service->identities(), IsEmpty());
                continue;
            }
            if (way == GoesOffline) {
                setOffline(true);
                goThroughPages(9);
                run(1min);
            }
            if (way == Cancels) driver->cancelAndDismissAnimated(true);
            // Cancelling has to end the flow unaided. Otherwise the user still has to leave by the
            // page's Close or, where an error dialog is up, by its OK; once the outcome is known
            // there is no button to look for.
            if (way != Cancels && heard.calls() == 0) { EXPECT_TRUE(tap("Close") || tap("OK")); }
            // Gives a delayed token answer time to arrive, so that a second call or a late account
            // would show.
            run(1min);
            setOffline(false);
            EXPECT_EQ(heard.calls(), 1u);
            EXPECT_TRUE(screensAreGone());
            EXPECT_EQ(cookies(), "app=mine;");
            // After five steps the token request has already left, so going offline doesn't stop
            // it: this one of the 24 rounds ends with an account.
            const bool wasOnItsWay = way == GoesOffline && steps == 5;
            EXPECT_EQ(heard.code() == 0, wasOnItsWay);
            EXPECT_EQ(service->identities().size(), wasOnItsWay ? 1u : 0u);
            // The next round is Dies after 0 steps, which expects no identities at all.
            if (wasOnItsWay) service->forgetIdentity(heard.value());
            run(5s);
        }
}

TEST_F(SignInFlow, NothingWaitsBehindADialogThatTellsOfAnError) {
    // A std::function, because the lambda calls itself to search the whole tree of views below.
    const std::function<bool(const UIView&)> isShieldedIn = [&](const UIView& view) {
        const auto& inside = view.subviews();
        return dynamic_cast<const SSOActivityShieldView*>(&view) ||
               std::any_of(inside.begin(), inside.end(), [&](auto& one) { return isShieldedIn(*one); });
    };
    setOffline(true);
    const Heard<SSOIdentity::Ref> heard;
    const auto driver = make<Driver>(service);
    driver->startSignIn(heard);
    run(1min);
    // Makes sure that the dialog is up; without it the search for a shield would prove nothing.
    ASSERT_TRUE(user.find("OK"));
    EXPECT_FALSE(isShieldedIn(*window));
}

TEST_F(SignInFlow, SwitchesAddsAndGoesOnWithoutAnAccount) {
    const auto ada = signIn(sampleUser());
    std::vector<std::string> outcomes;
    const auto name = [](const SSOIdentity::Ref& identity) {  // also of one that has lost its address with its credentials
        return identity ? services::findUser(identity->userID())->email : std::string("nobody");
    };
    const auto heard = [&](const SSOIdentity::Ref& from, const SSOIdentity::Ref& to, const NSError& error) {
        outcomes.push_back(error ? std::to_string(error.code()) : name(from) + " to " + name(to));
    };
    // Runs one switch from ada and returns its first outcome, or an empty string if none was
    // heard. The list is emptied for the next one.
    const auto next = [&](const std::function<void()>& userDoes) {
        make<Driver>(service)->startSwitchAccount(ada, heard);
        run(1s);
        userDoes();
        run(10s);
        EXPECT_TRUE(screensAreGone());
        return outcomes.empty() ? "" : std::exchange(outcomes, {}).front();
    };
    EXPECT_EQ(next([&] { tap("Close"); }), "-204");
    // Back leads from the page to the accounts and ends nothing; had it done so, the first outcome
    // would be an error code instead of the switch.
    EXPECT_EQ(next([&] {
                  tap("Add another account");
                  tap("Back");
                  run(1s);
                  tap("Add another account");
                  goThroughPages(9, secondUser());
              }),
              sampleUser().email + " to " + secondUser().email);
    EXPECT_EQ(next([&] { tap(kSSOAccessibilityIdentifierSignOutButton); }), sampleUser().email + " to nobody");
    // The account goes while the selector is open. Closing then counts as a switch to nobody, not
    // as a cancellation like the first Close above.
    EXPECT_EQ(next([&] {
                  service->forgetIdentity(ada);
                  run(5s);
                  tap("Close");
              }),
              sampleUser().email + " to nobody");
}

struct Picky : NSObject, SSOInterfaceControllerDelegate {
    SSOAccountSelectorAppearance interfaceControllerAccountSelectorAppearance(Driver&) override { return appearance; }
    bool interfaceControllerFiltersIdentities() override { return true; }
    void interfaceControllerShouldFilterIdentity(Driver*, const SSOIdentity::Ref& identity, const SSOProfile&,
                                                 const SSOFilterCallback& callback) override {
        // Refuses one address and lets every other through; the last two texts are for the user
        // who is refused.
        callback(identity, identity->userEmail() != refused, "Not you", "Somebody else, please");
    }
    SSOAccountSelectorAppearance appearance = SSOAccountSelectorAppearanceList;
    std::string refused;
};

TEST_F(SignInFlow, AskedForAnotherAccountTheUserSignsInAgain) {
    const auto delegate = make<Picky>();
    delegate->refused = sampleUser().email;
    const auto driver = make<Driver>(service);
    driver->delegate = delegate;
    const Heard<SSOIdentity::Ref> heard;
    driver->startAddAccountShowingCancelButton(true, heard);
    goThroughPages(9);
    run(5s);
    // A refusal is no outcome: the flow goes on, and OK leads back to the pages.
    EXPECT_EQ(heard.calls(), 0u);
    EXPECT_TRUE(user.find("Somebody else, please"));
    EXPECT_TRUE(tap("OK"));
    goThroughPages(9, secondUser());
    run(10s);
    ASSERT_EQ(heard.code(), 0);
    EXPECT_EQ(heard.value()->userEmail(), secondUser().email);
    EXPECT_TRUE(screensAreGone());
}

TEST_F(SignInFlow, ABottomSheetThatIsLeftEndsTheFlow) {
    signIn(sampleUser());
    const auto delegate = make<Picky>();
    delegate->appearance = SSOAccountSelectorAppearanceBottomSheet;
    // Each way gets a driver of its own and must end with the same -204, even Manage accounts,
    // which leaves without choosing anybody.
    const std::function<void()> ways[] = {
        [&] {
            user.tap(CGPoint{100, 60});
        },  // beside it
        [&] {
            tap("Add another account");
            run(3s);
            tap("Close");
        },
        [&] { tap("Manage accounts"); },
    };
    for (auto& leave : ways) {
        const Heard<SSOIdentity::Ref> heard;
        const auto driver = make<Driver>(service);
        driver->delegate = delegate;
        driver->startSignIn(heard);
        run(2s);
        leave();
        run(3s);
        EXPECT_EQ(heard.code(), -204);
        EXPECT_TRUE(screensAreGone());
    }
}

/// Shows the screens in a navigation of its own.
struct Host : NSObject, SSOInterfaceControllerDelegate {
    bool interfaceControllerPushViewController(Driver&, const Screen& screen) override {
        navigation->pushViewController(screen, true);
        return true;
    }
    bool interfaceControllerDismissPushedViewControllers(Driver&, const SSOIdentities&, bool animated) override {
        navigation->popToRootViewControllerAnimated(animated);
        return true;
    }
    const std::shared_ptr<FUENavigationController> navigation = make<FUENavigationController>(make<UIViewController>());
};

struct HostedSignInFlow : SignInFlow {
    HostedSignInFlow() {
        ada = signIn(sampleUser());
        window->setRootViewController(host->navigation);
        run(1s);
    }
    // Keeps no strong reference once it returns, so what still holds the driver then is the
    // running flow, and a test can see it expire.
    std::weak_ptr<Driver> start(const std::function<void(Driver&)>& flow) {
        const auto driver = make<Driver>(service);
        driver->delegate = host;
        flow(*driver);
        run(2s);
        return driver;
    }
    SSOIdentity::Ref ada;
    const std::shared_ptr<Host> host = make<Host>();
};

TEST_F(HostedSignInFlow, EndsWhenItsHostTakesTheScreensAway) {
    for (const bool addsAccount : {false, true}) {
        SCOPED_TRACE(addsAccount);
        const Heard<SSOIdentity::Ref> one;
        const Heard<SSOIdentities> several;
        int selections = 0;
        const std::function<void(Driver&)> flows[] = {
            [&](Driver& driver) { driver.startSignIn(one); },
            [&](Driver& driver) { driver.startMultipleSignIn(several); },
            [&](Driver& driver) { driver.startSelectAccounts({ada}, [&](auto&, auto&, auto&) { ++selections; }); },
        };
        for (auto& flow : flows) {
            const auto driver = start(flow);
            if (addsAccount) {
                EXPECT_TRUE(tap("Add another account"));
                run(3s);
            }
            host->navigation->popToRootViewControllerAnimated(true);
            run(3s);
            EXPECT_TRUE(driver.expired());
        }
        EXPECT_EQ(one.code(), -204);
        EXPECT_EQ(several.code(), -204);
        // Leaving selects nothing, so this callback stays silent.
        EXPECT_EQ(selections, 0);
    }
}

TEST_F(HostedSignInFlow, ASwipeThatIsTakenBackEndsNothing) {
    const Heard<SSOIdentity::Ref> heard;
    start([&](Driver& driver) { driver.startSignIn(heard); });
    EXPECT_TRUE(tap("Add another account"));
    run(3s);
    // From the left edge only 49 points to the right, too little travel to pop the page.
    user.drag({1, 300}, {50, 300}, 1s, 300ms);
    run(2s);
    // The root, the selector and the page. The application's cookie is still out of sight, as it
    // must be while the page is shown.
    EXPECT_EQ(host->navigation->viewControllers().size(), 3u);
    EXPECT_EQ(cookies(), "");
    goThroughPages(9, secondUser());
    run(10s);
    ASSERT_EQ(heard.code(), 0);
    EXPECT_EQ(heard.value()->userEmail(), secondUser().email);
}

TEST_F(HostedSignInFlow, CancelledUnderAnotherScreenItAddsNoAccount) {
    const Heard<SSOIdentity::Ref> heard;
    const auto driver = start([&](Driver& one) { one.startSignIn(heard); });
    EXPECT_TRUE(tap("Add another account"));
    // The token answer is still many seconds off when the flow is cancelled below; the minute
    // after that lets it arrive, and it must not add a second account beside ada.
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 20s, .path = "/o/oauth2/token"});
    goThroughPages(9, secondUser());
    run(2s);
    host->navigation->presentViewController(make<UIViewController>(), true);
    run(2s);
    driver.lock()->cancelAndDismissAnimated(true);
    run(1min);
    EXPECT_EQ(heard.calls(), 1u);
    EXPECT_EQ(heard.code(), -204);
    EXPECT_EQ(service->identities().size(), 1u);
}

}  // namespace
}  // namespace dulm

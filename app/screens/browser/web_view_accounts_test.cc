/*
 * Checks how the web view controller keeps its page in step with the application's accounts:
 * signing in when a page asks for it, switching users, signing out, and falling back to a
 * stranger's page. A simulated accounts service and search page answer the requests, and the
 * page's greeting tells whom the web takes the user for. Tests delay or break single steps of the
 * sign-in by their path, then let simulated time run on until late answers have arrived.
 */
#include <gmock/gmock.h>

#include "accounts/screens/testing/screens_world.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "app/screens/browser/web_view_controller.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::HasSubstr;

struct BrowserWithAccounts : testing::Test, AccountScreensWorld {
    ~BrowserWithAccounts() { page = nullptr; }
    void openHomePage() {
        // The delegate is empty, so the controller has to manage without one here.
        page = make<JEUWebViewController>(std::weak_ptr<JEUWebViewControllerDelegate>(), JEUWebViewController::Newer);
        root->addChildViewController(page);
        root->view()->addSubview(page->view());
        page->loadURL(NSURL::fromString(hosts::https(hosts::search, "/")));
        // Leaves time for the page, a sign-in and the load that follows it.
        run(30s);
    }
    /// As if the web had signed the user out since.
    static void forgetWebSession() {
        auto& cookies = *WKWebsiteDataStore::defaultDataStore()->httpCookieStore;
        for (const auto& cookie : cookies.cookies()) cookies.deleteCookie(cookie);
    }
    // "no page" stands for a script without a result, which is how the tests see that nothing is
    // shown.
    std::string text() {
        return page->webView()->bxr_stringByEvaluatingJavaScriptFromString("document.body.textContent").value_or("no page");
    }
    std::shared_ptr<JEUWebViewController> page;
};

TEST_F(BrowserWithAccounts, SignsItsUserInToTheMakersPages) {
    signIn(sampleUser());
    forgetWebSession();
    openHomePage();
    EXPECT_THAT(text(), HasSubstr("Hello, " + sampleUser().fullName()));
}

// The first user signs in and is replaced at once, while the answers for the sign-in are held
// back. Whatever comes for that user later must not change the page.
TEST_F(BrowserWithAccounts, FollowsTheCurrentAccountWhateverComesLateForTheFormerOne) {
    signIn(secondUser());
    openHomePage();
    for (const char* slowPath : {"/accounts/OAuthLogin", "/JoinSession"}) {
        // The two delayed answers take 20 seconds each, so the minute below outlasts both.
        accountsService()->misbehave({.kind = services::Fault::Delay, .times = 2, .delay = 20s, .path = slowPath});
        signIn(sampleUser());
        signIn(secondUser());
        run(1min);
        EXPECT_THAT(text(), HasSubstr("Hello, " + secondUser().fullName())) << slowPath;
    }
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    run(1min);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
}

TEST_F(BrowserWithAccounts, ShowsNothingOfAFormerUserWhileAPageSignsIn) {
    signIn(secondUser());
    openHomePage();
    forgetWebSession();
    // The delay of 50 seconds keeps the sign-in open while the account is removed after five.
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 50s, .path = "/accounts/OAuthLogin"});
    page->reload();
    run(5s);
    ASSERT_TRUE(page->isSigningIn());
    ASSERT_THAT(text(), HasSubstr("Hello, " + secondUser().fullName())) << "until the next page is there";
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    // No time has run since the removal: the former user's page must go at once, not when the next
    // one arrives.
    EXPECT_EQ(text(), "no page");
    run(5s);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
    // By now the delayed answer has come, and it must not bring the former user back.
    run(1min);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
    // The history mustn't lead back to the former user's page either.
    EXPECT_FALSE(page->goBack());
}

TEST_F(BrowserWithAccounts, GreetsWhoeverIsChosenWhenAPageSignsTheUserOut) {
    signIn(secondUser())->setHasSeenVeyConsentScreen(true);
    signIn(sampleUser())->setHasSeenVeyConsentScreen(true);
    openHomePage();
    // The sample user signed in last, so each round changes to the other account.
    for (const services::User* next : {&secondUser(), &sampleUser()}) {
        ASSERT_TRUE(tap("Sign out")) << next->email;
        run(5s);
        ASSERT_TRUE(tap(next->fullName() + ", " + next->email));
        run(1min);
        EXPECT_THAT(text(), HasSubstr("Hello, " + next->fullName()));
        EXPECT_FALSE(user.find("Add another account"));
    }
}

// The address redirects to the sign-out each time it is loaded. Had the controller not noted that
// it has asked already, a reload after Close would bring the question up again.
TEST_F(BrowserWithAccounts, AsksOnceWhoGoesOnWhenAPageSignsTheUserOutByItself) {
    signIn(sampleUser());
    openHomePage();
    const std::string help = hosts::http(hosts::search, "/help");
    network->on(help, [](auto&) {
        return ServerAnswer{.status = 302, .fields = {{"Location", hosts::https(hosts::accounts, "/logout")}}};
    });
    page->loadURL(NSURL::fromString(help));
    run(10s);
    ASSERT_TRUE(tap("Close"));
    run(30s);
    EXPECT_FALSE(user.find("Add another account"));
}

// Anyone on the way can alter an answer over plain http, so its sign-out field is ignored and the
// page shows as usual.
TEST_F(BrowserWithAccounts, IsNotToldOverPlainHttpThatItsUserHasSignedOut) {
    signIn(sampleUser());
    const std::string help = hosts::http(hosts::search, "/help");
    network->on(help, [](auto&) { return ServerAnswer{.fields = {{"Quemba-Accounts-SignOut", "1"}}, .body = "Help"}; });
    openHomePage();
    page->loadURL(NSURL::fromString(help));
    run(10s);
    EXPECT_FALSE(user.find("Add another account"));
    EXPECT_EQ(text(), "Help");
}

// The main page may ask for a sign-in even when nobody is signed in. Closing the sign-in gives no
// address to go on with, so the page is loaded again for a stranger.
TEST_F(BrowserWithAccounts, ShowsThePageToAStrangerWhoDoesNotSignIn) {
    openHomePage();
    EXPECT_EQ(text(), "no page");
    ASSERT_TRUE(tap("Close"));
    run(10s);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
}

// Both pages carry the same sign-out link. The account question may come up for the search host,
// but not for a.test.
TEST_F(BrowserWithAccounts, OnlyTheMakersPagesSignTheUserOut) {
    signIn(sampleUser());
    const std::string link = format("<a href='%@'>Sign out</a>", webViewSignOutURL);
    for (const std::string& url : {std::string("https://a.test/"), hosts::https(hosts::search, "/leave")}) {
        network->on(url, [=](auto&) { return services::textAnswer(200, link, "text/html"); });
        openHomePage();
        page->loadURL(NSURL::fromString(url));
        run(5s);
        ASSERT_TRUE(tap("Sign out"));
        run(2s);
        EXPECT_EQ(user.find("Add another account") != nullptr, !url.starts_with("https://a.test/")) << url;
    }
}

TEST_F(BrowserWithAccounts, ShowsThePageAsItIsWhenTheSignInFails) {
    signIn(sampleUser());
    for (const char* step : {"/accounts/OAuthLogin", "/JoinSession"}) {
        forgetWebSession();
        // Nine failures are meant to outlast any repeated tries within one opening of the page;
        // behave() ends them before the next step.
        accountsService()->misbehave({.times = 9, .path = step});
        openHomePage();
        EXPECT_THAT(text(), HasSubstr("Hello, stranger")) << step;
        accountsService()->behave();
    }
}

TEST_F(BrowserWithAccounts, SignsInAnewWhenTheNetworkHasCutTheFirstTimeOff) {
    signIn(sampleUser());
    forgetWebSession();
    const std::string oneTimeAddress = hosts::https(hosts::accounts, "/JoinSession");
    network->on(oneTimeAddress, [this, isFirst = true](const ServerRequest& request) mutable {
        // The service handles the request before the connection is cut, so the address is used up
        // although its answer is lost.
        const auto answer = services.answer(request);
        return std::exchange(isFirst, false) ? ServerAnswer{.hangsUp = true} : answer;
    });
    openHomePage();
    // The page's own address is kept, not the one-time address, so the reload starts a new
    // sign-in.
    EXPECT_EQ(page->currentURL().absoluteString(), hosts::https(hosts::search, "/"));
    page->reload();
    run(30s);
    EXPECT_THAT(text(), HasSubstr("Hello, " + sampleUser().fullName()));
}

// The first answer asks for a sign-in, which fails, and the page is requested again for a
// stranger. The second answer asks as well, but a stranger isn't signed in again, so the text
// shows after exactly two requests.
TEST_F(BrowserWithAccounts, AsksOnceMoreAndNotForEverWhenTheSignInFailsAtOnce) {
    signIn(sampleUser());
    int asked = 0;
    const std::string url = hosts::https(hosts::search, "/nothing");
    network->on(url, [&](auto&) {
        ++asked;
        auto answer = services::textAnswer(200, "As it is", "text/html");
        answer.fields.emplace_back("X-Page-Sign-In", "args=");
        return answer;
    });
    openHomePage();
    page->loadURL(NSURL::fromString(url));
    run(30s);
    EXPECT_EQ(text(), "As it is");
    EXPECT_EQ(asked, 2);
}

TEST_F(BrowserWithAccounts, AFailedSignInSpoilsNeitherItsPageNorTheNext) {
    signIn(sampleUser());
    openHomePage();
    forgetWebSession();
    const std::string asksOnce = hosts::https(hosts::search, "/once");
    network->on(asksOnce, [hasAsked = false](auto&) mutable {
        auto page = services::textAnswer(200, "As it is", "text/html");
        // Only the first answer asks for a sign-in; the request after the failure gets the plain
        // page.
        if (!std::exchange(hasAsked, true)) page.fields.emplace_back("X-Page-Sign-In", "args=continue");
        return page;
    });
    accountsService()->misbehave({.times = 1, .path = "/accounts/OAuthLogin"});
    page->loadURL(NSURL::fromString(asksOnce));
    run(30s);
    EXPECT_EQ(text(), "As it is");
    // Being a stranger must not last beyond the page whose sign-in failed, so this load signs the
    // user in again.
    page->loadURL(NSURL::fromString(hosts::https(hosts::search, "/")));
    run(30s);
    EXPECT_THAT(text(), HasSubstr("Hello, " + sampleUser().fullName()));
}

}  // namespace
}  // namespace dulm

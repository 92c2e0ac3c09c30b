/*
 * Tests the sign-in page by itself, and with it the spinner, the header with title or photo, and
 * the cookie fetcher. Unless a test says otherwise, the SignInPage fixture answers https requests
 * with a page whose one link, Go, leads on; show() opens such a page in a fresh navigation and
 * collects the codes it ends with. Several tests are about cookies: a page swaps the contents of
 * the shared storage while it is shown, and the application's have to come back.
 */
#include <gmock/gmock.h>

#include "sso/error.h"
#include "sso/screens/cookie_fetcher.h"
#include "sso/screens/express_sign_in_view_controller.h"
#include "sso/screens/fast_setup_view_controller.h"
#include "sso/screens/testing/screens_world.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {
namespace {

using services::textAnswer;

struct SignInPage : testing::Test, SSOScreensWorld {
    SignInPage() {
        // The target without its leading slash becomes the link. So show() can choose where Go
        // leads by putting a whole address into the path of the page it asks for.
        network->on("https://", [](const ServerRequest& request) {
            return textAnswer(200, "<title>Page</title><a href=\"" + std::string(request.target.substr(1)) + "\">Go</a>", "text/html");
        });
    }
    /// A page with a link to that address.
    void show(const std::string& link) {
        // The plain controller at the bottom gives the page something to be popped to.
        navigation = make<FUENavigationController>(make<UIViewController>());
        window->setRootViewController(navigation);
        page = make<SSOSignInViewController>(service->configuration, [this](auto&, auto&, auto& error) { ends.push_back(error.code()); });
        navigation->pushViewController(page, true);
        page->beginSignInAt(NSURL::fromString(hosts::https(hosts::accounts, "/" + link)));
        run(3s);
    }
    std::string address() { return page->webView()->request()->URL.absoluteString(); }
    static std::string cookies() {
        std::string all;
        for (const auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies()) all += cookie.name() + ";";
        return all;
    }

    std::shared_ptr<FUENavigationController> navigation;
    std::shared_ptr<SSOSignInViewController> page;
    std::vector<int64_t> ends;
};

TEST_F(SignInPage, KeepsItsCookiesApartEvenWhenAnotherScreenCoversIt) {
    const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    const auto put = [&](const char* line) { jar->setCookie(*NSHTTPCookie::fromSetCookie(NSURL::fromString("https://a.test/"), line)); };
    put("app=1");
    show("");
    EXPECT_EQ(cookies(), "");
    // Lands in the storage that the page has for itself while it is shown, so covering the page
    // must take this cookie away and uncovering it bring it back.
    put("page=1");
    navigation->pushViewController(make<UIViewController>(), true);
    run(2s);
    EXPECT_EQ(cookies(), "app;");
    navigation->popViewControllerAnimated(true);
    run(2s);
    EXPECT_EQ(cookies(), "page;");
    EXPECT_TRUE(ends.empty());
    navigation->popViewControllerAnimated(true);
    run(2s);
    EXPECT_EQ(cookies(), "app;");
    EXPECT_EQ(ends, std::vector<int64_t>{BVKOAuth2ErrorWindowClosed});
}

TEST_F(SignInPage, WhatIsUnderWayAsItComesAndGoesSetsNobodyElsesCookies) {
    network->on("https://late.test/", [](auto&) { return ServerAnswer{.fields = {{"Set-Cookie", "late=1"}}, .delay = 2s}; });
    const auto configuration = NSURLSessionConfiguration::defaultSessionConfiguration();
    // The same storage that the page swaps; with another one the late answers could do no harm and
    // the test would show nothing.
    configuration->HTTPCookieStorage = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    const auto session = make<NSURLSession>(configuration, nullptr, mainQueue());
    const auto ask = [&] { session->dataTaskWithRequest(make<NSMutableURLRequest>(NSURL::fromString("https://late.test/")))->resume(); };
    // Asked before the page comes and answered after 2 seconds, within the 3 that show() waits,
    // when the page's cookies are in place.
    ask();
    show("");
    EXPECT_EQ(cookies(), "");
    // The other way round: asked under the page, answered when it is gone.
    ask();
    navigation->popViewControllerAnimated(true);
    run(3s);
    EXPECT_EQ(cookies(), "");
}

/// On a tablet, a sheet leaves the page under it on the screen.
TEST_F(SignInPage, StackedOnATabletPagesKeepTheApplicationsCookies) {
    // Max-Age lets these outlast the process, so a page's cookie left in the storage would turn up
    // after the relaunch.
    const auto put = [](const char* name) {
        const auto cookie = NSHTTPCookie::fromSetCookie(NSURL::fromString("https://a.test/"), format("%s=1; Max-Age=100000", name));
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(*cookie);
    };
    const auto showOver = [&](const std::shared_ptr<UIViewController>& below) {
        const auto sheet = make<FUENavigationController>(make<SSOSignInViewController>(service->configuration, nullptr));
        sheet->setModalPresentationStyle(UIModalPresentationFormSheet);
        below->presentViewController(sheet, true);
        run(2s);
        return sheet;
    };
    put("app");
    for (const bool bothEndAtOnce : {true, false}) {
        UIDevice::current().screenWidth = 768;
        UIDevice::current().screenHeight = 1024;
        showWindow();
        run(1s);
        const std::weak_ptr<UIViewController> lower = showOver(root);
        put("lower");
        showOver(lower.lock());
        EXPECT_EQ(cookies(), "");
        put("upper");
        (bothEndAtOnce ? root : lower.lock())->dismissViewControllerAnimated(true);
        run(2s);
        // Dismissed from the root, both sheets go; dismissed from the lower one, only the upper
        // goes and the lower page has its own cookie back.
        EXPECT_EQ(cookies(), bothEndAtOnce ? "app;" : "lower;");
        // In the second round the lower page is still up when the process dies, and the
        // application's cookie has to come back all the same.
        killAndRelaunch();
        EXPECT_EQ(cookies(), "app;");
    }
}

TEST_F(SignInPage, SendsTheYoungToTheBrowserForSearches) {
    service->configuration->minimumAge = 16;
    const std::string search = hosts::https(hosts::search, "/search?q=x");
    show(search);
    const std::string before = address();
    EXPECT_TRUE(tap("Go"));
    run(2s);
    // At 16 the page stays where it is; at 17 the same tap on the same page follows the link, so
    // the age is looked up at the tap and not when the page is made.
    EXPECT_EQ(address(), before);
    service->configuration->minimumAge = 17;
    EXPECT_TRUE(tap("Go"));
    run(2s);
    EXPECT_EQ(address(), search);
}

TEST_F(SignInPage, AnInsecureStrangerIsNamedAndChangesNothing) {
    network->failOn("https://stranger.test", NSURLErrorSecureConnectionFailed);
    show("https://stranger.test/");
    EXPECT_TRUE(tap("Go"));
    run(2s);
    EXPECT_TRUE(user.find("stranger.test can’t be opened, because the connection to it isn’t secure."));
    // A failed load has to stop the spinner, too, and leaves the page open for another try.
    EXPECT_FALSE(page->activityIndicator()->isAnimating());
    EXPECT_TRUE(ends.empty());
}

TEST_F(SignInPage, EscapeLeadsToThePageBeforeAndOnlyThenOut) {
    show(hosts::https(hosts::accounts, "/password"));
    const std::string first = address();
    ASSERT_TRUE(tap("Go"));
    run(2s);
    // Without a second page in the history the first escape would already leave, and the test
    // would check the wrong step.
    ASSERT_NE(address(), first);
    ASSERT_TRUE(UIScreenReader::current().performEscape());
    run(2s);
    EXPECT_EQ(address(), first);
    EXPECT_TRUE(ends.empty());
    ASSERT_TRUE(UIScreenReader::current().performEscape());
    run(2s);
    EXPECT_EQ(ends, std::vector<int64_t>{BVKOAuth2ErrorWindowClosed});
}

TEST_F(SignInPage, SaysWhenTheNextPageCantBeReached) {
    show(hosts::https(hosts::accounts, "/password"));
    const auto next = [this] {
        EXPECT_TRUE(tap("Go"));
        run(2s);
    };
    const std::string before = address();
    network->failOn("https://", NSURLErrorCannotConnectToHost);
    next();
    EXPECT_TRUE(user.find(ssoText(SSOStringID::ErrorNetworkError)));
    EXPECT_FALSE(page->activityIndicator()->isAnimating());
    EXPECT_TRUE(ends.empty());
    EXPECT_EQ(address(), before);
}

TEST_F(SignInPage, ASpinnerShowsOnlyForWhatTakesLong) {
    const auto spinner = make<SSOSignInActivityIndicator>();
    spinner->increment();
    run(400ms);
    spinner->decrement();
    // Goes past the 500 ms mark, where the timer from increment() finds the count at zero again.
    run(1s);
    EXPECT_FALSE(spinner->isAnimating());
    spinner->increment();
    run(600ms);
    EXPECT_TRUE(spinner->isAnimating());
    spinner->decrement();
    EXPECT_FALSE(spinner->isAnimating());
}

TEST_F(SignInPage, ASpinnerCountsNoEndOfWhatBeganBeforeIt) {
    network->on("https://slow.test/", always({.delay = 5s}));
    const auto before =
        SSOService::fetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString("https://slow.test/")), *service->configuration);
    before->beginFetchWithCompletionHandler([](auto&, auto&) {});
    run(1s);
    const auto spinner = make<SSOSignInActivityIndicator>();
    // The fetch ends in here, about 4 seconds on. Were its end counted, the count would be -1, the
    // increment below would only bring it to 0, and the spinner wouldn't start.
    run(5s);
    spinner->increment();
    run(1s);
    EXPECT_TRUE(spinner->isAnimating());
}

TEST_F(SignInPage, ALatePictureDoesNotLieOverTheTitle) {
    const std::string picture = make<UIImage>(std::make_shared<Bitmap>(2, 2))->pngRepresentation()->string();
    network->on("https://pictures.test/", [=](auto&) { return ServerAnswer{.body = picture, .delay = 2s}; });
    const auto header = make<SSOFastSetupHeaderView>(service->configuration);
    root->view()->addSubview(header);
    const auto signal = [&](const char* title, const char* photo) {
        header->updateWithTitle(title);
        header->updateWithPhoto(photo, "ada@zirpo.test");
        run(1s);
    };
    signal("", "//pictures.test/ada");
    // Comes after one second, while the picture needs two, so the picture arrives when the title
    // is already up and must be dropped.
    signal("Welcome", "");
    run(5s);
    EXPECT_TRUE(user.find("Welcome"));
    EXPECT_FALSE(user.find("ada@zirpo.test"));
    signal("", "//pictures.test/ada");
    EXPECT_TRUE(user.find("ada@zirpo.test"));
}

struct CookieFetches : testing::Test, SSOScreensWorld {
    const SSOIdentity::Ref ada = signIn();
    const std::shared_ptr<SSOCookieFetcher> fetcher = make<SSOCookieFetcher>(service);
    const NSURL home = NSURL::fromString(hosts::https(hosts::search, "/home"));
};

TEST_F(CookieFetches, RunOneAfterTheOtherAndGiveUpInTime) {
    std::vector<int64_t> ends;
    const auto heard = [&](const NSError& error) { ends.push_back(error.code()); };
    fetcher->fetchCookiesForIdentity(ada, {}, home, heard);
    fetcher->fetchCookiesForIdentity(ada, "mail", home, heard);  // whose address doesn't show that the sign-in worked
    fetcher->fetchCookiesForIdentity(nullptr, {}, home, heard);
    run(15s);
    // The second is still waiting for its time to run out. The third could fail at once for want
    // of an identity, but doesn't overtake it.
    EXPECT_EQ(ends, std::vector<int64_t>{0});
    const auto cookies = NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookiesForURL(home);
    ASSERT_EQ(cookies.size(), 1u);
    EXPECT_TRUE(accountsService()->userOfSessionCookie(cookies[0].value()));
    run(15s);
    EXPECT_EQ(ends, (std::vector<int64_t>{0, NSURLErrorTimedOut, int64_t(SSOErrorCode::IdentityMissing)}));
}

}  // namespace
}  // namespace dulm

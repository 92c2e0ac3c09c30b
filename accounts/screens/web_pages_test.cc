#include <gmock/gmock.h>

#include "accounts/screens/account_web_view_controller.h"
#include "accounts/screens/auth_controller.h"
#include "accounts/screens/testing/screens_world.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "platform/url/shared_cookies.h"
#include "platform/web/ui_web_view.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::HasSubstr;

const std::string homePage = hosts::https(hosts::search, "/");

struct Browser : NSObject, UIWebViewDelegate {
    bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType) override {
        loads.push_back(request->URL.absoluteString());
        return loads.back() != webViewSignOutURL;
    }
    std::vector<std::string> loads;
};

struct WebPages : testing::Test, AccountScreensWorld {
    WebPages() { NSURLProtocol::registerClass(NSURLProtocol::classOf<JEUWebViewAuthorizationHandler>()); }
    ~WebPages() { view = nullptr; }

    std::string textOf(const std::string& url) {
        if (!view) {
            view = make<UIWebView>(root->view()->bounds());
            root->view()->addSubview(view);
            view->setDelegate(browser);
        }
        view->loadRequest(make<NSMutableURLRequest>(NSURL::fromString(url)));
        run(30s);
        return text();
    }
    std::string text() { return view->stringByEvaluatingJavaScriptFromString("document.body.textContent").value_or("no page"); }

    std::shared_ptr<UIWebView> view;
    const std::shared_ptr<Browser> browser = make<Browser>();
};

TEST_F(WebPages, ShowWhoeverIsSignedIn) {
    signIn(sampleUser());
    EXPECT_THAT(textOf(homePage), HasSubstr("Hello, " + sampleUser().fullName()));
    EXPECT_THAT(browser->loads.at(1), HasSubstr(hosts::https(hosts::accounts, "/JoinSession?")));
    signIn(secondUser());
    EXPECT_THAT(textOf(homePage), HasSubstr("Hello, " + secondUser().fullName()));

    browser->loads.clear();
    textOf(hosts::https(hosts::accounts, "/logout"));
    EXPECT_EQ(browser->loads.back(), webViewSignOutURL);
}

TEST_F(WebPages, ShowAStrangerWhatStrangersSee) {
    signIn(sampleUser());
    for (const char* step : {"/accounts/OAuthLogin", "/JoinSession"}) {
        accountsService()->misbehave({.times = 9, .path = step});
        EXPECT_THAT(textOf(homePage), HasSubstr("Hello, stranger")) << step;
        EXPECT_FALSE(view->isLoading());
        EXPECT_EQ(view->request()->URL.absoluteString(), homePage) << "what a reload asks for";
        accountsService()->behave();
    }
}

TEST_F(WebPages, AskAGuestToSignIn) {
    EXPECT_EQ(textOf(homePage), "no page");
    EXPECT_TRUE(tap("Close"));
    run(10s);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
    EXPECT_FALSE(view->isLoading());

    textOf(homePage);
    run(2min);  // who looks for a password takes a while
    goThroughPages(9);
    run(1min);
    EXPECT_FALSE(user.find("kJEUAutomationVeyCardConsent")) << "a page has nothing to do with the assistant";
    EXPECT_THAT(text(), HasSubstr("Hello, " + sampleUser().fullName()));
}

TEST_F(WebPages, OfAGuestAreNotForWhoComesNext) {
    signIn(sampleUser());
    signIn(secondUser());
    ASSERT_THAT(textOf(homePage), HasSubstr("Hello, " + secondUser().fullName()));
    const auto jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    const auto session = jar->cookiesForURL(NSURL::fromString(homePage));
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    for (const auto& cookie : session) jar->setCookie(cookie);  // as if they had signed in on a page
    accountsService()->misbehave({.times = 1000});
    signIn(sampleUser());
    EXPECT_THAT(textOf(homePage), HasSubstr("Hello, stranger"));
}

TEST_F(WebPages, LetTheUserChooseWhoGoesOnWhenTheySignOut) {
    signIn(secondUser())->setHasSeenVeyConsentScreen(true);
    signIn(sampleUser());
    const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(homePage));
    root->presentViewController(make<FUENavigationController>(screen), true);
    run(30s);
    const auto greets = [&](const services::User& who) {
        const auto text = screen->webView()->stringByEvaluatingJavaScriptFromString("document.body.textContent");
        EXPECT_THAT(text.value_or("no page"), HasSubstr("Hello, " + who.fullName()));
    };
    ASSERT_TRUE(tap("Sign out"));
    run(10s);
    ASSERT_TRUE(user.find("Add another account"));
    EXPECT_TRUE(tap("Close"));
    run(30s);
    greets(sampleUser());

    ASSERT_TRUE(tap("Sign out"));
    run(10s);
    ASSERT_TRUE(tap(secondUser().fullName() + ", " + secondUser().email)) << "who wants it again is asked again";
    run(1min);
    greets(secondUser());
}

TEST_F(WebPages, ThatSignTheUserOutByThemselvesAskOnce) {
    signIn(sampleUser());
    const std::string signOut = hosts::https(hosts::accounts, "/logout");
    const std::string leadsOn = format("<meta http-equiv=refresh content='0; url=%@'>Help", signOut);
    const ServerAnswer answers[] = {{.status = 302, .fields = {{"Location", signOut}}}, services::textAnswer(200, leadsOn, "text/html")};
    for (const ServerAnswer& answer : answers) {
        network->on(hosts::http(hosts::search, "/help"), [=](auto&) { return answer; });
        const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(hosts::http(hosts::search, "/help")));
        root->presentViewController(make<FUENavigationController>(screen), true);
        run(10s);
        ASSERT_TRUE(user.find("Add another account")) << answer.status;
        ASSERT_TRUE(tap("Close"));
        run(30s);
        EXPECT_FALSE(user.find("Add another account")) << answer.status;
        EXPECT_TRUE(user.find("web page failure") || screen->webView()->request());
        root->dismissViewControllerAnimated(false);
        run(1s);
    }
}

TEST_F(WebPages, TakeTheAnswersToTheirFormsAlong) {
    signIn(secondUser())->setHasSeenVeyConsentScreen(true);
    signIn(sampleUser());
    const std::string places = hosts::https(hosts::search, "/places");
    const std::string signOut = format("<a href='%@'>Sign out</a>", hosts::https(hosts::accounts, "/logout"));
    network->on(places, [=](const ServerRequest& request) {
        const bool isDeleted = request.method == "POST";
        return services::textAnswer(200, isDeleted ? "Where Ada has been" + signOut : "<form method=post><button>Delete</button></form>",
                                    "text/html");
    });
    const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(places));
    root->presentViewController(make<FUENavigationController>(screen), true);
    run(5s);
    for (const std::string& next : {std::string("Delete"), std::string("Sign out"), secondUser().fullName() + ", " + secondUser().email}) {
        ASSERT_TRUE(tap(next)) << next;
        run(10s);
    }
    EXPECT_FALSE(screen->webView()->canGoBack());
    EXPECT_TRUE(user.find("Delete"));
}

TEST_F(WebPages, LeadToOtherApplicationsOnceTheUserAgrees) {
    const std::string helpPage = hosts::https(hosts::search, "/help");
    network->on(helpPage, [](auto&) { return services::textAnswer(200, "<a href='tel:117'>Call us</a>", "text/html"); });
    const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(helpPage));
    root->presentViewController(make<FUENavigationController>(screen), true);
    run(5s);
    ASSERT_TRUE(tap("Call us"));
    run(2s);
    EXPECT_TRUE(user.find("Call 117?"));
}

TEST_F(WebPages, ComeByThemselvesWhenTheNetworkIsBack) {
    signIn(sampleUser());
    setOffline(true);
    const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(homePage));
    root->presentViewController(make<FUENavigationController>(screen), true);
    run(30s);
    EXPECT_TRUE(user.find("Try again"));
    setOffline(false);
    NSNotificationCenter::defaultCenter().post(kJEUNotificationNetworkConnected);
    run(30s);
    EXPECT_FALSE(user.find("Try again"));
    EXPECT_TRUE(screen->webView()->request());
}

TEST_F(WebPages, AreTakenOnlyOverHTTPSAndOnce) {
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(homePage));
    const auto takes = [](const NSURLRequest& one) { return JEUWebViewAuthorizationHandler::canInitWithRequest(one); };
    EXPECT_TRUE(takes(*request));
    EXPECT_FALSE(takes(*proxiedRequest(request)));
    EXPECT_TRUE(takes(*nonproxiedRequest(proxiedRequest(request))));
    EXPECT_FALSE(takes(NSMutableURLRequest(NSURL::fromString(hosts::http(hosts::search, "/")))));
}

TEST_F(WebPages, FollowTheCurrentAccountWhateverComesLateForTheFormerOne) {
    signIn(secondUser());
    const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(homePage));
    root->presentViewController(make<FUENavigationController>(screen), true);
    run(30s);
    view = screen->webView();
    for (const char* slowPath : {"/accounts/OAuthLogin", "/JoinSession"}) {
        accountsService()->misbehave({.kind = services::Fault::Delay, .times = 2, .delay = 20s, .path = slowPath});
        signIn(sampleUser());
        signIn(secondUser());
        run(1min);
        EXPECT_THAT(text(), HasSubstr("Hello, " + secondUser().fullName())) << slowPath;
    }
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    run(1min);
    EXPECT_THAT(text(), HasSubstr("Hello, stranger"));
    EXPECT_FALSE(root->presentedViewController()->presentedViewController()) << "nobody is asked to sign in who has just signed out";
}

TEST_F(WebPages, GoWithTheirUserAlsoWhileASignInPageHasTheJar) {
    const auto leave = [] { manager().removeCurrentAccountFromSource(JEUAccountSource::Tests); };
    const auto change = [] { manager().updateCurrentAccountWithIdentity(identityOf(secondUser()), JEUAccountSource::Tests); };
    const std::pair<const char*, Job> deeds[] = {
        {"signs out", leave},
        {"changes", change},
        {"changes twice", [&] { change(), leave(); }},
        {"changes and removes the account", [&] { change(), authService().forgetIdentity(identityOf(sampleUser()), {}); }},
        {"removes the account and changes", [&] { authService().forgetIdentity(identityOf(sampleUser()), {}), change(); }},
    };
    for (const bool dies : {false, true}) {
        for (const auto& [name, deed] : deeds) {
            SCOPED_TRACE(format("%@%@", name, dies ? ", and the program dies" : ""));
            signIn(secondUser());
            signIn(sampleUser());
            ASSERT_THAT(textOf(homePage), HasSubstr("Hello, " + sampleUser().fullName()));
            make<JEUAuthController>()->startSwitchAccountWithSource(JEUAccountSource::Settings, [](auto&) {});
            run(1s);
            ASSERT_TRUE(tap("Add another account"));
            run(10s);
            ASSERT_TRUE(areSharedCookiesLent());
            deed();
            if (dies) {
                run(20ms);
                view = nullptr;
                killAndRelaunch();
                NSURLProtocol::registerClass(NSURLProtocol::classOf<JEUWebViewAuthorizationHandler>());
            } else {
                root->dismissViewControllerAnimated(true);
            }
            run(30s);
            EXPECT_FALSE(areSharedCookiesLent());
            for (const auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies())
                EXPECT_NE(accountsService()->userOfSessionCookie(cookie.value()), &sampleUser());
        }
    }
}

struct NewerWebViews : testing::Test, AccountScreensWorld {
    std::string cookie() {
        for (const auto& one : WKWebsiteDataStore::defaultDataStore()->httpCookieStore->cookies())
            if (const auto* user = one.name() == "SID" ? accountsService()->userOfSessionCookie(one.value()) : nullptr) return user->email;
        return "";
    }
};

TEST_F(NewerWebViews, FollowTheCurrentAccount) {
    signIn(sampleUser());
    run(30s);
    EXPECT_EQ(cookie(), sampleUser().email);
    signIn(secondUser());
    run(30s);
    EXPECT_EQ(cookie(), secondUser().email);
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    run(30s);
    EXPECT_EQ(cookie(), "");
}

TEST_F(NewerWebViews, ForgetTheUserWhateverTheServiceSays) {
    using services::Fault;
    const Fault faults[] = {{.times = 3, .path = "/logout"}, {.kind = Fault::Ignore, .path = "/logout"}};
    for (const Fault& fault : faults) {
        signIn(sampleUser());
        run(30s);
        ASSERT_EQ(cookie(), sampleUser().email);
        const int64_t heard = count("webSignOuts");
        accountsService()->misbehave(fault);
        manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
        EXPECT_EQ(cookie(), "");
        run(5s);
        killAndRelaunch();
        EXPECT_EQ(cookie(), "");
        run(1h);
        EXPECT_EQ(count("webSignOuts"), heard + 1);
    }
}

TEST_F(NewerWebViews, AreNotSignedInByAPageThatLeadsOnForTheFormerAccount) {
    network->on(hosts::https(hosts::accounts, "/accounts/TokenAuth"), [this](const ServerRequest& request) {
        if (request.target.find("&late") != std::string::npos) return services.answer(request);
        return services::textAnswer(200, "<meta http-equiv=refresh content='10;url=" + request.target + "&late'>", "text/html");
    });
    signIn(sampleUser());
    run(5s);
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    run(1min);
    EXPECT_EQ(cookie(), "");
    signIn(secondUser());
    run(1min);
    EXPECT_EQ(cookie(), secondUser().email);
}

TEST_F(NewerWebViews, AreNotSignedInByALateTokenOfTheFormerAccount) {
    signIn(secondUser());
    for (const char* slowPath : {"/accounts/OAuthLogin", "/accounts/TokenAuth"}) {
        accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 20s, .path = slowPath});
        signIn(sampleUser());
        manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
        run(1min);
        EXPECT_EQ(cookie(), "") << slowPath;
    }
}

}  // namespace
}  // namespace dulm

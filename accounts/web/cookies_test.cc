#include <gmock/gmock.h>

#include "accounts/testing/recorded_neighbours.h"
#include "accounts/web/cookie_jars.h"
#include "accounts/web/private_data_manager.h"
#include "accounts/web/search_cookie_authorization.h"
#include "accounts/web/token_auth_url_authorizer.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "platform/storage/keychain.h"
#include "platform/url/shared_cookies.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Cookies : testing::Test, WorldWithNeighbours {
    Cookies() {
        network->on(hosts::https(hosts::search, "/blank.html"), [](auto&) { return ServerAnswer{}; });
    }
    static JEUCookieJars& jars() { return JEUCookieJars::jars(); }
    static void setCookie(const std::string& line) {
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(*NSHTTPCookie::fromSetCookie(NSURL::fromString("https://a.test/"), line));
    }
    /// The names; for a session of the accounts service, its user's.
    std::vector<std::string> live() {
        std::vector<std::string> names;
        for (auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies()) {
            const auto* user = accountsService()->userOfSessionCookie(cookie.value());
            names.push_back(user ? user->givenName : cookie.name());
        }
        return names;
    }
    static bool isParked(const std::string& key) { return !jars().persistedCookiesForAccountKey(key)->isNull(); }

    static Heard<> authorize(const JEUAccount::Authorizer& authorizer, const std::shared_ptr<NSMutableURLRequest>& request = requestTo()) {
        Heard<> heard;
        authorizer->authorizeRequest(request, heard);
        return heard;
    }
    void hostSees(const std::vector<std::string>& userIDs, Duration thenRun = 5s) {
        ASSERT_EQ(neighbours->checks.size(), 1u);
        std::exchange(neighbours->checks,
                      {})[0](make<JEUSearchDomainCheckResponse>(NSURL::fromString(hosts::https(hosts::search)), userIDs));
        run(thenRun);
    }
};

// Jars

TEST_F(Cookies, AreParkedAndBroughtBackOnce) {
    signIn();
    setCookie("old=1");
    jars().persistCookiesForAccount(JEUAccount::currentAccount());
    setCookie("new=2; Secure; HttpOnly; Max-Age=9000");
    jars().persistCookiesForAccount(JEUAccount::currentAccount());
    relaunch();
    setCookie("guest=3");
    JEUPrivateDataManager::sharedPrivateDataManager().updateDataForSwitchToAccount(JEUAccount::currentAccount());
    EXPECT_THAT(live(), ElementsAre("old", "new"));
    EXPECT_TRUE(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies()[1].isHTTPOnly());
    EXPECT_FALSE(isParked(sampleUser().id));
}

TEST_F(Cookies, WipedOnesStayWipedAndOthersAreLeftAlone) {
    const auto ben = signIn(secondUser());
    const auto ada = signIn();
    setCookie("a=1");
    jars().persistCookiesForAccount(ben);

    const auto keyless = make<JEUAccount>("");
    jars().persistCookiesForAccount(keyless);
    EXPECT_TRUE(jars().persistedCookiesForAccount(*keyless)->isNull());
    jars().clearPersistentCookiesForAccount(*keyless);
    jars().persistCookiesForAccount(ada);
    jars().clearPersistentCookiesForAccount(*ada);
    run();
    EXPECT_TRUE(isParked(secondUser().id) && !isParked(sampleUser().id));

    authService().forgetIdentity(ben->identity(), {});
    run();
    EXPECT_FALSE(isParked(secondUser().id));
    EXPECT_THAT(live(), ElementsAre("a"));
    authService().forgetIdentity(ada->identity(), {});
    run();
    EXPECT_THAT(live(), IsEmpty());
}

TEST_F(Cookies, AnUpgradeMovesJarsFromNamesToIDsWhereThereIsRoom) {
    for (const auto& user : services::allUsers()) {
        signIn(user)->setLegacyUsername(user.givenName);
        setCookie("a=1");
        if (&user == &secondUser()) jars().persistCookiesForAccount(JEUAccount::currentAccount());
        jars().persistCookiesForAccount(make<JEUAccount>(user.givenName));
    }
    for (auto* version : {"4.2.1", "4.10"}) jars().performUpgradeTasksFromPreviousVersion(version);
    EXPECT_TRUE(isParked("Ada"));
    jars().performUpgradeTasksFromPreviousVersion("4.2.0");
    EXPECT_TRUE(!isParked("Ada") && isParked(sampleUser().id) && isParked("Ben"));
    EXPECT_THAT(log->lines(), Contains(HasSubstr("Error saving cookie jar")));
}

TEST_F(Cookies, ThePromptNamesWhoseTheyAreAndClearsOnlyWhenConfirmed) {
    using Prompt = JEUClearBrowsingDataPrompt;
    EXPECT_EQ(Prompt::clearCookiesConfirmationString(), "Clear all cookies in this app?");
    signIn(secondUser());
    setCookie("a=1");
    bool isDone = false;
    Prompt::promptToClearCookiesWithCompletion([&] { isDone = true; });
    EXPECT_EQ(neighbours->shown.subtitle, "Clear all cookies in this app for ben@example.test?");
    EXPECT_THAT(live(), ElementsAre("a"));
    neighbours->shown.destructiveAction();
    run();
    EXPECT_TRUE(isDone);
    hostSees({});
    EXPECT_THAT(live(), ElementsAre("Ben")) << "the search's cookies come back by themselves";

    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    Prompt::promptToClearHistoryWithCompletion({});
    EXPECT_THAT(neighbours->shown.subtitle, HasSubstr("for the guest profile?"));
    neighbours->shown.destructiveAction();
    EXPECT_THAT(neighbours->take(), Contains("delete local storage"));
}

TEST_F(Cookies, SessionsThatAreToEndAreNotForgottenWhileTheKeychainCannotBeRead) {
    const auto browse = [](const char* session) {
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(
            *NSHTTPCookie::fromSetCookie(NSURL::fromString(hosts::https(hosts::accounts)), session));
    };
    signIn(secondUser());
    signIn();
    network->failOn(hosts::https(hosts::accounts, "/logout"), NSURLErrorNotConnectedToInternet);
    browse("SID=adas");
    signIn(secondUser());
    expectComplaint("keychain");
    const std::string folder = std::exchange(Keychain::keychain().folder, "/dev/null/locked");
    browse("SID=bens");
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    Keychain::keychain().folder = folder;
    relaunch();
    run(2min);
    std::set<std::string> ended;
    for (const auto& request : requestsFor("/logout")) ended.insert(request.fields.value("Cookie").value_or(""));
    EXPECT_THAT(ended, ElementsAre("SID=adas", "SID=bens"));
}

// For the search

TEST_F(Cookies, ARequestGoesByWayOfTheAccountsServiceUnlessItIsStopped) {
    EXPECT_FALSE(JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount());
    signIn();
    const auto authorizer = JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount();
    const std::vector requests{requestTo(), requestTo(), requestTo()};
    const Heard<> heard[] = {authorize(authorizer, requests[0]), authorize(authorizer, requests[1])};
    authorizer->stopAuthorizationForRequest(requests[1]);
    run();
    accountsService()->misbehave({.status = 500});
    const auto refused = authorize(authorizer, requests[2]);
    run();
    EXPECT_THAT(requests[0]->URL.absoluteString(), testing::ContainsRegex("/accounts/TokenAuth.*continue=https.*&sarp=1$"));
    EXPECT_THAT((std::vector{heard[0].code(), int64_t(heard[1].calls()), refused.code()}), ElementsAre(0, 0, 500));
    EXPECT_TRUE(isTokenAuthURL(*requests[0]) && !isTokenAuthURL(*requests[1]) && !isTokenAuthURL(*requests[2]));
}

TEST_F(Cookies, SearchRequestsWaitUntilTheCookiesAreTheirUsersAlone) {
    const std::pair<std::vector<std::string>, std::vector<std::string>> cases[] = {
        {{sampleUser().id}, {"other"}},
        {{}, {"other", "Ada"}},
        {{sampleUser().id, secondUser().id}, {"Ada"}},
    };
    const std::vector known{sampleUser().id};
    const auto authorizer = signIn()->searchCookieAuthorization();
    for (auto& [seen, cookies] : cases) {
        jars().clearAllCookiesFromGlobalCookieJar();
        setCookie("other=1");
        authorizer->primeForRefresh();
        const auto unwanted = requestTo();
        const Heard<> heard[] = {authorize(authorizer), authorize(authorizer), authorize(authorizer, unwanted)};
        authorizer->stopAuthorizationForRequest(unwanted);
        EXPECT_EQ(heard[0].calls(), 0u);
        hostSees(seen);
        if (seen != known) hostSees(known);  // fresh ones are looked at, too
        EXPECT_THAT((std::vector{heard[0].code(), heard[1].code(), int64_t(heard[2].calls())}), testing::Each(0));
        EXPECT_EQ(live(), cookies);
        EXPECT_EQ(authorize(authorizer).code(), 0) << "at once";
    }
}

TEST_F(Cookies, SearchRequestsAskAnewOnceTheirCookiesAreOthers) {
    const auto visit = [](const std::string& session) {  // a picture on any page is enough
        NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(
            *NSHTTPCookie::fromSetCookie(NSURL::fromString(hosts::https(hosts::search, "/")), "SID=" + session));
    };
    const std::vector ada{sampleUser().id}, stranger{std::string("66")};
    const auto authorizer = signIn()->searchCookieAuthorization();
    visit("adas");
    authorize(authorizer);
    hostSees(ada);
    EXPECT_TRUE(authorizer->isAuthorizedRequest({}));

    visit("strangers");
    EXPECT_FALSE(authorizer->isAuthorizedRequest({}));
    const auto heard = authorize(authorizer);
    visit("adas");
    visit("another");
    hostSees(ada);  // in the cookies that were there when it was asked
    EXPECT_EQ(heard.calls(), 0U);
    hostSees(stranger);
    EXPECT_THAT(live(), ElementsAre("Ada"));
    hostSees(ada);
    EXPECT_EQ(heard.code(), 0);
}

TEST_F(Cookies, ASearchRequestWaitsForASignInPageThatHasTheJar) {
    const auto authorizer = signIn()->searchCookieAuthorization();
    lendSharedCookies();
    const auto heard = authorize(authorizer);
    run();
    EXPECT_EQ(heard.calls(), 0U);
    takeSharedCookiesBack();
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2CookiesDidSwapIn);
    hostSees({sampleUser().id});
    EXPECT_EQ(heard.code(), 0);
}

TEST_F(Cookies, ASearchRequestGoesWithoutThemWhenTheyCannotBeHad) {
    RecordedEvents events;
    const auto authorizer = signIn()->searchCookieAuthorization();
    accountsService()->misbehave({.status = 500});
    const auto heard = authorize(authorizer);
    hostSees({});
    EXPECT_EQ(heard.code(), 0);
    EXPECT_FALSE(authorizer->isAuthorizedRequest({}));
    EXPECT_THAT(events.take(), Contains("User Sign-In | Search Cookie Refresh Error"));
}

TEST_F(Cookies, ASearchRequestNeverGoesWithTheNextAccountsCookies) {
    signIn(secondUser());
    const auto confirmed = signIn()->searchCookieAuthorization();
    authorize(confirmed);
    hostSees({sampleUser().id});
    const auto checking = signIn(secondUser())->searchCookieAuthorization();
    const auto search = askWhoAmI(confirmed);
    const auto duringCheck = authorize(checking);

    signIn();
    setCookie("adas=1");
    hostSees({sampleUser().id});
    EXPECT_THAT(live(), ElementsAre("adas"));

    std::vector errors{search->error, duringCheck.error()};
    for (const char* slowPath : {"/accounts/TokenAuth", "/accounts/OAuthLogin"}) {
        const auto duringFetch = authorize(signIn()->searchCookieAuthorization());
        accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 20s, .path = slowPath});
        hostSees({});
        const auto bens = signIn(secondUser())->searchCookieAuthorization();
        authorize(bens);
        hostSees({secondUser().id}, 1min);
        EXPECT_TRUE(bens->isAuthorizedRequest({}));
        EXPECT_THAT(live(), IsEmpty()) << "Ada's cookies came too late";
        errors.push_back(duringFetch.error());
    }
    EXPECT_THAT(errors, testing::Each(JEUSearchCookieAuthorizationError::invalidAccountError()));
}

}  // namespace
}  // namespace dulm

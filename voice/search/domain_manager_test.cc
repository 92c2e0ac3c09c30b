/*
 * Runs the domain manager and the promotion code against a simulated world with its own network,
 * services and clock. The domain tests start a check, let the world run, and compare the
 * notifications, requests and analytics events that result. The promotion tests do the same for
 * the brand request and the pings, over minutes or days of simulated time. Nothing happens until
 * the world runs, so each test sets up its answers and failures first.
 */
#include <gmock/gmock.h>

#include "accounts/web/search_cookie_authorization.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "foundation/config/flags.h"
#include "foundation/config/hosts.h"
#include "platform/system/notification_center.h"
#include "platform/url/shared_cookies.h"
#include "simulator/services/promotion_service.h"
#include "voice/search/promotion_tracking.h"
#include "voice/search/testing/search_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

struct SearchDomain : testing::Test {
    SearchWorld world;
    static JEUSearchDomainManager& manager() { return *JEUSearchDomainManager::sharedInstance(); }

    /// What is announced meanwhile.
    std::vector<std::string> check() {
        std::vector<std::string> told;
        const auto observer = make<NSObject>();
        for (const char* name : {kSearchDomainChangedNotification, kSearchDomainCheckResponseNotification})
            NSNotificationCenter::defaultCenter().addObserver(observer.get(), name, nullptr,
                                                              [&](auto& posted) { told.push_back(posted.name); });
        manager().checkSearchDomainWithCompletion([&] { told.push_back("done"); });
        // The world runs before the return because the handlers write into a local vector.
        world.run();
        return told;
    }
    std::vector<std::string> reports() {
        std::vector<std::string> urls;
        for (const auto& heard : world.network->heard())
            if (heard.request.target.starts_with("/report")) urls.push_back(heard.url);
        return urls;
    }
};

TEST_F(SearchDomain, IsAnnouncedOnlyWhenItIsNewAlsoAfterARestart) {
    EXPECT_EQ(manager().quembaSearchBaseURLString(), "http://www.quemba.test/");
    // The path is there to be dropped, while port and query must survive into the base URL.
    world.searchService()->searchAuthority = "https://de.quemba.test:8443/ignored?x=1";
    // The order counts: the new domain is announced before the response, and the completion comes
    // last.
    EXPECT_THAT(check(), ElementsAre(kSearchDomainChangedNotification, kSearchDomainCheckResponseNotification, "done"));
    world.relaunch();
    EXPECT_THAT(check(), ElementsAre(kSearchDomainCheckResponseNotification, "done"));
    EXPECT_EQ(manager().quembaSearchBaseURLString(), "https://de.quemba.test:8443/?x=1");
    EXPECT_EQ(JEUSearchDomainManager::normalizeBaseURLString("fr.quemba.test"), "http://fr.quemba.test/");
}

TEST_F(SearchDomain, StaysWhenTheAnswerIsNoGood) {
    RecordedEvents events;
    // The first case fails as a fetch. The others arrive but yield no domain: no JSON, no object,
    // a number for the authority, and text that isn't a URL.
    const std::pair<ServerAnswer, const char*> cases[] = {
        {{.status = 500}, "Update Error"},
        {{.body = "<html>"}, "Parse Error"},
        {{.body = "[1]"}, "Parse Error"},
        {{.body = R"({"searchAuthority": 7})"}, "Parse Error"},
        {{.body = R"({"searchAuthority": "no address"})"}, "Parse Error"},
    };
    for (const auto& one : cases) {
        world.network->on("https://www.quemba.test/searchdomain", [&](auto&) { return one.first; });
        EXPECT_THAT(check(), ElementsAre("done"));
        EXPECT_THAT(events.take(), ElementsAre(HasSubstr(one.second)));
        EXPECT_EQ(manager().quembaSearchDomain(), "http://www.quemba.test");
    }
}

TEST_F(SearchDomain, SignsInOnceWhenTheServiceDoesNotKnowTheUser) {
    world.signIn();
    check();
    // The plain request comes back without user IDs, so a second one signs in.
    EXPECT_EQ(world.searchService()->report()["checks"], 2);
    check();
    EXPECT_EQ(world.searchService()->report()["checks"], 3);  // the cookie is there now
}

TEST_F(SearchDomain, IsCheckedOnceASignInPageHasGivenTheCookiesBack) {
    world.signIn();
    lendSharedCookies();
    manager().checkSearchDomainIfNecessary();
    world.run();
    EXPECT_THAT(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies(), IsEmpty()) << "the page may be adding somebody else";
    takeSharedCookiesBack();
    // The swap is announced by hand here, which sets off the check that was put off.
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2CookiesDidSwapIn);
    world.run();
    EXPECT_THAT(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies(), SizeIs(1));
}

TEST_F(SearchDomain, IsThatOfTheAccountThatIsCurrentWhenTheAnswerComes) {
    const auto other = world.signIn(services::secondUser());
    world.signIn();
    world.network->on("https://www.quemba.test/searchdomain", [&](auto&) {
        // The first request finds the second account current and switches to the other while its
        // answer is still on the way. That answer, "de", must be dropped; the repeated check gets
        // "fr" for the account now current.
        const bool isLate = JEUAccount::currentAccount() != other;
        if (isLate) AccountsWorld::manager().updateCurrentAccountWithIdentity(other->identity(), JEUAccountSource::Tests);
        return ServerAnswer{.body = isLate ? R"({"searchAuthority": "https://de.quemba.test", "userIds": ["1"]})"
                                           : R"({"searchAuthority": "https://fr.quemba.test", "userIds": ["2"]})"};
    });
    EXPECT_THAT(check(), testing::Contains("done"));
    EXPECT_EQ(other->searchDomainCheckURL().absoluteString(), "https://fr.quemba.test");
    EXPECT_EQ(manager().quembaSearchDomain(), "https://fr.quemba.test");
}

TEST_F(SearchDomain, HasOneCheckUnderWay) {
    manager().checkSearchDomainIfNecessary();
    // Finds the first check's fetcher in place and does nothing, hence the single request.
    manager().checkSearchDomainIfNecessary();
    world.run();
    EXPECT_THAT(world.requestsFor("/searchdomain"), SizeIs(1));
    // This check hasn't run when the next line starts another, which stops it; its completion must
    // stay silent.
    manager().checkSearchDomainWithCompletion([] { ADD_FAILURE() << "it was stopped"; });
    EXPECT_THAT(check(), testing::Contains("done"));
}

TEST_F(SearchDomain, ReportsInTheClearWhereTLSIsBrokenAndResetsConnectionsRarely) {
    // The check moves the base URL from the default http to https. Otherwise the first report
    // would go out in plain HTTP and miss the failure set up below.
    check();
    RecordedEvents events;
    // Only the https address fails, so the plain copy of the report gets through and a reset may
    // follow.
    world.network->failOn("https://www.quemba.test/report", NSURLErrorSecureConnectionFailed);
    const auto resetsAfterFailureOf = [&](const char* page) {
        manager().searchFetchFailedForURL(NSURL::fromString(page), true, -1001, 0);
        world.run();
        return testing::Value(events.take(), testing::Contains(HasSubstr("SPDY connections reset")));
    };
    EXPECT_FALSE(resetsAfterFailureOf("https://www.quemba.test/maps"));
    EXPECT_THAT(reports(), IsEmpty());
    EXPECT_TRUE(resetsAfterFailureOf("https://www.quemba.test/search?q=private&tbm=a%26b"));
    // No network event has been recorded, so ncn is 0 and lstcn is left out. The search words
    // "private" don't appear.
    EXPECT_EQ(reports().back(),
              "http://www.quemba.test/report?ct=iostlmsslfailed&source=radararizureror&client=radararizureror&v=1.6.10&code=-1001&status=0"
              "&webview=1&path=%2Fsearch&tbm=a%26b&sslCode=-1200&cnst=0&ncn=0");
    // 580 seconds fall short of the 600 required between resets; the 20 further on complete them.
    world.run(580s);
    EXPECT_FALSE(resetsAfterFailureOf("https://www.quemba.test/search"));
    world.run(20s);
    EXPECT_TRUE(resetsAfterFailureOf("https://www.quemba.test/search"));
    EXPECT_EQ(JEUSearchDomainManager::bucketForTimeInterval(10), 20U);
}

struct Promotion : testing::Test {
    SearchWorld world;
    auto service() { return world.services.get<services::PromotionService>(); }
    void update() {
        make<JEUWQT>()->update();
        world.run(10min);
    }
};

TEST_F(Promotion, AsksForItsBrandOnceAndKeepsWhatThePingGives) {
    // The override replaces the simulated service's brand SIMU by EFGH, which then turns up both
    // in the stored value and in the next ping.
    BXRFlags::flags().wqtOverrides.set({{"SIMU", "EFGH"}});
    update();
    EXPECT_EQ(JEUWQT::wqt(), "1MDEFGH_1");
    update();
    EXPECT_THAT(world.requestsFor("/promotion/brand"), SizeIs(1));
    // The second ping, at index 1, is the first that can send back what the first one gave.
    auto ping = service()->pings.at(1);
    EXPECT_EQ(ping["wqt"], "MD:1MDEFGH_1");
    EXPECT_EQ(ping["brand"], "EFGH");
    // These are the first 16 bytes of the SHA-256 of "abc", written like a UUID, so the two
    // arguments are joined in this order.
    EXPECT_EQ(JEUWQT::hashWithSalt("a", "bc"), "BA7816BF-8F01-CFEA-4141-40DE5DAE2223");
}

TEST_F(Promotion, WaitsForTheNetworkHoweverLongThatTakes) {
    const std::string host = hosts::https(hosts::promotion, "/promotion/brand");
    world.network->failOn(host, NSURLErrorNotConnectedToInternet);
    update();
    // Two days without a network must not use up the tries: once the host answers, half an hour is
    // enough.
    world.run(48h);
    world.network->on(host, always({.body = "SIMU"}));
    world.run(30min);
    EXPECT_EQ(JEUWQT::wqt(), "1MDSIMU_1");
}

TEST_F(Promotion, FallsBackOnItsOwnBrandAndGivesUpAfterThreeTries) {
    service()->brand = "too long";
    // Five failures are prepared but three pings expected, so it is the limit on tries that ends
    // them, not a success.
    service()->misbehave({.times = 5, .path = "/promotion/ping"});
    update();
    const auto pings = world.requestsFor("/promotion/ping");
    ASSERT_THAT(pings, SizeIs(3));
    EXPECT_THAT(pings[2].target, EndsWith("wqt=MD%3A1MDAPLA"));
    // The last try falls about two minutes after the start, so the three are spaced out.
    EXPECT_NEAR(seconds(world.network->heard().back().at), 120, 1);
    EXPECT_EQ(JEUWQT::wqt().value_or(""), "");
    // The brand is what follows the first three characters: "1MDa" gives "a", and "1" is too short
    // and gives an empty one.
    EXPECT_THAT(JEUWQT::wqtURLFromExistingWqt("1MDa").absoluteString(), HasSubstr("brand=a&"));
    EXPECT_THAT(JEUWQT::wqtURLFromExistingWqt("1").absoluteString(), HasSubstr("brand=&"));
}

}  // namespace
}  // namespace dulm

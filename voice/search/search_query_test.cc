/*
 * Checks how a query becomes an address, headers, a canonical request, a copy and an archive, then
 * how voice settings and cookies reach the speech service, and last the n-gram index. The
 * fixture's tests run in a simulated world with a fixed region, so exact addresses can be
 * compared. Flags, preferences and the cookie storage are shared objects that the tests set
 * directly, often in steps, so an expectation may rest on what earlier lines left behind.
 */
#include "voice/search/search_query.h"

#include <gmock/gmock.h>

#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "platform/text/region.h"
#include "platform/url/shared_cookies.h"
#include "voice/search/ngram_string_index.h"
#include "voice/search/promotion_tracking.h"
#include "voice/search/testing/search_world.h"
#include "voice/search/voice_preferences.h"
#include "voice/search/voice_session_config.h"

namespace dulm {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct SearchQuery : testing::Test {
    SearchWorld world;
    // The body runs after world is built, so this region replaces whatever the world began with.
    // Expected values such as gl=CH and ctzn=Europe%2FZurich come from it.
    SearchQuery() { currentRegion() = Region{.locale = "de_CH", .languages = {"de"}, .timeZone = "Europe/Zurich"}; }
};

TEST_F(SearchQuery, SaysWhatTheSearchWantsToKnow) {
    // hl is set before the flags are added and vse after, so the address must show hl=flag but
    // vse=1.
    BXRFlags::flags().quembaTextSearchParameters.set({{"hl", "flag"}, {"vse", "flag"}});
    BXRUserPreferences::defaultUserPreferences().setValue(1, kJEUPrefResultFilter);
    JEUWQT::setWqt("1MDABCD");
    const auto query = JEUSearchQuery::searchQueryWithQueryString("salt & ü");
    // A fraction that tells rounding from cutting off.
    query->submissionDate = Date::since1970(1.2346);
    query->userTypedQuery = "sal";
    query->fragment = "a%20b";
    EXPECT_EQ(query->queryURL().absoluteString(),
              "http://www.quemba.test/search?bih=647&biw=375&ctzn=Europe%2FZurich&fheit=0&gl=CH&hl=flag&ie=UTF-8&ion=0&noj=1&oq=sal&pbx=1"
              "&q=salt%20%26%20%C3%BC&qsubts=1235&safe=active&vse=1&wqt=1MDABCD#a%20b");

    query->isPrefetch = true;
    // The sides swap and the bar still takes 20 from the height: 375 - 20 = 355. A prefetch also
    // leaves out oq, though the typed text is still set.
    UIApplication::sharedApplication().interfaceIsLandscape = true;
    EXPECT_THAT(query->queryURL().absoluteString(), testing::AllOf(StartsWith("http://www.quemba.test/s?bih=355&biw=667"),
                                                                   EndsWith("&pf=i&sns=1#a%20b"), Not(HasSubstr("oq="))));
    EXPECT_FALSE(JEUSearchQuery::searchQueryWithQueryString("")->queryURL());
}

TEST_F(SearchQuery, SendsTheAdvertisingIdentifierOnlyUnderTLS) {
    BXRFlags::flags().isVebuxoReportingEnabled.set(true);
    const auto query = JEUSearchQuery::searchQueryWithQueryString("a");
    query->explicitLocation = make<CLLocation>(CLLocationCoordinate2D{47, 8});
    EXPECT_FALSE(query->request()->valueForHTTPHeaderField("X-TLM-IAI"));
    // The first request has to come before this check: until it has run, the search address is
    // plain http.
    JEUSearchDomainManager::sharedInstance()->checkSearchDomainIfNecessary();
    world.run();
    const auto request = query->request();
    EXPECT_TRUE(request->valueForHTTPHeaderField("X-TLM-IAI"));
    EXPECT_TRUE(request->valueForHTTPHeaderField("X-Position"));
    // Compares pointers: the request must remember the very place it was given.
    EXPECT_EQ(query->locationFromLastQueryHeader, query->explicitLocation);
}

TEST_F(SearchQuery, HasOneFormForRequestsWithTheSameResults) {
    // The port has to stay, "s" becomes "search", "other" goes, and q moves before tbm with its
    // plus sign written as %20.
    const auto request = make<NSMutableURLRequest>(NSURL::fromString("https://www.quemba.test:8/s?tbm=isch&other=1&q=a+b"));
    request->allHTTPHeaderFields = {{"X-Position", "here"}, {"Cookie", "secret"}};
    const auto canonical = JEUSearchQuery::canonicalRequestForRequest(*request);
    EXPECT_EQ(canonical->URL.absoluteString(), "https://www.quemba.test:8/search?q=a%20b&tbm=isch");
    EXPECT_EQ(canonical->allHTTPHeaderFields, (HTTPHeaderFields{{"X-Position", "here"}}));
}

TEST_F(SearchQuery, SurvivesCopiesAndArchivesButForOneLoading) {
    JEUSearchQuery::allowInArchives();
    const auto query = JEUSearchQuery::searchQueryFromURL(NSURL::fromString("https://x.test/search?q=a&ech=3#top"));
    // Two switches set together: isRemoteQuery belongs to the details and must survive, isPartial
    // to one loading and must not.
    query->isRemoteQuery = query->isPartial = true;
    query->cachePolicy = JEUSearchQuery::PreferCache;
    query->explicitLocation = make<CLLocation>(CLLocationCoordinate2D{47, 8});
    query->localFilter = parseFromData<KRTSornubySearchRestrictParams>(Data("\x08\x05"));

    const auto unarchived = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(query))->object<JEUSearchQuery>();
    for (const auto& other : {query->copy(), unarchived}) {
        EXPECT_TRUE(other->isEqual(*query));
        EXPECT_EQ(other->sequenceNumber(), 3);
        EXPECT_TRUE(other->isRemoteQuery && !other->isPartial && !other->originalQuery);
        EXPECT_EQ(other->cachePolicy, JEUSearchQuery::PreferCache);
        EXPECT_EQ(other->explicitLocation->coordinate.latitude, 47);
        EXPECT_EQ(other->localFilter->data(), Data("\x08\x05"));
    }
    // No text removes q, so the other's q=a is taken; ech=3 is not among the names that carry
    // over.
    EXPECT_EQ(JEUSearchQuery::searchQueryWithQueryString(std::nullopt)->fillFromQuery(*query).parameters, (Dictionary{{"q", "a"}}));
}

TEST_F(SearchQuery, GoesToTheSpeechServiceInTheApplicationsLanguageNotTheKits) {
    int changes = 0;
    const auto observer = make<NSObject>();
    NSNotificationCenter::defaultCenter().addObserver(observer.get(), kJEUVoiceSearchLocaleChangedNotification, nullptr,
                                                      [&](auto&) { ++changes; });
    EXPECT_EQ(JEUVoiceSearchPreferences::sharedPreferences().voiceSearchLocale(), "de-de");
    JEUVoiceSearchPreferences::sharedPreferences().setVoiceSearchLocale("fr-ca");
    // Setting the same locale again must not notify, nor must the kit's own preferences in the
    // next line, so one change is counted from three calls.
    JEUVoiceSearchPreferences::sharedPreferences().setVoiceSearchLocale("fr-ca");
    PNTVoiceSearchPreferences::sharedPreferences().setVoiceSearchLocale("it-it");
    EXPECT_EQ(changes, 1);

    const std::string userAgent = userAgentOfInstalledStack();
    const auto config = make<JEUVoiceSearchSessionConfig>();
    const auto dragset = config->initialRequest()->getExtension(messages::DragsetParams::dragsetParams());
    // Headers and parameters go into one dictionary, where a repeated name keeps its last value.
    // Below, just the expected names are looked up, so others may be present unnoticed.
    Dictionary said;
    for (auto&& header : dragset->headersArray()) said[header->key()] = header->value();
    for (auto&& parameter : dragset->cgiParamsArray()) said[parameter->key()] = parameter->value();
    const Dictionary expected{{"spknlang", "fr-ca"},
                              {"tch", "6"},
                              {"inm", "vs"},
                              {"Host", "www.quemba.test"},
                              {"User-Agent", userAgent},
                              {"Accept-Encoding", "gzip,sdch"},
                              {"X-Speech-Cookie", PNTSessionConfig::installId()}};
    for (const auto& [name, value] : expected) EXPECT_EQ(said[name], value) << name;
    EXPECT_EQ(config->userInfo()->spokenLanguage()->locale(), "fr-ca");

    // The same config is asked again: with both flags off its next request lacks the extension and
    // it allows HTTP.
    BXRFlags::flags().w6DragsetAllowed.set(false);
    BXRFlags::flags().w6IsTCPEnabled.set(false);
    EXPECT_FALSE(config->initialRequest()->hasExtension(messages::DragsetParams::dragsetParams()));
    EXPECT_TRUE(config->enableHttp());
}

TEST_F(SearchQuery, TakesNoCookiesOfAnOpenSignInPageToTheSpeechService) {
    const auto cookiesSaid = [] {
        std::vector<std::string> said;
        const auto request = make<JEUVoiceSearchSessionConfig>()->initialRequest();
        for (auto&& header : request->getExtension(messages::DragsetParams::dragsetParams())->headersArray())
            if (header->key() == "Cookie") said.push_back(header->value());
        return said;
    };
    const auto setCookie = [](const std::string& user) {
        const NSURL page = NSURL::fromString("http://www.quemba.test/");
        for (auto& cookie : NSHTTPCookie::fromResponseHeaderFields({{"Set-Cookie", "SID=" + user}}, page))
            NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(cookie);
    };
    setCookie("ada");
    EXPECT_THAT(cookiesSaid(), testing::ElementsAre("SID=ada"));
    // From here on the shared storage is lent out: neither the guest's cookie nor ada's may be
    // sent.
    lendSharedCookies();
    setCookie("guest");
    EXPECT_THAT(cookiesSaid(), testing::IsEmpty());
}

TEST(NGramStringIndex, FindsTheLongestLikenessFirst) {
    SimulatedWorld world;
    JEUNGramStringIndex index;
    for (const char* key : {"concatenate", "Cat", "bobcat", "dog"}) index.setObject(key, key);
    // A second key for the same object; a text that hits both must still give it once.
    index.setObject("dog", "hound");
    const auto byName = [](const Value& a, const Value& b) { return a.string() < b.string(); };
    // Case doesn't count in the search, but it does in byName, where "C" sorts before "b".
    EXPECT_EQ(index.objectsForKey("cAT", 9, byName), (Array{"Cat", "bobcat", "concatenate"}));
    // With 0, just the key equal to the text but for case is found.
    EXPECT_EQ(index.objectsForKey("cat", 0), (Array{"Cat"}));
    EXPECT_EQ(index.objectsForKey("dog hound", 9), (Array{"dog"}));
    EXPECT_EQ(index.objectsForKey(" ", 9), std::nullopt);
    EXPECT_EQ(index.objectsForKey("x", 9), std::nullopt);
    index.setObject("ox", "xo");
    EXPECT_EQ(index.objectsForKey("x", 9), (Array{"ox"}));
}

}  // namespace
}  // namespace dulm

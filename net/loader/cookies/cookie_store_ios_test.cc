/*
 * Runs the cookie store against a simulated phone, then checks the creation times and the loss
 * measurement by themselves. The store's tests write on one side and read on the other, through
 * the store or straight from the jar, so that both have to agree. Changing the jar directly tells
 * the store nothing: a test that does so calls the observers of the shared notifier afterwards, as
 * the platform's side would.
 */
#include <gtest/gtest.h>

#include "net/loader/cookies/cookie_store_ios.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::literals;
using dulm::NSHTTPCookie;
using dulm::NSHTTPCookieStorage;
using dulm::NSURL;
using Texts = std::vector<std::string>;

// What is in `more` wins, since insert and emplace leave a key alone that is there already. The
// properties have to make a cookie that the platform accepts, as the result is dereferenced at
// once.
NSHTTPCookie Cookie(const std::string& name, const std::string& value, dulm::Dictionary more = {}) {
    more.insert({{dulm::NSHTTPCookieName, name}, {dulm::NSHTTPCookieValue, value}, {dulm::NSHTTPCookieDomain, "a.com"}});
    more.emplace(dulm::NSHTTPCookiePath, "/");
    return *NSHTTPCookie::fromProperties(std::move(more));
}

// The helpers hand the store callbacks that write to their own locals, so they work only while the
// store answers before its call returns. The store is declared last and so destroyed first, while
// the loop and the jar still exist.
struct JarWorld : dulm::SimulatedWorld {
    JarWorld() {
        StatisticsRecorder::Initialize();
        loop.Attach();
        jar = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    }
    bool Set(const std::string& url, const std::string& line, const CookieAccessOptions& options = {}) {
        bool stored = false;
        store->SetCookieFromLine(QURL::FromText(url), line, options, [&](bool result) { stored = result; });
        return stored;
    }
    std::string Get(const std::string& url) {
        std::string line;
        store->GetCookiesWithOptions(QURL::FromText(url), {}, [&](const std::string& result) { line = result; });
        return line;
    }
    template <class Delete>
    int Deleted(Delete start) {
        // Stays -1 if the store never answers, which can't be mistaken for "deleted none".
        int count = -1;
        start([&](int deleted) { count = deleted; });
        return count;
    }
    void Restart() {
        // The old store has to be gone before the next is made. A plain assignment would make the
        // new one while the old one still watches the jar.
        store.reset();
        store = CookieStoreIOS::CreateForSharedStorage();
    }

    MessageLoop loop;
    std::shared_ptr<NSHTTPCookieStorage> jar;
    std::shared_ptr<CookieStoreIOS> store;
};

TEST(CookieStoreIOS, IsThePhonesJar) {
    JarWorld world;
    // Set before the store exists: the cookies below are kept only because making the store turns
    // the policy back to accepting.
    world.jar->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptNever);
    world.Restart();
    world.jar->setCookie(Cookie("phone", "1"));
    EXPECT_TRUE(world.Set("http://a.com/x/y", "stack=2,and=more; httponly")) << "a comma parts no cookies in one line";
    // The default path for /x/y is /x, and longer paths go first, so "stack" precedes "phone"
    // although it was made later.
    EXPECT_EQ(world.Get("http://a.com/x/y"), "stack=2,and=more; phone=1");
    EXPECT_EQ(NSHTTPCookie::requestHeader(world.jar->cookiesForURL(NSURL::fromString("http://a.com/x/y"))), world.Get("http://a.com/x/y"));
    for (const char* line : {"", "=", "a=1; domain=b.com", "a=1; domain=com"}) EXPECT_FALSE(world.Set("http://a.com/", line)) << line;

    CookieAccessOptions options;
    // The expiry is midnight by a clock that is an hour behind, so by the phone's clock it falls
    // at 01:00.
    options.server_time = Time::Now() - 1h;
    const auto date = Time::Now().ToCalendarFields(false);
    world.Set("http://b.com/", "a=1; expires=1 Jan " + std::to_string(date.year + 1) + " 00:00:00", options);
    const Time expiry = Time::FromDate(*world.jar->cookiesForURL(NSURL::fromString("http://b.com/")).at(0).expiresDate());
    EXPECT_EQ(expiry.ToCalendarFields(false).hour, 1) << "the server's clock is an hour late";
}

TEST(CookieStoreIOS, DeletesByWhatTheJarKnowsAfterARestart) {
    JarWorld world;
    world.Restart();
    const Time start = Time::Now();
    world.run(1s);
    for (const char* line : {"host=1", "Domain=2; domain=a.com; max-age=9999"}) world.Set("http://A.com/", line);
    world.run(1h);
    world.Set("http://a.com/", "late=3");
    // The new store begins with no creation times of its own, so the order and the ranges below
    // rest on what the jar kept with each cookie.
    world.Restart();
    EXPECT_EQ(world.Get("http://a.com/"), "host=1; Domain=2; late=3");
    // Both "host" and "Domain" were made a second after the start, but only the first belongs to
    // the host alone. The domain cookie is spared, hence 1.
    EXPECT_EQ(world.Deleted(
                  [&](auto done) { world.store->DeleteCreatedInRangeForHost(start, start + 1min, QURL::FromText("http://a.com/"), done); }),
              1);
    EXPECT_EQ(world.Get("http://a.com/"), "Domain=2; late=3");
    // An empty end leaves the range open. "late" was made an hour on and goes; "Domain" lies
    // before the beginning and stays.
    EXPECT_EQ(world.Deleted([&](auto done) { world.store->DeleteCreatedInRange(start + 1min, {}, done); }), 1);
    world.Set("http://a.com/", "session=4");
    // "Domain" has a max-age of 9999 seconds, of which some 3600 are over, so it is neither
    // expired nor a session cookie.
    EXPECT_EQ(world.Deleted([&](auto done) { world.store->DeleteSessionOnlyCookies(done); }), 1);
    world.store->DeleteNamedCookie(QURL::FromText("http://a.com/"), "Domain", nullptr);
    EXPECT_TRUE(world.jar->cookies().empty());
}

TEST(CookieStoreIOS, TellsWhoeverWatchesWhatTheJarsUsersDo) {
    JarWorld world;
    world.jar->setCookie(Cookie("a", "old"));
    world.Restart();
    Texts told;
    const auto watch = world.store->AddCookieChangedCallback(QURL::FromText("http://a.com/"), "a", [&](const auto& cookie, bool removed) {
        told.push_back((removed ? "-" : "+") + cookie.value);
    });
    const auto changed = [] {
        dulm::shared<SystemCookieNotifier>().observers.ForEach([](auto& observer) { observer.OnSystemCookiesChanged(); });
    };
    // The cookie was there before the watch began, so it is already known and is no news.
    changed();
    EXPECT_TRUE(told.empty());
    world.jar->setCookie(Cookie("a", "new"));
    world.jar->setCookie(Cookie("other", "1"));
    changed();
    EXPECT_EQ(told, (Texts{"-old", "+new"}));
}

TEST(CookieStoreIOS, PlainHttpGetsInTheWayOfNoSecureCookie) {
    // The same rules have to hold on the phone's jar and in memory, so each round makes a store of
    // the other kind in a new world.
    for (const bool is_phones_jar : {true, false}) {
        JarWorld world;
        is_phones_jar ? world.Restart() : void(world.store = std::make_shared<CookieStoreIOS>());
        world.Set("https://a.com/", "SID=1; secure");
        world.Set("https://a.com/", "deep=1; secure; path=/deep");
        // Plain http may not replace, expire or shadow a secure cookie of the same name, nor make
        // one. SID at "/" covers /x, and its domain counts against b.a.com too; "deep" at /deep
        // covers /deep/er.
        for (const auto& [url, line] : {std::pair("http://a.com/", "SID=2"),
                                        {"http://a.com/", "SID=2; secure"},
                                        {"http://a.com/", "SID=; max-age=0"},
                                        {"http://a.com/", "SID=2; path=/x"},
                                        {"http://b.a.com/", "SID=2; domain=a.com; path=/x"},
                                        {"http://b.a.com/", "SID=2"},
                                        {"http://a.com/", "deep=2; path=/deep/er"},
                                        {"http://a.com/", "new=2; secure"}})
            EXPECT_FALSE(world.Set(url, line)) << line;
        // Allowed, since "/" doesn't lie under /deep: the secure cookie still goes first to the
        // pages it is for. At /x only the new one applies.
        EXPECT_TRUE(world.Set("http://a.com/", "deep=2; path=/"));
        EXPECT_TRUE(world.Set("http://a.com/", "SIDE=2"));
        EXPECT_EQ(world.Get("https://a.com/x"), "SID=1; deep=2; SIDE=2");
        // Https may replace the secure cookie with one that isn't secure, and after that nothing
        // keeps http from setting SID.
        EXPECT_TRUE(world.Set("https://a.com/", "SID=3"));
        EXPECT_TRUE(world.Set("http://a.com/", "SID=4"));
    }
}

TEST(CookieStoreIOS, KeepsTheCookiesWhileTheJarTakesNone) {
    JarWorld world;
    world.Restart();
    world.Set("https://a.com/", "a=1; max-age=99; secure");
    const auto set_policy = [&](NSHTTPCookieStorage::AcceptPolicy policy) {
        world.jar->setCookieAcceptPolicy(policy);
        dulm::shared<SystemCookieNotifier>().observers.ForEach([](auto& observer) { observer.OnSystemAcceptPolicyChanged(); });
    };
    set_policy(NSHTTPCookieStorage::AcceptNever);
    EXPECT_TRUE(world.jar->cookies().empty());
    size_t listed = 0;
    // The jar is empty by now, so the one cookie listed comes from the in-memory copy.
    world.store->GetCookieListForURL(QURL::FromText("https://a.com/"), [&](const auto& cookies) { listed = cookies.size(); });
    EXPECT_EQ(listed, 1u);
    set_policy(NSHTTPCookieStorage::AcceptAlways);
    EXPECT_EQ(world.Get("https://a.com/"), "a=1");
    // The secure flag has to survive the way into memory and back, or the cookie would go out over
    // plain http.
    EXPECT_EQ(world.Get("http://a.com/"), "");
}

TEST(CookieStoreIOS, WithoutTheJarWatchersHearOfTheMemorysCookies) {
    JarWorld world;
    world.store = std::make_shared<CookieStoreIOS>();
    Texts told;
    const auto watch = world.store->AddCookieChangedCallback(QURL::FromText("http://a.com/"), "a", [&](const auto& cookie, bool removed) {
        told.push_back((removed ? "-" : "+") + cookie.value);
    });
    EXPECT_TRUE(world.Set("http://a.com/", "a=1"));
    EXPECT_TRUE(world.jar->cookies().empty());
    world.store->DeleteNamedCookie(QURL::FromText("http://a.com/"), "a", [&] { told.push_back("done"); });
    // Lets the loop run what was posted before the order is checked: watchers hear of the removal
    // before the caller is told that it is done.
    world.run(0s);
    EXPECT_EQ(told, (Texts{"+1", "-1", "done"}));
}

TEST(CookieCreationTimes, AreUnique) {
    const auto at = [](int64_t microseconds) { return Time::FromMicroseconds(microseconds); };
    CookieCreationTimes times;
    const NSHTTPCookie a = Cookie("a", "1"), b = Cookie("b", "1"), c = Cookie("c", "1"), early = Cookie("d", "1", {{"Created", 1.5}});
    times.Record(a, at(5));
    times.Record(b, at(6));
    times.Record(c, at(8));
    // 5 and 6 are taken and 8 is too, so 7 is the first that is free.
    EXPECT_EQ(times.MakeUnique(at(5)), at(7));
    EXPECT_EQ(times.TimeOf(Cookie("a", "2")), at(5)) << "the value makes no other cookie";
    // A "Created" below 2 is not used as a date, so the cookie gets the empty time, which is 0
    // here.
    EXPECT_EQ(times.TimeOf(early), at(0));
    // Record takes the time as given, so "a" and "b" now share 6, and 5 is free again.
    times.Record(a, at(6));
    EXPECT_EQ(times.MakeUnique(at(5)), at(5));
    times.Forget(a);
    EXPECT_EQ(times.MakeUnique(at(6)), at(7)) << "the other one has it still";
    times.ForgetAllBut({c});
    EXPECT_EQ(times.MakeUnique(at(6)), at(6));
    EXPECT_EQ(times.TimeOf(c), at(8));
    times.ForgetAll();
    EXPECT_EQ(times.MakeUnique(at(8)), at(8));
}

TEST(SystemCookies, ALossIsRecordedOnceAHundredHaveBeenSeen) {
    JarWorld world;
    // In turn: 99 is not armed (bucket 1), 100 arms and records nothing, 31 is no loss (2), 30 is
    // a loss and disarms (0), 200 arms again, 0 is a loss (0).
    for (const size_t count : {99, 100, 31, 30, 200, 0}) MeasureCookieLoss(count, CookieLossEvent::kRead);
    EXPECT_EQ(RecordedSamples("CookieStoreIOS.LossOnRead"), (CountsByBucket{{0, 2}, {1, 1}, {2, 1}}));
}

}  // namespace
}  // namespace net

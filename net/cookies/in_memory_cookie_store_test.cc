/*
 * Exercises InMemoryCookieStore through its public calls, in a simulated world whose clock the
 * tests move with run(). CookieWorld ties a message loop, an observer and, on request, a scripted
 * backing store to one cookie store. Without a backing store, reads and writes are answered before
 * the call returns, while answers to deletions and notices to subscribers wait for run(). With
 * one, a request for cookies not yet loaded waits until the test calls Deliver. Observer and
 * backing store note what they are told as short texts, so comparing the lists checks the order of
 * events too.
 */
#include <gtest/gtest.h>

#include "net/cookies/in_memory_cookie_store.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::literals;
using Texts = std::vector<std::string>;

std::string NameAndValue(const CanonicalCookie& cookie) { return cookie.name + "=" + cookie.value; }

/// Answers its loads when the test says so, and notes all else that it is asked to do.
struct ScriptedBackingStore : CookieBackingStore {
    // The whole load is kept under the empty key, beside those of single domains. A second request
    // for the same key would replace the first callback.
    void LoadAll(LoadedCallback done) override { loads[""] = std::move(done); }
    void LoadForKey(const std::string& key, LoadedCallback done) override { loads[key] = std::move(done); }
    void SaveCookie(const CanonicalCookie& cookie) override { done.push_back("save " + NameAndValue(cookie)); }
    void SaveAccessTime(const CanonicalCookie& cookie) override { done.push_back("touch " + NameAndValue(cookie)); }
    void EraseCookie(const CanonicalCookie& cookie) override { done.push_back("erase " + NameAndValue(cookie)); }
    void KeepSessionStateOnExit() override {}
    void FlushAll(std::function<void()> flushed) override { flushes.push_back(std::move(flushed)); }

    // The load must have been asked for, as an empty node has no callback to call. Taking it out
    // of the map first lets the callback start another load, and leaves in the map just what is
    // still unanswered.
    void Deliver(const std::string& key, std::vector<CanonicalCookie> cookies) {
        const auto load = loads.extract(key);
        load.mapped()(std::move(cookies));
    }
    Texts LoadedKeys() const {
        Texts keys;
        for (const auto& [key, callback] : loads) keys.push_back(key);
        return keys;
    }

    std::map<std::string, LoadedCallback> loads;
    Texts done;
    std::vector<Closure> flushes;
};

// Notes "+" or "-", the cookie and the number of the CookieChangeCause, as in "-a=1 1" for a
// cookie that was overwritten.
struct NotingObserver : CookieChangeObserver {
    void CookieChanged(const CanonicalCookie& cookie, bool removed, CookieChangeCause cause) override {
        changes.push_back((removed ? "-" : "+") + NameAndValue(cookie) + " " + std::to_string(int(cause)));
    }
    Texts changes;
};

struct CookieWorld : dulm::SimulatedWorld {
    explicit CookieWorld(bool with_backing_store = false) {
        StatisticsRecorder::Initialize();
        loop.Attach();
        if (with_backing_store) backing = std::make_shared<ScriptedBackingStore>();
        store = std::make_shared<InMemoryCookieStore>(backing, observer);
    }

    // False also while the answer is outstanding, so with cookies still to be loaded the result
    // says nothing. The shared flag outlives this call for a callback that runs later.
    bool Set(const std::string& url, const std::string& line, const CookieAccessOptions& options = CookieAccessOptions::Everything()) {
        const auto stored = std::make_shared<bool>(false);  // the answer may come later
        store->SetCookieFromLine(QURL::FromText(url), line, options, [stored](bool result) { *stored = result; });
        return *stored;
    }
    std::string Get(const std::string& url, const CookieAccessOptions& options = CookieAccessOptions::Everything()) {
        const auto line = std::make_shared<std::string>("(none yet)");
        store->GetCookiesWithOptions(QURL::FromText(url), options, [line](const std::string& result) { *line = result; });
        return *line;
    }
    // For a store that has loaded everything: the callback writes to a local of this call, which
    // must still exist when the answer comes.
    std::vector<CanonicalCookie> All() {
        std::vector<CanonicalCookie> all;
        store->ListAllCookies([&](const auto& cookies) { all = cookies; });
        return all;
    }
    /// A deletion answers later.
    template <class Delete>
    int Deleted(Delete start) {
        // The -1 can't be a count, so it shows that the callback hasn't run before the loop gets
        // its turn.
        int count = -1;
        start([&](int deleted) { count = deleted; });
        EXPECT_EQ(count, -1);
        run(0s);
        return count;
    }

    // Declared before the store, and so destroyed after it.
    MessageLoop loop;
    std::shared_ptr<ScriptedBackingStore> backing;
    const std::shared_ptr<NotingObserver> observer = std::make_shared<NotingObserver>();
    std::shared_ptr<InMemoryCookieStore> store;
};

TEST(InMemoryCookieStore, GivesACookieLineLongPathsFirstAndThenTheOldest) {
    CookieWorld world;
    world.Set("http://w.bank.com/a/b/c", "root=1; path=/");
    // Without a path it gets the directory of its URL, /a/b. That is longer than /a, which is
    // longer than the / of the other two; between those, the creation time decides.
    world.Set("http://w.bank.com/a/b/c", "deep=2");
    world.Set("http://w.bank.com/a/b/c", "younger=3; path=/; domain=bank.com");
    world.Set("http://w.bank.com/a/b/c", "nameless; path=/a");
    EXPECT_EQ(world.Get("http://w.bank.com/a/b/c"), "deep=2; nameless; root=1; younger=3");
    EXPECT_EQ(world.Get("http://bank.com/"), "younger=3");
    EXPECT_EQ(world.Get("ftp://bank.com/"), "");
    EXPECT_FALSE(world.Set("ftp://bank.com/", "a=b"));
    // An address has no registrable domain, so its cookies are kept under the whole host.
    world.Set("http://10.0.0.1/", "a=b");
    EXPECT_EQ(world.Get("http://10.0.0.1/"), "a=b");
}

TEST(InMemoryCookieStore, ACookieTakesThePlaceOfItsEquivalent) {
    CookieWorld world;
    Texts told;
    const auto watch = world.store->AddCookieChangedCallback(QURL::FromText("http://a.com/x"), "a", [&](const auto& cookie, bool removed) {
        told.push_back((removed ? "-" : "+") + cookie.value);
    });
    auto ended = world.store->AddCookieChangedCallback(QURL::FromText("http://a.com/x"), "a",
                                                       [](const auto&, bool) { ADD_FAILURE() << "called after its subscription's end"; });
    world.Set("http://a.com/", "a=1; httponly");
    // The notice of a=1 is still waiting in the loop here. Ending the subscription must drop it,
    // or the callback fails the test at the next run.
    ended.reset();
    EXPECT_FALSE(world.Set("http://a.com/", "a=2", {})) << "a script replaced a cookie that it may not see";
    EXPECT_TRUE(world.Set("http://a.com/", "a=3"));
    EXPECT_TRUE(world.Set("http://a.com/", "other=4"));
    // True although nothing is put in: a=3 goes, and neither the observer nor the subscriber hears
    // of a=5.
    EXPECT_TRUE(world.Set("http://a.com/", "a=5; max-age=0")) << "the way to delete one";
    // These numbers are CookieChangeCause's, while the histogram below records DeletionCause's.
    // Overwriting is 1 in both, but the removal by an expired cookie is 4 here and 10 there.
    EXPECT_EQ(world.observer->changes, (Texts{"+a=1 0", "-a=1 1", "+a=3 0", "+other=4 0", "-a=3 4"}));
    EXPECT_TRUE(told.empty()) << "called from within the change";
    world.run(0s);
    EXPECT_EQ(told, (Texts{"+1", "-1", "+3", "-3"}));
    EXPECT_EQ(RecordedSamples("Cookie.DeletionCause"), (CountsByBucket{{1, 1}, {10, 1}}));
}

TEST(InMemoryCookieStore, ForgetsWhatHasExpiredAndRemembersWhatIsRead) {
    CookieWorld world;
    world.Set("http://a.com/", "short=1; max-age=100");
    world.Set("http://a.com/", "long=2; max-age=1000");
    // Both cookies have the same path, so the last in the list is the younger, "long".
    const auto last_access = [&] { return world.All().back().last_access_time; };
    const Time set = last_access();
    world.run(59s);
    world.Get("http://a.com/");
    // A read soon after the last one noted leaves the access time alone, which spares the backing
    // store a write. At 59 seconds nothing changes; at 61 the new time is taken.
    EXPECT_EQ(last_access(), set);
    world.run(2s);
    world.Get("http://a.com/");
    EXPECT_GT(last_access(), set + 60s);
    // Now 59 + 2 + 40 = 101 seconds have passed, one more than "short" was given. The read itself
    // removes it and tells the observer.
    world.run(40s);
    EXPECT_EQ(world.Get("http://a.com/"), "long=2");
    EXPECT_EQ(world.observer->changes.back(), "-short=1 2");
}

TEST(InMemoryCookieStore, DeletesWhatItIsAskedFor) {
    CookieWorld world;
    const QURL url = QURL::FromText("http://a.com/x/y");
    const auto fill = [&] {
        for (const char* line : {"a=1; max-age=9", "b=2; domain=a.com; path=/", "c=3"}) world.Set("http://a.com/x/y", line);
        return world.All();  // a, c, b: by their paths
    };
    auto cookies = fill();
    // Created in the order a, b, c but listed as a, c, b, hence the crossed indexes. The range
    // from first to third includes its begin and not its end: a and b go, c stays.
    const Time first = cookies[0].creation_time, second = cookies[2].creation_time, third = cookies[1].creation_time;
    // Holds though the test doesn't move the clock between the cookies, since the store hands out
    // creation times that differ.
    EXPECT_LT(first, second);
    EXPECT_EQ(world.Deleted([&](auto done) { world.store->DeleteCreatedInRange(first, third, done); }), 2);
    EXPECT_EQ(world.Get("http://a.com/x/y"), "c=3");
    fill();
    // Null times leave the range open at both ends. Only the host's own a and c are counted.
    EXPECT_EQ(world.Deleted([&](auto done) { world.store->DeleteCreatedInRangeForHost({}, {}, url, done); }), 2);
    EXPECT_EQ(world.Get("http://a.com/x/y"), "b=2") << "it is the whole domain's";
    fill();
    EXPECT_EQ(world.Deleted([&](auto done) { world.store->DeleteSessionOnlyCookies(done); }), 2);
    EXPECT_EQ(world.Get("http://a.com/x/y"), "a=1");
    // The callback may be null. The deletion itself is immediate, as the next read shows without a
    // run; just the answer waits.
    world.store->DeleteNamedCookie(url, "a", nullptr);
    EXPECT_EQ(world.Get("http://a.com/x/y"), "");
}

TEST(InMemoryCookieStore, ReplacesAllCookiesByAList) {
    CookieWorld world;
    for (const char* line : {"a=1", "b=2", "c=3"}) world.Set("http://a.com/", line);
    auto list = world.All();
    // As when the clock is set back: another cookie may have the time of the one that goes.
    list[1].creation_time = list[0].creation_time;
    world.store->ReplaceAllCookies(list, nullptr);
    // Now b must go while a, with the same creation time, stays. Telling cookies apart by that
    // time alone would confuse the two.
    list.erase(list.begin() + 1);
    world.observer->changes.clear();
    world.store->ReplaceAllCookies(list, nullptr);
    // The same list again changes nothing, so the observer has still heard of one removal only.
    // Cookies that are in both lists aren't taken out and put back.
    world.store->ReplaceAllCookies(list, nullptr);
    EXPECT_EQ(world.observer->changes, Texts{"-b=2 0"});
    // Name and creation time stay the same, so the value has to be compared as well for this to
    // count as a change.
    list[0].value = "new";
    world.store->ReplaceAllCookies(list, nullptr);
    EXPECT_EQ(world.Get("http://a.com/"), "a=new; c=3");
}

TEST(InMemoryCookieStore, ADomainKeepsItsImportantAndRecentCookies) {
    // Above 180 cookies a domain is cut to 150, the least important first, but 30 low, 50 medium
    // and 70 high ones are spared. In the third case 50 of 200 must go: 10 low, 10 medium and 30
    // high. In the second, the low ones alone can give 50. The last has exactly 180 and loses
    // none.
    const struct {
        int low, medium, high;
        Texts left;
    } cases[] = {{200, 0, 0, {"low 150"}},
                 {100, 0, 100, {"high 100", "low 50"}},
                 {40, 60, 100, {"high 70", "low 30", "medium 50"}},
                 {60, 60, 60, {"high 60", "low 60", "medium 60"}}};
    for (const auto& c : cases) {
        CookieWorld world;
        std::vector<CanonicalCookie> cookies;
        const auto add = [&](int count, CookiePriorityLevel priority, const std::string& value) {
            for (int i = 0; i < count; ++i) {
                // An hour apart, starting 400 days ago: even the 200th was last read more than a
                // year ago, and no two share a creation time.
                const Time time = Time::Now() - 400 * 24h + Duration(std::chrono::hours(cookies.size()));
                cookies.push_back({.name = std::to_string(cookies.size()),
                                   .value = value,
                                   .domain = "a.com",
                                   .path = "/",
                                   .creation_time = time,
                                   .last_access_time = time,
                                   .priority = priority});
            }
        };
        add(c.high, CookiePriorityLevel::kHigh, "high");  // the oldest
        add(c.medium, CookiePriorityLevel::kMedium, "medium");
        add(c.low, CookiePriorityLevel::kLow, "low");
        // All but the last come from elsewhere, so that only one collection runs.
        world.backing = std::make_shared<ScriptedBackingStore>();
        world.store = std::make_shared<InMemoryCookieStore>(world.backing, nullptr);
        world.Get("http://a.com/");
        world.backing->Deliver("a.com", cookies);
        world.backing->Deliver("", {});
        // Has expired already and its path matches no other cookie, so it neither adds nor
        // replaces one. It just sets off the collection, which the delivery of loaded cookies
        // doesn't.
        world.Set("http://a.com/", "0=; max-age=0; priority=low; path=/none");
        // Sorted by value, which gives the alphabetical order of the expected texts.
        std::map<std::string, int> counts;
        for (const CanonicalCookie& cookie : world.All()) ++counts[cookie.value];
        Texts left;
        for (const auto& [value, count] : counts) left.push_back(value + " " + std::to_string(count));
        EXPECT_EQ(left, c.left) << c.low << " " << c.medium << " " << c.high;
    }
}

TEST(InMemoryCookieStore, AFullStoreLosesOnlyWhatNobodyHasReadForAMonth) {
    CookieWorld world;
    // Gives each cookie a domain of its own, so the limit for one domain never comes into play.
    const auto set = [&](int from, int to) {
        for (int i = from; i < to; ++i) world.Set("http://" + std::to_string(i) + ".com/", "a=b");
    };
    set(0, 200);
    world.run(24h * 31);
    set(200, 3301);
    // The 3301st cookie exceeds the limit of 3300, and the collection aims at 3000. Only the first
    // 200 are older than a month, so it stops at 3101.
    EXPECT_EQ(world.All().size(), 3101u) << "200 unread, of a surplus of 301";
    set(3301, 3700);
    // 3101 + 399: the limit is exceeded again, yet a store may grow past it while its cookies are
    // in use.
    EXPECT_EQ(world.All().size(), 3500u) << "all still in use";
    EXPECT_EQ(RecordedSamples("Cookie.DeletionCause"), (CountsByBucket{{7, 200}}));
    world.run(24h * 31);
    world.Set("http://new.com/", "a=b");
    // Of 3501 cookies all but the new one are now old enough, so the full surplus of 501 goes.
    EXPECT_EQ(world.All().size(), 3000u);
}

TEST(InMemoryCookieStore, TasksWaitForTheCookiesThatTheyNeed) {
    CookieWorld world(true);
    Texts answers;
    const auto read = [&](const std::string& url) {
        world.store->GetCookiesWithOptions(QURL::FromText(url), {},
                                           [&answers, url](const std::string& line) { answers.push_back(url + " " + line); });
    };
    // Creation times of a few microseconds sort these before new=1. Their expiry time makes them
    // persistent, so that removals reach the backing store, and the fresh access time keeps reads
    // from noting a "touch".
    const auto loaded = [](const std::string& name, const std::string& value, int64_t time) {
        return CanonicalCookie{.name = name,
                               .value = value,
                               .domain = "a.com",
                               .path = "/",
                               .creation_time = Time::FromMicroseconds(time),
                               .expiry_time = Time::Max(),
                               .last_access_time = Time::Now()};
    };
    world.Set("http://a.com/", "new=1");
    read("http://a.com/");
    read("http://b.com/");
    world.store->ListAllCookies([&](const auto& all) { answers.push_back(std::to_string(all.size())); });
    // Each domain is asked for by itself so that its tasks needn't wait for the whole load, which
    // starts alongside.
    EXPECT_EQ(world.backing->LoadedKeys(), (Texts{"", "a.com", "b.com"}));
    EXPECT_TRUE(answers.empty());

    // Of the two named a, the younger stays. Of two with the same creation time the second is
    // dropped, but not erased from the backing store. The one with a control character is erased
    // there.
    const std::vector<CanonicalCookie> cookies = {loaded("a", "old", 5), loaded("a", "young", 6), loaded("twice", "1", 7),
                                                  loaded("twice", "2", 7), loaded("bad", "a\tb", 8)};
    // Static, because the listener below captures nothing.
    static Texts errors;
    SetLogListener([](const std::string& text) { errors.push_back(text); });
    world.backing->Deliver("a.com", cookies);
    SetLogListener(nullptr);
    EXPECT_EQ(errors.size(), 2u);
    // The line was set before the read was asked for, and the waiting tasks keep that order, so
    // new=1 is in the answer. The other two requests still wait.
    EXPECT_EQ(answers, Texts{"http://a.com/ a=young; twice=1; new=1"});
    EXPECT_EQ(world.backing->done, (Texts{"erase bad=a\tb", "erase a=old"})) << "a session's cookie isn't stored";
    EXPECT_EQ(RecordedSamples("Net.NumDuplicateCookiesInDb"), (CountsByBucket{{1, 1}}));
    read("http://w.a.com/");
    EXPECT_EQ(answers.size(), 2u) << "it is loaded already";

    world.backing->Deliver("b.com", {});
    world.backing->Deliver("", {});
    EXPECT_EQ(answers, (Texts{"http://a.com/ a=young; twice=1; new=1", "http://w.a.com/ ", "http://b.com/ ", "3"}));
    EXPECT_TRUE(world.backing->loads.empty());

    int deleted = 0;
    world.store->DeleteSessionOnlyCookies([&](int count) { deleted = count; });
    EXPECT_EQ(deleted, 0) << "told before the backing store had it";
    // The test plays the backing store's part and reports the flush, which releases the answer.
    world.backing->flushes.at(0)();
    EXPECT_EQ(deleted, 1);
}

TEST(InMemoryCookieStore, AnExperimentLoadsNoMoreThanIsNeeded) {
    CookieWorld world(true);
    FieldTrialRegistry trials;
    // Must be in place before the first access, when the store settles whether to load everything.
    trials.AddTrial("InMemoryCookieStoreFetchStrategy", "FetchWhenNecessary");
    world.Get("http://a.com/");
    EXPECT_EQ(world.backing->LoadedKeys(), Texts{"a.com"});
    world.backing->Deliver("a.com", {});  // a store lives until it is answered
}

TEST(InMemoryCookieStore, AnswersTheThreadThatAsked) {
    // Each seed makes another simulated world, in which the same exchange between the two threads
    // is repeated.
    for (int seed = 0; seed < dulm::seeds(30); ++seed) {
        dulm::SimulatedWorld world(seed);
        MessageLoop loop;
        loop.Attach();
        const auto backing = std::make_shared<ScriptedBackingStore>();
        const auto store = std::make_shared<InMemoryCookieStore>(backing);
        Thread thread("Other");
        thread.Start();
        SignalEvent asked(SignalEvent::kManual), answered(SignalEvent::kManual);
        thread.task_runner()->PostTask([&] {
            store->GetCookiesWithOptions(QURL::FromText("http://a.com/"), {}, [&](const std::string&) {
                EXPECT_TRUE(thread.task_runner()->RunsTasksOnCurrentThread());
                answered.Signal();
            });
            asked.Signal();
        });
        // Deliver needs a load that has been asked for, and the map of loads has no lock: the
        // other thread must be done with its request first.
        asked.Wait();
        backing->Deliver("a.com", {});
        backing->Deliver("", {});
        EXPECT_TRUE(answered.TimedWait(1s));
    }
}

}  // namespace
}  // namespace net

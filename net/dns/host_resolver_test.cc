/*
 * Drives the host resolver against an in-memory network and simulated time, so that a minute of
 * caching or hours of retries cost no real waiting. The fixture starts each request and gives it a
 * slot of its own, which the resolver's callback fills in later. A test asks, runs the world for a
 * stretch, and then compares outcomes, log entries and recorded samples. What it checks before
 * running the world was answered on the spot.
 */
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "net/base/testing/recording_net_log.h"
#include "net/dns/host_resolver_impl.h"
#include "net/dns/testing/scripted_network_change_notifier.h"
#include "net/runtime/strings.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"

namespace net {
namespace {

using namespace std::literals;
using Texts = std::vector<std::string>;
using enum NetLogEventType;

// One request and what became of it. The resolver holds pointers to addresses and handle, and the
// callback a reference, so a slot must not move while its request is pending.
struct Asked {
    int result = ERR_UNEXPECTED;
    AddressList addresses;
    HostResolver::RequestHandle handle = nullptr;
    Closure then;

    /// The endpoints, or the error.
    std::string Outcome() const {
        if (result != OK) return NetErrorShortName(result);
        Texts texts;
        for (const IPAndPort& endpoint : addresses) texts.push_back(endpoint.Text());
        return JoinStrings(texts, " ");
    }
};

struct ResolverWorld : dulm::SimulatedWorld {
    explicit ResolverWorld(HostResolverOptions options = {}, int seed = 1) : World(seed) {
        StatisticsRecorder::Initialize();
        loop.Attach();
        network->hosts = {{"a.test", {"10.0.0.1", "2001:db8::1"}}, {"b.test", {"10.0.0.2"}}, {"c.test", {"10.0.0.3"}}};
        dulm::Network::setCurrent(network);
        resolver = std::make_unique<HostResolverImpl>(std::move(options), &log);
    }

    // The result is ERR_UNEXPECTED until Resolve returns, then what it returned, and after
    // ERR_IO_PENDING what the callback brings. The callback can therefore tell from it whether it
    // comes at a wrong time.
    Asked& AskFor(const HostResolverRequestInfo& info, PriorityLevel priority = MEDIUM) {
        Asked& one = asked.emplace_back();
        const auto answer = [&one](int result) {
            EXPECT_EQ(one.result, ERR_IO_PENDING) << "answered twice, too early, or though cancelled";
            one.result = result;
            // Runs last, with the result in place, since it may ask, cancel or destroy the
            // resolver.
            if (one.then) one.then();
        };
        one.result =
            resolver->Resolve(info, priority, &one.addresses, answer, &one.handle, BoundNetLog::Create(&log, NetLogSourceType::NONE));
        return one;
    }
    Asked& Ask(const std::string& host, PriorityLevel priority = MEDIUM) { return AskFor({{host, 80}}, priority); }
    void Cancel(Asked& one) {
        resolver->CancelRequest(one.handle);
        one.result = ERR_ABORTED;
    }

    // The begin and the end of an event are separate entries, so an event with both counts twice.
    Texts Logged(NetLogEventType type) const {
        Texts parameters;
        for (const auto& entry : log.Entries())
            if (entry.type == type) parameters.push_back(entry.parameters);
        return parameters;
    }
    // Events of one source have to nest: each end must match the latest begin still open. Begin A,
    // begin B, end A fails, as does an end without a begin.
    void ExpectAllEventsEnded() const {
        std::map<uint32_t, std::vector<NetLogEventType>> open;
        for (const auto& entry : log.Entries()) {
            auto& begun = open[entry.source.id];
            if (entry.phase == NetLogEventPhase::PHASE_BEGIN) begun.push_back(entry.type);
            if (entry.phase != NetLogEventPhase::PHASE_END) continue;
            ASSERT_TRUE(!begun.empty() && begun.back() == entry.type);
            begun.pop_back();
        }
        for (const auto& [source, begun] : open) EXPECT_TRUE(begun.empty()) << source;
    }

    MessageLoop loop;
    const std::shared_ptr<dulm::MemoryNetwork> network = dulm::make<dulm::MemoryNetwork>();
    RecordingNetLog log;
    ScriptedNetworkChangeNotifier notifier;
    // A deque, because growing at the end leaves references to its elements valid; callbacks add
    // requests while others are still referred to.
    std::deque<Asked> asked;
    // Declared last so as to be destroyed first, while the slots, the notifier and the log still
    // exist.
    std::unique_ptr<HostResolver> resolver;
};

/// Each attempt takes as long as the next of the times, and finds 10.0.0.N, N being its number.
struct SlowProc : AddressLookupProc {
    explicit SlowProc(std::vector<Duration> times) : times(std::move(times)) {}
    int Resolve(const std::string&, AddressFamily, HostResolverFlags, AddressList& addresses, int&) override {
        const size_t number = Begin();
        // Nobody signals this semaphore, so the wait is a sleep in simulated time. With times
        // {10s, 1s}, attempt 1 takes 10 s and each later one 1 s. The list must not be empty, or
        // the index would wrap below zero.
        dulm::Semaphore().wait(times[std::min(number, times.size()) - 1].ForPlatform());
        addresses = AddressList::FromTexts({"10.0.0." + std::to_string(number)});
        return OK;
    }
    size_t Begin() {
        AutoLock guard(lock);
        began.push_back((TimeTicks::Now() - made).InSeconds());
        return began.size();
    }
    const std::vector<Duration> times;
    TimeTicks made;
    Lock lock;  // attempts overlap
    std::vector<int64_t> began;
};

// Replaces the resolver, so it has to come before the first request. The new one has no log;
// world.log is still reached through the one AskFor passes with each request.
std::shared_ptr<SlowProc> UseSlowProc(ResolverWorld& world, std::vector<Duration> times, size_t retries = SIZE_MAX) {
    const auto proc = std::make_shared<SlowProc>(std::move(times));
    proc->made = TimeTicks::Now();
    world.resolver = std::make_unique<HostResolverImpl>(HostResolverOptions{.lookup = {proc, retries}}, nullptr);
    return proc;
}

// Literals, localhost names and malformed names are answered inside Resolve. A literal of the
// wrong family fails instead of being converted. Only localhost.test, an ordinary name despite its
// beginning, goes on to the network.
TEST(HostResolver, AnswersAtOnceWhatNeedsNoLookup) {
    ResolverWorld world;
    const struct {
        std::string host;
        AddressFamily family;
        const char* outcome;
    } cases[] = {
        {"10.0.0.9", FAMILY_UNSPECIFIED, "10.0.0.9:80"},      {"::2", FAMILY_IPV6, "[::2]:80"},
        {"10.0.0.9", FAMILY_IPV6, "ERR_NAME_NOT_RESOLVED"},   {"LocalHost.", FAMILY_UNSPECIFIED, "[::1]:80 127.0.0.1:80"},
        {"foo.localhost", FAMILY_IPV4, "127.0.0.1:80"},       {"localhost6", FAMILY_UNSPECIFIED, "[::1]:80"},
        {"localhost6", FAMILY_IPV4, "ERR_NAME_NOT_RESOLVED"}, {"localhost.test", FAMILY_UNSPECIFIED, "ERR_IO_PENDING"},
        {"", FAMILY_UNSPECIFIED, "ERR_NAME_NOT_RESOLVED"},    {"a..test", FAMILY_UNSPECIFIED, "ERR_NAME_NOT_RESOLVED"},
    };
    for (const auto& one : cases) EXPECT_EQ(world.AskFor({{one.host, 80}, one.family}).Outcome(), one.outcome) << one.host;
    EXPECT_EQ(world.AskFor({{"2001:db8::1", 443}, FAMILY_IPV6, RESOLVE_CANONICAL_NAME}).addresses.canonical_name, "2001:db8::1");
    world.run(1s);
    EXPECT_EQ(world.network->resolved, Texts{"localhost.test"});
}

TEST(HostResolver, SharesALookupAndKeepsItsAnswerForAMinute) {
    ResolverWorld world;
    AddressList cached;
    EXPECT_EQ(world.resolver->ResolveFromCache({{"a.test", 1}}, &cached, {}), ERR_DNS_CACHE_MISS);
    const Asked &first = world.Ask("a.test"), &second = world.AskFor({{"a.test", 443}});
    world.run(1s);
    EXPECT_EQ(first.Outcome(), "10.0.0.1:80 [2001:db8::1]:80");
    EXPECT_EQ(second.Outcome(), "10.0.0.1:443 [2001:db8::1]:443");
    // Two requests attach, but the lookup logs one begin and one end. Its addresses have port 0,
    // since each request gets its own port afterwards.
    EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_JOB_ATTACH).size(), 2u);
    EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_PROC_TASK), (Texts{"", R"({"address_list":["10.0.0.1:0","[2001:db8::1]:0"]})"}));

    // The answer was stored slightly after the request was made, so 60 s from the start it still
    // holds. The 20 ms further down take it past its end: the hits in between don't prolong it.
    world.run(59s);
    EXPECT_EQ(world.AskFor({{"a.test", 8}}).Outcome(), "10.0.0.1:8 [2001:db8::1]:8");
    EXPECT_EQ(world.resolver->ResolveFromCache({{"a.test", 1}}, &cached, {}), OK);
    EXPECT_EQ(world.network->resolved.size(), 1u);
    // A hit needs the same spelling, family and flags; capitals and a final dot are not evened
    // out. The last one matches in all of these but declines cached answers.
    for (const HostResolverRequestInfo& other :
         std::vector<HostResolverRequestInfo>{{{"A.test"}},
                                              {{"a.test."}},
                                              {{"a.test"}, FAMILY_IPV4},
                                              {{"a.test"}, FAMILY_UNSPECIFIED, RESOLVE_SYSTEM_ONLY},
                                              {.host_port_pair{"a.test"}, .allow_cached_response = false}})
        EXPECT_EQ(world.resolver->ResolveFromCache(other, &cached, {}), ERR_DNS_CACHE_MISS);
    world.run(20ms);
    EXPECT_EQ(world.Ask("a.test").result, ERR_IO_PENDING);
}

TEST(HostResolver, TellsFailuresApartAndServesNoneFromTheCache) {
    ResolverWorld world;
    world.network->failingHosts = {"broken.test"};
    world.network->hosts["new.test"] = {"10.0.0.1", "127.0.53.53"};
    const auto outcome = [&](const std::string& host) {
        const Asked& one = world.Ask(host);
        // Having to wait shows that no earlier failure was kept, which matters for none.test,
        // asked twice.
        EXPECT_EQ(one.result, ERR_IO_PENDING);
        world.run(1s);
        return one.result;
    };
    EXPECT_EQ(outcome("none.test"), ERR_NAME_NOT_RESOLVED);
    EXPECT_TRUE(world.Logged(HOST_RESOLVER_IMPL_ATTEMPT_FINISHED)
                    .at(0)
                    .starts_with(R"({"attempt_number":1,"net_error":-105,"os_error":8,"os_error_string":"Name or service not known")"));
    EXPECT_EQ(outcome("broken.test"), ERR_NAME_RESOLUTION_FAILED);
    EXPECT_EQ(outcome("new.test"), ERR_ICANN_NAME_COLLISION);
    world.network->hosts["odd.test"] = {"no address"};
    EXPECT_EQ(outcome("odd.test"), ERR_NAME_NOT_RESOLVED);
    // Being offline only changes how a failure is named: a.test below still resolves.
    world.notifier.SetConnectionType(CONNECTION_NONE);
    EXPECT_EQ(outcome("none.test"), ERR_INTERNET_DISCONNECTED);
    EXPECT_EQ(outcome("a.test"), OK);
}

TEST(HostResolver, AJobWaitsWithTheHighestPriorityOfItsRequests) {
    ResolverWorld world({.max_concurrent_lookups = 1});
    for (const char* host : {"running", "plain", "lowered", "raised"}) world.Ask(host, LOW);
    // With the HIGHEST request gone, the job falls back to the LOW of its first one. Only raised,
    // lifted to MEDIUM, overtakes plain, which was queued before both.
    world.Cancel(world.Ask("lowered", HIGHEST));
    world.Ask("raised", MEDIUM);
    world.Cancel(world.Ask("dropped", HIGHEST));
    world.run(1s);
    EXPECT_EQ(world.network->resolved, (Texts{"running", "raised", "plain", "lowered"}));
}

TEST(HostResolver, AFullQueueShedsTheOldestOfTheLowest) {
    ResolverWorld world;
    // Six jobs start and 600 wait. Hosts 0 to 9 ask at MEDIUM, so host10 is the oldest of the LOW
    // ones.
    for (int i = 0; i < 606; ++i) world.Ask("host" + std::to_string(i), i < 10 ? MEDIUM : LOW);
    EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_JOB_STARTED).size(), 6u);
    // The newcomer is ranked with the rest: at IDLE it is the lowest itself and is shed at once,
    // at LOW it is newer than host10, which goes instead.
    EXPECT_EQ(world.Ask("a.test", IDLE).result, ERR_HOST_RESOLVER_QUEUE_TOO_LARGE);
    EXPECT_EQ(world.asked[10].result, ERR_IO_PENDING);
    EXPECT_EQ(world.Ask("a.test", LOW).result, ERR_IO_PENDING);
    EXPECT_EQ(world.asked[10].result, ERR_HOST_RESOLVER_QUEUE_TOO_LARGE);
    EXPECT_EQ(world.resolver->GetHostCache()->size(), 0u);

    // Both callbacks run inside the Ask that evicts them, while the job for the same host is being
    // queued. The first must join that job and not cause a second lookup; the second joins and
    // leaves, which must not take the job from the outer request.
    world.asked[11].then = [&] { world.Ask("b.test"); };
    world.asked[12].then = [&] { world.Cancel(world.Ask("c.test")); };
    const Asked &joined = world.Ask("b.test"), &joined_and_left = world.Ask("c.test");
    world.run(10s);
    EXPECT_EQ(joined.Outcome(), "10.0.0.2:80");
    EXPECT_EQ(joined_and_left.Outcome(), "10.0.0.3:80");
    EXPECT_EQ(std::ranges::count(world.network->resolved, "b.test"), 1);
}

TEST(HostResolver, MayBeDestroyedByAnEvictedRequest) {
    ResolverWorld world({.max_concurrent_lookups = 1});
    // One job runs and 100 wait, a full queue for one slot, as 600 is for six. The next request
    // evicts host1, whose callback destroys the resolver while Resolve is still on the stack;
    // Resolve has to return ERR_ABORTED.
    for (int i = 0; i < 101; ++i) world.Ask("host" + std::to_string(i));
    world.asked[1].then = [&] { world.resolver.reset(); };
    EXPECT_EQ(world.Ask("a.test").result, ERR_ABORTED);
    world.run(1s);
    world.ExpectAllEventsEnded();
}

TEST(HostResolver, AChangeOfTheNetworkFailsWhatRunsAndSparesWhatWaits) {
    for (const bool is_of_dns : {false, true}) {
        ResolverWorld world({.max_concurrent_lookups = 2});
        // Puts one answer into the cache, so that finding it empty after the change means
        // something.
        world.Ask("c.test");
        world.run(1s);
        world.network->slowHosts = {"a.test", "b.test"};
        Asked &first = world.Ask("a.test"), &second = world.Ask("b.test"), &queued = world.Ask("queued", LOW), *again = nullptr;
        first.then = [&] {
            // The job for b.test fails in the same sweep, so this request needs a new one. The
            // three started so far are c.test, a.test and b.test.
            again = &world.Ask("b.test");
            EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_JOB_STARTED).size(), 3u) << "nothing starts meanwhile";
        };
        NetworkChangeNotifier::SetInitialDnsConfig({});
        world.run(1ms);
        EXPECT_EQ(first.result, ERR_IO_PENDING) << "a first reading is no change";
        if (is_of_dns)
            NetworkChangeNotifier::SetDnsConfig({});
        else
            world.notifier.ChangeIPAddress();
        world.run(1ms);
        EXPECT_EQ(first.result, ERR_NETWORK_CHANGED);
        EXPECT_EQ(second.result, ERR_NETWORK_CHANGED);
        EXPECT_EQ(world.resolver->GetHostCache()->size(), 0u);
        EXPECT_EQ(world.Logged(DNS_CONFIG_CHANGED).size(), 1u + is_of_dns);
        world.run(6s);
        EXPECT_EQ(again->Outcome(), "10.0.0.2:80");
        // The network knows no such host; this error instead of ERR_NETWORK_CHANGED shows that the
        // job outlived the change and was looked up.
        EXPECT_EQ(queued.result, ERR_NAME_NOT_RESOLVED);
    }
}

TEST(HostResolver, AsksForIPv4OnlyWhileIPv6LeadsNowhere) {
    ResolverWorld world;
    world.network->refusing["2001:db8::53"] = ENETUNREACH;
    world.Ask("b.test");  // without a configuration it doesn't probe
    NetworkChangeNotifier::SetDnsConfig({{.nameservers = AddressList::FromTexts({"10.0.0.53"}, 53)}});
    world.run(1ms);
    world.Ask("10.0.0.1");
    const Asked& narrowed = world.Ask("a.test");
    // The family was settled when a.test was asked, so lifting the refusal now comes too late for
    // that request.
    world.network->refusing.clear();
    world.run(1s);
    EXPECT_EQ(narrowed.Outcome(), "10.0.0.1:80");
    EXPECT_EQ(world.Ask("localhost").Outcome(), "[::1]:80 127.0.0.1:80");
    world.run(1ms);
    const Asked& whole = world.Ask("a.test");
    world.run(100ms);
    EXPECT_EQ(whole.addresses.size(), 2u);
    // A verdict on IPv6 is kept for a while, but not across a change of address: the last entry
    // below is a fresh check, some 100 ms after the one before.
    world.notifier.ChangeIPAddress();
    world.run(1ms);
    world.Ask("a.test");
    EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_IPV6_REACHABILITY_CHECK),
              (Texts{R"({"cached":false,"ipv6_available":false})", R"({"cached":true,"ipv6_available":false})",
                     R"({"cached":false,"ipv6_available":true})", R"({"cached":false,"ipv6_available":true})"}));
    EXPECT_EQ(world.network->openSockets(), 0u);
}

TEST(HostResolver, TriesAgainLessAndLessOften) {
    // Each wait is twice the last: 6, 12, 24, 48 and 96 s lead to a start at 186 s. The next would
    // come at 378 s, but the request is cancelled at 200 s. With one retry it ends after the
    // second attempt.
    for (const auto& [retries, began] : std::map<size_t, std::vector<int64_t>>{{SIZE_MAX, {0, 6, 18, 42, 90, 186}}, {1, {0, 6}}}) {
        ResolverWorld world;
        const auto proc = UseSlowProc(world, {1h}, retries);
        Asked& one = world.Ask("a.test");
        world.run(200s);
        world.Cancel(one);
        world.run(2h);
        EXPECT_EQ(proc->began, began);
        // Samples fall into buckets by attempt number, so there are as many buckets as attempts.
        EXPECT_EQ(RecordedSamples("DNS.AttemptCancelled").size(), began.size());
        EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_ATTEMPT_FINISHED), Texts{});
    }
}

TEST(HostResolver, TheFirstAnswerHoldsAndLateOnesAreOnlyCounted) {
    ResolverWorld world;
    UseSlowProc(world, {10s, 1s});
    const Asked& overtaken = world.Ask("a.test");
    world.run(1min);
    world.AskFor({.host_port_pair{"b.test"}, .is_speculative = true});
    world.run(1min);
    EXPECT_EQ(overtaken.Outcome(), "10.0.0.2:80");
    EXPECT_EQ(world.Logged(HOST_RESOLVER_IMPL_ATTEMPT_FINISHED),
              (Texts{R"({"attempt_number":2})", R"({"attempt_number":1})", R"({"attempt_number":1})"}));
    // The late attempt 1 for a.test counts both as a success and as discarded; the other success
    // in bucket 1 is b.test's.
    EXPECT_EQ(RecordedSamples("DNS.AttemptSuccess"), (CountsByBucket{{1, 2}, {2, 1}}));
    EXPECT_EQ(RecordedSamples("DNS.AttemptDiscarded"), (CountsByBucket{{1, 1}}));
    EXPECT_EQ(RecordedSamples("DNS.ResolveCategory"), (CountsByBucket{{0, 1}, {2, 1}}));
    const CountsByBucket saved = RecordedSamples("DNS.AttemptTimeSavedByRetry");
    ASSERT_EQ(saved.size(), 1u);
    // Answering at 7 s instead of 10 s saved 3 s. Only the sample's bucket is known, hence the
    // margin.
    EXPECT_NEAR(saved.begin()->first, 3000, 450);
}

TEST(HostResolver, MeasuresTheWellKnownHostOnceOnEachNetwork) {
    // Without a cache a.test is looked up in all three rounds, but sampled only in round 0 and,
    // after the change that ends round 1, in round 2. Lookups of b.test aren't sampled.
    ResolverWorld world({.enable_caching = false, .well_known_host = "a.test"});
    for (int round = 0; round < 3; ++round) {
        world.Ask("a.test");
        world.Ask("b.test");
        world.run(1s);
        if (round == 1) world.notifier.ChangeIPAddress();
        world.run(1s);
    }
    EXPECT_EQ(RecordedSamples("Net.UnspecResolvedIPv6"), (CountsByBucket{{1, 2}}));
}

/// Callbacks and the test alike ask, cancel, change the network and replace the resolver.
struct Mischief : ResolverWorld {
    explicit Mischief(int seed) : ResolverWorld({.max_concurrent_lookups = 1}, seed), chance(seed) {
        network->slowHosts = {"c.test"};
        if (seed % 2) ReplaceResolver();
    }

    void Act() {
        const int what = chance() % 100;
        // Callbacks call Act again, so this bounds the recursion. A flood checks only before it
        // begins and may overshoot.
        if (asked.size() > 300) return;
        if (what < 55) return AskSomething(std::string(1, char('a' + chance() % 5)) + ".test");
        if (what < 88) return CancelSomething();
        if (what < 96) return notifier.ChangeIPAddress();
        if (what < 98) return ReplaceResolver();
        for (int i = 0; i < 105; ++i) AskSomething("flood" + std::to_string(chance() % 1000));
    }
    void AskSomething(const std::string& host) {
        const int generation_before = generation;
        // The port is the index the slot is about to get, by which the test later tells that a
        // request received its own answer.
        Asked& one = AskFor({.host_port_pair{host, uint16_t(asked.size())}, .allow_cached_response = chance() % 4 == 0},
                            PriorityLevel(chance() % 5));
        // Resolve may evict others, whose callbacks may replace the resolver. Then, and in no
        // other case, it has to return ERR_ABORTED.
        EXPECT_EQ(one.result == ERR_ABORTED, generation != generation_before);
        one.then = [this] {
            while (chance() % 2) Act();
        };
    }
    void CancelSomething() {
        std::vector<Asked*> waiting;
        for (Asked& one : asked)
            if (one.result == ERR_IO_PENDING) waiting.push_back(&one);
        if (!waiting.empty()) Cancel(*waiting[chance() % waiting.size()]);
    }
    void ReplaceResolver() {
        ++generation;
        resolver = std::make_unique<HostResolverImpl>(HostResolverOptions{.max_concurrent_lookups = 1 + chance() % 3}, &log);
        // The requests left waiting by the old resolver are marked here, so an answer that still
        // came would fail the check in AskFor.
        for (Asked& one : asked)
            if (one.result == ERR_IO_PENDING) one.result = ERR_ABORTED;
    }

    std::minstd_rand chance;
    int generation = 0;
};

TEST(HostResolver, AnswersEachRequestOnceWhateverCallbacksDo) {
    std::set<int> results;
    for (int seed = 0; seed < dulm::seeds(60); ++seed) {
        Mischief world(seed);
        for (int step = 0; step < 80; ++step) {
            world.Act();
            if (world.chance() % 4 == 0) world.run(1ms * (world.chance() % 30));
        }
        world.run(1h);
        for (size_t i = 0; i < world.asked.size(); ++i) {
            const Asked& one = world.asked[i];
            ASSERT_NE(one.result, ERR_IO_PENDING);
            ASSERT_TRUE(one.result != OK || one.addresses.at(0).port == i);
            results.insert(one.result);
        }
        world.ExpectAllEventsEnded();
    }
    // Few seeds may not bring about every outcome, so the full set is demanded only from 50 on.
    if (dulm::seeds(60) < 50) return;
    EXPECT_EQ(results, (std::set<int>{OK, ERR_ABORTED, ERR_NAME_NOT_RESOLVED, ERR_NETWORK_CHANGED, ERR_HOST_RESOLVER_QUEUE_TOO_LARGE}));
}

TEST(HostResolver, FindsThisMachineForReal) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    // The resolver answers "localhost" itself; its task goes to the system, and so to the hosts file.
    Asked asked;
    const auto keep = [&](int result, const AddressList& addresses) { asked = {result, addresses}; };
    // No reference to the task is kept here, so it has to stay alive by itself until it has called
    // back.
    std::make_shared<SystemLookupTask>(HostResolverKey{FAMILY_IPV4, 0, "localhost"}, SystemLookupParams(), keep, BoundNetLog())->Start();
    ASSERT_TRUE(world.runUntil([&] { return asked.result != ERR_UNEXPECTED; }));
    EXPECT_EQ(asked.Outcome(), "127.0.0.1:0");

    int os_error = 0;
    EXPECT_EQ(SystemAddressLookup("localhost\0.a.test"s, FAMILY_IPV4, 0, asked.addresses, os_error), ERR_NAME_NOT_RESOLVED)
        << "the system would read only up to the zero";
}

}  // namespace
}  // namespace net

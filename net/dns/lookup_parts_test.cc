// What the resolver is made of, each by itself.

#include <gtest/gtest.h>

#include "net/dns/address_lookup_proc.h"
#include "net/dns/dns_name.h"
#include "net/dns/host_cache.h"
#include "net/dns/prioritized_dispatcher.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"

namespace net {
namespace {

using namespace std::chrono_literals;

// A label holds at most 63 bytes and an encoded name 255. Three labels of 63 and one of 61 make 3
// * 64 + 62 + 1 = 255 and pass; a last one of 62 makes 256 and fails.
TEST(DnsName, HasLimits) {
    EXPECT_EQ(EncodeDnsName("ab.c."), std::string("\2ab\1c", 6));
    const std::string label(63, 'x'), three = label + "." + label + "." + label + ".";
    for (const std::string& name : {label, three + label.substr(2), three + label.substr(2) + "."})
        EXPECT_TRUE(EncodeDnsName(name)) << name;
    for (const std::string& name : std::vector<std::string>{"", ".", ".a", "a..", "a..b", label + "x", three + label.substr(1)})
        EXPECT_FALSE(EncodeDnsName(name)) << name;
    EXPECT_EQ(DecodeDnsName(*EncodeDnsName("ab.c")), "ab.c");
    // The first promises two bytes and has one; in the second, octal 100 announces a label of 64
    // bytes.
    for (const std::string_view cut : {"\2a", "\1a\100b"}) EXPECT_EQ(DecodeDnsName(cut), "") << cut;
}

TEST(HostCache, MakesRoomByExpiryAndThenByKey) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    const TimeTicks now = TimeTicks::Now();
    const HostResolverKey a{FAMILY_UNSPECIFIED, 0, "z"}, b{FAMILY_UNSPECIFIED, 1, "y"}, c{FAMILY_IPV4, 0, "x"}, d{FAMILY_IPV4, 0, "xx"};
    HostCache cache(2);
    cache.Set(d, {}, now, 10s);
    cache.Set(a, {}, now, 60s);
    cache.Set(d, {ERR_FAILED}, now, 5s);
    EXPECT_EQ(cache.Lookup(d, now)->error, ERR_FAILED);
    // The cache is full, and d, set again with a life of 5 s, ends at this very moment. So d makes
    // room, its expiry 0 s old, and a stays.
    cache.Set(b, {}, now + 5s, 60s);
    EXPECT_TRUE(cache.Lookup(a, now + 5s));
    EXPECT_EQ(RecordedSamples("DNS.CacheExpired"), (CountsByBucket{{0, 1}}));
    cache.Set(a, {}, now + 6s, 600s);
    // Nothing has expired now, so the order of the keys decides: a goes, although it was set last
    // and has the longest to live.
    cache.Set(c, {}, now + 6s, 60s);
    EXPECT_FALSE(cache.Lookup(a, now + 6s));
    EXPECT_TRUE(cache.Lookup(b, now + 64s));
    EXPECT_FALSE(cache.Lookup(b, now + 65s));
    // Looking up b at 65 s, exactly its end, also removed it; only c is left.
    EXPECT_EQ(cache.size(), 1u);

    HostCache none(0);
    none.Set(a, {}, now, 60s);
    EXPECT_FALSE(none.Lookup(a, now));
}

TEST(HostCache, TakesASaneSizeFromAnExperiment) {
    dulm::SimulatedWorld world;
    // Digits at the front are enough, as in 12abc. No number, or one too large, falls back to 100.
    for (const auto& [group, size] : std::map<std::string, size_t>{{"x", 100}, {"500", 500}, {"12abc", 12}, {"2000000", 100}}) {
        FieldTrialRegistry trials;
        trials.AddTrial("HostCacheSize", group);
        EXPECT_EQ(HostCache::CreateDefaultCache()->max_entries(), size) << group;
    }
}

DispatcherLimits Limits(std::vector<size_t> reserved, size_t total) {
    DispatcherLimits limits(reserved.size(), total);
    limits.reserved_slots = std::move(reserved);
    return limits;
}

TEST(PrioritizedDispatcher, TakesSaneLimitsFromAnExperiment) {
    dulm::SimulatedWorld world;
    const DispatcherLimits usual(5, 6);
    // All slots may be reserved if priority 0 has a share, as in 2 of 2. With 7 of 7 reserved and
    // none for priority 0, its jobs could never start, so the usual limits apply, as they do for a
    // sum above the total, a total of zero and a missing or malformed number.
    const std::pair<const char*, DispatcherLimits> cases[] = {
        {"0:0:0:1: 2:7", Limits({0, 0, 0, 1, 2}, 7)},
        {"2:0:0:0:0:2", Limits({2, 0, 0, 0, 0}, 2)},
        {"0:0:0:1:6:7", usual},
        {"1:0:0:1:6:7", usual},
        {"0:0:0:0:0:0", usual},
        {"0:0:0:0:7", usual},
        {"0:0:x:0:0:7", usual},
    };
    for (const auto& [group, limits] : cases) {
        FieldTrialRegistry trials;
        trials.AddTrial("HostResolverDispatch", group);
        EXPECT_EQ(GetDispatcherLimits(0), limits) << group;
        // A count given by the caller wins over the experiment.
        EXPECT_EQ(GetDispatcherLimits(3), DispatcherLimits(5, 3));
    }
}

TEST(PrioritizedDispatcher, KeepsReservedSlotsAlsoAcrossAPause) {
    struct Job : DispatcherJob {
        Job(char name, std::string& started) : name(name), started(started) {}
        void Start() override { started += name; }
        char name;
        std::string& started;
    };
    std::string started;
    std::list<Job> jobs;
    // With one slot reserved for each and none spare, priority 0 starts only while nothing runs, 1
    // beside one job at most and 2 beside two. So b waits behind a, c starts once raised to 1, and
    // d waits while e gets the third slot.
    PrioritizedDispatcher dispatcher(Limits({1, 1, 1}, 3));
    const auto add = [&](char name, int priority) { return dispatcher.Add(&jobs.emplace_back(name, started), priority); };
    EXPECT_EQ(dispatcher.EvictOldestLowest(), nullptr);
    add('a', 0);
    add('b', 0);
    // A null handle means that the job has left the queue by starting.
    EXPECT_TRUE(dispatcher.ChangePriority(add('c', 0), 1).IsNull());
    add('d', 1);
    add('e', 2);
    EXPECT_EQ(started, "ace");

    const DispatcherLimits limits = dispatcher.GetLimits();
    dispatcher.SetLimitsToZero();
    // The three running jobs end during the pause, and nothing takes their place until the limits
    // are back.
    for (int i = 0; i < 3; ++i) dispatcher.OnJobFinished();
    add('f', 2);
    EXPECT_EQ(started, "ace");
    dispatcher.SetLimits(limits);
    dispatcher.OnJobFinished();
    EXPECT_EQ(started, "acefd");
    dispatcher.OnJobFinished();
    EXPECT_EQ(started, "acefdb");
}

TEST(SystemAddressLookup, AsksAgainWhenOnlyOneLoopbackFamilyComes) {
    struct NotingNetwork : dulm::MemoryNetwork {
        dulm::Result<dulm::HostAnswer> lookUp(const dulm::HostQuestion& question) override {
            questions += std::string("*46").substr(size_t(question.version), 1) + (question.onlyConfiguredVersions ? "c " : " ");
            return MemoryNetwork::lookUp(question);
        }
        std::string questions;
    };
    // If only loopback addresses of one family come, the question is repeated without the limit to
    // configured versions, marked c, and for any family if IPv4 was merely forced. Both loopbacks,
    // or another kind of address among them, need no repeat. RESOLVE_LOOPBACK_ONLY does without
    // the limit from the start.
    const struct {
        std::vector<std::string> addresses;
        AddressFamily family;
        HostResolverFlags flags;
        const char* questions;
        size_t found;
    } cases[] = {
        {{"127.0.0.1", "::1"}, FAMILY_IPV4, RESOLVE_FAMILY_FORCED_NO_IPV6, "4c * ", 2},
        {{"127.0.0.1", "::1"}, FAMILY_IPV6, 0, "6c 6 ", 1},
        {{"127.0.0.1", "::1"}, FAMILY_IPV4, RESOLVE_LOOPBACK_ONLY, "4 ", 1},
        {{"127.0.0.1", "::1"}, FAMILY_UNSPECIFIED, 0, "*c ", 2},
        {{"127.0.0.1", "10.0.0.1"}, FAMILY_IPV4, RESOLVE_FAMILY_FORCED_NO_IPV6, "4c ", 2},
    };
    for (const auto& one : cases) {
        dulm::SimulatedWorld world;
        const auto network = dulm::make<NotingNetwork>();
        network->hosts["real.test"] = one.addresses;
        network->aliases["me.test"] = "real.test";
        dulm::Network::setCurrent(network);
        AddressList addresses;
        int os_error = -1;
        // Refused before the network is asked, or questions would hold one more entry.
        EXPECT_EQ(SystemAddressLookup("me..test", one.family, one.flags, addresses, os_error), ERR_NAME_NOT_RESOLVED);
        EXPECT_EQ(SystemAddressLookup("me.test", one.family, one.flags | RESOLVE_CANONICAL_NAME, addresses, os_error), OK);
        EXPECT_EQ(network->questions, one.questions);
        EXPECT_EQ(addresses.size(), one.found) << one.questions;
        EXPECT_EQ(addresses.canonical_name, "real.test");
        EXPECT_EQ(os_error, 0);
    }
}

TEST(AddressLookupProc, ChainsNeverLoop) {
    dulm::SimulatedWorld world;
    const auto first = std::make_shared<SystemAddressLookupProc>();
    SetDefaultAddressLookupProc(first);
    const auto second = std::make_shared<SystemAddressLookupProc>(), third = std::make_shared<SystemAddressLookupProc>();
    third->SetPrevious(second);
    // This would close a circle, so it has no effect: second keeps first, which it got as the
    // default.
    second->SetPrevious(third);
    EXPECT_EQ(third->previous(), second);
    EXPECT_EQ(second->previous(), first);
}

}  // namespace
}  // namespace net

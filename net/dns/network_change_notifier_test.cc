/*
 * Drives the phone's notifier through reachability flags: a test sets them, lets simulated time
 * pass and compares the words a Listener has gathered. Two tests use the real world instead, one
 * because a simulation never starts the thread that reads the resolver's settings, the other to
 * see what happens when threads are refused. Each test attaches a message loop before it makes a
 * listener or notifier, because reports come back as tasks on the thread that registered.
 */
#include "net/dns/network_change_notifier.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/network.h"

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t kWiFi = dulm::kSCNetworkReachabilityFlagsReachable, kCellular = kWiFi | dulm::kSCNetworkReachabilityFlagsIsWWAN;

// No value means that the flags can't be read, which leaves the notifier's type at
// CONNECTION_UNKNOWN.
void SetFlags(std::optional<uint32_t> flags) { dulm::PhoneNetwork::current().setFlags(flags); }

// Gathers what it hears as words in order, each followed by a space. Make and destroy it on the
// same thread: that is the one it registers from and the one Note insists on.
struct Listener : IPAddressObserver, NetworkChangeObserver {
    Listener() {
        NetworkChangeNotifier::WatchIPAddressChanges(this);
        NetworkChangeNotifier::WatchNetworkChanges(this);
    }
    ~Listener() override {
        NetworkChangeNotifier::UnwatchIPAddressChanges(this);
        NetworkChangeNotifier::UnwatchNetworkChanges(this);
    }
    void OnIPAddressChanged() override { Note("address"); }
    void OnNetworkChanged(ConnectionType type) override { Note(NetworkChangeNotifier::ConnectionTypeToString(type)); }
    void Note(const std::string& what) {
        EXPECT_TRUE(home->RunsTasksOnCurrentThread());
        heard += what + " ";
    }

    const std::shared_ptr<TaskRunner> home = GetCurrentThreadTaskRunner();
    std::string heard;
};

struct NotifierWorld : dulm::SimulatedWorld {
    explicit NotifierWorld(int seed = 1) : World(seed) {
        loop.Attach();
        // The case without flags makes the notifier log an error, which is dropped here; the
        // destructor takes the listener away again because it outlives the world otherwise.
        SetLogListener([](const std::string&) {});
    }
    ~NotifierWorld() { SetLogListener(nullptr); }
    MessageLoop loop;
};

TEST(NetworkChangeNotifier, WithoutOneTheNetworkCountsAsThere) {
    NotifierWorld world;
    Listener listener;
    // With no notifier to keep it, the configuration is dropped, and reading it back gives the
    // default one.
    NetworkChangeNotifier::SetDnsConfig({{.ndots = 5}});
    EXPECT_EQ(NetworkChangeNotifier::GetDnsConfig(), DnsConfig());
    EXPECT_FALSE(NetworkChangeNotifier::IsOffline());
    EXPECT_STREQ(NetworkChangeNotifier::ConnectionTypeToString(ConnectionType(-1)), "CONNECTION_INVALID");
}

TEST(NetworkChangeNotifier, KnowsTheTypeFromTheStartAndMayEndAtOnce) {
    const std::pair<std::optional<uint32_t>, ConnectionType> cases[] = {
        {kWiFi, CONNECTION_WIFI},
        {kCellular, CONNECTION_3G},
        {kCellular | dulm::kSCNetworkReachabilityFlagsConnectionRequired, CONNECTION_NONE},
        {0, CONNECTION_NONE},
        {std::nullopt, CONNECTION_UNKNOWN},
    };
    // Five cases against two run times: seeds 0 and 5 both take the Wi-Fi case, once with no time
    // to run and once with 1s, just when the reachability watch is due.
    for (int seed = 0; seed < dulm::seeds(50); ++seed) {
        NotifierWorld world(seed);
        const auto& [flags, type] = cases[seed % std::size(cases)];
        SetFlags(flags);
        auto notifier = NetworkChangeNotifier::Create();
        // This waits until the watcher's thread has read the flags, so the answer is right even
        // before the world has run.
        EXPECT_EQ(NetworkChangeNotifier::GetConnectionType(), type);
        world.run(seed % 2 * 1s);
        // A change right before the end may leave tasks under way; the 2s after the reset give
        // them the time to show that none still reaches for the notifier.
        SetFlags(kCellular);
        notifier.reset();
        world.run(2s);
    }
}

TEST(NetworkChangeNotifier, TellsOfAddressesAtOnceAndOfTheNetworkWhenItIsCalm) {
    NotifierWorld world;
    const auto notifier = NetworkChangeNotifier::Create();
    Listener listener;
    // Takes the words out as it returns them, so each expectation sees its own stretch of time
    // alone.
    const auto heard_within = [&](dulm::Duration time) {
        world.run(time);
        return std::exchange(listener.heard, "");
    };
    EXPECT_EQ(heard_within(5s), "") << "that watching begins is no change";
    SetFlags(kWiFi | dulm::kSCNetworkReachabilityFlagsIsDirect);
    EXPECT_EQ(heard_within(1s), "address CONNECTION_NONE CONNECTION_WIFI ");
    // Equal flags are ignored in the first callback only. Here the type stays the same, so the
    // report of the network follows from the address change.
    SetFlags(kWiFi | dulm::kSCNetworkReachabilityFlagsIsDirect);
    EXPECT_EQ(heard_within(2s), "address CONNECTION_NONE CONNECTION_WIFI ") << "another network of the same kind";

    SetFlags(0);
    // 300ms are too short for the network to count as calm, yet IsOffline already knows, since the
    // type is stored before anyone is told.
    EXPECT_EQ(heard_within(300ms), "address ");
    EXPECT_TRUE(NetworkChangeNotifier::IsOffline());
    SetFlags(kCellular);
    // The wait starts anew with the latest change: nothing after 499ms, both words by 501ms, which
    // is about 800ms after the connection was lost.
    EXPECT_EQ(heard_within(499ms), "address ");
    EXPECT_EQ(heard_within(2ms), "CONNECTION_NONE CONNECTION_3G ");

    SetFlags(0);
    EXPECT_EQ(heard_within(2s), "address CONNECTION_NONE ");
    // Other flags, but still no connection: the address is reported, while a second
    // CONNECTION_NONE in a row is not.
    SetFlags(dulm::kSCNetworkReachabilityFlagsConnectionRequired);
    EXPECT_EQ(heard_within(2s), "address ");
}

TEST(NetworkChangeNotifier, TellsEachOnItsOwnThread) {
    NotifierWorld world;
    const auto notifier = NetworkChangeNotifier::Create();
    // Optional, so that the listener can be made and destroyed on the other thread while the test
    // owns it.
    std::optional<Listener> listener;
    Thread thread("Network");
    thread.Start();
    thread.task_runner()->PostTask([&] { listener.emplace(); });
    world.run(500ms);
    // The watch begins after 1s, so its first callback brings flags that differ from those read at
    // the start. That makes it a change although it is the first.
    SetFlags(0);  // before it watches
    world.run(5s);
    thread.task_runner()->PostTask([&] {
        EXPECT_EQ(listener->heard, "address CONNECTION_NONE ");
        listener.reset();
    });
}

TEST(NetworkChangeNotifier, ASimulatedPhoneDoesNotReadThisMachinesFiles) {
    NotifierWorld world;
    StatisticsRecorder::Initialize();
    const auto notifier = NetworkChangeNotifier::Create();
    world.run(5s);
    EXPECT_EQ(RecordedSamples("AsyncDNS.HostParseResult"), CountsByBucket());
}

TEST(NetworkChangeNotifier, TheFirstReadingOfTheResolversSettingsIsNoChange) {
    struct Observer : DNSObserver {
        void OnDNSChanged() override { ++changes; }
        void OnInitialDNSConfigRead() override { ++readings; }
        int changes = 0, readings = 0;
    } observer;
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    // The reading races with the observer's coming: where it was first, there is nothing to hear, and we start over.
    for (int round = 0; round < 100 && observer.changes + observer.readings == 0; ++round) {
        const auto notifier = NetworkChangeNotifier::Create();
        NetworkChangeNotifier::WatchDNSChanges(&observer);
        // A round that hears nothing gives up after 500ms, so 100 silent rounds take about 50s
        // before the test fails.
        world.runUntil([&] { return observer.changes + observer.readings > 0; }, 500ms);
        NetworkChangeNotifier::UnwatchDNSChanges(&observer);
    }
    EXPECT_EQ(observer.changes, 0) << "it would fail the lookups that run";
    EXPECT_GT(observer.readings, 0);
}

TEST(NetworkChangeNotifier, WithoutItsThreadNobodyWaitsForTheType) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    // It must stand before Create: the watcher's thread then fails to start, and the constructor
    // itself has to signal that the type is known, or the next call would wait forever.
    const dulm::NoMoreThreads refusal;
    const auto notifier = NetworkChangeNotifier::Create();
    EXPECT_EQ(NetworkChangeNotifier::GetConnectionType(), CONNECTION_UNKNOWN);
}

}  // namespace
}  // namespace net

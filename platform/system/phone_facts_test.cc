/*
 * Checks what the platform reports about the phone: battery, background time, network, carrier and
 * uncaught exceptions. Most tests run in a simulated world, where time passes only as far as the
 * test runs it. The network tests instead build a real network namespace through Wifi, change it
 * with ip commands, and ask PhoneNetwork what it makes of that; they are skipped where such a
 * namespace can't be made.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/system/network.h"
#include "platform/system/network_settings.h"
#include "platform/system/notification_center.h"
#include "platform/system/telephony.h"
#include "platform/system/uncaught_exception.h"

namespace dulm {
namespace {

using Names = std::vector<std::string>;

TEST(PhoneFacts, TheBatteryIsKnownOnlyWhileItIsMonitored) {
    SimulatedWorld world;
    Names told;
    NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, nullptr, [&](auto& note) { told.push_back(note.name); });
    auto& device = UIDevice::current();
    // Set while monitoring is off: the level reads -1, the state unknown, and no notification
    // arrives.
    device.setBattery(0.5, UIDeviceBatteryStateUnplugged);
    EXPECT_EQ(device.batteryLevel(), -1);
    EXPECT_EQ(device.batteryState(), UIDeviceBatteryStateUnknown);

    device.batteryMonitoringEnabled = true;
    EXPECT_EQ(device.batteryLevel(), 0.5);
    // The level stays 0.5, so only the state is announced; the next call changes only the level.
    // That makes exactly one notification each, in this order.
    device.setBattery(0.5, UIDeviceBatteryStateCharging);
    device.setBattery(0.6, UIDeviceBatteryStateCharging);
    EXPECT_EQ(told, (Names{UIDeviceBatteryStateDidChangeNotification, UIDeviceBatteryLevelDidChangeNotification}));
}

TEST(PhoneFacts, BackgroundTimeRunsOutOnlyBehindOtherApplications) {
    SimulatedWorld world;
    auto& application = UIApplication::sharedApplication();
    application.finishLaunching();
    application.enterBackground();
    world.run(30s);
    // 30 seconds are gone and 150 are left, so the allowance is 180. The 200 seconds that follow
    // overrun it, and the rest stops at 0 instead of going negative.
    EXPECT_NEAR(application.backgroundTimeRemaining(), 150, 0.01);
    world.run(200s);
    EXPECT_EQ(application.backgroundTimeRemaining(), 0);
    application.enterForeground();
    EXPECT_GT(application.backgroundTimeRemaining(), 1e9);
}

/// In a network of the test's own, which only the system's administrator may make.
struct Wifi {
    static bool isDone(const std::string& command) { return std::system(command.c_str()) == 0; }
    static void run(const std::function<void(int socket)>& test) {
        bool isThere = false;
        // unshare moves only the calling thread into the new namespace, so a thread of its own
        // keeps the rest of the test program in the old one. The commands started from it inherit
        // the namespace.
        std::thread([&] {
            isThere = unshare(CLONE_NEWNET) == 0 && isDone("ip link add wifi type veth peer name router && ip link set router up");
            if (!isThere) return;
            // With nodad the address skips duplicate detection and can be used at once, so the
            // connect below finds a source address.
            EXPECT_TRUE(isDone("ip link set wifi up && ip addr add 2001:db8:1::9/64 dev wifi nodad && ip -6 route add default dev wifi"));
            const int socket = ::socket(AF_INET6, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
            sockaddr_in6 server{.sin6_family = AF_INET6, .sin6_port = htons(80)};
            inet_pton(AF_INET6, "2001:db8:5::5", &server.sin6_addr);
            // Nobody answers at that address, so the connection stays in progress. What counts is
            // that the socket now has 2001:db8:1::9 as its local address.
            EXPECT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&server), sizeof server), -1);
            EXPECT_EQ(errno, EINPROGRESS);
            const RealWorld world;
            test(socket);
            ::close(socket);
        }).join();
        // Read only after join, so the thread has finished writing it. The skip stands out here
        // because it returns from the function it is in.
        if (!isThere) GTEST_SKIP();
    }
};

TEST(PhoneFacts, AnAddressThatComesBackIsTheSameNetwork) {
    Wifi::run([](int socket) {
        // Taking the link down drops its IPv6 addresses. The socket's own one is added again
        // without nodad, so it is still tentative when the first question is asked.
        EXPECT_TRUE(
            Wifi::isDone("ip link set wifi down && ip link set wifi up && ip addr add fe80::9/64 dev wifi nodad && "
                         "ip addr add 2001:db8:1::9/64 dev wifi && ip -6 route add default dev wifi"));
        EXPECT_FALSE(PhoneNetwork::hasLeftNetworkOf(socket)) << "its address isn't certain yet";
        EXPECT_TRUE(Wifi::isDone("ip addr add fd00:1::9/64 dev wifi nodad"));
        EXPECT_FALSE(PhoneNetwork::hasLeftNetworkOf(socket)) << "only the one for the house is";
        // Now a certain address from another prefix, 2001:db8:2, stands in place of the socket's,
        // and the network counts as left.
        EXPECT_TRUE(
            Wifi::isDone("ip addr flush dev wifi && ip addr add 2001:db8:2::9/64 dev wifi nodad && ip -6 route replace default dev wifi"));
        EXPECT_TRUE(PhoneNetwork::hasLeftNetworkOf(socket));
    });
}

TEST(PhoneFacts, AnotherNetworkWithoutNewerAddressesBringsNoneBack) {
    Wifi::run([](int socket) {
        int changes = 0;
        const auto ear = make<NSObject>();
        // Runs the commands, waits up to 60 seconds until a change has been reported, and only
        // then asks, so the answer isn't one from before the change.
        const auto isLeftAfter = [&](const std::string& commands) {
            const int before = changes;
            EXPECT_TRUE(Wifi::isDone(commands));
            EXPECT_TRUE(Process::current().run(60s, [&] { return changes != before; }));
            return PhoneNetwork::hasLeftNetworkOf(socket);
        };
        const std::string older = "ip addr add 10.0.%d.2/24 dev wifi && ip route add default dev wifi";
        PhoneNetwork::current().whenNetworkChanges(ear, [&] { ++changes; });
        // The condition is never true, so this just lets the loop run for 10 ms before the first
        // change is made.
        EXPECT_FALSE(Process::current().run(10ms, [] { return false; }));
        EXPECT_FALSE(isLeftAfter(format(older, 1)));
        EXPECT_FALSE(isLeftAfter("ip link set wifi down && ip link set wifi up && ip route add default dev wifi")) << "they come later";
        EXPECT_TRUE(isLeftAfter("ip -4 addr flush dev wifi && " + format(older, 2)));
    });
}

TEST(PhoneFacts, ServicesOnThisMachineAreReachedWithoutANetwork) {
    Wifi::run([](int) {
        NetworkSettings::current().lead("here.test", 443, {"127.0.0.1", 1});
        EXPECT_TRUE(Wifi::isDone("ip link set wifi down"));
        EXPECT_EQ(PhoneNetwork::current().flags("www.here.test"), kSCNetworkReachabilityFlagsReachable);
        EXPECT_EQ(PhoneNetwork::current().flags("elsewhere.test"), 0u);
    });
}

TEST(PhoneFacts, AChangeOfCarrierIsToldWhileTheAskerLives) {
    SimulatedWorld world;
    Names told;
    auto info = make<CTTelephonyNetworkInfo>();
    info->setSubscriberCellularProviderDidUpdateNotifier([&](auto& carrier) { told.push_back(carrier ? carrier->isoCountryCode : "-"); });
    currentCarrier() = std::nullopt;
    world.run(1s);
    EXPECT_FALSE(info->subscriberCellularProvider());
    currentCarrier() = CTCarrier{.isoCountryCode = "ch"};
    world.run(1s);
    // The notifier goes with its object, so the third carrier below is not told and the list ends
    // at "ch".
    info.reset();
    currentCarrier() = CTCarrier();
    world.run(1s);
    EXPECT_EQ(told, (Names{"-", "ch"}));
}

void throwWhereNobodyCatches() {
    SimulatedWorld world;
    NSSetUncaughtExceptionHandler([](const NSException& exception) { std::fprintf(stderr, "heard %s", exception.reason().c_str()); });
    const std::function<void()> raise = [] { throw std::out_of_range("too far"); };
    // An exception can't leave a noexcept function: std::terminate is called here, before any
    // catch further out, such as the test framework's, could take it.
    [&]() noexcept { raise(); }();
}

TEST(PhoneFactsDeathTest, TheHandlerHearsOfAnUncaughtExceptionBeforeTheEnd) { EXPECT_DEATH(throwWhereNobodyCatches(), "heard too far"); }

}  // namespace
}  // namespace dulm

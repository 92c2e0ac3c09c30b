/*
 * Runs package orders through a simulated phone and watch and looks at the items that reach the
 * watch's store. Two tests call the sender directly, for the exact bytes of a payload and for when
 * stamps change and bytes travel again. The other two give orders to transfers and check when the
 * queue lets them go.
 */
#include <gmock/gmock.h>

#include "foundation/config/hosts.h"
#include "watch_faces/testing/faces_world.h"
#include "watch_faces/transfer/pkg_sender.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {
namespace {

using testing::IsEmpty;

struct PackageWorld : FacesWorld {
    PackageWorld() : FacesWorld(Bare) {}
    // Serves the bytes at the address that the order names. They begin with the name, so "a" and
    // "b" differ even at equal size.
    BXRPkgInstallationTransfer::Ref start(const std::string& name, size_t size = 100) {
        const std::string path = "/dulm_ios/watchfaces/packages/" + name;
        host(path, name + std::string(size, 'x'));
        const auto transfer = BXRPkgInstallationTransfer::transferOfPackage(name);
        transfer->install(NSURL::fromString(hosts::https(hosts::staticFiles, path)), 7, {"a", "b"});
        return transfer;
    }
    /// The phone's item of that package, as the watch has it.
    std::optional<watch::Item> item(const std::string& name) {
        const std::string address = "dulm://" + BXRWearableService::sharedInstance().node()->nodeId() + "/package_manager/package/" + name;
        const auto found = watchsStore->phonesItems().find(address);
        return found == watchsStore->phonesItems().end() ? std::nullopt : std::optional(found->second);
    }
    // Needs an item that has already reached the watch: the optional is read without a check.
    int64_t stamp(const std::string& name) { return watch::Bundle(item(name)->payload)["last_force_install_timestamp"]->valueLong(); }
};

/// A field on the wire: its name, its type, and the bytes of its value.
std::string within(int number, const std::string& bytes) {
    // The length goes seven bits at a time, lowest first: 200 bytes give 0xC8 0x01. Two such bytes
    // reach to 16383, and the one-byte tag holds field numbers up to 15.
    std::string length(1, char(bytes.size() & 127));
    if (bytes.size() > 127) length = {char(length[0] | 128), char(bytes.size() >> 7)};
    return char(number << 3 | 2) + length + bytes;
}
std::string typed(char type, const std::string& value) { return std::string{8, type} + within(2, value); }
std::string field(const std::string& name, char type, const std::string& value) { return within(1, name) + within(2, typed(type, value)); }

TEST(PackageSender, WritesItsItemsByteForByte) {
    using namespace std::string_literals;
    PackageWorld world;
    const auto payload = [](char status, const std::string& fingerprint, const std::string& stamp, const std::string& granted,
                            const std::string& package) {
        // 0x30 is the tag of field 6 as a plain integer (6 << 3), and 0x28 below that of field 5.
        // The `s` suffix keeps zero bytes in the literals.
        return within(1, field("status", 6, "\x30"s + status)) + within(1, field("fingerprint", 2, fingerprint)) +
               within(1, field("last_force_install_timestamp", 5, "\x28" + stamp)) +
               within(1, field("host_granted_permissions", 10, granted)) + within(1, field("host_ungranted_permissions", 10, "")) +
               within(1, field("wearables", 9, within(9, field("p", 9, package))));
    };
    // 2.9 seconds are cut to 2 and become 2000 ms, on the wire 0xD0 0x0F: 80 + 15 * 128.
    world.engine.setWallClock(Date::since1970(2.9));
    ASSERT_TRUE(make<BXRPkgSender>()->sendPkgWithPermissions({"wake"}, "p", Data("abc"), true));
    world.run(2s);
    const std::string digest = "qZk-NkcGgWq6PiVxeFDCbJzQ2J0";
    EXPECT_EQ(world.item("p")->payload.string(),
              payload(0, within(2, digest), "\xd0\x0f", within(10, typed(2, within(2, "wake"))),
                      within(9, field("pkg", 13, "\x68\0"s)) + within(9, field("compression_alg", 2, within(2, "xz")))));
    EXPECT_EQ(world.watchsStore->assets().at(world.item("p")->assets.at("0")), Data("abc"));

    // With this version the compression field is gone from the next payload.
    world.atWatch([](auto& store) { store.write("settings/home_info", watch::Bundle().add("HOME_VERSION_NAME", "1.2.9"s).payload()); });
    ASSERT_TRUE(make<BXRPkgSender>()->uninstallPkg("p"));
    world.run(2s);
    // Removal keeps the fingerprint field with its type but no value, writes a stamp of 0, and
    // leaves the package's own bundle empty.
    EXPECT_EQ(world.item("p")->payload.string(), payload(1, "", "\0"s, "", ""));
    EXPECT_THAT(world.item("p")->assets, IsEmpty());
}

TEST(PackageSender, StampsAnewAndSendsAgainOnlyByForce) {
    PackageWorld world;
    int arrivals = 0;
    world.watchsStore->onAsset = [&](auto&) { ++arrivals; };
    const auto send = [&](bool forceInstall, bool forceSend) {
        EXPECT_TRUE(make<BXRPkgSender>()->sendPkgWithPermissions({}, "p", Data("abc"), forceInstall, forceSend));
        world.run(5s);
        return std::pair(world.stamp("p"), arrivals);
    };
    const int64_t first = int64_t(Date::now().since1970()) * 1000;
    EXPECT_EQ(send(false, false), std::pair(first, 1));
    EXPECT_EQ(send(false, false), std::pair(first, 1));
    // The stamp is read before the old item is deleted, so the bytes go again under the same one.
    EXPECT_EQ(send(false, true), std::pair(first, 2));
    // Three runs of 5 s lie before this call, hence 15000 ms more. The bytes are the same and
    // don't travel.
    EXPECT_EQ(send(true, false), std::pair(first + 15'000, 2));
}

TEST(PackageTransfer, WaitsForTheWatchAndGoesTenSecondsAfterTheOneBefore) {
    PackageWorld world;
    world.setWatchInReach(false);
    world.run(1s);
    const auto first = world.start("a");
    for (const char* name : {"b", "dropped", "a", "c"}) {
        world.start(name);
        world.run(1s);
    }
    // If it took a turn, "c" would go 20 s after "b" instead of 10.
    BXRPkgInstallationTransfer::transferOfPackage("dropped")->uninstall();  // and takes no turn
    world.run(1min);
    EXPECT_TRUE(first->waitsForWatch());
    world.setWatchInReach(true);
    ASSERT_TRUE(world.runUntil([&] { return world.item("a").has_value(); }));
    world.run(9900ms);
    EXPECT_FALSE(world.item("b"));
    // An hour back on the wall clock must not lengthen the pause. The next run ends about 19.9 s
    // after "a" went: "b" left at 10, and "c" is due at 20.
    world.engine.setWallClock(Date::now() - 3600);
    world.run(10s);
    EXPECT_TRUE(world.item("b"));
    EXPECT_FALSE(world.item("c"));
    world.run(1s);
    EXPECT_TRUE(world.item("c"));
}

TEST(PackageTransfer, WaitsWhileTheTransportIsBusy) {
    PackageWorld world;
    world.air->latency = 100ms;
    const auto large = world.start("large", 524288);
    world.run(1s);
    const auto small = world.start("small");
    // Long enough for the ten-second pause to end, so it's the busy transport that holds "small"
    // back.
    world.run(15s);
    ASSERT_EQ(large->status(), BXRWatchFaceInstallationStatusTransferring);
    EXPECT_EQ(small->status(), BXRWatchFaceInstallationStatusPreparing);
    ASSERT_TRUE(world.runUntil([&] { return large->status() == BXRWatchFaceInstallationStatusInstalling; }, 1h));
    world.run(2s);
    EXPECT_TRUE(world.item("small"));
}

}  // namespace
}  // namespace dulm

/*
 * Runs the phone's side of the link over a simulated radio and checks what reaches the other end.
 * Device plays that end with hand-built attribute packets and keeps whatever it hears; LonePhone
 * starts the service with such a device, while the first test has a watch of its own open the
 * link. Packets travel as simulated time runs, so a test writes, runs the clock and then looks.
 * The last two tests cover pairing, which must be on the disk before the phone confirms it.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "messages/link/set_asset.proto.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/queue_writer.h"

namespace dulm {
namespace {

// The tests address attributes by number without discovering them first, so these must match the
// handles that the phone's service gets.
enum Handle : uint16_t { OutgoingSubscription = 4, Reset = 9, ReconnectSubscription = 13, Confirmation = 15 };

/// A device that says to the phone, packet by packet, what the test wants.
struct Device : NSObject, BluetoothRadioListener {
    std::shared_ptr<MemoryRadio> radio;
    std::vector<Data> heard;
    std::function<void()> onPacket;

    Device(MemoryAir& air, const std::string& name) : radio(air.radio(name)) {}
    void didMake() override {
        radio->setListener(BluetoothRadio::Central, weak(this), mainQueue());
        radio->connect("phone-radio");
    }
    void radioDidReceive(const std::string&, const Data& packet) override {
        heard.push_back(packet);
        if (onPacket) onPacket();
    }
    void send(const Data& packet) { radio->send(BluetoothRadio::Central, "phone-radio", packet); }
    void write(Handle handle, std::string_view value) { send(att::Writer(att::WriteCommand).u16(handle).bytes(value)); }
    // Two bytes, low byte first, with the value 1 turn notifications on. The explicit length keeps
    // the zero byte, at which a plain C string would end.
    void subscribe(Handle handle) { write(handle, std::string_view("\1\0", 2)); }
};

/// A phone to which no watch comes by itself.
struct LonePhone : LinkWorld {
    std::shared_ptr<Device> device;
    LonePhone() {
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
        device = make<Device>(*air, "device");
        run(2s);
    }
};

// The digest is too long for one packet at the sizes used here, and its repeated letter can be
// counted in what arrives.
void sendWatchALongMessage() {
    const auto message = make<BFZMessage>();
    message->setAsset()->setDigest(std::string(3000, 'x'));
    BXRWearableService::sharedInstance().queueWriter()->writeMessage(message, 1, BXRMessageTypeRpc);
}

TEST(PeripheralController, TellsNobodyButTheWatchThatOpenedTheLink) {
    LinkWorld world;
    world.open();
    ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    const auto stranger = make<Device>(*world.air, "stranger");
    world.run(2s);
    // Write commands get no reply, so the stranger's own subscriptions leave heard empty unless
    // the phone notifies it.
    stranger->subscribe(OutgoingSubscription);
    stranger->subscribe(ReconnectSubscription);
    world.run(1s);
    sendWatchALongMessage();
    BXRWearableService::sharedInstance().requestReconnection();
    world.run(5s);
    EXPECT_TRUE(world.isConnected());
    EXPECT_EQ(stranger->heard.size(), 0u);
}

TEST(PeripheralController, SendsNoLargerPacketsThanTheRadioCarries) {
    LonePhone world;
    world.device->subscribe(OutgoingSubscription);
    world.device->write(Reset, "517");
    world.run(1s);
    // The device answers no handshake, so the test declares the link connected itself.
    BXRWearableService::sharedInstance().setConnected();
    world.run(1ms);
    BXRWearableService::sharedInstance().tessalineTransport()->performConnectionHandshake();
    sendWatchALongMessage();
    world.run(1s);
    size_t arrived = 0;
    for (const Data& packet : world.device->heard) arrived += std::count(packet.begin(), packet.end(), 'x');
    // Cut or lost packets would bring the count below 3000; a message sent twice would bring it to
    // 6000.
    EXPECT_GE(arrived, 3000u);
    EXPECT_LT(arrived, 3010u);  // a digest may hold one
}

TEST(PeripheralController, ALinkEndsWithTheConnectionOfWhoeverOpenedIt) {
    LonePhone world;
    auto& link = BXRWearableService::sharedInstance();
    world.device->write(Reset, "155");
    world.run(1s);
    EXPECT_EQ(link.connectionState(), BXRConnectionStateConnecting);
    world.air->setReachable("device", false);
    world.run(1s);
    EXPECT_EQ(link.connectionState(), BXRConnectionStateDisconnected);
}

TEST(PeripheralController, TheWatchIsOnTheDiskBeforeItIsToldYes) {
    LonePhone world;
    std::vector<std::string> written;
    bool diskIsFull = true;
    NSFileManager::defaultManager().setWriteFault([&](const std::string& path) {
        if (!diskIsFull) written.push_back(path);
        return diskIsFull ? ENOSPC : 0;
    });
    world.device->send(att::Writer(att::ReadRequest).u16(Confirmation));
    world.run(10s);
    const Data refusal = att::Writer(att::ErrorResponse).u8(att::ReadRequest).u16(Confirmation).u8(uint8_t(CBATTError::UnlikelyError));
    // Exactly one packet, an error that names the refused request and its handle; a yes before or
    // after it would fail here.
    EXPECT_EQ(world.device->heard, std::vector{refusal});
    EXPECT_FALSE(BXRSettingsManager::sharedInstance().connectedDeviceUUID());

    diskIsFull = false;
    // With so little delay the answer is heard almost as soon as it is sent, so a save made only
    // afterwards can't slip in before the check.
    world.air->latency = 1us;
    world.device->onPacket = [&] {
        EXPECT_TRUE(std::any_of(written.begin(), written.end(), [](auto& path) { return path.find("Standard") != std::string::npos; }));
    };
    world.device->send(att::Writer(att::ReadRequest).u16(Confirmation));
    world.run(1s);
    EXPECT_EQ(world.device->heard.back(), Data(att::Writer(att::ReadResponse).u8(1)));
    // The callback refers to locals that are destroyed before world, having been declared after
    // it, so it must be gone by then.
    NSFileManager::defaultManager().setWriteFault(nullptr);
}

TEST(PeripheralController, APhoneThatIsKilledAsItSaysYesKnowsItsWatchAndLetsGoOfTheOldOneOnce) {
    const Witness witness;
    Simulation engine;
    const std::string home = makeTemporaryFolder();
    // Each call is one life of the phone's process. The home folder carries over, while the air,
    // the device and the count start afresh.
    const auto timesLettingGo = [&](bool pairs) {
        Process phone(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home);
        const auto air = make<MemoryAir>();
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
        int times = 0;
        const auto ear = make<NSObject>();
        auto& center = NSNotificationCenter::defaultCenter();
        center.addObserver(ear.get(), kTessalineClearOEMCustomizationsNotification, nullptr, [&](auto&) { ++times; });
        // Kills the phone while this notification is being delivered, so the work that follows it
        // is left to the next launch.
        center.addObserver(ear.get(), kJEUTessalinePairingUpdateStateNotification, nullptr, [&](auto&) { phone.kill(); });
        const auto device = make<Device>(*air, "device");
        phone.run(pairs ? 2s : 1ms);
        if (pairs) {
            device->send(att::Writer(att::ReadRequest).u16(Confirmation));
            phone.run(1s);
        }
        EXPECT_EQ(BXRSettingsManager::sharedInstance().connectedDeviceUUID(), "device");
        phone.kill();
        return times;
    };
    // The first life dies before it lets go of the old watch, the second makes up for that, and
    // the third finds nothing left to do.
    EXPECT_EQ(timesLettingGo(true), 0);
    EXPECT_EQ(timesLettingGo(false), 1);
    EXPECT_EQ(timesLettingGo(false), 0);
    std::filesystem::remove_all(home);
}

}  // namespace
}  // namespace dulm

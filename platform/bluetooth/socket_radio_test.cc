/*
 * Plays a watch by hand against a SocketRadio, over real Unix sockets in a temporary folder.
 * RadioWorld puts up a phone that offers one writable characteristic; a Caller connects to the
 * phone's socket, gives its name and exchanges packets with a length in front. What reaches the
 * phone ends up in Offer's log, which the tests wait for and compare as a whole. Where the bare
 * events matter, an Ear listens to a radio directly.
 */
#include "platform/bluetooth/socket_radio.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "platform/bluetooth/att.h"
#include "platform/bluetooth/peripheral_manager.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/air.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

/// Offers one characteristic, and notes what comes.
struct Offer : NSObject, CBPeripheralManagerDelegate {
    std::shared_ptr<CBPeripheralManager> manager;
    std::string log;

    void didMake() override { manager = make<CBPeripheralManager>(weak(this), mainQueue()); }
    void peripheralManagerDidUpdateState(CBPeripheralManager& self) override {
        const auto service = make<CBMutableService>("675465da-ff3e-c5b7-1266-c58586f77889", true);
        service->characteristics = {make<CBMutableCharacteristic>(service->uuid, CBCharacteristicPropertyWriteWithoutResponse, 0)};
        self.addService(service);
        self.startAdvertising("Phone", {});
    }
    void peripheralManagerDidReceiveWriteRequests(CBPeripheralManager&, const std::vector<std::shared_ptr<CBATTRequest>>& all) override {
        for (const auto& request : all) log += request->value.string() + " ";
    }
    void centralDidDisconnect(CBPeripheralManager&, const std::shared_ptr<CBCentral>& central) override {
        log += "-" + central->identifier + " ";
    }
};

sockaddr_un addressOfSocket(const std::string& path) {
    sockaddr_un address{.sun_family = AF_UNIX};
    // The rest of the address is zero and the last byte is never copied to, so the path stays
    // terminated. A longer path is cut, so the folder's name has to be short: on Linux 107
    // characters fit.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

/// A watch's end of a connection, made by hand.
struct Caller {
    int descriptor = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    Caller() {
        const timeval patience{.tv_sec = 60};  // else a phone that says nothing would hold the test up for ever
        ::setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }
    ~Caller() { hangUp(); }
    void call(const std::string& air) {
        const sockaddr_un address = addressOfSocket(air + "/phone.radio");
        ASSERT_EQ(::connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        send("watch");
    }
    void send(const std::string& packet) {
        // Two bytes of length, the high one first, then the packet: "watch" goes out as 0, 5 and
        // its five letters. With the high byte fixed at 0, a packet may have 255 bytes at most.
        const std::string frame = std::string{0, char(packet.size())} + packet;
        EXPECT_EQ(::write(descriptor, frame.data(), frame.size()), ssize_t(frame.size()));
    }
    // Handle 3 is the value of Offer's characteristic, after the declarations of the service (1)
    // and of the characteristic (2).
    void write(const std::string& value) { send(Data(att::Writer(att::WriteCommand).u16(3).bytes(value)).string()); }
    std::string read(size_t size) {
        std::string bytes(size, '\0');
        EXPECT_EQ(::recv(descriptor, bytes.data(), size, MSG_WAITALL), ssize_t(size));
        return bytes;
    }
    std::string readPacket() {
        const std::string size = read(2);
        // Without the casts a byte over 127 could count as negative. A length of 503 comes as 1
        // and 247, and 1 << 8 | 247 is 503 again.
        return read(size_t(uint8_t(size[0])) << 8 | uint8_t(size[1]));
    }
    // Takes the byte out of the stream, so readPacket would be out of step after it. False means
    // the end, an error or a minute of silence.
    bool awaitByte() {
        char byte = 0;
        return ::read(descriptor, &byte, 1) > 0;
    }
    void hangUpAndWait() {
        ::shutdown(descriptor, SHUT_WR);
        while (awaitByte()) {}
    }
    // The -1 keeps the destructor from closing a number that may belong to another descriptor by
    // then.
    void hangUp() { ::close(std::exchange(descriptor, -1)); }
};

struct RadioWorld : RealWorld {
    const std::string air = makeTemporaryFolder();
    std::shared_ptr<Offer> offer;
    RadioWorld() {
        // The radio has to be current before Offer makes its manager, which is handed none.
        BluetoothRadio::setCurrent(make<SocketRadio>(air, "phone"));
        offer = make<Offer>();
        runUntil([&] { return offer->manager->isAdvertising(); }, 60s);
    }
    ~RadioWorld() { EXPECT_TRUE(NSFileManager::defaultManager().remove(air)); }
    std::string logOnceItEndsWith(const std::string& end) {
        runUntil([&] { return offer->log.ends_with(end); }, 60s);
        return offer->log;
    }
};

TEST(SocketRadio, ADevicesNewerConnectionEndsItsOlderOne) {
    RadioWorld world;
    Caller older, newer, next;
    older.call(world.air);
    older.write("one");
    world.logOnceItEndsWith("one ");
    newer.call(world.air);
    newer.write("two");
    EXPECT_EQ(world.logOnceItEndsWith("two "), "one -watch two ");
    // The replaced connection is closed only now: a second "-watch" before "three" would mean that
    // its end had been taken for the newer one's.
    older.hangUp();
    newer.write("three");
    newer.hangUpAndWait();
    next.call(world.air);
    next.awaitByte();  // the radio has gone on, so the last write and the end wait for one turn
    EXPECT_EQ(world.logOnceItEndsWith("-watch "), "one -watch two three -watch ");
}

struct Ear : NSObject, BluetoothRadioListener {
    std::atomic<int> connections = 0, rooms = 0;
    void radioDidConnect(const std::string&) override { ++connections; }
    void radioHasRoom(const std::string&) override { ++rooms; }
};

/// The link's acknowledgements come from another queue, and may not wait until the main thread has time.
TEST(SocketRadio, ABusyMainThreadHoldsNoPacketBack) {
    RadioWorld world;
    const auto ear = make<Ear>();
    const auto radio = BluetoothRadio::current();
    const auto queue = Queue::serial("ear");
    radio->setListener(BluetoothRadio::Peripheral, ear, queue);
    Caller caller;
    caller.call(world.air);
    ASSERT_TRUE(world.runUntil([&] { return ear->connections == 1; }));
    caller.readPacket();  // the advertisement
    radio->send(BluetoothRadio::Peripheral, "watch", Data("from here"));
    queue->async([&] { radio->send(BluetoothRadio::Peripheral, "watch", Data("from there")); });
    EXPECT_EQ(caller.readPacket(), "from here");  // keeps the main thread busy until it comes
    EXPECT_EQ(caller.readPacket(), "from there");
}

TEST(SocketRadio, WhoReadsLateMissesNothing) {
    RadioWorld world;
    const auto ear = make<Ear>();
    const auto radio = BluetoothRadio::current();
    radio->setListener(BluetoothRadio::Peripheral, ear, Queue::serial("ear"));
    Caller caller;
    caller.call(world.air);
    ASSERT_TRUE(world.runUntil([&] { return ear->connections == 1; }));
    const auto packet = [](int number) { return Data(std::to_string(number) + std::string(500, '.')); };
    int sent = 0, refusals = 0;
    // Each refusal should be followed by one radioHasRoom: after the first, with refusals at 0,
    // rooms must reach 1. When none comes within a second, nothing flows any more, and the room
    // still owed has to come once the caller has read.
    for (; refusals < 200; ++refusals) {  // by then the system's own buffers are full, too
        while (radio->send(BluetoothRadio::Peripheral, "watch", packet(sent))) ++sent;
        if (!world.runUntil([&] { return ear->rooms > refusals; }, 1s)) break;
    }
    EXPECT_LT(refusals, 200);
    caller.readPacket();  // the advertisement
    for (int i = 0; i < sent; ++i) ASSERT_EQ(caller.readPacket(), packet(i).string());
    EXPECT_TRUE(world.runUntil([&] { return ear->rooms > refusals; }));
    radio->send(BluetoothRadio::Peripheral, "watch", Data("bye"));
    radio->disconnect(BluetoothRadio::Peripheral, "watch");
    EXPECT_EQ(caller.readPacket(), "bye");
    EXPECT_FALSE(caller.awaitByte());
}

TEST(SocketRadio, LookingAroundTakesNobodysSocketAwayBeforeItListens) {
    struct Ear : NSObject, BluetoothRadioListener {
        bool heard = false;
        void radioDidHear(const std::string&, const RadioAdvertisement&) override { heard = true; }
    };
    RadioWorld world;
    const Caller early;
    const sockaddr_un address = addressOfSocket(world.air + "/early.radio");  // is tried before the phone's
    // Bound but not listening, a socket refuses connections just like one left behind by a program
    // that has ended. The scanner may not remove it; hearing the phone shows that it has got past
    // this one.
    ASSERT_EQ(::bind(early.descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const auto ear = make<Ear>();
    const auto scanner = make<SocketRadio>(world.air, "scanner");
    scanner->setListener(BluetoothRadio::Central, ear, mainQueue());
    scanner->scan(true);
    ASSERT_TRUE(world.runUntil([&] { return ear->heard; }));
    EXPECT_EQ(::access(address.sun_path, F_OK), 0);
}

TEST(SocketRadio, IsHeardAgainWhenItsSocketWasTakenAway) {
    RadioWorld world;
    // Only the name goes; the phone still listens on a socket nobody can find. The name has to be
    // back by the time post returns, as call tries just once.
    ASSERT_EQ(::unlink((world.air + "/phone.radio").c_str()), 0);
    NSNotificationCenter::defaultCenter().post(somethingLeftTheAir);
    Caller caller;
    caller.call(world.air);
    caller.write("one");
    EXPECT_EQ(world.logOnceItEndsWith("one "), "one ");
}

TEST(SocketRadio, WhoAsksWithoutReadingIsLeft) {
    RadioWorld world;
    Caller caller;
    caller.call(world.air);
    const Data question = att::Writer(att::ExchangeMtuRequest).u16(100);
    const std::string frame = std::string{0, char(question.size())} + question.string();
    // The answers are never read and pile up until the phone ends the connection. Sending then
    // fails, which is ignored, and MSG_NOSIGNAL keeps a signal from ending the test.
    for (int i = 0; i < 100'000; ++i) ::send(caller.descriptor, frame.data(), frame.size(), MSG_NOSIGNAL);
    EXPECT_EQ(world.logOnceItEndsWith("-watch "), "-watch ");
}

TEST(SocketRadio, RestsWhileThereAreNoDescriptors) {
    RadioWorld world;
    Caller caller;
    // The caller has its descriptor already, and the system completes its connection and keeps its
    // packets before the phone accepts. The phone's socket stays ready all the while, so a radio
    // that tried again at once would keep the processor busy for the 500 ms.
    std::optional<NoDescriptors> none(std::in_place);
    caller.call(world.air);
    caller.write("one");
    const std::clock_t before = std::clock();
    world.run(500ms);
    const double busy = double(std::clock() - before) / CLOCKS_PER_SEC;
    none.reset();
    EXPECT_LT(busy, 0.1) << "seconds of processor time";
    EXPECT_EQ(world.logOnceItEndsWith("one "), "one ");
}

}  // namespace
}  // namespace dulm

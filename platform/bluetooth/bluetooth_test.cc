/*
 * Plays a phone's server against a watch's client, through a simulated air or through sockets in a
 * folder, and checks what each side noticed. The server offers its service once the radio is on
 * and advertises once the service is added. The client drives itself from callback to callback:
 * scan, connect, discover, subscribe, write twice, read. Its `read` flag therefore tells a test
 * that the whole chain has worked. Both sides' managers live on serial queues of their own, so a
 * test reaches the server's log and manager through that queue, and the client's progress through
 * atomics.
 */
#include <gtest/gtest.h>

#include "platform/bluetooth/central_manager.h"
#include "platform/bluetooth/peripheral_manager.h"
#include "platform/bluetooth/socket_radio.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

const CBUUID serviceId("675465da-ff3e-c5b7-1266-c58586f77889"), outId("280adb07-4033-40c4-b2c0-8a3c75df4165"),
    inId("07b18b65-9076-4050-a754-21adc1e12422"), readId("1699E0B2-357C-4C98-8007-7A50B5B3E771");

/// Offers three characteristics and notes what happens to them.
struct Server : NSObject, CBPeripheralManagerDelegate {
    std::shared_ptr<CBPeripheralManager> manager;
    std::shared_ptr<CBMutableCharacteristic> out, in, readable;
    std::string log;
    int ready = 0, batches = 0;

    const QueueRef queue = Queue::serial("server");  // where the manager lives

    // False when the manager didn't take the value; it is then the caller's to send again. The
    // call goes through the queue because the manager and `out` are used there by the callbacks.
    bool send(const std::string& value) {
        bool taken = false;
        queue->sync([&] { taken = manager->updateValue(Data(value), out); });
        return taken;
    }
    // Copied on the queue, since callbacks append to the log there while the test runs elsewhere.
    std::string logSoFar() {
        std::string copy;
        queue->sync([&] { copy = log; });
        return copy;
    }
    // Made on its own queue, so that `manager` is set before a callback on that queue can come.
    void start(const std::string& restoreIdentifier = "") {
        queue->sync([&] { manager = make<CBPeripheralManager>(weak(this), queue, restoreIdentifier); });
    }
    void peripheralManagerDidUpdateState(CBPeripheralManager& self) override {
        if (self.state() != CBManagerState::PoweredOn) return void(log += "off ");
        // The restoring callback has filled `out` by now, and its service exists already; adding
        // it again would make a second one.
        if (out) return;  // restored
        out = make<CBMutableCharacteristic>(outId, CBCharacteristicPropertyNotifyEncryptionRequired, 0);
        in = make<CBMutableCharacteristic>(inId, CBCharacteristicPropertyWriteWithoutResponse,
                                           CBAttributePermissionsWriteEncryptionRequired);
        readable = make<CBMutableCharacteristic>(readId, CBCharacteristicPropertyRead, CBAttributePermissionsReadEncryptionRequired);
        auto service = make<CBMutableService>(serviceId, true);
        // The order counts: a restored server tells the three apart by their place in this list
        // alone.
        service->characteristics = {out, in, readable};
        self.addService(service);
    }
    void peripheralManagerWillRestoreState(CBPeripheralManager&, const std::vector<std::shared_ptr<CBMutableService>>& services) override {
        auto& all = services.at(0)->characteristics;
        out = all[0];
        in = all[1];
        readable = all[2];
        // The number is how many centrals are still subscribed, so one watch gives "restored1 ".
        log += "restored" + std::to_string(out->subscribedCentrals.size()) + " ";
    }
    void peripheralManagerDidAddService(CBPeripheralManager& self, const std::shared_ptr<CBMutableService>&, const NSError&) override {
        // Advertised only now, so that a client which connects at once finds the service in place.
        self.startAdvertising("Phone", {serviceId});
    }
    void peripheralManagerDidReceiveWriteRequests(CBPeripheralManager& self,
                                                  const std::vector<std::shared_ptr<CBATTRequest>>& requests) override {
        ++batches;
        for (auto& request : requests) log += request->value.string() + " ";
        // One answer, to the first request, stands for the whole batch.
        self.respondToRequest(requests[0], CBATTError::Success);
    }
    void peripheralManagerDidReceiveReadRequest(CBPeripheralManager& self, const std::shared_ptr<CBATTRequest>& request) override {
        // A single byte of value 1, which the client compares with; the length is given
        // explicitly.
        request->value = Data(std::string("\1", 1));
        self.respondToRequest(request, request->offset ? CBATTError::InvalidOffset : CBATTError::Success);
    }
    void centralDidSubscribeToCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                             const std::shared_ptr<CBMutableCharacteristic>&) override {
        log += "+ ";
    }
    void centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                 const std::shared_ptr<CBMutableCharacteristic>&) override {
        log += "- ";
    }
    void peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager&) override { ++ready; }
};

/// Finds the server, subscribes, writes and reads.
struct Client : NSObject, CBCentralManagerDelegate, CBPeripheralDelegate {
    std::shared_ptr<CBCentralManager> manager;
    std::shared_ptr<CBPeripheral> peripheral;
    // Filled on the client's queue without a lock. `count` goes up after the value is in, so it
    // never runs ahead of the list.
    std::vector<std::string> got;  // others may read as many as `count` says, while no more come
    std::atomic<int> count = 0;
    std::atomic<bool> read = false, gone = false;

    void start() {
        const QueueRef queue = Queue::serial("client");
        queue->sync([&] { manager = make<CBCentralManager>(weak(this), queue); });
    }
    void centralManagerDidUpdateState(CBCentralManager& self) override { self.scanForPeripherals({serviceId}); }
    void centralManagerDidDiscoverPeripheral(CBCentralManager& self, const std::shared_ptr<CBPeripheral>& found,
                                             const CBAdvertisement& heard) override {
        EXPECT_EQ(heard.localName, "Phone");
        self.stopScan();
        // Kept because characteristic() looks through its services later.
        peripheral = found;
        self.connectPeripheral(found);
    }
    void centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& found) override {
        // Set before the first question, since answers are told to the delegate only.
        found->delegate = weak(this);
        found->discoverServices({serviceId});
    }
    void centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) override {
        gone = true;
    }
    void peripheralDidDiscoverServices(CBPeripheral& self, const NSError&) override { self.discoverCharacteristics(self.services.at(0)); }
    // Null when there is no such characteristic. It looks in the first service alone, which must
    // have been discovered.
    std::shared_ptr<CBCharacteristic> characteristic(const CBUUID& uuid) {
        for (auto& one : peripheral->services.at(0)->characteristics)
            if (one->uuid == uuid) return one;
        return nullptr;
    }
    void peripheralDidDiscoverCharacteristics(CBPeripheral& self, const std::shared_ptr<CBService>&, const NSError&) override {
        self.setNotifyValue(true, characteristic(outId));
    }
    void peripheralDidUpdateNotificationState(CBPeripheral& self, const std::shared_ptr<CBCharacteristic>& changed,
                                              const NSError& error) override {
        EXPECT_FALSE(error);
        EXPECT_TRUE(changed->isNotifying);
        // The writes wait for no answer but leave in order before the read, so the read's answer
        // comes back after both were sent.
        self.writeValue(Data(std::string("one")), characteristic(inId), false);
        self.writeValue(Data(std::string("two")), characteristic(inId), false);
        self.readValue(characteristic(readId));
    }
    void peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& changed, const NSError& error) override {
        EXPECT_FALSE(error);
        if (changed->uuid == readId) {
            // Any other value leaves this false, and a test waiting for it fails.
            read = changed->value == Data(std::string("\1", 1));
        } else {
            got.push_back(changed->value.string());
            ++count;
        }
    }
};

/// Its one client is made before this returns, and ends with it.
std::unique_ptr<Process> launchWatch(Engine& engine, const std::function<std::shared_ptr<BluetoothRadio>()>& makeRadio) {
    auto watch = Process::launch(engine, "watch", [] {});
    watch->main->sync([&] {
        // Must come before the client starts: a central manager takes the current radio when it is
        // made and keeps it.
        BluetoothRadio::setCurrent(makeRadio());
        shared<Client>().start();
    });
    return watch;
}

Client& clientIn(Process& watch) { return watch.shared<Client>(); }

TEST(Bluetooth, TwoDevicesMeetExchangeAndPart) {
    SimulatedWorld world;
    auto air = make<MemoryAir>();
    BluetoothRadio::setCurrent(air->radio("phone"));
    auto server = make<Server>();
    server->start();
    const auto watch = launchWatch(world.engine, [&] { return air->radio("watch"); });
    Client& client = clientIn(*watch);
    EXPECT_TRUE(world.runUntil([&] { return client.read.load(); }));
    // Time for anything surplus to arrive, so that the log below shows exactly one subscription
    // and two writes.
    world.run(1s);
    EXPECT_EQ(server->logSoFar(), "+ one two ");

    // Sends until one is refused. With room for 3, "0", "1" and "2" are taken and "3" is refused;
    // `sent` is then 3 and the last value to arrive is "2", hence the `sent - 1` below.
    int sent = 0;
    while (server->send(std::to_string(sent))) ++sent;
    EXPECT_EQ(sent, int(air->room));
    world.run(1s);
    EXPECT_EQ(client.count, sent);
    EXPECT_EQ(client.got.back(), std::to_string(sent - 1));
    // One refusal earns one call that there is room again, not one for each value that left.
    EXPECT_EQ(server->ready, 1);

    // Losing reach must be noticed at both ends: the client hears of the disconnection, the server
    // of a lost subscriber.
    air->setReachable("watch", false);
    world.run(1s);
    EXPECT_TRUE(client.gone);
    EXPECT_EQ(server->logSoFar(), "+ one two - ");
}

TEST(Bluetooth, TheSystemKeepsServicesAndSubscribersOfAProgramThatIsAway) {
    Simulation engine;
    // Declared outside the block, so that the air and the watch live on while the first phone
    // process ends.
    auto air = std::make_unique<std::shared_ptr<MemoryAir>>();
    std::unique_ptr<Process> watch;
    {
        Process phone(engine, "phone");
        *air = make<MemoryAir>();
        BluetoothRadio::setCurrent((*air)->radio("phone"));
        auto server = make<Server>();
        server->start("restore me");
        watch = launchWatch(engine, [&] { return (*air)->radio("watch"); });
        phone.run(5s);
        // The client subscribes before it reads, so a subscription exists when the phone goes
        // away.
        EXPECT_TRUE(clientIn(*watch).read);
    }
    Process phone(engine, "phone");
    BluetoothRadio::setCurrent((*air)->radio("phone"));
    auto server = make<Server>();
    // The same identifier as before; it is what ties this server to the services of the first.
    server->start("restore me");
    phone.run(1s);
    // No "+ " follows: the watch hasn't subscribed again, its old subscription was carried over.
    EXPECT_EQ(server->logSoFar(), "restored1 ");
    EXPECT_TRUE(server->send("again"));
    phone.run(1s);
    // The first server sent no values, so this one is all the client has ever got.
    EXPECT_EQ(clientIn(*watch).count, 1);
    // Ends the watch while the second phone still exists; left to the end of the scope, it would
    // go after the phone.
    watch = nullptr;
}

TEST(Bluetooth, AProgramThatStartsAgainLooksAroundAgain) {
    SimulatedWorld world;
    auto air = make<MemoryAir>();
    BluetoothRadio::setCurrent(air->radio("phone"));
    auto server = make<Server>();
    server->start();
    // Out of reach before the watch starts, so that its first life scans in vain.
    air->setReachable("phone", false);
    const auto radio = [&] { return air->radio("watch"); };
    auto watch = launchWatch(world.engine, radio);
    world.run(1s);
    watch->kill();
    watch = nullptr;
    air->setReachable("phone", true);
    // The same name on the same air: a scan left over from the first life must not keep this one
    // from finding the phone.
    watch = launchWatch(world.engine, radio);
    EXPECT_TRUE(world.runUntil([&] { return clientIn(*watch).read.load(); }));
}

TEST(Bluetooth, WorksOverLocalSockets) {
    RealWorld world;
    const std::string folder = makeTemporaryFolder();
    BluetoothRadio::setCurrent(make<SocketRadio>(folder, "phone"));
    auto server = make<Server>();
    server->start();
    auto watch = launchWatch(world.engine, [&] { return make<SocketRadio>(folder, "watch"); });
    Client& client = clientIn(*watch);
    EXPECT_TRUE(world.runUntil([&] { return client.read.load(); }));
    constexpr int values = 2000;
    // A refused value isn't counted and goes again after a moment. If one of the 2000 got lost on
    // the way, `count` would stay short and the wait below would fail.
    for (int sent = 0; sent < values;) {
        if (server->send(std::string(150, 'x')))
            ++sent;
        else
            world.run(1ms);
    }
    EXPECT_TRUE(world.runUntil([&] { return client.count == values; }));
    BluetoothRadio::setCurrent(nullptr);
    watch = nullptr;
    // The server must notice by itself that the watch has gone, by way of its sockets.
    EXPECT_TRUE(world.runUntil([&] { return server->logSoFar().ends_with("- "); }));
    // Let go on the queue it lives on, and before the folder is removed.
    server->queue->sync([&] { server->manager = nullptr; });
    EXPECT_TRUE(NSFileManager::defaultManager().remove(folder));
}

TEST(Bluetooth, AnAdvertisementArrivesWholeOverLocalSockets) {
    struct Scanner : NSObject, CBCentralManagerDelegate {
        std::optional<CBAdvertisement> heard;
        void centralManagerDidUpdateState(CBCentralManager& manager) override { manager.scanForPeripherals({}); }
        void centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&,
                                                 const CBAdvertisement& a) override {
            heard = a;
        }
    };
    RealWorld world;
    const std::string folder = NSFileManager::defaultManager().temporaryFolder();
    // A file that looks like a radio's by its ending but belongs to none, with a very long name;
    // the scanner has to find the beacon in spite of it.
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data("nobody's"), folder + "/" + std::string(200, 'a') + ".radio"));
    // A zero byte, a line break and two punctuation marks, to show that bytes arrive unaltered.
    // Without the length the string would end at the zero.
    const Data bytes(std::string("\0\n=:", 4));
    const auto beacon = make<SocketRadio>(folder, "beacon");
    beacon->advertise({"Beacon", {"FEAA"}, bytes, {{"FEAA", bytes}}, -83});
    BluetoothRadio::setCurrent(make<SocketRadio>(folder, "phone"));
    const auto scanner = make<Scanner>();
    const auto manager = make<CBCentralManager>(scanner, mainQueue());
    ASSERT_TRUE(world.runUntil([&] { return scanner->heard.has_value(); }));
    // Advertised in capitals and still equal, because CBUUID turns letters to lower case.
    EXPECT_EQ(scanner->heard->serviceUUIDs, std::vector<CBUUID>{"feaa"});
    EXPECT_EQ(scanner->heard->manufacturerData, bytes);
    EXPECT_EQ(scanner->heard->serviceData["feaa"], bytes);
    EXPECT_EQ(scanner->heard->RSSI, -83);
}

}  // namespace
}  // namespace dulm

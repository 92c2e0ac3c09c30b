#include <gtest/gtest.h>

#include "messages/link/rpc_request.proto.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wearable_service.h"
#include "watch_simulator/watch.h"

namespace dulm {
namespace {

std::shared_ptr<BFZMessage> call(int number, size_t size) {
    auto message = make<BFZMessage>();
    message->rpcRequest()->setAction(std::to_string(number));
    message->rpcRequest()->setData_p(Data(std::string(size, char('a' + number % 26))));
    return message;
}

/// Keeps what arrives at the phone.
struct Inbox : NSObject, BXRMessageTransport {
    std::vector<int> numbers;
    void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& source) override {
        EXPECT_EQ(source, "watch");
        numbers.push_back(std::stoi(message->rpcRequest()->action()));
    }
    void messageTransportMessageWriterDidChange(const std::shared_ptr<BXRMessageWriter>&, const std::string&) override {}
};

/// A phone and a simulated watch in one simulated world.
struct LinkWorld : SimulatedWorld {
    std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    std::shared_ptr<Inbox> inbox = make<Inbox>();
    std::unique_ptr<Process> watchProcess;
    std::shared_ptr<watch::Watch> watch;
    std::vector<int> atWatch;
    int openings = 0;

    explicit LinkWorld(uint64_t seed) : SimulatedWorld(seed) {
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        auto& service = BXRWearableService::sharedInstance();
        service.makeServices = [this](auto&) { return BXRLinkServices{.rpcTransport = inbox}; };
        service.initializeIfNecessary();
        watchProcess = Process::launch(engine, "watch", [this] {
            BluetoothRadio::setCurrent(air->radio("watch-radio"));
            watch = make<watch::Watch>("watch");
            watch->onIntroduced = [this](auto&) { ++openings; };
            watch->onMessage = [this](auto& message) { atWatch.push_back(std::stoi(message->rpcRequest()->action())); };
            watch->start();
        });
    }
    ~LinkWorld() {
        watchProcess->main->sync([this] { watch = nullptr; });
        watchProcess = nullptr;
    }
    bool connected() { return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected; }
};

TEST(Link, OpensAndCarriesMessagesBothWays) {
    LinkWorld world(1);
    world.run(5s);
    ASSERT_TRUE(world.connected());
    ASSERT_TRUE(world.watch->isIntroduced());
    for (int i = 0; i < 30; ++i) {
        BXRWearableService::sharedInstance().queueWriter()->writeMessage(call(i, size_t(i) * 300), 4, BXRMessageTypeRpc);
        world.watch->send(call(i, size_t(i) * 300));
    }
    world.run(60s);
    std::vector<int> all(30);
    for (int i = 0; i < 30; ++i) all[size_t(i)] = i;
    EXPECT_EQ(world.atWatch, all);
    EXPECT_EQ(world.inbox->numbers, all);
    EXPECT_EQ(world.openings, 1);
}

}  // namespace
}  // namespace dulm

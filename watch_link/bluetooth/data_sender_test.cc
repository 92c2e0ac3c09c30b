/*
 * Tests the data sender beneath a real output stream, with a radio that records packets and a
 * world whose clock the test moves. The helpers play the watch's part on the Bluetooth queue: one
 * opens the link, the other answers packets. Running the world lets queued work and time-outs
 * happen between the steps.
 */
#include "watch_link/bluetooth/data_sender.h"

#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/transport/output_stream.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

/// Keeps what would go to the watch.
struct Radio : NSObject, BXRController {
    std::vector<std::string> sent;
    // Each packet is taken, so a repeat in these tests comes from an answer or a time-out, never
    // from a refusal.
    bool sendData(const Data& packet) override { return sent.push_back(packet.string()), true; }
    void sendAllData(const std::vector<Data>& packets) override {
        for (auto& packet : packets) sendData(packet);
    }
    void clearState() override {}
    void setDataSenderDelegate(std::weak_ptr<BXEDataSenderDelegate>) override {}
    void startAdvertising(const std::vector<std::string>&) override {}
    void stopAdvertising() override {}
    void shutdown() override {}
    void sendAckForPacketId(int32_t) override {}
    void sendNackForPacketId(int32_t) override {}
    void clearDataQueue() override {}
    void sendReconnectSignal() override {}
};

struct DataSenderTest : testing::Test {
    // Declared first, so it is built before the objects below and outlives them.
    SimulatedWorld world;
    std::shared_ptr<RecordedLog> log = RecordedLog::install();
    std::shared_ptr<Radio> radio = make<Radio>();
    std::shared_ptr<BXRDataSender> sender = make<BXRDataSender>(radio);
    std::shared_ptr<BXRBTLEOutputStream> stream = make<BXRBTLEOutputStream>(sender);

    void watchOpensLink() {
        BXRWearableService::dispatchSyncToBluetoothQueue([this] {
            BXRWearableService::sharedInstance().setConnecting();
            sender->setupWithMaxWriteLength(10);
        });
    }
    void watchAnswers(bool positive, int32_t id) {
        BXRWearableService::dispatchSyncToBluetoothQueue([=, this] { sender->processReceivedAck(positive, id); });
    }
    /// The ids of the packets since the last call.
    std::vector<int> taken() {
        std::vector<int> ids;
        // Reading the ids also empties the record, so each check sees just what was sent since the
        // one before.
        for (auto& packet : std::exchange(radio->sent, {})) ids.push_back(uint8_t(packet.at(2)));
        return ids;
    }
};

TEST_F(DataSenderTest, RepeatsFromTheFirstMissingPacketOn) {
    watchOpensLink();
    // Lets the main queue pass on the payload size; until then the sender refuses everything.
    world.run(1ms);
    EXPECT_TRUE(stream->write(Data(std::string(40, 'x')), true));
    // Packet 0 carries the four bytes of the length, and packets 1 to 4 carry the 40 bytes in
    // tens.
    EXPECT_EQ(taken(), (std::vector<int>{0, 1, 2, 3, 4}));
    // Asking for 2 also confirms 0 and 1.
    watchAnswers(false, 2);
    EXPECT_EQ(taken(), (std::vector<int>{2, 3, 4}));
    watchAnswers(true, 1);  // of one that has been confirmed since
    watchAnswers(true, 3);
    // Just long enough for one time-out after the last answer, which repeats the one packet left.
    world.run(2s);
    EXPECT_EQ(taken(), (std::vector<int>{4}));
    watchAnswers(true, 4);
    world.run(60s);
    EXPECT_TRUE(taken().empty());
}

TEST_F(DataSenderTest, WhatWasMeantForAnEarlierOpeningNeverTravelsOnTheNext) {
    watchOpensLink();
    world.run(1ms);
    EXPECT_FALSE(stream->write(Data(std::string(1000, 'x')), true));
    // The message needs 1 + 100 packets, but the window closes after 20, so write() reports that
    // it isn't through.
    EXPECT_EQ(taken().size(), 20u);
    watchOpensLink();
    EXPECT_FALSE(stream->write(Data("more"), true));  // the main queue doesn't know of the new opening yet
    world.run(1ms);
    // The 81 packets still to come belong to a message whose start was lost with the old link, so
    // none may follow here.
    EXPECT_TRUE(taken().empty());
    EXPECT_TRUE(stream->write(Data("hello"), true));
    // The numbering starts at 0 again, with the length 5 in four bytes and then the text. The
    // explicit sizes, 3 + 4 and 3 + 5, keep the zero bytes from ending the strings.
    EXPECT_EQ(radio->sent, (std::vector<std::string>{std::string("\0\0\0\0\0\0\5", 7), std::string("\0\0\1hello", 8)}));
}

}  // namespace
}  // namespace dulm

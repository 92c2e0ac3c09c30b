/*
 * Drives the queue writer against a stream that says yes a set number of times, and reads the
 * order of sending from the queue ids of the recorded pieces. The tests call okToSendMoreData()
 * themselves, since the stream ignores its delegate. Cutting, digests and the version check of the
 * handshake are tested along the way.
 */
#include "watch_link/transport/queue_writer.h"

#include <gtest/gtest.h>

#include "messages/link/rpc_request.proto.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

/// Takes as many frames as it is told to; the one after them is kept, and answered with "wait".
struct Stream : NSObject, BXROutputStreamProtocol {
    int room = 1000;
    std::vector<std::shared_ptr<BFZMessagePiece>> pieces;
    bool write(const Data& data, bool includeLength) override {
        EXPECT_TRUE(includeLength);
        pieces.push_back(parseFromData<BFZMessagePiece>(data));
        // With room 1 the first frame gets a yes and the second a no, but both are recorded: a
        // refused frame is held, not lost.
        return --room >= 0;
    }
    void setWriteCompletionDelegate(std::weak_ptr<BXEWriteCompletionDelegate>) override {}
    /// The queue ids of what was written since the last call.
    std::string taken() {
        std::string ids;
        for (auto& piece : pieces) ids += std::to_string(piece->queueId());
        pieces.clear();
        return ids;
    }
};

std::shared_ptr<BFZMessage> message(const std::string& name, size_t size = 0) {
    auto made = make<BFZMessage>();
    made->rpcRequest()->setAction(name);
    // The name and the fields add some bytes to the size, so 2500 makes a message of three pieces
    // with a last one above 500 bytes.
    made->rpcRequest()->setData_p(Data(std::string(size, 'x')));
    return made;
}

struct QueueWriterTest : testing::Test {
    SimulatedWorld world;
    std::shared_ptr<Stream> stream = make<Stream>();
    std::vector<std::string> sent;
    std::shared_ptr<BXRQueueWriter> writer = make<BXRQueueWriter>(stream, [this](auto& digest) { sent.push_back(digest); });
    /// The queue id is the message type, so that `taken` shows the order.
    void write(int type, size_t size = 0) { writer->writeMessage(message("m" + std::to_string(type), size), type, type); }
};

TEST_F(QueueWriterTest, CutsMessagesIntoPieces) {
    auto large = message("large", 2500);
    const auto pieces = segmentedMessagePiecesWithSize(*large, 1000, 4);
    ASSERT_EQ(pieces.size(), 3u);
    EXPECT_EQ(pieces[2]->currentPiece(), 3);
    EXPECT_EQ(pieces[0]->totalPieces(), 3);
    EXPECT_EQ(pieces[1]->payload().size(), 1000u);
    EXPECT_EQ(pieces[0]->digest().size(), 27u);
    std::string joined;
    for (auto& piece : pieces) joined += piece->payload().view();
    EXPECT_EQ(Data(joined), large->data());
    EXPECT_EQ(BXRUtil::computeDigest(Data()), "2jmj7l5rSw0yVb_vlWAYkK_YBwk");
    // The length is given because the text contains a zero byte, which would end it early.
    EXPECT_EQ(BXRUtil::toIPAddressStringFromData(Data(std::string("\xc0\xa8\x00\x01", 4))), "192.168.0.1");
}

TEST_F(QueueWriterTest, UrgentGroupsGoFirstAndEqualsTakeTurns) {
    write(6, 2500);
    write(2, 1500);
    write(3, 1500);
    write(5);
    write(1);
    EXPECT_EQ(stream->taken(), "");  // nothing leaves before the stream has said yes
    writer->okToSendMoreData();
    // The signal leads, then 2 and 3 alternate with two pieces each. The asset follows with three,
    // and by then the proxy has been passed over only 7 times, so it comes last.
    EXPECT_EQ(stream->taken(),
              "1232366"
              "65");
    EXPECT_EQ(sent.size(), 5u);
}

TEST_F(QueueWriterTest, WhoWaitsBehindOthersHasEveryTenthPiece) {
    for (int type : {3, 5, 6}) write(type, 40'500);
    write(1, 10'500);
    writer->okToSendMoreData();
    // Signals count for nobody, so the count starts with the first 3. After nine of them 5 and 6
    // are both due: 5 wins as the lower group, and 6 follows. Eight more 3s later 5 is due again.
    EXPECT_EQ(stream->taken().substr(0, 40), std::string(11, '1') + "333333333" + "5633333333" + "5633333333");
}

TEST_F(QueueWriterTest, AHeldPieceGoesOutOnce) {
    writer->okToSendMoreData();
    stream->room = 1;
    write(2, 2500);
    EXPECT_EQ(stream->taken(), "22");  // the second is held
    auto hello = make<BFZMessage>();
    hello->connect()->setNodeId("phone");
    stream->room = 1;
    writer->writeMessage(hello, 1, BXRMessageTypeHandshake);  // past the queues; its yes says that the held piece has gone
    stream->room = 10;
    writer->okToSendMoreData();
    // The 1 is the handshake, the 2 the third piece; the held second one is not repeated. Only the
    // message of type 2 is reported as sent.
    EXPECT_EQ(stream->taken(), "12");
    EXPECT_EQ(sent.size(), 1u);
}

TEST_F(QueueWriterTest, AClosedProxyStreamTakesBackWhatHasNotBegun) {
    writer->okToSendMoreData();
    stream->room = 0;
    // The changing room gives each message its own name. Otherwise both messages of stream 7 would
    // share a digest, and the last would be kept as part of the one under way.
    for (int id : {7, 8, 7}) writer->writeMessage(message("proxy " + std::to_string(stream->room--), size_t(id) * 200), id, 5, id, 3);
    EXPECT_EQ(stream->taken(), "7");
    writer->clearQueuesForProxyStreamId(7);
    stream->room = 100;
    writer->okToSendMoreData();
    EXPECT_EQ(stream->taken(), "788");  // the message under way is sent to its end
}

TEST_F(QueueWriterTest, AMessageThatIsTooLargeIsDroppedAndWhoWaitsForItGoesOn) {
    writer->okToSendMoreData();
    // The fields around the data lift it above 10,000,000 bytes, and so above 10,000 pieces.
    write(2, 10'000'000);
    write(2);
    EXPECT_EQ(stream->taken(), "2");
    EXPECT_EQ(sent, (std::vector{digest(*message("m2", 10'000'000)), digest(*message("m2"))}));
}

TEST_F(QueueWriterTest, IsFullFromTenThousandPiecesOn) {
    for (int i = 0; i < 99; ++i) write(5, 100 * 1000 - 100);
    // The 100 bytes left off make room for the fields: 99 messages of 100 pieces and this one of
    // 99 make 9999, one short of full.
    write(5, 99 * 1000 - 100);
    EXPECT_FALSE(writer->isQueueCapacityReached());
    write(5);
    EXPECT_TRUE(writer->isQueueCapacityReached());
    writer->onPeerDisconnected();
    EXPECT_FALSE(writer->isQueueCapacityReached());
}

TEST(Handshake, Versions) {
    struct Case {
        int32_t version, minimum;
        bool compatible;
    };
    // The expectations at the edges: with version 2 a minimum of 1 passes and 2 fails; with
    // minimum 0, version -1 passes and 0 fails.
    for (auto& one : {Case{1, 1, true}, {2, 1, true}, {2, 2, false}, {0, 0, false}, {-1, 0, true}, {1, -1, false}})
        EXPECT_EQ(BXRHandshakeReceiver::checkVersionCompatibility(one.version, one.minimum), one.compatible)
            << one.version << " " << one.minimum;
}

}  // namespace
}  // namespace dulm

/*
 * Checks that reading goes on across blocks, an empty one included, that seeking is held within
 * the stream, and that a monitor reports what was read on the queue it was made on. The monitor's
 * test turns a simulated world by hand, so reports that were posted arrive only during world.run.
 */
#include <gmock/gmock.h>

#include "fetcher/mime/gather_input_stream.h"
#include "fetcher/mime/read_monitor_input_stream.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

std::string readFrom(NSInputStream& stream, size_t atMost) {
    std::string bytes(atMost, '?');
    bytes.resize(size_t(std::max<int64_t>(stream.read(bytes.data(), atMost), 0)));
    return bytes;
}

TEST(GatherInputStream, ReadsBlocksAsOne) {
    auto stream = make<BVKGatherInputStream>(std::vector<Data>{Data(std::string("ab")), Data(), Data(std::string("cde"))});
    stream->open();
    EXPECT_EQ(readFrom(*stream, 4), "abcd");
    EXPECT_EQ(readFrom(*stream, 0), "");
    EXPECT_EQ(stream->streamStatus(), BVKGatherInputStream::Open);
    EXPECT_EQ(readFrom(*stream, 4), "e");
    EXPECT_EQ(stream->streamStatus(), BVKGatherInputStream::AtEnd);
    EXPECT_EQ(readFrom(*stream, 4), "");
    // The blocks hold 2, 0 and 3 bytes: 2 falls just behind the empty one, 7 is held to the length
    // 5, and -3 to 0.
    struct {
        int64_t to, offset;
        const char* rest;
    } const seeks[]{{2, 2, "cde"}, {3, 3, "de"}, {7, 5, ""}, {-3, 0, "abcde"}};
    for (auto& seek : seeks) {
        stream->setAbsoluteOffset(seek.to);
        EXPECT_EQ(stream->absoluteOffset(), seek.offset);
        EXPECT_EQ(readFrom(*stream, 9), seek.rest);
    }
}

TEST(ReadMonitorInputStream, ReportsWhereItWasMade) {
    SimulatedWorld world;
    std::string heard;
    const auto monitor = [&heard](const QueueRef& home) {
        return make<BVKReadMonitorInputStream>(NSInputStream::fromData(Data(std::string("abcdef"))), [&heard, home](auto&, auto bytes) {
            livesOn(home);
            heard += std::string(bytes) + "|";
        });
    };
    std::shared_ptr<NSInputStream> stream = monitor(mainQueue());
    stream->open();
    EXPECT_EQ(readFrom(*stream, 2), "ab");
    EXPECT_EQ(heard, "ab|");  // at once
    const QueueRef other = Queue::serial("other");
    // Read away from the main queue, so the report has to travel back to it and isn't heard until
    // the world has run.
    other->async([&] { readFrom(*stream, 4); });
    world.run(1s);
    EXPECT_EQ(heard, "ab|cdef|");
    // The end of the stream brings no report: no empty entry turns up in what was heard.
    EXPECT_EQ(readFrom(*stream, 2), "");

    // Made on the other queue this time, which makes that queue its home though the reading is
    // done from here.
    other->async([&] { stream = monitor(other); });
    world.run(1s);
    stream->open();
    readFrom(*stream, 3);
    world.run(1s);
    EXPECT_EQ(heard, "ab|cdef|abc|");
}

}  // namespace
}  // namespace dulm

/*
 * Runs streams with bytes, without any and without a file through a simulated run loop, and
 * compares the events heard, written as numbers, with the bytes read at each.
 */
#include "platform/storage/scheduled_input_stream.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {

TEST(ScheduledInputStream, TellsOfBytesUntilTheEndOrAnError) {
    SimulatedWorld world;
    // Three bytes are read at a time: "abcde" gives "abc", then "de", and then 16 for the end.
    const std::pair<std::shared_ptr<NSInputStream>, std::string> cases[] = {
        {NSInputStream::fromData(Data(std::string("abcde"))), "1 2:abc 2:de 16 "},
        {NSInputStream::fromData(Data()), "1 16 "},
        {NSInputStream::fromFile("/no/such/file"), "8 "}};
    for (const auto& [source, expected] : cases) {
        std::string heard;
        const auto stream = make<ScheduledInputStream>(source, [&](NSInputStream& self, NSStreamEvent event) {
            char bytes[3];
            heard += std::to_string(event);
            if (event == NSStreamEventHasBytesAvailable) heard += ":" + std::string(bytes, size_t(self.read(bytes, sizeof bytes)));
            heard += " ";
        });
        stream->open();
        // Opening itself calls no handler; the events need a turn of the loop.
        EXPECT_EQ(heard, "");
        world.run(1s);
        EXPECT_EQ(heard, expected);
    }
}

}  // namespace dulm

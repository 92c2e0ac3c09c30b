/*
 * Checks that equal seeds give equal ports, within the range and seldom repeated.
 */
#include "net/quic/port_suggester.h"

#include <gmock/gmock.h>

namespace net {

TEST(QuicPortSuggester, TakesTheSamePortsForTheSameSeed) {
    QuicPortSuggester first(2026), second(2026);
    std::set<int> ports;
    for (int i = 0; i < 100; ++i) {
        const int port = first.Suggest(1024, 65535);
        EXPECT_THAT(port, testing::AllOf(testing::Ge(1024), testing::Le(65535)));
        EXPECT_EQ(second.Suggest(1024, 65535), port);
        ports.insert(port);
    }
    EXPECT_GT(ports.size(), 95u);
    // A range of one port leaves a remainder of 0, and 5 + 0 is 5.
    EXPECT_EQ(QuicPortSuggester(7).Suggest(5, 5), 5);
}

}  // namespace net

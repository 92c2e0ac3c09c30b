#include "net/spdy/spdy_protocol.h"

#include <gtest/gtest.h>

#include "net/runtime/logging.h"

namespace net {
namespace {

using Rst = SpdyRstStreamStatus;
using GoAway = SpdyGoAwayStatus;

std::vector<std::string> complaints;

/// What `call` gives, and what it logs.
template <class Call>
std::pair<int, std::string> Logged(Call call) {
    complaints.clear();
    SetLogListener([](const std::string& text) { complaints.push_back(text); });
    const int result = int(call());
    SetLogListener(nullptr);
    return {result, complaints.empty() ? "" : complaints[0]};
}

TEST(SpdyProtocol, StatusesChangeWithTheVersion) {
    using Result = std::pair<int, std::string>;
    EXPECT_EQ(SpdyProtocol::SerializeRstStreamStatus(HTTP2, Rst::INVALID_STREAM), 5);
    EXPECT_EQ(SpdyProtocol::SerializeRstStreamStatus(SPDY3, Rst::INVALID_STREAM), 2);
    EXPECT_EQ(SpdyProtocol::ParseRstStreamStatus(HTTP2, 13), Rst::HTTP_1_1_REQUIRED);
    EXPECT_EQ(Logged([] { return SpdyProtocol::ParseRstStreamStatus(HTTP2, 9); }), Result(1, "Invalid RST_STREAM status 9"));
    EXPECT_EQ(Logged([] { return SpdyProtocol::SerializeRstStreamStatus(HTTP2, Rst::STREAM_IN_USE); }),
              Result(-1, "Unhandled RST_STREAM status 8"));
    EXPECT_TRUE(SpdyProtocol::IsValidRstStreamStatus(SPDY2, 11) && !SpdyProtocol::IsValidRstStreamStatus(SPDY2, 12));
    EXPECT_TRUE(SpdyProtocol::IsValidRstStreamStatus(HTTP2, 13) && !SpdyProtocol::IsValidRstStreamStatus(HTTP2, 0));

    EXPECT_EQ(SpdyProtocol::SerializeGoAwayStatus(SPDY3, GoAway::INTERNAL_ERROR), 1);
    EXPECT_EQ(SpdyProtocol::SerializeGoAwayStatus(HTTP2, GoAway::HTTP_1_1_REQUIRED), 13);
    EXPECT_FALSE(SpdyProtocol::IsValidGoAwayStatus(SPDY3, 2));
}

TEST(SpdyProtocol, FrameTypesAndSettingsChangeWithTheVersion) {
    using Result = std::pair<int, std::string>;
    EXPECT_EQ(SpdyProtocol::ParseFrameType(SPDY3, 8), SpdyFrameType::HEADERS);
    EXPECT_EQ(SpdyProtocol::ParseFrameType(HTTP2, 8), SpdyFrameType::WINDOW_UPDATE);
    EXPECT_TRUE(SpdyProtocol::IsValidFrameType(SPDY3, 5));
    EXPECT_EQ(Logged([] { return SpdyProtocol::ParseFrameType(SPDY3, 5); }), Result(0, "Unhandled frame type 5"));
    EXPECT_EQ(Logged([] { return SpdyProtocol::SerializeFrameType(SPDY3, SpdyFrameType::PRIORITY); }),
              Result(-1, "Serializing unhandled frame type 13"));
    EXPECT_EQ(Logged([] { return SpdyProtocol::ParseFrameType(SpdyMajorVersion(5), 1); }), Result(0, "Unhandled SPDY version 5"));
    EXPECT_FALSE(SpdyProtocol::IsValidSettingId(SPDY3, 8) || SpdyProtocol::IsValidSettingId(HTTP2, 7));
    EXPECT_EQ(SpdyProtocol::ParseSettingId(HTTP2, 4), SpdySettingsId::INITIAL_WINDOW_SIZE);

    EXPECT_EQ(SpdySettingWireId::Make(0x02, 0x030201).Serialize(SPDY2), 0x01020302u);
    EXPECT_EQ(SpdySettingWireId::Make(0x02, 0x030201).Serialize(SPDY3), 0x02030201u);
    EXPECT_EQ(SpdySettingWireId::Parse(SPDY2, 0x01020302).id, 0x030201u);
}

TEST(SpdyProtocol, PrioritiesAndVersions) {
    EXPECT_EQ(PriorityToHttp2Weight(0), 255);
    EXPECT_EQ(PriorityToHttp2Weight(3), 146);
    EXPECT_EQ(PriorityToHttp2Weight(7), 0);
    for (int priority = 0; priority < 8; ++priority) EXPECT_EQ(Http2WeightToPriority(PriorityToHttp2Weight(priority)), priority);
    EXPECT_EQ(Http2WeightToPriority(36), 6);
    const int versions[] = {2, 3, 3, 4, 2, 2, 2, 4, 2};
    for (int i = 0; i < 9; ++i) EXPECT_EQ(SpdyVersionForNextProtocol(100 + i), versions[i]) << i;
}

}  // namespace
}  // namespace net

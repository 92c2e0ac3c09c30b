/*
 * Checks the values and rules that the QUIC code builds on: bit rates, tags, version and error
 * names, and the agreement on connection settings. Several config tests start from ServerHello, an
 * acceptable answer, and alter it to provoke one particular outcome. Most configs here read it as
 * a client would, and one takes it as a server.
 */
#include "net/quic/protocol/quic_protocol.h"

#include <gtest/gtest.h>

#include "net/quic/protocol/quic_config.h"

namespace net {

using namespace std::literals;

TEST(QuicValues, MeasureWithoutDividingByZero) {
    const QuicBitRate rate = QuicBitRate::FromBytesAndSpan(1250000, 1s);
    EXPECT_EQ(rate.ToBitsPerSecond(), 10000000);
    EXPECT_EQ(rate.ToBytesPerPeriod(100ms), 125000);
    // 1250 bytes are 10000 bits, and at 10000000 bits per second these take 1000 microseconds.
    EXPECT_EQ(rate.TransferTime(1250), QuicTimeDelta(1ms));
    EXPECT_EQ(rate.Scale(1.25f).ToBitsPerSecond(), 12500000);
    // Both zero cases would otherwise divide by zero: by the empty span here, by the rate in the
    // next line.
    EXPECT_TRUE(QuicBitRate::FromBytesAndSpan(1500, {}).IsZero());
    EXPECT_EQ(QuicBitRate().TransferTime(1500), QuicTimeDelta());
}

TEST(QuicTag, IsShownAsTextWhereItIsText) {
    EXPECT_EQ("SNI"_tag, 0x00494E53u);
    EXPECT_EQ(kCertificateTag, 0xFF545243u);
    EXPECT_EQ(TagToText("CHLO"_tag), "CHLO");
    EXPECT_EQ(TagToText("PAD"_tag), "PAD ");
    EXPECT_EQ(TagToText(kCertificateTag), "CRT ");
    // The zero is the third byte, not the last, so it isn't turned into a space and the tag falls
    // back to decimal.
    EXPECT_EQ(TagToText(0x41004141), std::to_string(0x41004141));
}

TEST(QuicTag, ThePreferredSideChoosesAmongMutualTags) {
    const QuicTagVector ours = {"A"_tag, "B"_tag}, theirs = {"B"_tag, "A"_tag};
    QuicTag tag = 0;
    size_t index = 7;
    EXPECT_TRUE(FindMutualTag(ours, theirs, TagPriority::kOurs, &tag, &index));
    // Our first choice, A, is second in their list: the index counts in `theirs`, whichever side
    // has priority.
    EXPECT_EQ(std::pair(tag, index), std::pair("A"_tag, size_t(1)));
    EXPECT_TRUE(FindMutualTag(ours, theirs, TagPriority::kTheirs, &tag, &index));
    EXPECT_EQ(std::pair(tag, index), std::pair("B"_tag, size_t(0)));
    EXPECT_FALSE(FindMutualTag({}, theirs, TagPriority::kTheirs, &tag));
}

TEST(QuicProtocol, NamesVersionsAndErrors) {
    EXPECT_EQ(QuicTagToVersion("Q025"_tag), QUIC_VERSION_25);
    EXPECT_EQ(QuicTagToVersion("Q023"_tag), QUIC_VERSION_UNSUPPORTED);
    EXPECT_EQ(QuicVersionToTag(QUIC_VERSION_24), "Q024"_tag);
    EXPECT_STREQ(ErrorCodeName(16), "QUIC_PEER_GOING_AWAY");
    EXPECT_STREQ(ErrorCodeName(47), "INVALID_ERROR_CODE");
    EXPECT_STREQ(ErrorCodeName(75), "QUIC_LAST_ERROR");
    EXPECT_STREQ(RstStreamErrorCodeName(6), "QUIC_STREAM_CANCELLED");
    EXPECT_STREQ(RstStreamErrorCodeName(9), "INVALID_RST_STREAM_ERROR_CODE");
}

/// What a server would answer.
CryptoHandshakeMessage ServerHello() {
    CryptoHandshakeMessage hello("SHLO"_tag);
    hello.SetValue("ICSL"_tag, 20);
    hello.SetValue("MSPC"_tag, 50);
    return hello;
}

TEST(QuicConfig, AgreesOnTheSmallerValue) {
    QuicConfig config;
    CryptoHandshakeMessage hello;
    config.ToHandshakeMessage(&hello);
    EXPECT_EQ(hello.DebugString(), "0<\n  MSPC: 100\n  ICSL: 600\n  SCLS: 0x01000000\n  CFCW: 16384\n  SFCW: 16384\n>");
    // The 600 s on offer don't count until the peer has answered; until then 30 s apply.
    EXPECT_EQ(config.IdleConnectionStateLifetime(), QuicTimeDelta(30s));
    EXPECT_FALSE(config.negotiated());

    CryptoHandshakeMessage answer = ServerHello();
    answer.SetValue("SFCW"_tag, 70000);
    std::string details;
    EXPECT_EQ(config.ProcessPeerHello(answer, HelloType::kServer, &details), QUIC_NO_ERROR);
    EXPECT_TRUE(config.negotiated());
    EXPECT_EQ(config.IdleConnectionStateLifetime(), QuicTimeDelta(20s));
    EXPECT_EQ(config.max_streams_per_connection.Get(), 50u);
    // The answer carries no SCLS, which isn't an error, and the setting ends up as 0.
    EXPECT_EQ(config.silent_close.Get(), 0u);
    EXPECT_EQ(config.initial_stream_flow_control_window().GetReceivedValue(), 70000u);
    config.ToHandshakeMessage(&hello);
    // After the agreement the config writes the agreed 20 in place of the 600 it offered. The line
    // break in the pattern rules out a longer number such as 200.
    EXPECT_NE(hello.DebugString().find("ICSL: 20\n"), std::string::npos);
}

TEST(QuicConfig, SaysWhatIsWrongWithAHello) {
    CryptoHandshakeMessage none("SHLO"_tag), greedy = ServerHello(), malformed = ServerHello();
    greedy.SetValue("MSPC"_tag, 101);
    malformed.SetStringPiece("IRTT"_tag, "12");
    // This window is here to show that a hello rejected for its IRTT leaves no received window
    // behind.
    malformed.SetValue("SFCW"_tag, 20000);
    const struct {
        const CryptoHandshakeMessage& hello;
        QuicErrorCode error;
        const char* details;
    } cases[] = {
        {none, QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND, "Missing ICSL"},
        {greedy, QUIC_INVALID_NEGOTIATED_VALUE, "Invalid value received for MSPC"},
        {malformed, QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Bad IRTT"},
    };
    for (const auto& c : cases) {
        QuicConfig config;
        std::string details;
        EXPECT_EQ(config.ProcessPeerHello(c.hello, HelloType::kServer, &details), c.error);
        EXPECT_EQ(details, c.details);
        EXPECT_FALSE(config.initial_stream_flow_control_window().HasReceivedValue());
    }
    QuicConfig server;
    std::string details;
    // From a client the same 101 is no error: the server settles on its own 100, the smaller of
    // the two.
    EXPECT_EQ(server.ProcessPeerHello(greedy, HelloType::kClient, &details), QUIC_NO_ERROR);
    EXPECT_EQ(server.max_streams_per_connection.Get(), 100u);
}

TEST(QuicConfig, KnowsWhatTheClientAskedFor) {
    QuicConfig config;
    config.connection_options.SetSendValue({"TIME"_tag});
    EXPECT_TRUE(config.HasClientSentConnectionOption("TIME"_tag, Perspective::kClient));
    EXPECT_FALSE(config.HasClientSentConnectionOption("TIME"_tag, Perspective::kServer));
    config.SetInitialStreamFlowControlWindowToSend(1000);
    // The 1000 isn't taken over; the value to send is 16384.
    EXPECT_EQ(config.initial_stream_flow_control_window().GetSendValue(), 16384u);
}

}  // namespace net

/*
 * Feeds raw frames to a BufferedSpdyFramer and compares what its visitor hears, written as text.
 * SessionLog turns the events into lines in order of arrival, and Session joins it to a framer
 * without header compression, so the SPDY/3 blocks can be spelled out as plain hex. The tests
 * cover complete blocks, broken ones, the size limit and the frames the class makes itself.
 */
#include "net/spdy/buffered_spdy_framer.h"

#include <gtest/gtest.h>

#include "net/spdy/testing/frame_text.h"
#include "net/spdy/testing/hex.h"

namespace net {
namespace {

// One line per event, so a single string comparison checks content, order and the absence of extra
// events. A few arguments, such as `unidirectional` and `has_priority`, are not written.
class SessionLog : public BufferedSpdyFramerVisitor {
public:
    std::string text;

    void OnFramerError(SpdyFramerError error) override { Add(std::string("error ") + SpdyFramer::ErrorCodeToString(error)); }
    void OnStreamError(SpdyStreamId id, const std::string& description) override { Add("stream error", id, description); }
    void OnSynStreamFrame(SpdyStreamId id, SpdyStreamId associated, uint8_t priority, bool fin, bool,
                          const SpdyHeaderBlock& block) override {
        Add("SYN_STREAM", id, associated, priority, fin, block);
    }
    void OnSynReplyFrame(SpdyStreamId id, bool fin, const SpdyHeaderBlock& block) override { Add("SYN_REPLY", id, fin, block); }
    void OnHeadersFrame(SpdyStreamId id, bool, uint8_t priority, SpdyStreamId parent, bool exclusive, bool fin,
                        const SpdyHeaderBlock& block) override {
        Add("HEADERS", id, priority, parent, exclusive, fin, block);
    }
    void OnDataFrameStart(SpdyStreamId id, size_t length, bool fin) override { Add("DATA", id, length, fin); }
    void OnDataPayload(SpdyStreamId id, std::string_view data, bool fin) override { Add("data", id, std::string(data), fin); }
    void OnDataPadding(SpdyStreamId id, size_t length) override { Add("padding", id, length); }
    void OnSettingsFrameStart(bool clear) override { Add("SETTINGS", clear); }
    // Scoped enums do not convert to numbers by themselves, hence the cast here and for the status
    // codes.
    void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) override { Add("setting", int(id), flags, value); }
    void OnSettingsAckFrame() override { Add("SETTINGS ack"); }
    void OnSettingsFrameEnd() override { Add("end of settings"); }
    void OnPingFrame(uint64_t id, bool ack) override { Add("PING", id, ack); }
    void OnRstStreamFrame(SpdyStreamId id, SpdyRstStreamStatus status) override { Add("RST_STREAM", id, int(status)); }
    void OnGoAwayFrame(SpdyStreamId last, SpdyGoAwayStatus status) override { Add("GOAWAY", last, int(status)); }
    void OnWindowUpdateFrame(SpdyStreamId id, uint32_t delta) override { Add("WINDOW_UPDATE", id, delta); }
    void OnPushPromiseFrame(SpdyStreamId id, SpdyStreamId promised, const SpdyHeaderBlock& block) override {
        Add("PUSH_PROMISE", id, promised, block);
    }
    bool OnUnknownFrame(SpdyStreamId id, int type) override {
        Add("unknown", id, type);
        return true;
    }

private:
    static std::string Text(const std::string& text) { return text; }
    // Flags and uint8_t values convert to this overload, so `fin` reads as 0 or 1 and a priority
    // as a number rather than a character.
    static std::string Text(uint64_t number) { return std::to_string(number); }
    static std::string Text(const SpdyHeaderBlock& block) {
        const std::string text = TextFromHeaderBlock(block);
        // Short blocks are shown in full, less the final newline because Add writes its own. Long
        // ones are reduced to their size, to keep the expected text readable.
        return text.size() < 100 ? "\n" + text.substr(0, text.size() - 1) : "with " + std::to_string(text.size()) + " bytes";
    }
    template <class... Values>
    void Add(const std::string& what, const Values&... values) {
        text += what;
        ((text += " " + Text(values)), ...);
        text += '\n';
    }
};

struct Session {
    explicit Session(SpdyMajorVersion version) : framer(version, false) { framer.set_visitor(&log); }
    // Declared before the framer, so it is destroyed after the framer that points to it.
    SessionLog log;
    BufferedSpdyFramer framer;
};

TEST(BufferedSpdyFramer, ReportsFramesWithTheirHeaders) {
    Session http2(HTTP2);
    http2.framer.ProcessInput(
        FromHex("000001 01 00 00000003 82 000001 09 00 00000003 84 000001 09 04 00000003 87"
                "000005 05 04 00000003 00000004 82  000002 00 00 00000003 6869  000000 04 01 00000000"
                "000009 07 00 00000000 00000007 00000000 61  000002 20 00 00000005 0000"));
    EXPECT_EQ(http2.log.text,
              "HEADERS 3 0 0 0 0 \n:method: GET\n:path: /\n:scheme: https\nPUSH_PROMISE 3 4 \n:method: GET\nDATA 3 2 0\ndata 3 hi 0\n"
              "SETTINGS ack\nGOAWAY 7 0\nunknown 5 32\n");
    // HEADERS, PUSH_PROMISE and DATA count. The two CONTINUATION frames, the settings
    // acknowledgement, GOAWAY and the unknown frame do not.
    EXPECT_EQ(http2.framer.frames_received(), 3);

    Session spdy(SPDY3);
    spdy.framer.ProcessInput(
        FromHex("80030001 03 000018 00000002 00000001 a000 00000001 00000001 61 00000001 62"
                "80030002 01 000012 00000001 00000001 00000001 61 00000001 62"));
    EXPECT_EQ(spdy.log.text, "SYN_STREAM 2 1 5 1 \na: b\ndata 2  1\nSYN_REPLY 1 1 \na: b\ndata 1  1\n");
}

TEST(BufferedSpdyFramer, BadBlocksOnlyHurtTheirStream) {
    Session http2(HTTP2);
    // The HEADERS frame has no block at all. The acknowledgement behind it must still be read,
    // which shows that the connection goes on.
    http2.framer.ProcessInput(FromHex("000000 01 04 00000003 000000 04 01 00000000"));
    EXPECT_EQ(http2.log.text, "stream error 3 Could not parse Spdy Control Frame Header.\nSETTINGS ack\n");

    Session spdy(SPDY3);
    spdy.framer.ProcessInput(
        FromHex("80030002 00 00001c 00000001 00000002 00000001 61 00000001 62 00000001 61 00000001 62"
                "80030006 00 000004 00000007"));
    EXPECT_EQ(spdy.log.text, "stream error 1 Could not parse Spdy Control Frame Header.\nPING 7 0\n");
}

TEST(BufferedSpdyFramer, BoundsHeaderBlocks) {
    for (size_t size : {32768, 32769}) {
        Session session(SPDY3);
        SpdySynReplyRecord record;
        record.stream_id = 1;
        // The rest of the block takes 13 bytes: 4 for the count, 4 for the name's length, 1 for
        // the name and 4 for the value's length. So the block is exactly `size` bytes long.
        record.header_block["a"] = std::string(size - 13, 'x');
        session.framer.ProcessInput(session.framer.framer().SerializeFrame(record).bytes());
        // The log's text form differs from the wire form: "a: ", 32755 times x and a newline make
        // 32759 bytes. One byte more on the wire brings a stream error and then an error of the
        // whole framer.
        EXPECT_EQ(session.log.text, size == 32768
                                        ? "SYN_REPLY 1 0 with 32759 bytes\n"
                                        : "stream error 1 Received more data than the allocated size.\nerror CONTROL_PAYLOAD_TOO_LARGE\n");
    }
}

TEST(BufferedSpdyFramer, MakesTheFramesOfASession) {
    Session session(HTTP2);
    BufferedSpdyFramer& framer = session.framer;
    for (const SpdySerializedFrame& frame :
         {framer.CreateRstStream(1, SpdyRstStreamStatus::CANCEL), framer.CreateSettings({{SpdySettingsId::INITIAL_WINDOW_SIZE, {0, 9}}}),
          framer.CreatePingFrame(7, true), framer.CreateWindowUpdate(1, 5), framer.CreateDataFrame(1, "hi", FLAG_FIN)}) {
        // The framer reads back what it has made, so the making and the reading are checked
        // against each other.
        framer.ProcessInput(frame.bytes());
    }
    EXPECT_EQ(
        session.log.text,
        "RST_STREAM 1 5\nSETTINGS 0\nsetting 7 0 9\nend of settings\nPING 7 1\nWINDOW_UPDATE 1 5\nDATA 1 2 1\ndata 1 hi 0\ndata 1  1\n");
}

}  // namespace
}  // namespace net

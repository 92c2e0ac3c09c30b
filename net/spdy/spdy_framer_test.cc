/*
 * Runs bytes and frame texts through SpdyFramer for SPDY/2, SPDY/3 and HTTP/2 and compares what
 * comes out. The reading tests turn hex into bytes, feed them to a framer and compare the text
 * that a CallLog collects. The writing tests make frames from text or records and check their
 * bytes, or read them back and compare texts. The last tests check header compression: cookies,
 * sizes, history and dictionaries. A framer keeps header state from frame to frame, so runs that
 * are compared with each other get a fresh reader each.
 */
#include "net/spdy/spdy_framer.h"

#include <gtest/gtest.h>

#include "net/spdy/spdy_header_compression.h"
#include "net/spdy/testing/call_log.h"
#include "net/spdy/testing/frame_text.h"
#include "net/spdy/testing/hex.h"

namespace net {
namespace {

/// The calls that some bytes cause. SPDY header blocks are uncompressed here.
std::string Calls(SpdyMajorVersion version, std::string_view bytes, size_t piece_size = SIZE_MAX, bool accept = true) {
    SpdyFramer framer(version);
    framer.set_enable_compression(false);
    CallLog log(&framer);
    log.accept = accept;
    // Stops at the first error, or when the bytes run out. With the default piece_size everything
    // goes in at once. The last piece may be shorter than the others: substr cuts its length by
    // itself, but remove_prefix must not go past the end, hence the min.
    for (; !bytes.empty() && framer.state() != SpdyFramerState::FRAMER_ERROR; bytes.remove_prefix(std::min(piece_size, bytes.size()))) {
        framer.ProcessInput(bytes.substr(0, piece_size));
    }
    return log.text;
}

// The bytes are hex, with spaces between the fields. The calls are the log's text, one line for
// each call.
struct Case {
    SpdyMajorVersion version;
    std::string bytes;
    std::string calls;
};

// Each case runs twice, in one piece and byte by byte, against the same text. So the log must not
// show where the pieces of a payload ended: "hello" is one "data" line even when it arrives as
// five calls.
void ExpectCalls(const std::vector<Case>& cases, bool accept = true) {
    for (const Case& c : cases) {
        EXPECT_EQ(Calls(c.version, FromHex(c.bytes), SIZE_MAX, accept), c.calls) << c.version << ": " << c.bytes;
        EXPECT_EQ(Calls(c.version, FromHex(c.bytes), 1, accept), c.calls) << c.version << ", byte by byte: " << c.bytes;
    }
}

// A frame here is three bytes of length, one of type, one of flags and four of stream, then the
// payload. In "000005 00 09 00000001 02 6162 0000" the flags 09 are 01 (end of stream) and 08
// (padded). The payload starts with the padding length 02, which is reported as one byte of
// padding, then come "ab" and two more padding bytes.
TEST(SpdyFramer, ReadsHttp2Frames) {
    // Numbers in the log are the framer's own and can differ from the wire's: setting 0004 is
    // logged as 7, and status 8 as 5. The top bit of a stream number is dropped, so 80000003 is
    // stream 3; before a parent stream it means exclusive. The unknown setting 0010 and the
    // payload of the unknown frame type 20 are skipped, and reading goes on behind them.
    ExpectCalls({
        {HTTP2, "000005 00 01 00000001 68656c6c6f", "DATA 1 5 1\ndata 1 hello\nend of stream 1 1\n"},
        {HTTP2, "000000 00 01 00000001", "DATA 1 0 1\nend of stream 1 1\n"},
        {HTTP2, "000000 00 08 00000001", "DATA 1 0 0\n"},
        {HTTP2, "000001 00 08 00000001 00", "DATA 1 1 0\npadding 1 .\n"},
        {HTTP2, "000005 00 09 00000001 02 6162 0000", "DATA 1 5 1\npadding 1 .\ndata 1 ab\npadding 1 ..\nend of stream 1 1\n"},
        {HTTP2, "000001 01 04 80000003 82", "HEADERS 3 0 0 0 0 0 1\nheaders 3\n  :method: GET\n"},
        {HTTP2, "000000 01 05 00000003", "HEADERS 3 0 0 0 0 1 1\nheaders 3\nend of stream 3 1\n"},
        {HTTP2, "000001 01 04 00000003 82 000000 01 04 00000003",
         "HEADERS 3 0 0 0 0 0 1\nheaders 3\n  :method: GET\nHEADERS 3 0 0 0 0 0 1\nheaders 3\n"},
        {HTTP2, "000009 01 2d 00000003 02 80000005 24 82 0000", "HEADERS 3 1 6 5 1 1 1\nheaders 3\n  :method: GET\nend of stream 3 1\n"},
        {HTTP2, "000008 05 0c 00000003 02 00000004 82 0000", "PUSH_PROMISE 3 4 1\nheaders 3\n  :method: GET\n"},
        {HTTP2, "000005 02 00 00000003 80000001 07", "PRIORITY 3 1 7 1\n"},
        {HTTP2, "000006 03 00 00000003 00000008 6162", "RST_STREAM 3 5\nopaque data ab\nend of opaque data\n"},
        {HTTP2, "000004 03 00 00000003 00000000", "RST_STREAM 3 6\nend of opaque data\n"},
        {HTTP2, "00000c 04 00 00000000 0010 00000001 0004 0000ffff", "SETTINGS 0\nsetting 7 0 65535\nend of settings\n"},
        {HTTP2, "000000 04 01 00000000", "SETTINGS ack\n"},
        {HTTP2, "000000 04 00 00000000 000000 0b 00 00000007", "SETTINGS 0\nend of settings\nBLOCKED 7\n"},
        {HTTP2, "000008 06 01 00000000 0000000100000002", "PING 4294967298 1\n"},
        {HTTP2, "000009 07 00 00000000 80000007 000000ff 61", "GOAWAY 7 2\nopaque data a\nend of opaque data\n"},
        {HTTP2, "000004 08 00 00000000 00000400", "WINDOW_UPDATE 0 1024\n"},
        {HTTP2, "00000a 0a 00 00000000 0001 61 68323d223a3122", "ALTSVC a h2=\":1\" 0\n"},
        {HTTP2, "000002 20 ff 00000005 0000 000000 0b 00 00000007", "unknown 5 32\nBLOCKED 7\n"},
    });
}

// A first bit of 1 marks a control frame: version, type, flags, three bytes of length. Otherwise
// the first four bytes are the stream of a DATA frame. The priority sits in the top bits of its
// field, three of them in SPDY/3 (a000 is 5) and two in SPDY/2 (c000 is 3). Setting numbers differ
// too: 4 with flag 1 is 01000004 in SPDY/3, but 04000001 in SPDY/2.
TEST(SpdyFramer, ReadsSpdyFrames) {
    // These are SPDY/3 blocks, where counts and lengths take four bytes. SPDY/2 uses two, so its
    // cases spell their blocks out.
    const std::string no_headers = "00000000", one_header = "00000001 00000001 61 00000001 62";
    ExpectCalls({
        {SPDY3, "00000001 01 000002 6869", "DATA 1 2 1\ndata 1 hi\nend of stream 1 1\n"},
        {SPDY3, "80030001 03 000018 00000001 00000002 a000" + one_header, "SYN_STREAM 1 2 5 1 1\nheaders 1\n  a: b\nend of stream 1 1\n"},
        {SPDY2, "80020001 00 000011 00000001 00000000 c000 0001 0001 61 0000", "SYN_STREAM 1 0 3 0 0\nheaders 1\n  a: \n"},
        {SPDY3, "80030002 00 000008 00000001" + no_headers, "SYN_REPLY 1 0\nheaders 1\n"},
        {SPDY2, "80020002 01 000008 00000001 0000 0000", "SYN_REPLY 1 1\nheaders 1\nend of stream 1 1\n"},
        {SPDY3, "80030008 00 000008 00000001" + no_headers, "HEADERS 1 0 0 0 0 0 1\nheaders 1\n"},
        {SPDY3, "80030003 00 000008 00000001 0000000b", "RST_STREAM 1 11\nend of opaque data\n"},
        {SPDY3, "80030003 00 000008 00000001 0000000c", "RST_STREAM 1 0\nend of opaque data\n"},
        {SPDY3, "80030004 01 000014 00000002 01000004 00000064 00000007 00000005",
         "SETTINGS 1\nsetting 4 1 100\nsetting 7 0 5\nend of settings\n"},
        {SPDY2, "80020004 00 00000c 00000001 04000001 00000064", "SETTINGS 0\nsetting 4 1 100\nend of settings\n"},
        {SPDY3, "80030006 00 000004 00000007", "PING 7 0\n"},
        {SPDY2, "80020007 00 000004 00000007", "GOAWAY 7 0\nend of opaque data\n"},
        {SPDY3, "80030007 00 000008 00000007 00000002", "GOAWAY 7 0\nend of opaque data\n"},
        {SPDY3, "80030009 00 000008 00000007 ffffffff", "WINDOW_UPDATE 7 4294967295\n"},
        {SPDY3, "8003000a ff 000002 0000 80030006 00 000004 00000007", "PING 7 0\n"},  // CREDENTIAL is skipped
    });
}

// The pieces of a block are joined before they are decoded: in the first case the byte 40 starts a
// header whose name and value come only in the third frame. The end of stream was flagged on the
// HEADERS frame, but is reported after the last CONTINUATION, when the headers are complete. Until
// then the framer accepts nothing but a CONTINUATION of the same stream.
TEST(SpdyFramer, AHeaderBlockGoesOnInTheNextFrames) {
    ExpectCalls({
        {HTTP2, "000001 01 01 00000003 82 000001 09 00 00000003 40 000004 09 04 00000003 0161 0162",
         "HEADERS 3 0 0 0 0 1 0\nCONTINUATION 3 0\nCONTINUATION 3 1\nheaders 3\n  :method: GET\n  a: b\nend of stream 3 1\n"},
        {HTTP2, "000006 05 08 00000003 01 00000004 00 000001 09 04 00000003 82",
         "PUSH_PROMISE 3 4 0\nCONTINUATION 3 1\nheaders 3\n  :method: GET\n"},
        {HTTP2, "000001 01 00 00000003 82 000000 00 00 00000003", "HEADERS 3 0 0 0 0 0 0\nerror UNEXPECTED_FRAME\n"},
        {HTTP2, "000001 01 00 00000003 82 000000 09 04 00000005", "HEADERS 3 0 0 0 0 0 0\nerror INVALID_CONTROL_FRAME\n"},
        {HTTP2, "000000 09 04 00000003", "error UNEXPECTED_FRAME\n"},
    });
}

TEST(SpdyFramer, RefusesMalformedFrames) {
    // The two most frequent endings. Where one of them is the whole expectation, the framer must
    // refuse the frame before it announces it to the visitor.
    const std::string invalid = "error INVALID_CONTROL_FRAME\n", flags = "error SPDY_INVALID_CONTROL_FRAME_FLAGS\n";
    // A refusal comes as early as the data allow. The frame of 0x400a bytes fails on its header
    // alone, without any payload. SPDY/3 settings are reported one by one, so a good one is still
    // logged before the next fails for a repeated or descending number. Unlike HTTP/2, SPDY/3 also
    // refuses an unknown setting number. The "HTTP/1.1 200" bytes begin with 48, whose top bit is
    // clear, so they are taken for a DATA frame with the flags 2f.
    ExpectCalls({
        {HTTP2, "000001 00 08 00000001 01", "DATA 1 1 0\npadding 1 .\nerror SPDY_INVALID_DATA_FRAME_FLAGS\n"},
        {HTTP2, "000000 00 04 00000001", "error SPDY_INVALID_DATA_FRAME_FLAGS\n"},
        {HTTP2, "000001 01 04 00000000 82", invalid},
        {HTTP2, "000004 01 24 00000001 00000000", invalid},  // shorter than its priority
        {HTTP2, "000002 01 0c 00000001 02 82", invalid},     // more padding than payload
        {HTTP2, "000001 01 14 00000001 82", flags},
        {HTTP2, "000005 05 04 00000000 00000002 82", invalid},  // a promise on no stream
        {HTTP2, "000005 05 04 00000001 80000000 82", invalid},  // of no stream
        {HTTP2, "000006 05 0c 00000001 02 00000002 82", invalid},
        {HTTP2, "000003 03 00 00000001 000000", invalid},
        {HTTP2, "000006 04 01 00000000 000400000001", invalid},  // an answer with settings
        {HTTP2, "000005 04 00 00000000 0004000000", invalid},
        {HTTP2, "000004 06 00 00000000 00000000", invalid},
        {HTTP2, "000000 0b 01 00000001", flags},
        {HTTP2, "000003 0a 00 00000000 0002 61", invalid},
        {HTTP2, "000004 0a 00 00000000 0001 61 62", invalid},
        {HTTP2, "000001 01 04 00000003 80", "HEADERS 3 0 0 0 0 0 1\nerror DECOMPRESS_FAILURE\n"},
        {HTTP2, "00400a 0a 00 00000000", "error CONTROL_PAYLOAD_TOO_LARGE\n"},
        {SPDY3, "80020006 00 000004 00000007", "error UNSUPPORTED_VERSION\n"},
        {SPDY3, "80030005 00 000000", invalid},
        {SPDY3, "8003000b 00 000000", invalid},
        {SPDY3, "80030001 00 00000e 00000000 00000000 0000 00000000", invalid},
        {SPDY3, "80030006 01 000004 00000007", flags},
        {SPDY3, "80030004 00 000014 00000002 00000007 00000001 00000004 00000001", "SETTINGS 0\nsetting 7 0 1\n" + invalid},
        {SPDY3, "80030004 00 000014 00000002 00000004 00000001 00000004 00000001", "SETTINGS 0\nsetting 4 0 1\n" + invalid},
        {SPDY3, "80030004 00 00000c 00000001 00000008 00000001", "SETTINGS 0\n" + invalid},
        {SPDY3, "80030004 00 00000c 00000001 04000004 00000001", "SETTINGS 0\n" + invalid},
        {SPDY3, "48545450 2f 312e31 20323030", "error SPDY_INVALID_DATA_FRAME_FLAGS\n"},  // "HTTP/1.1 200"
    });
}

// With accept false the log answers no wherever a callback may refuse. The error depends on which
// callback it was: an unknown frame, opaque data or header data. The call that was refused is
// still logged, except for header data, where the error follows the frame's own line.
TEST(SpdyFramer, TheVisitorMayRefuse) {
    ExpectCalls(
        {
            {HTTP2, "000002 20 00 00000005 0000", "unknown 5 32\nerror INVALID_CONTROL_FRAME\n"},
            {HTTP2, "000005 03 00 00000003 00000008 61", "RST_STREAM 3 5\nopaque data a\nerror UNKNOWN_ERROR\n"},
            {HTTP2, "000009 07 00 00000000 00000007 00000000 61", "GOAWAY 7 0\nopaque data a\nerror UNKNOWN_ERROR\n"},
            {HTTP2, "000001 01 04 00000003 82", "HEADERS 3 0 0 0 0 0 1\nerror CONTROL_PAYLOAD_TOO_LARGE\n"},
            {SPDY3, "80030002 00 000008 00000001 00000000", "SYN_REPLY 1 0\nerror CONTROL_PAYLOAD_TOO_LARGE\n"},
        },
        false);
}

TEST(SpdyFramer, ReadsNothingAfterAnError) {
    SpdyFramer framer(HTTP2);
    CallLog log(&framer);
    // The input holds two frames of nine bytes. The first is a CONTINUATION that continues
    // nothing, so 9 is returned and the BLOCKED frame behind it stays unread. Later calls take 0
    // bytes and repeat no error.
    EXPECT_EQ(framer.ProcessInput(FromHex("000000 09 04 00000003 000000 0b 00 00000007")), 9u);
    EXPECT_EQ(framer.ProcessInput(FromHex("000000 0b 00 00000007")), 0u);
    EXPECT_EQ(log.text, "error UNEXPECTED_FRAME\n");
}

// Writing

/// The frames of a text, written by a framer; none when one can't be made.
std::string Write(SpdyFramer* framer, std::string_view text) {
    // A line that can't be written comes back as readable text in place of the bytes, so a failing
    // comparison names it.
    std::string bytes, bad_line;
    return FramesFromText(text, framer, &bytes, &bad_line) ? bytes : "can't write " + bad_line;
}

// Text goes to bytes and back, and must return unchanged. Therefore the texts have to be spelled
// exactly as FrameTextVisitor prints them, with the same order of fields and the same escapes,
// such as %25 for a percent sign and %00 for a zero byte.
TEST(SpdyFramer, WritesWhatAFramerReads) {
    const std::string any_version =
        "HEADERS stream=1 fin\n    :method: GET\n    :path: /a%25b\n    cookie: a=1; b=2\n    x: 1%002\n"
        "DATA stream=1 fin data=two%20words\n"
        "RST_STREAM stream=1 status=CANCEL\n"
        "SETTINGS MAX_CONCURRENT_STREAMS=100 INITIAL_WINDOW_SIZE=65535\n"
        "PING id=7\n"
        "GOAWAY last=3 status=NO_ERROR\n"
        "WINDOW_UPDATE stream=3 delta=1024\n";
    // These frames or fields don't exist in HTTP/2, as those of the next text don't in SPDY. The
    // largest PING id, for example, needs eight bytes, and SPDY has four.
    const std::string spdy =
        "SYN_STREAM stream=3 associated=1 priority=3 fin unidirectional\n    :method: GET\n"
        "SYN_REPLY stream=3\n    a: b\n"
        "SETTINGS clear ROUND_TRIP_TIME=5,persist CURRENT_CWND=6,persist,persisted\n";
    const std::string http2 =
        "HEADERS stream=1 priority=3 parent=5 exclusive fin\n    :method: GET\n"
        "DATA stream=1 padding=3 data=a\n"
        "PUSH_PROMISE stream=1 promised=2\n    :path: /\n"
        "RST_STREAM stream=1 status=HTTP_1_1_REQUIRED data=why\n"
        "SETTINGS ack\n"
        "PING id=18446744073709551615 ack\n"
        "GOAWAY last=3 status=ENHANCE_YOUR_CALM data=why\n"
        "PRIORITY stream=3 parent=1 weight=9 exclusive\n"
        "BLOCKED stream=3\n"
        "ALTSVC stream=0 origin=https://a value=h2=\":443\"\n";
    for (SpdyMajorVersion version : {SPDY2, SPDY3, HTTP2}) {
        for (bool compressed : {true, false}) {
            const std::string text = any_version + (version == HTTP2 ? http2 : spdy);
            SpdyFramer writer(version), reader(version);
            writer.set_enable_compression(compressed);
            reader.set_enable_compression(compressed);
            // All the frames come from one writer and go to one reader, so later header blocks
            // rely on the compression history of earlier ones.
            const std::string bytes = Write(&writer, text);
            FrameTextVisitor visitor(&reader);
            // A reader that meets an error stops early, so a full count also says that there was
            // none.
            EXPECT_EQ(reader.ProcessInput(bytes), bytes.size());
            EXPECT_EQ(visitor.Take(), text) << version;
        }
    }
}

TEST(SpdyFramer, AnySplitGivesTheSameCalls) {
    // The long value unpacks to more than the 1024 bytes that the SPDY decompressor delivers at a
    // time, so it arrives in several deliveries. More frames follow the header block to show that
    // the reader finds its place again.
    const std::string text = "HEADERS stream=1 fin\n    :method: GET\n    cookie: a=1; b=2\n    x: " + std::string(3000, 'x') + "\n" +
                             "DATA stream=1 fin data=abc\nSETTINGS INITIAL_WINDOW_SIZE=5\nGOAWAY last=3 status=NO_ERROR\nPING id=7\n";
    for (SpdyMajorVersion version : {SPDY2, SPDY3, HTTP2}) {
        SpdyFramer writer(version);
        const std::string bytes = Write(&writer, text);
        // Feeds the first split bytes, then the rest in pieces. The reader is new each time,
        // because a used one would carry decompression state into the next run.
        const auto calls = [&](size_t split, size_t piece) {
            SpdyFramer reader(version);
            CallLog log(&reader);
            reader.ProcessInput(std::string_view(bytes).substr(0, split));
            for (size_t at = split; at < bytes.size(); at += piece) reader.ProcessInput(std::string_view(bytes).substr(at, piece));
            return log.text;
        };
        // The loop in the lambda doesn't run here, as the split is at the end. This is the
        // reference for the other runs.
        const std::string whole = calls(bytes.size(), 1);
        // Guards against a reference that is itself an early error, with which the other runs
        // would agree for no good reason.
        EXPECT_NE(whole.find("end of stream"), whole.npos);
        // The first call gets no bytes at all, which must change nothing; then every byte comes
        // alone.
        EXPECT_EQ(calls(0, 1), whole);
        for (size_t split = 0; split < bytes.size(); ++split) ASSERT_EQ(calls(split, bytes.size()), whole) << split;
    }
}

TEST(SpdyFramer, WritesExactBytes) {
    // Expected values pass through FromHex and ToHex to lose their spaces and take the same
    // spelling as the result.
    const auto hex = [](SpdyMajorVersion version, std::string_view text) {
        SpdyFramer framer(version);
        framer.set_enable_compression(false);
        return ToHex(Write(&framer, text));
    };
    // A priority beyond the version's range becomes the largest it has: 9 becomes 7, which is e000
    // in the top three bits. In SPDY/2 below, 5 becomes 3, which is c000 in the top two.
    EXPECT_EQ(hex(SPDY3, "SYN_STREAM stream=1 priority=9\n    a: b\n"),
              ToHex(FromHex("80030001 00 000018 00000001 00000000 e000 00000001 00000001 61 00000001 62")));
    EXPECT_EQ(hex(SPDY2, "SYN_STREAM stream=1 priority=5\n    a: b\n"),
              ToHex(FromHex("80020001 00 000012 00000001 00000000 c000 0001 0001 61 0001 62")));
    // 4294967303 is 2^32 + 7, and only the low four bytes fit a SPDY ping.
    EXPECT_EQ(hex(SPDY3, "PING id=4294967303"), ToHex(FromHex("80030006 00 000004 00000007")));
    EXPECT_EQ(hex(SPDY2, "SETTINGS MAX_CONCURRENT_STREAMS=1,persist"), ToHex(FromHex("80020004 00 00000c 00000001 04000001 00000001")));
    EXPECT_EQ(hex(SPDY3, "GOAWAY last=1 status=CANCEL"), ToHex(FromHex("80030007 00 000008 00000001 00000001")));
    // The flags 2c are 04 (end of headers), 08 (padded) and 20 (priority). The seven bytes are the
    // padding length, four of parent, the weight and one of padding; a block without headers adds
    // none. Priority 0 is the most urgent and gets the highest weight byte, ff.
    EXPECT_EQ(hex(HTTP2, "HEADERS stream=1 priority=0 parent=3 padding=1"), ToHex(FromHex("000007 01 2c 00000001 01 00000003 ff 00")));
    EXPECT_EQ(hex(HTTP2, "PING id=7 ack"), ToHex(FromHex("000008 06 01 00000000 0000000000000007")));
}

// The expected sizes include the nine bytes of frame header, so a full frame of 16384 carries
// 16375 of payload. A value of 16369 makes a block of 16375 and just fits; one more byte goes into
// a CONTINUATION of 9 + 1 = 10. Padding of 255 costs 256 with its length byte and has to fit into
// the first frame as well.
TEST(SpdyFramer, CutsLongHeaderBlocks) {
    struct Case {
        size_t value_size;
        int padding;
        std::vector<size_t> frames;
    };
    // An uncompressed block has 6 bytes besides a long value. No reader takes one that is much longer than a frame.
    constexpr size_t kLongestValue = 16370;
    for (const Case& c : {Case{16369, -1, {16384}},
                          {16370, -1, {16384, 10}},
                          {2 * 16369, -1, {16384, 16384}},
                          {2 * 16369 + 1, -1, {16384, 16384, 10}},
                          {16368 - 255, 255, {16384}},
                          {16369 - 255, 255, {16384, 10}}}) {
        SpdyFramer writer(HTTP2), reader(HTTP2);
        writer.set_enable_compression(false);
        SpdyHeadersRecord record;
        record.stream_id = 1;
        record.fin = true;
        // A padding of -1 means an unpadded frame, which isn't the same as padding of length 0:
        // that would still spend the length byte.
        record.padded = c.padding >= 0;
        record.padding_length = uint8_t(std::max(c.padding, 0));
        record.header_block = {{"a", std::string(std::min(c.value_size, kLongestValue), 'x')}};
        // What is too long for one header goes into a second, which again costs 6 bytes. For 2 *
        // 16369 the values are 16370 and 16368, so the block has 16376 + 16374 = 32750 bytes,
        // exactly two full payloads.
        if (c.value_size > kLongestValue) record.header_block["b"] = std::string(c.value_size - kLongestValue, 'x');
        const SpdySerializedFrame frame = writer.SerializeFrame(record);

        std::vector<size_t> frames;
        // Walks from frame to frame by the lengths in their headers. The top byte of the three is
        // left out, since the expected frames are far shorter than 65536.
        for (size_t at = 0; at + 9 <= frame.size(); at += frames.back()) {
            frames.push_back(9 + uint8_t(frame.data()[at + 1]) * 256 + uint8_t(frame.data()[at + 2]));
        }
        EXPECT_EQ(frames, c.frames) << c.value_size;
        FrameTextVisitor visitor(&reader);
        reader.ProcessInput(frame.bytes());
        // The text shows neither padding nor the cut into frames, so it is the same for all the
        // cases.
        EXPECT_EQ(visitor.Take(), "HEADERS stream=1 fin\n" + TextFromHeaderBlock(record.header_block, "    "));
    }
}

TEST(SpdyFramer, GivesNoFrameRatherThanABrokenOne) {
    // Stands in for a framer whose compressor and decompressor could not be created, for which
    // their Create functions return null.
    class WithoutMemory : public SpdyFramer {
    public:
        using SpdyFramer::SpdyFramer;
        SpdyHeaderCompressor* GetHeaderCompressor() override { return nullptr; }
        SpdyHeaderDecompressor* GetHeaderDecompressor() override { return nullptr; }
    };
    SpdySynReplyRecord record;
    record.stream_id = 1;
    WithoutMemory framer(SPDY3);
    EXPECT_TRUE(framer.SerializeFrame(record).empty());
    CallLog log(&framer);
    framer.ProcessInput(FromHex("80030002 00 000008 00000001 00000000"));
    // The frame's fixed fields are read and announced before its header block needs the
    // decompressor, so the error comes second.
    EXPECT_EQ(log.text, "SYN_REPLY 1 0\nerror DECOMPRESS_FAILURE\n");

    // Two bytes of length reach 65535, one less than this. A length cut to two bytes would read as
    // 0 and put the reader out of step, so there must be no frame at all, compressed or not.
    record.header_block["a"] = std::string(65536, 'x');  // more than a SPDY/2 length can tell
    for (bool compressed : {true, false}) {
        SpdyFramer spdy2(SPDY2);
        spdy2.set_enable_compression(compressed);
        EXPECT_TRUE(spdy2.SerializeFrame(record).empty());
    }
    SpdyAltSvcRecord alternatives;
    // The origin in ALTSVC has a length of two bytes too.
    alternatives.origin = std::string(65536, 'x');
    EXPECT_TRUE(SpdyFramer(HTTP2).SerializeFrame(alternatives).empty());
}

TEST(SpdyFramer, ReportsSizesOfHeaderFrames) {
    // Declared before the framer that points to it, so that it outlives the framer.
    struct Sizes : SpdyFramerDebugVisitor {
        void OnSendCompressedFrame(SpdyStreamId, SpdyFrameType type, size_t uncompressed, size_t length) override {
            text += "sent " + std::to_string(int(type)) + " " + std::to_string(uncompressed) + " " + std::to_string(length) + "\n";
        }
        void OnReceiveCompressedFrame(SpdyStreamId, SpdyFrameType type, size_t length) override {
            text += "received " + std::to_string(int(type)) + " " + std::to_string(length) + "\n";
        }
        std::string text;
    } sizes;
    SpdyFramer framer(HTTP2);
    CallLog log(&framer);
    framer.set_debug_visitor(&sizes);
    framer.ProcessInput(Write(&framer, "HEADERS stream=1\n    :method: GET\n"));
    // 7 is the framer's own number for HEADERS, not the 01 on the wire. 22 counts the block in
    // SPDY/3 form: 4 for the count, 4 + 7 for ":method" and 4 + 3 for "GET". 10 is the frame on
    // the wire, a header of nine bytes and one byte for the whole pair.
    EXPECT_EQ(sizes.text, "sent 7 22 10\nreceived 7 10\n");
}

// SPDY header compression

TEST(SpdyHeaderCompression, CookiesLoseEmptyCrumbs) {
    // Blanks before a crumb go, those behind it stay: " a ;\tb" has the crumbs "a " and "b",
    // joined again as "a ; b". An "=" with nothing but blanks behind it counts as empty, so "=
    // \t;;" leaves an empty value, though the header itself is still sent.
    const std::pair<std::string, std::string> cases[] = {
        {"a=1; ; =; b=2", "a=1; b=2"}, {"a=1;", "a=1"}, {"= \t;;", ""}, {" a ;\tb", "a ; b"}};
    for (const auto& [given, sent] : cases) {
        SpdyFramer writer(SPDY3), reader(SPDY3);
        SpdySynReplyRecord record;
        record.stream_id = 1;
        record.header_block["cookie"] = given;
        CallLog log(&reader);
        reader.ProcessInput(writer.SerializeFrame(record).bytes());
        EXPECT_EQ(log.text, "SYN_REPLY 1 0\nheaders 1\n  cookie: " + sent + "\n");
    }
}

/// Somebody who chooses a header and sees the size of a request must not learn that the header repeats a secret.
TEST(SpdyHeaderCompression, SizesDoNotTellSecrets) {
    const std::string secret = "5ecr3tT0ken-Zf40Byl7ngaQ8b9x-and-more-of";
    // In SPDY/3 the last length byte of a 40-byte value is 40, which is '('. A guess that starts
    // with '(' would therefore match one byte more if lengths and secrets shared a history.
    ASSERT_EQ(secret.size(), size_t('('));  // so this letter stands before it on the wire
    // One compressor takes three requests, so that a guess could also match the secrets of earlier
    // ones. The digit at the end keeps the guesses from being identical.
    const auto size = [&](const char* secret_name, const char* chosen_name, const std::string& guess) {
        const auto compressor = SpdyHeaderCompressor::Create(SPDY3);
        size_t sum = 0;
        for (int request = 0; request < 3; ++request) {
            sum += compressor->Compress({{secret_name, secret}, {chosen_name, guess + std::to_string(request)}}).size();
        }
        return sum;
    };
    // With the same letters, both guesses cost the same in Huffman codes. Only a match of a longer
    // string could make their sizes differ.
    const std::string right = secret.substr(0, 20), wrong(right.rbegin(), right.rend());  // the same letters
    for (const char* secret_name : {"cookie", "authorization", ":path"}) {
        // Both names are standard headers, whose values are matched against history; those of the
        // secret names are not. This is the pairing in which a leak would show.
        for (const char* chosen_name : {"user-agent", "accept"}) {
            for (const auto& [before, after] : {std::pair("", ""), {"(", ""}, {"", "___________________"}}) {
                EXPECT_EQ(size(secret_name, chosen_name, before + right + after), size(secret_name, chosen_name, before + wrong + after))
                    << secret_name << " " << chosen_name << " " << before << after;
            }
        }
    }
}

TEST(SpdyHeaderCompression, HistoryStaysRightAcrossSecrets) {
    for (SpdyMajorVersion version : {SPDY2, SPDY3}) {
        SpdyFramer writer(version), reader(version);
        CallLog log(&reader);
        // The lengths and letters vary to reach the special paths of the compressor. Every fifth
        // "accept" consists of FF, the byte that stands for secrets, and each fortieth "referer"
        // has 5000 bytes, more than the window of 2048.
        for (int i = 0; i < 300; ++i) {
            SpdyHeadersRecord record;
            record.stream_id = 1;
            record.header_block = {{"accept", std::string(i * 7 % 400, char(i % 5 ? 'a' + i % 3 : 0xFF))},
                                   {"cookie", "id=" + std::to_string(i * 7919) + "; " + std::string(i * 31 % 300, '\xFF')},
                                   {"host", "example.com"},
                                   {"referer", std::string(i % 40 == 39 ? 5000 : i * 13 % 255, char('a' + i % 7))},
                                   {"user-agent", "watch/" + std::to_string(i % 4)}};
            const SpdySerializedFrame frame = writer.SerializeFrame(record);
            log.text.clear();
            // Stops at the first failure, since all later blocks build on the same history.
            ASSERT_EQ(reader.ProcessInput(frame.bytes()), frame.size()) << i;
            SpdyHeaderBlock expected = record.header_block;
            // Happens for i = 0 alone: the cookie is "id=0; ", whose second crumb is empty and
            // isn't sent, so the "; " is missing too.
            if (i * 31 % 300 == 0) expected["cookie"].resize(expected["cookie"].size() - 2);
            ASSERT_EQ(log.text, "HEADERS 1 0 0 0 0 0 1\nheaders 1\n" + TextFromHeaderBlock(expected, "  ")) << i;
        }
    }
}

/// The dictionaries are those that the protocol publishes.
TEST(SpdyHeaderCompression, StreamsNameTheDictionary) {
    const std::pair<SpdyMajorVersion, std::string> cases[] = {{SPDY2, "dfa251b2"}, {SPDY3, "e3c6a7c2"}};
    // A zlib stream with a preset dictionary begins with two bytes of header and then the
    // four-byte Adler-32 checksum of the dictionary.
    for (const auto& [version, id] : cases) { EXPECT_EQ(ToHex(SpdyHeaderCompressor::Create(version)->Compress({}).substr(2, 4)), id); }
    // Another dictionary than the version's is refused.
    const std::string block = SpdyHeaderCompressor::Create(SPDY2)->Compress({});
    EXPECT_EQ(SpdyHeaderDecompressor::Create(SPDY3)->Decompress(block, [](std::string_view) { return true; }),
              SpdyFramerError::DECOMPRESS_FAILURE);
}

}  // namespace
}  // namespace net

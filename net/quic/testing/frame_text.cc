/*
 * Turns a frame into one line of text for tests. TextOfFrame hands the frame to a FrameWriter,
 * whose overload for that kind writes to its string stream, and returns what was written.
 */
#include "net/quic/testing/frame_text.h"

#include <sstream>

namespace net {
namespace {

// std::visit compiles only if each kind in QuicFrame can be passed to an overload here, so a new
// kind needs one too.
struct FrameWriter {
    std::ostringstream text;

    void operator()(const PaddingFrameRecord&) { text << "padding"; }
    void operator()(const RstStreamFrameRecord& frame) {
        text << "rst " << frame.stream_id << " @" << frame.byte_offset << " " << RstStreamErrorCodeName(frame.error_code);
        // The colon comes only with details, unlike in the close and goaway lines, which have it
        // even when nothing follows.
        if (!frame.error_details.empty()) text << ": " << frame.error_details;
    }
    void operator()(const ConnectionCloseFrameRecord& frame) {
        text << "close " << ErrorCodeName(frame.error_code) << ": " << frame.error_details;
    }
    void operator()(const GoAwayFrameRecord& frame) {
        text << "goaway " << frame.last_good_stream_id << " " << ErrorCodeName(frame.error_code) << ": " << frame.reason_phrase;
    }
    void operator()(const WindowUpdateFrameRecord& frame) { text << "window " << frame.stream_id << " " << frame.byte_offset; }
    void operator()(const BlockedFrameRecord& frame) { text << "blocked " << frame.stream_id; }
    void operator()(const StopWaitingFrameRecord& frame) { text << "stop waiting " << frame.least_unacked; }
    void operator()(const PingFrameRecord&) { text << "ping"; }
    void operator()(const StreamFrameRecord& frame) {
        text << "stream " << frame.stream_id << " @" << frame.offset << (frame.fin ? " fin: " : ": ") << frame.data;
    }
    void operator()(const AckFrameRecord& frame) {
        text << "ack " << frame.largest_observed << (frame.truncated ? " truncated" : "");
        // Each number brings its own space, and an empty set leaves its word out: 7 with 3 missing
        // and none revived gives "ack 7 missing 3".
        if (!frame.missing_packets.empty()) text << " missing";
        for (const QuicSequenceNumber number : frame.missing_packets) text << " " << number;
        if (!frame.revived_packets.empty()) text << " revived";
        for (const QuicSequenceNumber number : frame.revived_packets) text << " " << number;
    }
    void operator()(const MtuDiscoveryFrameRecord&) { text << "mtu"; }
};

}  // namespace

std::string TextOfFrame(const QuicFrame& frame) {
    FrameWriter writer;
    std::visit(writer, frame);
    return writer.text.str();
}

}  // namespace net

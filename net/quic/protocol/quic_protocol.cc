/*
 * Translates between QUIC versions and their tags and answers questions about frames, without
 * keeping state of its own. QuicVersionToTag holds the mapping, and QuicTagToVersion searches it
 * backwards through the supported versions, so a version must be in both to be recognised. The
 * frame helpers look into the QuicFrame variant.
 */
#include "net/quic/protocol/quic_protocol.h"

#include <cstring>

#include "net/runtime/logging.h"

namespace net {

QuicTag QuicVersionToTag(QuicVersion version) {
    switch (version) {
        case QUIC_VERSION_24:
            return "Q024"_tag;
        case QUIC_VERSION_25:
            return "Q025"_tag;
        default:
            LogRecord(kLogError) << "Unsupported QuicVersion: " << int(version);
            return 0;
    }
}

QuicVersion QuicTagToVersion(QuicTag tag) {
    for (const QuicVersion version : SupportedQuicVersions())
        if (QuicVersionToTag(version) == tag) return version;
    return QUIC_VERSION_UNSUPPORTED;
}

const char* QuicVersionName(QuicVersion version) {
    switch (version) {
        case QUIC_VERSION_24:
            return "QUIC_VERSION_24";
        case QUIC_VERSION_25:
            return "QUIC_VERSION_25";
        default:
            return "QUIC_VERSION_UNSUPPORTED";
    }
}

void InsertMissingPacketsBetween(AckFrameRecord* ack, QuicSequenceNumber lower, QuicSequenceNumber higher) {
    // The end hint makes each insertion cheap as long as the numbers lie above those already in
    // the set. Bounds of 3 and 6 add 3, 4 and 5; equal bounds add nothing.
    for (QuicSequenceNumber number = lower; number < higher; ++number) ack->missing_packets.insert(ack->missing_packets.end(), number);
}

bool IsRetransmittable(const QuicFrame& frame) {
    switch (KindOf(frame)) {
        case PADDING_FRAME:
        case STOP_WAITING_FRAME:
        case ACK_FRAME:
        case MTU_DISCOVERY_FRAME:
            return false;
        // A kind that isn't listed above counts as retransmittable, so a ping goes out again but
        // an MTU probe doesn't.
        default:
            return true;
    }
}

SealedPacket SealedPacket::Clone() const {
    std::unique_ptr<char[]> copy(new char[length()]);
    std::memcpy(copy.get(), bytes_.data(), length());
    return SealedPacket(std::move(copy), length());
}

bool RetransmittableFrameSet::HasCryptoHandshake() const {
    for (const QuicFrame& frame : frames)
        if (const auto* stream = std::get_if<StreamFrameRecord>(&frame); stream && stream->stream_id == kCryptoStreamId) return true;
    return false;
}

void RetransmittableFrameSet::RemoveFramesForStream(QuicStreamId stream_id) {
    // Only the frames go; `buffers` keeps its entries, also those that the removed frames pointed
    // into.
    std::erase_if(frames, [&](const QuicFrame& frame) {
        const auto* stream = std::get_if<StreamFrameRecord>(&frame);
        return stream && stream->stream_id == stream_id;
    });
}

}  // namespace net

/*
 * Lays packets out for the wire and encrypts them. A data or FEC packet takes two calls: a
 * serializing one writes header and contents in plain text to the caller's buffer and notes where
 * encryption begins, then SealPacket copies the open part to a second buffer and encrypts the rest
 * behind it. SerializedFrameLength tells beforehand what a frame needs, so its sums have to match
 * what the append functions write. Those return false when the writer runs out of room, and the
 * whole packet is then given up. Version negotiation packets are complete after one call and are
 * not encrypted.
 */
#include "net/quic/wire/frame_bits.h"
#include "net/quic/wire/quic_data_writer.h"
#include "net/quic/wire/quic_packet_codec.h"
#include "net/runtime/logging.h"

// The sending half of the codec.

namespace net {
namespace {

// Each of these counts is written as a single byte, hence 255.
constexpr size_t kMaxNackRanges = 255, kMaxFurtherNacks = 255, kMaxRevivedPackets = 255;
constexpr size_t kMaxTimestamps = 255, kMaxTimestampDistance = 255;  // from the largest observed
// With less room than this, an ack that doesn't fit is refused instead of being cut down.
constexpr size_t kMinAckFrameRoom = 10;

// Indexed by KindOf, so a new kind needs its name at the same place.
constexpr const char* kFrameNames[] = {"PaddingFrame",      "RstStreamFrame", "ConnectionCloseFrame", "GoAwayFrame",
                                       "WindowUpdateFrame", "BlockedFrame",   "StopWaitingFrame",     "PingFrame",
                                       "StreamFrame",       "AckFrame",       "MtuDiscoveryFrame"};  // by their kinds

// 255 takes one byte, 256 two.
size_t StreamIdSize(QuicStreamId id) { return id < 1 << 8 ? 1 : id < 1 << 16 ? 2 : id < 1 << 24 ? 3 : 4; }

/// 0, or 2 to 8.
size_t StreamOffsetSize(uint64_t offset) {
    // Most streams' first frame starts at 0, and then the field is left out altogether.
    if (offset == 0) return 0;
    // One byte is never used: the type byte holds the size less one, and code 0 already means no
    // offset. So 1 and 65535 take 2 bytes, 65536 takes 3. Testing the size first keeps the shift
    // below 64 bits.
    size_t size = 2;
    while (size < 8 && offset >> (8 * size)) ++size;
    return size;
}

/// Missing packets that follow one another.
struct NackRange {
    // Packets 5, 6 and 7 give lowest 5 and further_count 2.
    QuicSequenceNumber lowest;
    size_t further_count;
};

/// How an ack's missing packets are written.
struct NackRangeInfo {
    std::vector<NackRange> ranges;  // the highest last
    SequenceNumberLength delta_length = 1;

    // Walks the missing numbers in rising order. None of them may exceed largest_observed, or the
    // last subtraction wraps around.
    explicit NackRangeInfo(const AckFrameRecord& frame) {
        if (frame.missing_packets.empty()) return;
        // 0 stands for "none yet", which relies on no packet having the number 0.
        QuicSequenceNumber last = 0;
        uint64_t largest_gap = 0;
        for (const QuicSequenceNumber number : frame.missing_packets) {
            if (last != 0) largest_gap = std::max(largest_gap, number - last);
            // A full range holds 256 numbers. The next one then starts a new range right behind
            // it, which is written with a delta of 0.
            if (last != 0 && number == last + 1 && ranges.back().further_count < kMaxFurtherNacks) {
                ++ranges.back().further_count;
            } else {
                ranges.push_back({number, 0});
            }
            last = number;
        }
        // One width serves all deltas, so the largest decides. Missing 3, 4 and 9 with 12
        // observed: the gaps are 1 and 5, and from 9 to 12 it is 3, so the width has to hold 5.
        // What is written between two ranges is one less than their gap, so this is enough, also
        // for the first delta of a truncated ack.
        delta_length = MinSequenceNumberLength(std::max(largest_gap, frame.largest_observed - last));
    }
};

// A count byte, then 5 bytes for the first packet (distance and 32-bit time) and 3 for each
// further one (distance and 16-bit time). Two packets: 1 + 5 + 3 = 9, the same as 3 * 2 + 3.
size_t TimestampsLength(const AckFrameRecord& frame) {
    const size_t count = frame.received_packet_times.size();
    return count == 0 ? 1 : 3 * count + 3;
}

// The length of the ack if nothing has to be cut for lack of room. The 4 are type, entropy hash
// and the two-byte delay; with missing packets, the counts of ranges and of revived packets make
// it 6. Missing 3, 4 and 9, one-byte numbers, nothing revived and no timestamps: 1 + 6 + 2 * 2 + 1
// = 12. Beyond 255 ranges the ack gets truncated, so its timestamps don't count.
size_t AckFrameLength(const AckFrameRecord& frame) {
    const NackRangeInfo info(frame);
    const size_t number_length = MinSequenceNumberLength(frame.largest_observed);
    if (info.ranges.empty()) return number_length + 4 + TimestampsLength(frame);
    return number_length + 6 + std::min(info.ranges.size(), kMaxNackRanges) * (info.delta_length + 1) +
           std::min(frame.revived_packets.size(), kMaxRevivedPackets) * number_length +
           (info.ranges.size() <= kMaxNackRanges ? TimestampsLength(frame) : 0);
}

// The type byte carries the sizes of the two numbers behind it, so both are worked out first.
// Without a length field the data runs to the end of the packet, so is_last_frame may only be true
// if nothing follows.
bool AppendStreamFrame(const StreamFrameRecord& frame, bool is_last_frame, QuicDataWriter* writer) {
    const size_t id_size = StreamIdSize(frame.stream_id), offset_size = StreamOffsetSize(frame.offset);
    const uint8_t type = uint8_t(kStreamFrameBit | (frame.fin ? kStreamFin : 0) | (is_last_frame ? 0 : kStreamDataLength) |
                                 (offset_size > 0 ? offset_size - 1 : 0) << kStreamOffsetShift | (id_size - 1));
    return writer->WriteU8(type) && writer->WriteNumber(frame.stream_id, id_size) && writer->WriteNumber(frame.offset, offset_size) &&
           (is_last_frame ? writer->WriteBytes(frame.data) : writer->WritePrefixed16(frame.data));
}

// The number is sent as its distance back from this packet's own, in as many bytes as the header's
// sequence number has.
bool AppendStopWaitingFrame(const StopWaitingFrameRecord& frame, const PacketHeaderRecord& header, QuicDataWriter* writer) {
    const size_t length = header.public_header.sequence_number_length;
    const uint64_t delta = header.packet_sequence_number - frame.least_unacked;
    // With one byte, packet 300 can name 45 (distance 255) but not 40 (260). A least_unacked above
    // the packet's own number wraps to a huge distance and is refused here as well.
    if (delta >> (8 * length)) {
        LogRecord(kLogError) << "sequence_number_length " << length << " is too small for least_unacked_delta: " << delta;
        return false;
    }
    return writer->WriteU8(frame.entropy_hash) && writer->WriteNumber(delta, length);
}

}  // namespace

// Takes ownership and destroys the encrypter that was at this level before.
void QuicPacketCodec::InstallEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter) {
    encrypters_[level] = std::move(encrypter);
}

// The packet may be sealed at any installed level, so the one with the most overhead decides. With
// no encrypter installed, the size comes back unchanged.
size_t QuicPacketCodec::MaxPlaintextSize(size_t ciphertext_size) const {
    size_t size = ciphertext_size;
    for (const auto& encrypter : encrypters_)
        if (encrypter) size = std::min(size, encrypter->GetMaxPlaintextSize(ciphertext_size));
    return size;
}

// The 2 bytes are the data length. In an FEC group even the last frame keeps it, as
// SerializeDataPacket does. Stream 5 at offset 0 needs 2 bytes as the last frame outside a group,
// otherwise 4.
size_t QuicPacketCodec::MinStreamFrameSize(QuicStreamId stream_id, uint64_t offset, bool is_last_frame, bool is_in_fec_group) {
    return 1 + StreamIdSize(stream_id) + StreamOffsetSize(offset) + (is_last_frame && !is_in_fec_group ? 0 : 2);
}

size_t QuicPacketCodec::SerializedFrameLength(const QuicFrame& frame, size_t free_bytes, bool is_first_frame, bool is_last_frame,
                                              bool is_in_fec_group, SequenceNumberLength sequence_number_length) const {
    // The type byte, which is all that ping and MTU discovery frames have.
    size_t length = 1;
    switch (KindOf(frame)) {
        case PADDING_FRAME:
            return free_bytes;
        case STREAM_FRAME: {
            const auto& stream = std::get<StreamFrameRecord>(frame);
            length = MinStreamFrameSize(stream.stream_id, stream.offset, is_last_frame, is_in_fec_group) + stream.data.size();
            break;
        }
        case ACK_FRAME:
            length = AckFrameLength(std::get<AckFrameRecord>(frame));
            // Claims all the room; AppendAckFrame then drops timestamps, revived packets or the
            // highest ranges until it fits, and may leave some bytes unused.
            if (length > free_bytes && is_first_frame && free_bytes >= kMinAckFrameRoom) return free_bytes;
            break;
        case RST_STREAM_FRAME:
            // Type 1, stream id 4, offset 8 and error code 4 make 17. Up to version 24 a text with
            // a two-byte length follows. AppendFrame has to branch on the same version.
            length = version_ <= QUIC_VERSION_24 ? 19 + std::get<RstStreamFrameRecord>(frame).error_details.size() : 17;
            break;
        case CONNECTION_CLOSE_FRAME:
            length = 7 + std::get<ConnectionCloseFrameRecord>(frame).error_details.size();
            break;
        case GOAWAY_FRAME:
            length = 11 + std::get<GoAwayFrameRecord>(frame).reason_phrase.size();
            break;
        case WINDOW_UPDATE_FRAME:
            length = 13;
            break;
        case BLOCKED_FRAME:
            length = 5;
            break;
        case STOP_WAITING_FRAME:
            length = 2 + sequence_number_length;
            break;
        case PING_FRAME:
        case MTU_DISCOVERY_FRAME:
            break;
    }
    return length <= free_bytes ? length : 0;
}

// On failure the buffer may hold part of a packet, which is of no use.
std::optional<PlainPacket> QuicPacketCodec::SerializeDataPacket(const PacketHeaderRecord& header, std::span<const QuicFrame> frames,
                                                                char* buffer, size_t packet_length) {
    QuicDataWriter writer(packet_length, buffer);
    if (!AppendPacketHeader(header, &writer)) {
        LogError("AppendPacketHeader failed");
        return std::nullopt;
    }
    // The private flags and the group byte end the header but are encrypted already. With an
    // 8-byte connection id, a one-byte number and no version, the header is 11 bytes long outside
    // a group, and encryption starts at 10.
    const size_t encrypted_start = writer.length() - (header.is_in_fec_group ? 2 : 1);
    for (const QuicFrame& frame : frames) {
        // Compared by address, so that an equal frame earlier in the list isn't taken for the
        // last.
        const bool is_last_frame = &frame == &frames.back() && !header.is_in_fec_group;
        if (!AppendFrame(frame, header, is_last_frame, &writer)) {
            LogRecord(kLogError) << "Append" << kFrameNames[KindOf(frame)] << " failed";
            return std::nullopt;
        }
    }
    return PlainPacket{writer.Written(), encrypted_start};
}

// Writes the codec's own version, not one from the header. A packet in an FEC group must not lie
// more than 255 behind the group's first number, for the distance gets one byte: packet 107 in
// group 100 writes 7.
bool QuicPacketCodec::AppendPacketHeader(const PacketHeaderRecord& header, QuicDataWriter* writer) {
    const PublicHeaderRecord& outer = header.public_header;
    const uint8_t public_flags = uint8_t((outer.version_flag ? kPublicFlagVersion : 0) | (outer.reset_flag ? kPublicFlagReset : 0) |
                                         ConnectionIdLengthCode(outer.connection_id_length) << kConnectionIdLengthShift |
                                         SequenceNumberLengthCode(outer.sequence_number_length) << kSequenceNumberLengthShift);
    const uint8_t private_flags = uint8_t((header.entropy_flag ? kPrivateFlagEntropy : 0) |
                                          (header.is_in_fec_group ? kPrivateFlagFecGroup : 0) | (header.fec_flag ? kPrivateFlagFec : 0));
    // Kept for the reading half, which completes shortened connection ids from it.
    last_serialized_connection_id_ = outer.connection_id;
    return writer->WriteU8(public_flags) && writer->WriteNumber(outer.connection_id, outer.connection_id_length) &&
           (!outer.version_flag || writer->WriteU32(QuicVersionToTag(version_))) &&
           writer->WriteNumber(header.packet_sequence_number, outer.sequence_number_length) && writer->WriteU8(private_flags) &&
           (!header.is_in_fec_group || writer->WriteU8(uint8_t(header.packet_sequence_number - header.fec_group)));
}

bool QuicPacketCodec::AppendFrame(const QuicFrame& frame, const PacketHeaderRecord& header, bool is_last_frame,
                                  QuicDataWriter* writer) const {
    const QuicFrameKind kind = KindOf(frame);
    if (kind == STREAM_FRAME) return AppendStreamFrame(std::get<StreamFrameRecord>(frame), is_last_frame, writer);
    if (kind == ACK_FRAME) return AppendAckFrame(std::get<AckFrameRecord>(frame), writer);
    // The values of the kinds serve as types on the wire, so renumbering them changes the format.
    // Stream and ack frames have gone their own way above, since their type bytes carry flags. An
    // MTU discovery frame looks like a ping to the peer; its size comes from the padding around
    // it.
    if (!writer->WriteU8(kind == MTU_DISCOVERY_FRAME ? PING_FRAME : kind)) return false;
    switch (kind) {
        case PADDING_FRAME:
            writer->FillRemaining();
            return true;
        case RST_STREAM_FRAME: {
            const auto& rst = std::get<RstStreamFrameRecord>(frame);
            return writer->WriteU32(rst.stream_id) && writer->WriteU64(rst.byte_offset) && writer->WriteU32(rst.error_code) &&
                   (version_ > QUIC_VERSION_24 || writer->WritePrefixed16(rst.error_details));
        }
        case CONNECTION_CLOSE_FRAME: {
            const auto& close = std::get<ConnectionCloseFrameRecord>(frame);
            return writer->WriteU32(close.error_code) && writer->WritePrefixed16(close.error_details);
        }
        case GOAWAY_FRAME: {
            const auto& goaway = std::get<GoAwayFrameRecord>(frame);
            return writer->WriteU32(goaway.error_code) && writer->WriteU32(goaway.last_good_stream_id) &&
                   writer->WritePrefixed16(goaway.reason_phrase);
        }
        case WINDOW_UPDATE_FRAME: {
            const auto& update = std::get<WindowUpdateFrameRecord>(frame);
            return writer->WriteU32(update.stream_id) && writer->WriteU64(update.byte_offset);
        }
        case BLOCKED_FRAME:
            return writer->WriteU32(std::get<BlockedFrameRecord>(frame).stream_id);
        case STOP_WAITING_FRAME:
            return AppendStopWaitingFrame(std::get<StopWaitingFrameRecord>(frame), header, writer);
        default:
            return true;
    }
}

// Writes the fixed part, timestamps, missing ranges and revived packets, in this order. What
// doesn't fit is given up step by step: first revived packets and timestamps, then the highest
// ranges.
bool QuicPacketCodec::AppendAckFrame(const AckFrameRecord& frame, QuicDataWriter* writer) const {
    const NackRangeInfo info(frame);
    // Taken from the frame's own largest number and kept even if a truncated ack names a lower
    // one, because the type byte and the revived packets use the same width.
    const size_t number_length = MinSequenceNumberLength(frame.largest_observed), range_length = info.delta_length + 1;
    const size_t range_count = info.ranges.size(), fixed_length = number_length + (range_count > 0 ? 6 : 4);
    if (writer->Room() < fixed_length) return false;
    const size_t room = writer->Room() - fixed_length;

    // A truncated ack tells of the lower numbers only, and has no timestamps, not even their count.
    const bool is_truncated = range_count > kMaxNackRanges || range_count * range_length + 1 > room;
    // At least one range goes, so ranges[kept_count] below exists. Three ranges of 2 bytes with 6
    // bytes of room need 7 with the count byte: the ack is truncated and keeps min(3, 255, 2) = 2.
    const size_t kept_count =
        is_truncated && range_count > 0 ? std::min({room / range_length, kMaxNackRanges, range_count - 1}) : range_count;
    QuicSequenceNumber largest_observed = frame.largest_observed;
    uint8_t entropy_hash = frame.entropy_hash;
    if (kept_count < range_count) {
        // Ends just below the first dropped range, so that no missing packet passes for received.
        // If 3, 4 and 9 are missing and only the first range is kept, the ack speaks for numbers
        // up to 8.
        largest_observed = info.ranges[kept_count].lowest - 1;
        // The frame's hash covers packets up to the old largest number and wouldn't match the
        // lowered one. The entropy source must be set by now.
        entropy_hash = entropy_source_->EntropyHash(largest_observed);
    }

    const uint8_t type =
        uint8_t(kAckFrameBit | (range_count > 0 ? kAckHasNacks : 0) | (is_truncated ? kAckTruncated : 0) |
                SequenceNumberLengthCode(number_length) << kAckLargestObservedShift | SequenceNumberLengthCode(info.delta_length));
    const uint64_t delta_us =
        frame.delta_time_largest_observed == kInfiniteSpan ? UINT64_MAX : uint64_t(frame.delta_time_largest_observed.InMicroseconds());
    if (!writer->WriteU8(type) || !writer->WriteU8(entropy_hash) || !writer->WriteNumber(largest_observed, number_length) ||
        !writer->WriteUFloat16(delta_us)) {
        return false;
    }
    if (!is_truncated) {
        // The peer can do without the timestamps, but not without the ack.
        const bool has_room = range_count * range_length + TimestampsLength(frame) <= room;
        if (!(has_room ? AppendTimestamps(frame, writer) : writer->WriteU8(0))) return false;
    }
    if (range_count == 0) return true;

    if (!writer->WriteU8(uint8_t(kept_count))) return false;
    // Ranges go out from the highest down, each as the distance from the number just below the
    // previous one. Missing 3, 4 and 9 with 12 observed: 12 - 9 = 3 with 0 further, then 8 - 4 = 4
    // with 1 further.
    QuicSequenceNumber reference = largest_observed;
    for (size_t i = kept_count; i-- > 0;) {
        const NackRange& range = info.ranges[i];
        if (!writer->WriteNumber(reference - (range.lowest + range.further_count), info.delta_length) ||
            !writer->WriteU8(uint8_t(range.further_count))) {
            return false;
        }
        reference = range.lowest - 1;
    }

    // Keeps the subtraction in the next line from wrapping around.
    if (writer->Room() == 0) return false;
    // As many as fit behind the count byte: 8 bytes of room and two-byte numbers give (8 - 1) / 2
    // = 3. This is why the writes below need no check.
    size_t revived_count = std::min({frame.revived_packets.size(), kMaxRevivedPackets, (writer->Room() - 1) / number_length});
    writer->WriteU8(uint8_t(revived_count));
    for (auto revived = frame.revived_packets.begin(); revived_count > 0; ++revived, --revived_count) {
        writer->WriteNumber(*revived, number_length);
    }
    return true;
}

// More than 255 entries, or one more than 255 below the largest observed, make the whole ack fail.
// The times have to rise, since each is written as the difference from the one before.
bool QuicPacketCodec::AppendTimestamps(const AckFrameRecord& frame, QuicDataWriter* writer) const {
    const auto& times = frame.received_packet_times;
    if (times.size() > kMaxTimestamps || !writer->WriteU8(uint8_t(times.size()))) return false;
    QuicTime previous = creation_time_;
    for (const auto& [number, time] : times) {
        const uint64_t distance = frame.largest_observed - number, delta_us = uint64_t((time - previous).InMicroseconds());
        if (distance > kMaxTimestampDistance || !writer->WriteU8(uint8_t(distance))) return false;
        // The first time counts from the codec's creation and keeps only its low 32 bits, which
        // wrap after about 71 minutes; the later ones are short differences. The test for the
        // first works by address, so the loop has to bind by reference.
        if (!(&number == &times.front().first ? writer->WriteU32(uint32_t(delta_us)) : writer->WriteUFloat16(delta_us))) return false;
        previous = time;
    }
    return true;
}

std::optional<PlainPacket> QuicPacketCodec::SerializeFecPacket(const PacketHeaderRecord& header, std::string_view redundancy, char* buffer,
                                                               size_t buffer_length) {
    QuicDataWriter writer(buffer_length, buffer);
    if (!AppendPacketHeader(header, &writer) || !writer.WriteBytes(redundancy)) {
        LogError("Failed to add FEC");
        return std::nullopt;
    }
    // The 2 are the private flags and the group byte, so the header must have is_in_fec_group set;
    // otherwise encryption would start one byte too early.
    return PlainPacket{writer.Written(), writer.length() - redundancy.size() - 2};
}

// The buffer is sized exactly, so the writes can't run out of room: three versions take 1 + 8 + 3
// * 4 = 21 bytes. The result owns its buffer, unlike that of SealPacket.
SealedPacket QuicPacketCodec::SerializeVersionNegotiation(QuicConnectionId connection_id, const QuicVersionList& versions) {
    const size_t length = 1 + sizeof connection_id + versions.size() * kQuicVersionSize;
    std::unique_ptr<char[]> buffer(new char[length]);
    QuicDataWriter writer(length, buffer.get());
    writer.WriteU8(uint8_t(kPublicFlagVersion | ConnectionIdLengthCode(sizeof connection_id) << kConnectionIdLengthShift));
    writer.WriteU64(connection_id);
    for (const QuicVersion version : versions) writer.WriteU32(QuicVersionToTag(version));
    return SealedPacket(std::move(buffer), length);
}

// The number has to be the one in the packet's header, because the peer decrypts with what it
// reads there. The buffer must not overlap the plain packet, and has to outlive the result, which
// only points into it.
std::optional<SealedPacket> QuicPacketCodec::SealPacket(EncryptionLevel level, QuicSequenceNumber number, const PlainPacket& packet,
                                                        char* buffer, size_t buffer_length) {
    QuicEncrypter* const encrypter = encrypters_[level].get();
    // Sealing at a level without an encrypter is a caller's mistake, not an error to be returned.
    Check(encrypter != nullptr, "encrypter != nullptr");
    const std::string_view associated_data = packet.AssociatedData();
    const size_t total = associated_data.size() + encrypter->GetCiphertextSize(packet.Plaintext().size());
    if (buffer_length < total) {
        LogRecord(kLogError) << "Buffer of length:" << buffer_length << " is not large enough to encrypt length " << total;
        return std::nullopt;
    }
    // The open part of the header goes out readable, but is also passed to the encrypter, so that
    // a change to it on the way makes decryption fail.
    associated_data.copy(buffer, associated_data.size());
    size_t length = 0;
    if (!encrypter->EncryptPacket(number, associated_data, packet.Plaintext(), buffer + associated_data.size(), &length,
                                  buffer_length - associated_data.size())) {
        error_ = QUIC_ENCRYPTION_FAILURE;  // the visitor isn't told: it would send a close packet, which fails the same way
        return std::nullopt;
    }
    return SealedPacket(std::string_view(buffer, associated_data.size() + length));
}

}  // namespace net

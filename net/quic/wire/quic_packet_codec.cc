/*
 * Takes received packets apart and hands what they hold to the visitor, which must be set before.
 * ParsePacket reads the public header and goes on to a version negotiation, a public reset or a
 * data packet; the last has its number completed, is decrypted, and its frames are then read one
 * by one. The readers return null or a text that names the fault, which Fail turns into an error
 * and false. Decrypters, the last packet number and the last timestamp outlive a packet, so how
 * one is read depends on those before it.
 */
#include "net/quic/wire/quic_packet_codec.h"

#include "net/quic/crypto/crypto_framer.h"
#include "net/quic/wire/client_address.h"
#include "net/quic/wire/frame_bits.h"
#include "net/quic/wire/quic_data_reader.h"
#include "net/runtime/logging.h"

// The receiving half. The other one is in quic_packet_codec_output.cc.

namespace net {
namespace {

// Unsigned numbers: the smaller must be taken from the larger, or the difference wraps around.
uint64_t Distance(uint64_t a, uint64_t b) { return a < b ? b - a : a - b; }
uint64_t Closer(uint64_t target, uint64_t a, uint64_t b) { return Distance(target, a) < Distance(target, b) ? a : b; }

/// Completes a number of which only the low bytes travelled: it is the one closest to what was expected.
uint64_t WidenNumber(uint64_t wire, size_t size, uint64_t last, uint64_t expected) {
    // The size must be below 8, as a shift by 64 bits is undefined. With one byte, last 250,
    // expected 251 and wire 3, current is 3 and the candidates are 3 and 259; 259 is closer and
    // wins.
    const uint64_t epoch = uint64_t(1) << (8 * size), current = (last & ~(epoch - 1)) + wire;
    // In the first epoch, current - epoch wraps around to a huge number, which is so far from the
    // expected one that it loses.
    return Closer(expected, current, Closer(expected, current - epoch, current + epoch));
}

const char* ReadStreamFrame(uint8_t type, QuicDataReader* reader, StreamFrameRecord* frame) {
    frame->fin = type & kStreamFin;
    // The type byte holds, from the top, the frame bit, fin, the length bit, three bits for the
    // offset and two for the stream id. 0xA4 thus has a length, an offset of two bytes and an id
    // of one.
    const size_t offset_code = (type >> kStreamOffsetShift) & 7;
    if (!reader->ReadNumber((type & 3) + 1, &frame->stream_id)) return "Unable to read stream_id.";
    if (offset_code > 0 && !reader->ReadNumber(offset_code + 1, &frame->offset)) return "Unable to read offset.";
    // Without a length the data runs to the end of the packet, so no frame can follow. Either way
    // the data is a view into the payload, and a visitor that keeps it must copy it.
    if (!(type & kStreamDataLength)) {
        frame->data = reader->ReadRest();
    } else if (!reader->ReadPrefixed16(&frame->data)) {
        return "Unable to read frame data.";
    }
    return nullptr;
}

const char* ReadStopWaitingFrame(const PacketHeaderRecord& header, QuicDataReader* reader, StopWaitingFrameRecord* frame) {
    uint64_t delta;
    if (!reader->ReadU8(&frame->entropy_hash)) return "Unable to read entropy hash for sent packets.";
    if (!reader->ReadNumber(header.public_header.sequence_number_length, &delta)) return "Unable to read least unacked delta.";
    // The number travels as a distance back from this packet's own, in as many bytes as the header
    // uses for its number: packet 300 with a delta of 5 means 295.
    frame->least_unacked = header.packet_sequence_number - delta;
    return nullptr;
}

const char* ReadConnectionCloseFrame(QuicDataReader* reader, ConnectionCloseFrameRecord* frame) {
    uint32_t code;
    std::string_view details;
    if (!reader->ReadU32(&code)) return "Unable to read connection close error code.";
    // Checked before the cast, so that the record never holds a code beyond the known ones.
    if (code >= QUIC_LAST_ERROR) return "Invalid error code.";
    if (!reader->ReadPrefixed16(&details)) return "Unable to read connection close error details.";
    *frame = {QuicErrorCode(code), std::string(details)};
    return nullptr;
}

const char* ReadGoAwayFrame(QuicDataReader* reader, GoAwayFrameRecord* frame) {
    uint32_t code;
    std::string_view reason;
    if (!reader->ReadU32(&code)) return "Unable to read go away error code.";
    if (code >= QUIC_LAST_ERROR) return "Invalid error code.";
    if (!reader->ReadU32(&frame->last_good_stream_id)) return "Unable to read last good stream id.";
    if (!reader->ReadPrefixed16(&reason)) return "Unable to read goaway reason.";
    frame->error_code = QuicErrorCode(code);
    frame->reason_phrase = reason;
    return nullptr;
}

const char* ReadWindowUpdateFrame(QuicDataReader* reader, WindowUpdateFrameRecord* frame) {
    if (!reader->ReadU32(&frame->stream_id)) return "Unable to read stream_id.";
    return reader->ReadU64(&frame->byte_offset) ? nullptr : "Unable to read window byte_offset.";
}

const char* ReadBlockedFrame(QuicDataReader* reader, BlockedFrameRecord* frame) {
    return reader->ReadU32(&frame->stream_id) ? nullptr : "Unable to read stream_id.";
}

const char* ReadNackRanges(size_t delta_length, QuicDataReader* reader, AckFrameRecord* frame) {
    uint8_t range_count;
    if (!reader->ReadU8(&range_count)) return "Unable to read num missing packet ranges.";
    // Ranges are told from the highest down. With 100 observed, a delta of 3 and 2 further ones
    // give 97, 96 and 95 and leave the reference at 94; a next delta of 1 then means 93. A delta
    // of 0 continues the run, which is how more than 256 missing packets in a row can be told.
    QuicSequenceNumber reference = frame->largest_observed;
    for (int i = 0; i < range_count; ++i) {
        uint64_t delta;
        uint8_t further_count;
        if (!reader->ReadNumber(delta_length, &delta)) return "Unable to read missing sequence number delta.";
        if (!reader->ReadU8(&further_count)) return "Unable to read missing sequence number range.";
        reference -= delta;
        // The counter is an int because a byte could never pass a further_count of 255. The
        // numbers fall, so each belongs at the front, and the hint spares the search.
        for (int j = 0; j <= further_count; ++j) frame->missing_packets.insert(frame->missing_packets.begin(), reference--);
    }
    return nullptr;
}

const char* ReadRevivedPackets(size_t number_length, QuicDataReader* reader, AckFrameRecord* frame) {
    uint8_t count;
    if (!reader->ReadU8(&count)) return "Unable to read num revived packets.";
    for (int i = 0; i < count; ++i) {
        QuicSequenceNumber number;
        // These are whole numbers, not deltas, in the width that the ack uses for its largest
        // observed.
        if (!reader->ReadNumber(number_length, &number)) return "Unable to read revived packet.";
        frame->revived_packets.insert(number);
    }
    return nullptr;
}

}  // namespace

// The list must not be empty, as at(0) throws then; its first entry is the version to start with.
// Both directions begin with the same algorithm, so packets can be exchanged before any key is
// installed.
QuicPacketCodec::QuicPacketCodec(QuicVersionList supported_versions, QuicTime creation_time, Perspective perspective)
    : supported_versions_(std::move(supported_versions)),
      creation_time_(creation_time),
      perspective_(perspective),
      version_(supported_versions_.at(0)),
      decrypter_(QuicDecrypter::Create("NULN"_tag)) {
    encrypters_[ENCRYPTION_NONE] = QuicEncrypter::Create("NULN"_tag);
}

bool QuicPacketCodec::SupportsVersion(QuicVersion version) const {
    return std::find(supported_versions_.begin(), supported_versions_.end(), version) != supported_versions_.end();
}

// The current decrypter stays in use, and Decrypt changes over at the first packet that only the
// new one opens. An alternative still waiting is replaced. With latch_once_used the old decrypter
// is dropped at the change; without it, the two trade places.
void QuicPacketCodec::InstallAlternativeDecrypter(EncryptionLevel level, std::unique_ptr<QuicDecrypter> decrypter, bool latch_once_used) {
    alternative_decrypter_ = std::move(decrypter);
    alternative_decrypter_level_ = level;
    alternative_decrypter_latch_ = latch_once_used;
}

bool QuicPacketCodec::Fail(QuicErrorCode error, const char* details) {
    error_ = error;
    detailed_error_ = details;
    // Called after the error is stored, so that the visitor can ask the codec for it.
    visitor_->OnCodecError(this);
    return false;
}

bool QuicPacketCodec::ParsePacket(const SealedPacket& packet) {
    error_ = QUIC_NO_ERROR;
    QuicDataReader reader(packet.bytes());
    visitor_->OnPacketStart();
    PublicHeaderRecord header;
    if (const char* fault = ReadPublicHeader(&reader, &header)) return Fail(QUIC_INVALID_PACKET_HEADER, fault);
    // A visitor that doesn't want the packet is no fault, hence true.
    if (!visitor_->OnPublicHeaderParsed(header)) return true;
    // versions[0] exists here, since ReadPublicHeader adds one for a server whenever the flag is
    // set. The visitor returns true to go on with the packet in spite of the other version.
    if (perspective_ == Perspective::kServer && header.version_flag && header.versions[0] != version_ &&
        !visitor_->OnProtocolVersionMismatch(header.versions[0])) {
        return true;
    }
    // The same flag means different things: from a server, a list of versions and nothing else;
    // from a client, a data packet that names its version.
    if (perspective_ == Perspective::kClient && header.version_flag) return ParseVersionNegotiation(&reader, header);
    if (header.reset_flag) return ParsePublicReset(&reader, header);
    return ParseDataPacket(packet, &reader, header);
}

const char* QuicPacketCodec::ReadPublicHeader(QuicDataReader* reader, PublicHeaderRecord* header) {
    uint8_t flags;
    if (!reader->ReadU8(&flags)) return "Unable to read public flags.";
    header->reset_flag = flags & kPublicFlagReset;
    header->version_flag = flags & kPublicFlagVersion;
    // With a version flag the high bits pass for now, as the packet may be of a version that uses
    // them. A server looks again below, once it knows that the version is its own.
    if (flags >= kPublicFlagsLimit && !header->version_flag) return "Illegal public flags value.";
    if (header->reset_flag && header->version_flag) return "Got version flag in reset packet";

    // Two bits choose a length from the table. Flags of 0x2C give code 3, an id of eight bytes,
    // and further down code 2, a packet number of four.
    header->connection_id_length = kConnectionIdLengths[(flags >> kConnectionIdLengthShift) & 3];
    const QuicConnectionId known = last_serialized_connection_id_;
    if (!reader->ReadNumber(header->connection_id_length, &header->connection_id)) return "Unable to read ConnectionId.";
    // A shortened id has only the low bytes. They must agree with the id last written, which then
    // takes their place in full. While that is 0 there is nothing to compare, and the header gets
    // 0.
    if (header->connection_id_length < 8) {
        if (known != 0 && header->connection_id_length == 4 && header->connection_id != uint32_t(known)) {
            return "Truncated 4 byte ConnectionId does not match previous connection_id.";
        }
        if (known != 0 && header->connection_id_length == 1 && header->connection_id != uint8_t(known)) {
            return "Truncated 1 byte ConnectionId does not match previous connection_id.";
        }
        header->connection_id = known;
    }
    header->sequence_number_length = kSequenceNumberLengths[(flags >> kSequenceNumberLengthShift) & 3];

    if (perspective_ == Perspective::kServer && header->version_flag) {
        QuicTag tag;
        if (!reader->ReadU32(&tag)) return "Unable to read protocol version.";
        const QuicVersion version = QuicTagToVersion(tag);
        if (version == version_ && flags >= kPublicFlagsLimit) return "Illegal public flags value.";
        header->versions.push_back(version);
    }
    return nullptr;
}

bool QuicPacketCodec::ParseVersionNegotiation(QuicDataReader* reader, PublicHeaderRecord header) {
    // The body runs at least once, so an empty list is a fault, as are one to three bytes left
    // over at the end.
    do {
        QuicTag tag;
        if (!reader->ReadU32(&tag)) {
            return Fail(QUIC_INVALID_VERSION_NEGOTIATION_PACKET, "Unable to read supported version in negotiation.");
        }
        header.versions.push_back(QuicTagToVersion(tag));
    } while (!reader->AtEnd());
    visitor_->OnVersionNegotiationPacket(header);
    return true;
}

bool QuicPacketCodec::ParsePublicReset(QuicDataReader* reader, const PublicHeaderRecord& public_header) {
    PublicResetRecord packet{public_header};
    const auto fail = [this](const char* details) { return Fail(QUIC_INVALID_PUBLIC_RST_PACKET, details); };
    const auto message = CryptoFramer::ParseMessage(reader->ReadRest());
    if (!message) return fail("Unable to read reset message.");
    if (message->tag() != "PRST"_tag) return fail("Incorrect message tag.");
    if (message->GetUint64("RNON"_tag, &packet.nonce_proof) != QUIC_NO_ERROR) return fail("Unable to read nonce proof.");
    if (message->GetUint64("RSEQ"_tag, &packet.rejected_sequence_number) != QUIC_NO_ERROR) {
        return fail("Unable to read rejected sequence number.");
    }
    std::string_view address;
    // The address is optional: if it is there but can't be decoded, it becomes an empty one and
    // the reset still counts. The two numbers above are required.
    if (message->GetStringPiece("CADR"_tag, &address)) packet.client_address = DecodeClientAddress(address).value_or(IPAndPort());
    visitor_->OnPublicResetPacket(packet);
    return true;
}

bool QuicPacketCodec::ParseDataPacket(const SealedPacket& packet, QuicDataReader* reader, const PublicHeaderRecord& public_header) {
    PacketHeaderRecord header{public_header};
    const size_t number_length = public_header.sequence_number_length;
    uint64_t wire_number;
    if (!reader->ReadNumber(number_length, &wire_number)) return Fail(QUIC_INVALID_PACKET_HEADER, "Unable to read sequence number.");
    // Completed before decryption, which needs the whole number. The likeliest is the one after
    // the last packet that opened.
    header.packet_sequence_number = WidenNumber(wire_number, number_length, last_sequence_number_, last_sequence_number_ + 1);
    if (header.packet_sequence_number == 0) return Fail(QUIC_INVALID_PACKET_HEADER, "Packet sequence numbers cannot be 0.");
    // Unlike the visitor's other refusals, this one gives false, though no error is set.
    if (!visitor_->OnHeaderParsed(header)) return false;

    char buffer[kMaxPacketSize];
    std::string large_buffer;  // for a packet that is refused below
    if (packet.length() > sizeof buffer) large_buffer.resize(packet.length());
    char* const plaintext = large_buffer.empty() ? buffer : large_buffer.data();
    size_t plaintext_length = 0;
    // What has been read so far, from the flags to the packet number, is authenticated along with
    // the payload but isn't encrypted.
    const std::string_view associated_data = packet.bytes().substr(0, packet.length() - reader->Remaining());
    if (!Decrypt(header.packet_sequence_number, associated_data, reader->PeekRest(), plaintext, &plaintext_length,
                 std::max(sizeof buffer, large_buffer.size()))) {
        return Fail(QUIC_DECRYPTION_FAILURE, "Unable to decrypt payload.");
    }
    QuicDataReader private_reader({plaintext, plaintext_length});
    if (const char* fault = ReadPrivateHeader(&private_reader, &header)) return Fail(QUIC_INVALID_PACKET_HEADER, fault);
    // Moved on only after the packet has opened and its private header was read. Otherwise a
    // packet with a made-up number could shift the window in which later numbers are completed.
    last_sequence_number_ = header.packet_sequence_number;
    if (!visitor_->OnPacketHeader(header)) return true;
    // Refused only now, so that a large packet which doesn't open counts as a decryption failure
    // and not as this error. That is why a larger buffer was needed above.
    if (packet.length() > kMaxPacketSize) return Fail(QUIC_PACKET_TOO_LARGE, "");

    const std::string_view payload = private_reader.ReadRest();
    // Such a packet has no frames: its payload is the redundancy for the group and goes to the
    // visitor as it is.
    if (header.fec_flag) {
        visitor_->OnFecData({header.fec_group, payload});
    } else {
        // Handed over whole and before the frames, since ParseFrames may stop before the end of
        // the payload.
        if (header.is_in_fec_group) visitor_->OnFecProtectedPayload(payload);
        if (!ParseFrames(header, payload)) return false;
    }
    // Also reached when padding or the visitor ended the frames early, as ParseFrames gives true
    // for both.
    visitor_->OnPacketComplete();
    return true;
}

bool QuicPacketCodec::Decrypt(QuicSequenceNumber number, std::string_view associated_data, std::string_view ciphertext, char* output,
                              size_t* length, size_t max_length) {
    // The current decrypter goes first, so an alternative costs a second attempt only when this
    // one fails.
    if (decrypter_->DecryptPacket(number, associated_data, ciphertext, output, length, max_length)) {
        visitor_->OnPacketDecrypted(decrypter_level_);
        return true;
    }
    if (!alternative_decrypter_ ||
        !alternative_decrypter_->DecryptPacket(number, associated_data, ciphertext, output, length, max_length)) {
        return false;
    }
    visitor_->OnPacketDecrypted(alternative_decrypter_level_);
    // The one that worked is now tried first. Without the latch the former one stays as the
    // alternative, so late packets sealed for it still open, and the two then trade places again.
    std::swap(decrypter_, alternative_decrypter_);
    std::swap(decrypter_level_, alternative_decrypter_level_);
    if (alternative_decrypter_latch_) {
        alternative_decrypter_.reset();
        alternative_decrypter_level_ = ENCRYPTION_NONE;
    }
    return true;
}

const char* QuicPacketCodec::ReadPrivateHeader(QuicDataReader* reader, PacketHeaderRecord* header) const {
    uint8_t flags;
    if (!reader->ReadU8(&flags)) return "Unable to read private flags.";
    // The three flags add up to 7; a higher value has a bit that isn't known here.
    if (flags > (kPrivateFlagEntropy | kPrivateFlagFecGroup | kPrivateFlagFec)) return "Illegal private flags value.";
    header->entropy_flag = flags & kPrivateFlagEntropy;
    header->fec_flag = flags & kPrivateFlagFec;
    header->entropy_hash = PacketEntropyHash(*header);
    if (flags & kPrivateFlagFecGroup) {
        uint8_t offset;
        if (!reader->ReadU8(&offset)) return "Unable to read first fec protected packet offset.";
        // A group is named after its first packet, and the offset is the distance back to it:
        // packet 12 with offset 3 is in group 9. An offset of 12 or more would give 0 or wrap
        // around.
        if (offset >= header->packet_sequence_number) return "First fec protected packet offset must be less than the sequence number.";
        header->is_in_fec_group = true;
        header->fec_group = header->packet_sequence_number - offset;
    }
    return nullptr;
}

// The payload was rebuilt and not received, so there is nothing to decrypt and the caller brings
// the header. The last packet number stays as it is. From OnPacketHeader on, the steps are those
// of a data packet that holds frames.
bool QuicPacketCodec::ParseRevivedPacket(PacketHeaderRecord header, std::string_view payload) {
    error_ = QUIC_NO_ERROR;
    visitor_->OnRevivedPacket();
    header.entropy_hash = PacketEntropyHash(header);
    if (!visitor_->OnPacketHeader(header)) return true;
    if (payload.size() > kMaxPacketSize) return Fail(QUIC_PACKET_TOO_LARGE, "Revived packet too large.");
    if (!ParseFrames(header, payload)) return false;
    visitor_->OnPacketComplete();
    return true;
}

bool QuicPacketCodec::ParseFrames(const PacketHeaderRecord& header, std::string_view payload) {
    if (payload.empty()) return Fail(QUIC_MISSING_PAYLOAD, "Packet has no frames.");
    QuicDataReader reader(payload);
    while (!reader.AtEnd()) {
        uint8_t type;
        // Can't fail, as the loop has just seen that a byte is left.
        reader.ReadU8(&type);
        // No value means that the next frame is to be read; a value ends the packet and is its
        // result.
        if (const std::optional<bool> result = ParseFrame(type, header, &reader)) return *result;
    }
    return true;
}

// Three outcomes: false for a fault, which is reported; nothing when the visitor wants more; true
// when it has had enough, which ends the packet without an error.
template <class Frame>
std::optional<bool> QuicPacketCodec::Deliver(const char* fault, QuicErrorCode error, const Frame& frame,
                                             bool (QuicPacketCodecVisitor::*deliver)(const Frame&)) {
    if (fault) return Fail(error, fault);
    return (visitor_->*deliver)(frame) ? std::nullopt : std::optional(true);
}

std::optional<bool> QuicPacketCodec::ParseFrame(uint8_t type, const PacketHeaderRecord& header, QuicDataReader* reader) {
    using Visitor = QuicPacketCodecVisitor;
    // Must be tested before the ack bit, because a stream frame uses that same bit, 0x40, for its
    // fin.
    if (type & kStreamFrameBit) {
        StreamFrameRecord frame;
        const char* fault = ReadStreamFrame(type, reader, &frame);
        return Deliver(fault, QUIC_INVALID_STREAM_DATA, frame, &Visitor::OnStreamFrame);
    }
    if (type & kAckFrameBit) {
        AckFrameRecord frame;
        const char* fault = ReadAckFrame(type, reader, &frame);
        return Deliver(fault, QUIC_INVALID_ACK_DATA, frame, &Visitor::OnAckFrame);
    }
    switch (type) {
        // Padding fills the rest of the packet, which is skipped unread.
        case PADDING_FRAME:
            return true;
        case RST_STREAM_FRAME: {
            RstStreamFrameRecord frame;
            const char* fault = ReadRstStreamFrame(reader, &frame);
            return Deliver(fault, QUIC_INVALID_RST_STREAM_DATA, frame, &Visitor::OnRstStreamFrame);
        }
        case CONNECTION_CLOSE_FRAME: {
            ConnectionCloseFrameRecord frame;
            const char* fault = ReadConnectionCloseFrame(reader, &frame);
            return Deliver(fault, QUIC_INVALID_CONNECTION_CLOSE_DATA, frame, &Visitor::OnConnectionCloseFrame);
        }
        case GOAWAY_FRAME: {
            GoAwayFrameRecord frame;
            const char* fault = ReadGoAwayFrame(reader, &frame);
            return Deliver(fault, QUIC_INVALID_GOAWAY_DATA, frame, &Visitor::OnGoAwayFrame);
        }
        case WINDOW_UPDATE_FRAME: {
            WindowUpdateFrameRecord frame;
            const char* fault = ReadWindowUpdateFrame(reader, &frame);
            return Deliver(fault, QUIC_INVALID_WINDOW_UPDATE_DATA, frame, &Visitor::OnWindowUpdateFrame);
        }
        case BLOCKED_FRAME: {
            BlockedFrameRecord frame;
            const char* fault = ReadBlockedFrame(reader, &frame);
            return Deliver(fault, QUIC_INVALID_BLOCKED_DATA, frame, &Visitor::OnBlockedFrame);
        }
        case STOP_WAITING_FRAME: {
            StopWaitingFrameRecord frame;
            const char* fault = ReadStopWaitingFrame(header, reader, &frame);
            return Deliver(fault, QUIC_INVALID_STOP_WAITING_DATA, frame, &Visitor::OnStopWaitingFrame);
        }
        case PING_FRAME:
            return Deliver(nullptr, QUIC_NO_ERROR, PingFrameRecord(), &Visitor::OnPingFrame);
        default:
            return Fail(QUIC_INVALID_FRAME_DATA, "Illegal frame type.");
    }
}

const char* QuicPacketCodec::ReadRstStreamFrame(QuicDataReader* reader, RstStreamFrameRecord* frame) const {
    uint32_t code;
    std::string_view details;
    if (!reader->ReadU32(&frame->stream_id)) return "Unable to read stream_id.";
    if (!reader->ReadU64(&frame->byte_offset)) return "Unable to read rst stream sent byte offset.";
    if (!reader->ReadU32(&code)) return "Unable to read rst stream error code.";
    if (code >= QUIC_STREAM_LAST_ERROR) return "Invalid rst stream error code.";
    // Up to this version a text follows the code and must be there, even if empty. Later versions
    // have none, and the details stay empty.
    if (version_ <= QUIC_VERSION_24 && !reader->ReadPrefixed16(&details)) return "Unable to read rst stream error details.";
    frame->error_code = QuicRstStreamErrorCode(code);
    frame->error_details = details;
    return nullptr;
}

const char* QuicPacketCodec::ReadAckFrame(uint8_t type, QuicDataReader* reader, AckFrameRecord* frame) {
    // The type byte holds two widths: bits 2 and 3 for the largest observed, which the revived
    // packets share, and bits 0 and 1 for the deltas of missing ones. 0x64 has nacks, two bytes
    // for the former and one for the latter.
    const size_t number_length = kSequenceNumberLengths[(type >> kAckLargestObservedShift) & 3];
    uint64_t delta_us;
    frame->truncated = type & kAckTruncated;
    if (!reader->ReadU8(&frame->entropy_hash)) return "Unable to read entropy hash for received packets.";
    if (!reader->ReadNumber(number_length, &frame->largest_observed)) return "Unable to read largest observed.";
    // Looked at before the read below consumes it: the largest stored value stands for an infinite
    // time. With fewer than two bytes left this is false, and the read reports the fault.
    const bool is_infinite = reader->PeekRest().starts_with("\xFF\xFF");
    if (!reader->ReadUFloat16(&delta_us)) return "Unable to read delta time largest observed.";
    frame->delta_time_largest_observed = is_infinite ? kInfiniteSpan : Duration::Microseconds(int64_t(delta_us));

    // A truncated ack has no timestamps, not even their count, so the missing ranges follow at
    // once.
    const char* fault = frame->truncated ? nullptr : ReadTimestamps(reader, frame);
    if (fault || !(type & kAckHasNacks)) return fault;
    fault = ReadNackRanges(kSequenceNumberLengths[type & 3], reader, frame);
    return fault ? fault : ReadRevivedPackets(number_length, reader, frame);
}

const char* QuicPacketCodec::ReadTimestamps(QuicDataReader* reader, AckFrameRecord* frame) {
    uint8_t count;
    if (!reader->ReadU8(&count)) return "Unable to read num received packets.";
    for (int i = 0; i < count; ++i) {
        uint8_t number_delta;
        if (!reader->ReadU8(&number_delta)) return "Unable to read sequence delta in received packets.";
        if (i == 0) {
            uint32_t wire_us;
            if (!reader->ReadU32(&wire_us)) return "Unable to read time delta in received packets.";
            // Only the low 32 bits travel, which wrap around after about 71 minutes. The last
            // timestamp, kept from earlier acks, tells which round is meant: after 4294967286, a
            // wire value of 5 becomes 4294967301.
            last_timestamp_us_ = WidenNumber(wire_us, sizeof wire_us, last_timestamp_us_, last_timestamp_us_);
        } else {
            uint64_t delta_us;
            if (!reader->ReadUFloat16(&delta_us)) return "Unable to read incremental time delta in received packets.";
            // Later entries tell only the time since the one before, so they must be added up in
            // order.
            last_timestamp_us_ += delta_us;
        }
        // The distance from the largest observed has one byte, so a time can be told only for
        // packets up to 255 below it. Times count from creation_time_.
        frame->received_packet_times.emplace_back(frame->largest_observed - number_delta,
                                                  creation_time_ + Duration::Microseconds(int64_t(last_timestamp_us_)));
    }
    return nullptr;
}

}  // namespace net

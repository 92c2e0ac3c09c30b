/*
 * Turns what a QUIC connection reports about its frames, packets and handshake into event log
 * entries, and gathers counts for histograms. The Describe overloads lay out records as named
 * values, and LogRecordOf hands them to the log. The packet handlers share state and depend on
 * order: OnPacketReceived stores the size, OnPacketHeader the number, and OnAckFrame reads both to
 * judge the packet that brought the ack. Some samples are added as events happen, while totals and
 * loss patterns wait for the destructor.
 */
#include "net/quic/client/connection_logger.h"

#include "net/quic/client/address_mismatch.h"
#include "net/quic/wire/client_address.h"
#include "net/runtime/metrics/histogram.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

// The sites from here to the two for duplicated frames are fed by the destructor, so a connection
// adds at most one sample to each, and a total of zero is a sample too.
const HistogramSite kOutOfOrder = HistogramSite::Counts("Net.QuicSession.OutOfOrderPacketsReceived");
const HistogramSite kOutOfOrderLarge = HistogramSite::Counts("Net.QuicSession.OutOfOrderLargePacketsReceived");
const HistogramSite kTruncatedAcksSent = HistogramSite::Counts("Net.QuicSession.TruncatedAcksSent");
const HistogramSite kTruncatedAcksReceived = HistogramSite::Counts("Net.QuicSession.TruncatedAcksReceived");
const HistogramSite kIncorrectConnectionIds = HistogramSite::Counts("Net.QuicSession.IncorrectConnectionIDsReceived");
const HistogramSite kUndecryptablePackets = HistogramSite::Counts("Net.QuicSession.UndecryptablePacketsReceived");
const HistogramSite kDuplicatePackets = HistogramSite::Counts("Net.QuicSession.DuplicatePacketsReceived");
const HistogramSite kBlockedFramesReceived = HistogramSite::Counts("Net.QuicSession.BlockedFrames.Received");
const HistogramSite kBlockedFramesSent = HistogramSite::Counts("Net.QuicSession.BlockedFrames.Sent");
const HistogramSite kEarlyHeaderFrames = HistogramSite::Counts("Net.QuicSession.HeadersStream.EarlyFramesReceived");
// Both hold duplicates per thousand frames, hence the top of 1000. A connection counts as long
// from 100 received packets on.
const HistogramSite kDuplicatesLong = HistogramSite::Counts("Net.QuicSession.StreamFrameDuplicatedLongConnection", 1, 1000, 75);
const HistogramSite kDuplicatesShort = HistogramSite::Counts("Net.QuicSession.StreamFrameDuplicatedShortConnection", 1, 1000, 75);

const HistogramSite kRstErrorClient = HistogramSite::Sparse("Net.QuicSession.RstStreamErrorCodeClient");
const HistogramSite kRstErrorServer = HistogramSite::Sparse("Net.QuicSession.RstStreamErrorCodeServer");
// Both are sampled when a ping is sent, so their shares are of pings and not of connections.
const HistogramSite kConnectionBlocked = HistogramSite::Boolean("Net.QuicSession.ConnectionFlowControlBlocked");
const HistogramSite kStreamBlocked = HistogramSite::Boolean("Net.QuicSession.StreamFlowControlBlocked");
const HistogramSite kTypeFromSelf = HistogramSite::Enumeration("Net.QuicSession.ConnectionTypeFromSelf", 2);
const HistogramSite kTypeFromPeer = HistogramSite::Enumeration("Net.QuicSession.ConnectionTypeFromPeer", 2);
// The first holds numbers skipped by arriving packets, the second the lengths of runs that the
// peer reports missing, the third how far back a late packet lies.
const HistogramSite kGapReceived = HistogramSite::Counts("Net.QuicSession.PacketGapReceived");
const HistogramSite kGapSent = HistogramSite::Counts("Net.QuicSession.PacketGapSent");
const HistogramSite kOutOfOrderGap = HistogramSite::Counts("Net.QuicSession.OutOfOrderGapReceived");
const HistogramSite kAddressMismatch = HistogramSite::Enumeration("Net.QuicSession.PublicResetAddressMismatch2", 8);

constexpr size_t kMostMissingPacketsInAck = 255;  // more don't fit
// An ack in a packet below this many bytes is taken to have come alone. This goes by size; the
// packet's other frames aren't looked at.
constexpr size_t kSmallestPacketWithData = 100;

// What the event log shows of each frame.

DictValue Describe(const StreamFrameRecord& frame) {
    DictValue values;
    values.Set("stream_id", int32_t(frame.stream_id));
    values.Set("fin", frame.fin);
    // Goes in as text because int32_t, used for the id and the length, can't hold values from 2^31
    // on.
    values.Set("offset", std::to_string(frame.offset));
    values.Set("length", int32_t(frame.data.size()));
    return values;
}

DictValue Describe(const AckFrameRecord& ack) {
    const auto numbers = [](const std::set<QuicSequenceNumber>& packets) {
        ArrayValue texts;
        for (const QuicSequenceNumber packet : packets) texts.push_back(std::to_string(packet));
        return texts;
    };
    ArrayValue times;
    for (const auto& [number, time] : ack.received_packet_times) {
        DictValue received;
        received.Set("sequence_number", int32_t(number));
        received.Set("received", std::to_string((time - QuicTime()).InMicroseconds()));
        times.emplace_back(std::move(received));
    }
    DictValue values;
    values.Set("largest_observed", std::to_string(ack.largest_observed));
    values.Set("delta_time_largest_observed_us", std::to_string(ack.delta_time_largest_observed.InMicroseconds()));
    values.Set("entropy_hash", int32_t(ack.entropy_hash));
    values.Set("truncated", ack.truncated);
    values.Set("missing_packets", numbers(ack.missing_packets));
    values.Set("revived_packets", numbers(ack.revived_packets));
    values.Set("received_packet_times", std::move(times));
    return values;
}

DictValue Describe(const WindowUpdateFrameRecord& frame) {
    DictValue values;
    values.Set("stream_id", int32_t(frame.stream_id));
    values.Set("byte_offset", std::to_string(frame.byte_offset));
    return values;
}

DictValue Describe(const BlockedFrameRecord& frame) {
    DictValue values;
    values.Set("stream_id", int32_t(frame.stream_id));
    return values;
}

DictValue Describe(const GoAwayFrameRecord& frame) {
    DictValue values;
    values.Set("quic_error", int32_t(frame.error_code));
    values.Set("last_good_stream_id", int32_t(frame.last_good_stream_id));
    values.Set("reason_phrase", frame.reason_phrase);
    return values;
}

DictValue Describe(const StopWaitingFrameRecord& frame) {
    DictValue sent_info, values;
    sent_info.Set("least_unacked", std::to_string(frame.least_unacked));
    values.Set("sent_info", std::move(sent_info));
    return values;
}

DictValue Describe(const RstStreamFrameRecord& frame) {
    DictValue values;
    values.Set("stream_id", int32_t(frame.stream_id));
    values.Set("quic_rst_stream_error", int32_t(frame.error_code));
    values.Set("details", frame.error_details);
    return values;
}

DictValue Describe(const ConnectionCloseFrameRecord& frame) {
    DictValue values;
    values.Set("quic_error", int32_t(frame.error_code));
    values.Set("details", frame.error_details);
    return values;
}

DictValue Describe(const PacketHeaderRecord& header) {
    DictValue values;
    values.Set("connection_id", std::to_string(header.public_header.connection_id));
    values.Set("reset_flag", int32_t(header.public_header.reset_flag));
    values.Set("version_flag", int32_t(header.public_header.version_flag));
    values.Set("packet_sequence_number", std::to_string(header.packet_sequence_number));
    values.Set("entropy_flag", int32_t(header.entropy_flag));
    values.Set("fec_flag", int32_t(header.fec_flag));
    values.Set("fec_group", int32_t(header.fec_group));
    return values;
}

// The type of the record picks the Describe overload, so a new kind of record needs its own. The
// callback holds the record by reference and therefore has to run before LogEventWithParameters
// returns.
template <class Record>
void LogRecordOf(const BoundNetLog& net_log, NetLogEventType type, const Record& record) {
    net_log.LogEventWithParameters(type, [&](NetLogDetailLevel) { return Describe(record); });
}

/// 1 for IPv4, 2 for IPv6, 0 when there is no address.
int FamilyForHistogram(const IPAndPort& address) { return AddressFamilyOfIPNumber(UnmapIPv4(address.address)); }

/// Whether there were more packets to report than an ack can hold.
bool IsAckTruncated(const AckFrameRecord& ack) {
    const auto& missing = ack.missing_packets;
    // The set is walked only if it has at least 255 packets and its span holds at least 255
    // numbers that aren't in it. The first test also keeps rbegin and begin off an empty set. With
    // 300 missing packets between 1001 and 1400 the span is 400, which leaves 100 others, so the
    // answer is false at once.
    if (missing.size() < kMostMissingPacketsInAck || *missing.rbegin() - *missing.begin() + 1 - missing.size() < kMostMissingPacketsInAck)
        return false;
    size_t ranges = 0;
    QuicSequenceNumber previous = 0;
    // A range starts where a number doesn't follow its predecessor. For 5, 6, 9 the tests are 5
    // against 1, 6 against 6 and 9 against 7, which makes two ranges.
    for (const QuicSequenceNumber number : missing)
        if (number != std::exchange(previous, number) + 1) ++ranges;
    return ranges >= kMostMissingPacketsInAck;
}

}  // namespace

// ---- Frames

void QuicConnectionLogger::OnFrameAddedToPacket(const QuicFrame& frame) {
    using Type = NetLogEventType;
    const auto log = [&](Type type, const auto& record) { LogRecordOf(net_log_, type, record); };
    // std::get throws unless KindOf names the alternative that the frame holds, so the cases and
    // the variant must stay in step. There is no default: a kind without a case would be neither
    // logged nor counted.
    switch (KindOf(frame)) {
        case PADDING_FRAME:
            return;
        case STREAM_FRAME:
            return log(Type::QUIC_SESSION_STREAM_FRAME_SENT, std::get<StreamFrameRecord>(frame));
        case ACK_FRAME:
            log(Type::QUIC_SESSION_ACK_FRAME_SENT, std::get<AckFrameRecord>(frame));
            // For sent acks this is worked out from the missing packets, while OnAckFrame reads
            // the flag in the frame. The bool adds 0 or 1.
            truncated_acks_sent_ += IsAckTruncated(std::get<AckFrameRecord>(frame));
            return;
        case RST_STREAM_FRAME:
            kRstErrorClient.Add(std::get<RstStreamFrameRecord>(frame).error_code);
            return log(Type::QUIC_SESSION_RST_STREAM_FRAME_SENT, std::get<RstStreamFrameRecord>(frame));
        case CONNECTION_CLOSE_FRAME:
            return log(Type::QUIC_SESSION_CONNECTION_CLOSE_FRAME_SENT, std::get<ConnectionCloseFrameRecord>(frame));
        case GOAWAY_FRAME:
            return log(Type::QUIC_SESSION_GOAWAY_FRAME_SENT, std::get<GoAwayFrameRecord>(frame));
        case WINDOW_UPDATE_FRAME:
            return log(Type::QUIC_SESSION_WINDOW_UPDATE_FRAME_SENT, std::get<WindowUpdateFrameRecord>(frame));
        case BLOCKED_FRAME:
            ++blocked_frames_sent_;
            return log(Type::QUIC_SESSION_BLOCKED_FRAME_SENT, std::get<BlockedFrameRecord>(frame));
        case STOP_WAITING_FRAME:
            return log(Type::QUIC_SESSION_STOP_WAITING_FRAME_SENT, std::get<StopWaitingFrameRecord>(frame));
        case PING_FRAME:
            kConnectionBlocked.Add(session_->IsConnectionFlowControlBlocked());
            kStreamBlocked.Add(session_->IsStreamFlowControlBlocked());
            return net_log_.LogEvent(Type::QUIC_SESSION_PING_FRAME_SENT);
        case MTU_DISCOVERY_FRAME:
            return net_log_.LogEvent(Type::QUIC_SESSION_MTU_DISCOVERY_FRAME_SENT);
    }
}

void QuicConnectionLogger::OnStreamFrame(const StreamFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_STREAM_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnStopWaitingFrame(const StopWaitingFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_STOP_WAITING_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnPingFrame(const PingFrameRecord&) { net_log_.LogEvent(NetLogEventType::QUIC_SESSION_PING_FRAME_RECEIVED); }
void QuicConnectionLogger::OnGoAwayFrame(const GoAwayFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_GOAWAY_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnRstStreamFrame(const RstStreamFrameRecord& frame) {
    kRstErrorServer.Add(frame.error_code);
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_RST_STREAM_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_CONNECTION_CLOSE_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_WINDOW_UPDATE_FRAME_RECEIVED, frame);
}
void QuicConnectionLogger::OnBlockedFrame(const BlockedFrameRecord& frame) {
    ++blocked_frames_received_;
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_BLOCKED_FRAME_RECEIVED, frame);
}

void QuicConnectionLogger::OnAckFrame(const AckFrameRecord& frame) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_ACK_FRAME_RECEIVED, frame);
    // The header comes before the frames, so both values describe the packet that holds this ack.
    // A packet of 60 bytes with number 7 sets bit 7; one of 900 bytes sets nothing. The bound on
    // the number keeps the index inside the bitset.
    if (last_received_number_ <= kTracedPackets && last_received_size_ < kSmallestPacketWithData)
        received_acks_[last_received_number_] = true;
    truncated_acks_received_ += frame.truncated;
    if (!frame.missing_packets.empty()) RecordGapsInAck(frame.missing_packets);
}

/// How many packets in a row were lost, each run once.
void QuicConnectionLogger::RecordGapsInAck(const std::set<QuicSequenceNumber>& missing) {
    // Successive acks can name the same missing packets, so numbers up to the largest one already
    // seen are skipped. At first 3, 4, 7 gives the samples 2 and 1 and stores 7; a later ack with
    // 4, 7, 8, 9 starts at 8 and adds just 2.
    auto packet = missing.upper_bound(largest_received_missing_);
    if (packet == missing.end()) return;
    while (packet != missing.end()) {
        // The inner loop leaves next one past the run, so next - first is its length. It takes at
        // least the first packet, so the outer loop advances.
        const QuicSequenceNumber first = *packet;
        QuicSequenceNumber next = first;
        while (packet != missing.end() && *packet == next) ++packet, ++next;
        kGapSent.Add(int64_t(next - first));
    }
    largest_received_missing_ = *missing.rbegin();
}

// ---- Packets

void QuicConnectionLogger::OnPacketSent(const BuiltPacket& packet, QuicSequenceNumber old_number, EncryptionLevel level,
                                        TransmissionType type, QuicTime sent_time) {
    // Zero stands for no earlier number, so the packet is new. Otherwise the event ties the old
    // number to the new one and leaves out size, level and time.
    if (old_number == 0) {
        net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_PACKET_SENT, [&](NetLogDetailLevel) {
            DictValue values;
            values.Set("encryption_level", int32_t(level));
            values.Set("transmission_type", int32_t(type));
            values.Set("packet_sequence_number", std::to_string(packet.sequence_number));
            values.Set("size", int32_t(packet.packet->length()));
            values.Set("sent_time_us", std::to_string((sent_time - QuicTime()).InMicroseconds()));
            return values;
        });
    } else {
        net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_PACKET_RETRANSMITTED, [&](NetLogDetailLevel) {
            DictValue values;
            values.Set("old_packet_sequence_number", std::to_string(old_number));
            values.Set("new_packet_sequence_number", std::to_string(packet.sequence_number));
            return values;
        });
    }
}

void QuicConnectionLogger::OnPacketReceived(const IPAndPort& self_address, const IPAndPort& peer_address, const SealedPacket& packet) {
    // The first address is kept, and later packets with another one change nothing. An empty
    // self_address leaves the field empty, so the next packet is tried again.
    if (local_address_from_self_.address.empty()) {
        local_address_from_self_ = self_address;
        kTypeFromSelf.Add(FamilyForHistogram(self_address));
    }
    // Keeps the size of the packet before as well, because OnPacketHeader compares the two when
    // this one turns out to be late.
    previous_received_size_ = std::exchange(last_received_size_, packet.length());
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_PACKET_RECEIVED, [&](NetLogDetailLevel) {
        DictValue values;
        values.Set("self_address", self_address.Text());
        values.Set("peer_address", peer_address.Text());
        values.Set("size", int32_t(packet.length()));
        return values;
    });
}

void QuicConnectionLogger::OnPacketHeader(const PacketHeaderRecord& header) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_PACKET_HEADER_RECEIVED, header);
    ++packets_received_;
    const QuicSequenceNumber number = header.packet_sequence_number;
    if (number > largest_received_number_) {
        // After 5, number 9 gives 9 - 5 - 1 = 3 for the skipped 6, 7 and 8, while number 6 gives 0
        // and no sample. The subtraction is unsigned and relies on the test around it.
        if (const uint64_t gap = number - largest_received_number_ - 1; gap > 0) kGapReceived.Add(int64_t(gap));
        largest_received_number_ = number;
    }
    if (number <= kTracedPackets) received_packets_[number] = true;
    // Late means lower than the packet just before, not lower than the largest: of 9, 6, 7 only
    // the 6 is counted, with a distance of 3. It also counts as large if it is bigger than the
    // packet that overtook it.
    if (number < last_received_number_) {
        ++out_of_order_packets_;
        out_of_order_large_packets_ += previous_received_size_ < last_received_size_;
        kOutOfOrderGap.Add(int64_t(last_received_number_ - number));
    }
    last_received_number_ = number;
}

void QuicConnectionLogger::OnPublicResetPacket(const PublicResetRecord& packet) {
    net_log_.LogEvent(NetLogEventType::QUIC_SESSION_PUBLIC_RESET_PACKET_RECEIVED);
    // Compares the address in the reset with the one from the server hello, which is still empty
    // if no hello has brought one. A negative result gives no sample.
    if (const int sample = QuicAddressMismatch(local_address_from_shlo_, packet.client_address); sample >= 0) kAddressMismatch.Add(sample);
}

void QuicConnectionLogger::OnVersionNegotiationPacket(const PublicHeaderRecord& packet) {
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_VERSION_NEGOTIATION_PACKET_RECEIVED, [&](NetLogDetailLevel) {
        ArrayValue versions;
        for (const QuicVersion version : packet.versions) versions.push_back(QuicVersionName(version));
        DictValue values;
        values.Set("versions", std::move(versions));
        return values;
    });
}

// Goes to the log alone: packets_received_ and received_packets_ stay as they are, so this call
// doesn't make the packet count as received.
void QuicConnectionLogger::OnRevivedPacket(const PacketHeaderRecord& header, std::string_view) {
    LogRecordOf(net_log_, NetLogEventType::QUIC_SESSION_PACKET_HEADER_REVIVED, header);
}

void QuicConnectionLogger::OnConnectionClosed(QuicErrorCode error, bool from_peer) {
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_CLOSED, [=](NetLogDetailLevel) {
        DictValue values;
        values.Set("quic_error", int32_t(error));
        values.Set("from_peer", from_peer);
        return values;
    });
}

void QuicConnectionLogger::OnVersionNegotiated(QuicVersion version) {
    // The callback gets a pointer to this string, so it has to live until the log call returns.
    const std::string name = QuicVersionName(version);
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_VERSION_NEGOTIATED,
                                    NetLog::MakeStringParameterCallback("version", &name));
}

// ---- The handshake

static void LogMessage(const BoundNetLog& net_log, NetLogEventType type, const CryptoHandshakeMessage& message) {
    net_log.LogEventWithParameters(type, [&](NetLogDetailLevel level) {
        // Works on a copy, because the caller's message must keep its values. Unless the log level
        // includes credentials, the values of three tags are blanked, but the tags stay visible.
        CryptoHandshakeMessage shown = message;
        if (!level.IncludesCredentials()) {
            // Setting an absent tag would make the log show one that the message never had.
            for (const QuicTag tag : {"STK"_tag, "SNO"_tag, "CETV"_tag})
                if (shown.tag_value_map().contains(tag)) shown.SetStringPiece(tag, "");
        }
        DictValue values;
        values.Set("quic_crypto_handshake_message", shown.DebugString());
        return values;
    });
}

void QuicConnectionLogger::OnCryptoHandshakeMessageReceived(const CryptoHandshakeMessage& message) {
    LogMessage(net_log_, NetLogEventType::QUIC_SESSION_CRYPTO_HANDSHAKE_MESSAGE_RECEIVED, message);
    std::string_view address;
    // Only a server hello with a client address goes further. This is our address as the server
    // sees it, which can differ from self_address, for instance behind a NAT. OnPublicResetPacket
    // needs it later.
    if (message.tag() != "SHLO"_tag || !message.GetStringPiece("CADR"_tag, &address)) return;
    const auto decoded = DecodeClientAddress(address);
    // An address that can't be decoded leaves the earlier one in place and gives no sample.
    if (!decoded) return;
    local_address_from_shlo_ = *decoded;
    kTypeFromPeer.Add(FamilyForHistogram(*decoded));
}

void QuicConnectionLogger::OnCryptoHandshakeMessageSent(const CryptoHandshakeMessage& message) {
    LogMessage(net_log_, NetLogEventType::QUIC_SESSION_CRYPTO_HANDSHAKE_MESSAGE_SENT, message);
}

void QuicConnectionLogger::OnCertificateVerified(const CertificateVerifyResult& result) {
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_CERTIFICATE_VERIFIED, [&](NetLogDetailLevel) {
        ArrayValue subjects;
        // Without a verified certificate the event is still written, with an empty list.
        if (result.verified_cert)
            for (std::string& name : result.verified_cert->CollectDNSNames()) subjects.push_back(std::move(name));
        DictValue values;
        values.Set("subjects", std::move(subjects));
        return values;
    });
}

// ---- The end

void QuicConnectionLogger::UpdateReceivedFrameCounts(QuicStreamId stream_id, uint32_t frames, uint32_t duplicates) {
    // Frames of the handshake stay out of the duplicate rate.
    if (stream_id == kCryptoStreamId) return;
    frames_received_ += frames;
    duplicate_frames_received_ += duplicates;
}

float QuicConnectionLogger::ReceivedPacketLossRate() const {
    // With at least as many packets counted as numbers used, the rate is 0, and the unsigned
    // subtraction below can't wrap. This also covers a connection without packets, which would
    // divide by zero. A largest number of 200 and 190 packets give 10 / 200 = 0.05.
    if (largest_received_number_ <= packets_received_) return 0;
    return float(largest_received_number_ - packets_received_) / float(largest_received_number_);
}

// The totals are final only now. The session is still asked for its headers stream, so it must not
// be gone yet.
QuicConnectionLogger::~QuicConnectionLogger() {
    kOutOfOrder.Add(out_of_order_packets_);
    kOutOfOrderLarge.Add(out_of_order_large_packets_);
    kTruncatedAcksSent.Add(truncated_acks_sent_);
    kTruncatedAcksReceived.Add(truncated_acks_received_);
    kIncorrectConnectionIds.Add(incorrect_connection_ids_);
    kUndecryptablePackets.Add(undecryptable_packets_);
    kDuplicatePackets.Add(duplicate_packets_);
    kBlockedFramesReceived.Add(blocked_frames_received_);
    kBlockedFramesSent.Add(blocked_frames_sent_);
    // Without a headers stream there is no sample, so a zero means that the stream existed and had
    // no early frames.
    if (const QuicHeadersStream* const stream = session_->headers_stream())
        kEarlyHeaderFrames.Add(stream->reassembler().early_frames_received());
    // Guards the division. The product is taken in 64 bits, since 1000 times a 32-bit count could
    // overflow. 3 duplicates among 400 frames give 3000 / 400 = 7, rounded down.
    if (frames_received_ > 0)
        (packets_received_ >= 100 ? kDuplicatesLong : kDuplicatesShort)
            .Add(int64_t(duplicate_frames_received_) * 1000 / int64_t(frames_received_));
    if (largest_received_number_ > 0) RecordLossHistograms();
}

/// Which of the first packets got lost, and in what patterns.
void QuicConnectionLogger::RecordLossHistograms() const {
    // The number of packets in the pattern, and in the shorter view cut from its top. The limits
    // 252 and 64 below follow from them and must change with them.
    constexpr size_t kWindow = 21, kSmallWindow = 6;
    // Recorded from 22 on, as a single loss weighs much in a short connection: 1 of 10 is already
    // 100 per thousand. The name depends on the description, so the histogram is looked up at run
    // time.
    if (largest_received_number_ > kWindow)
        AddSampleToHistogram(
            GetOrCreateHistogram("Net.QuicSession.PacketLossRate_" + connection_description_, 1, 1000, 75, kUsualHistogramFlags),
            int64_t(ReceivedPacketLossRate() * 1000));

    // Gives each value its own bucket: with a maximum of 64 these are 0 to 63, and the last bucket
    // takes 64 and more.
    const auto linear = [this](const char* name, int32_t maximum) {
        return GetOrCreateLinearHistogram(name + connection_description_, 1, maximum, size_t(maximum) + 1, kUsualHistogramFlags);
    };
    Histogram* const is_not_ack = linear("Net.QuicSession.PacketReceived_IsNotAck_", 151);
    Histogram* const is_an_ack = linear("Net.QuicSession.PacketReceived_IsAnAck_", 151);
    Histogram* const ack = linear("Net.QuicSession.PacketReceived_Ack_", 151);
    Histogram* const nack = linear("Net.QuicSession.PacketReceived_Nack_", 151);
    // 252 is the sum of i + 1 for i from 1 to 21, the room that add_cumulative needs. 64 is the
    // number of patterns of six bits.
    Histogram* const some_21s = linear("Net.QuicSession.21CumulativePacketsReceived_Some21s_", 252);
    Histogram* const first_21 = linear("Net.QuicSession.21CumulativePacketsReceived_First21_", 252);
    Histogram* const some_6s = linear("Net.QuicSession.6PacketsPatternsReceived_Some6s_", 64);
    Histogram* const first_6 = linear("Net.QuicSession.6PacketsPatternsReceived_First6_", 64);

    // For each number of packets, how many of them have come. The samples of each number have their own range.
    const auto add_cumulative = [](Histogram* histogram, uint32_t pattern, size_t count) {
        // Of i packets, 0 to i can have come, so each range takes i + 1 values. The arrivals 1, 0,
        // 1 give the samples 0 + 1 = 1, 2 + 1 = 3 and 5 + 2 = 7. For 21 packets the last range
        // runs from 230 to 251. The lowest bit must be the oldest packet.
        int received = 0, start = 0;
        for (size_t i = 1; i <= count; ++i, pattern >>= 1) {
            received += int(pattern & 1);
            AddSampleToHistogram(histogram, start + received);
            start += int(i) + 1;
        }
    };
    // A short connection has no full window: a largest number of 5 makes both values 5.
    const size_t last = std::min<uint64_t>(largest_received_number_, kTracedPackets), first_window = std::min(last, kWindow);
    uint32_t pattern = 0;  // of the last 21 packets; the newest is the highest bit
    for (size_t i = 1; i <= last; ++i) {
        // A number that didn't arrive has no bit in received_acks_ and so lands in is_not_ack.
        AddSampleToHistogram(received_acks_[i] ? is_an_ack : is_not_ack, int64_t(i));
        // Shifts before the new bit is set, so older packets move one place down and the one from
        // 21 packets ago drops out.
        pattern >>= 1;
        AddSampleToHistogram(received_packets_[i] ? ack : nack, int64_t(i));
        if (received_packets_[i]) pattern |= 1 << (kWindow - 1);
        // Shifts out the unused low places, so that packet 1 is the lowest bit. Five packets
        // occupy bits 16 to 20, and the shift is 16.
        if (i == first_window) add_cumulative(first_21, pattern >> (kWindow - first_window), first_window);
        if (i >= kWindow) add_cumulative(some_21s, pattern, kWindow);
        // The top six bits are the last six packets, the oldest lowest: all arrived gives 63, just
        // the oldest lost gives 62. Further samples follow at 9, 12, 15 and so on, so neighbouring
        // windows share three packets. With fewer than six numbers there is no sample.
        if (i == kSmallWindow)
            AddSampleToHistogram(first_6, pattern >> (kWindow - kSmallWindow));
        else if (i > kSmallWindow && i % 3 == 0)
            AddSampleToHistogram(some_6s, pattern >> (kWindow - kSmallWindow));
    }
}

}  // namespace net

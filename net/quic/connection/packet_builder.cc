/*
 * Builds one packet at a time: frames are queued against a running size, then a header is filled,
 * the whole is serialized, recorded in the open FEC group if there is one, and sealed into the
 * caller's buffer. Header lengths are settled when the first frame comes, so adding a frame and
 * cutting a stream frame both begin with UpdateLengthsAndMaybeStartFec. A sequence number is used
 * up as soon as a header is filled, even if a later step fails. FEC protection can be turned on
 * only with no frames queued, and off only with no group open.
 */
#include "net/quic/connection/packet_builder.h"

#include "net/runtime/logging.h"

namespace net {

// The length field that a stream frame can do without while it is the last in its packet.
constexpr size_t kStreamDataLengthSize = 2;

// The plaintext size is computed from max_packet_length_, which must therefore stay declared
// before it.
QuicPacketBuilder::QuicPacketBuilder(QuicConnectionId connection_id, QuicPacketCodec* codec, RandomSource* random)
    : connection_id_(connection_id),
      codec_(codec),
      random_bool_source_(random),
      send_version_in_packet_(codec->perspective() == Perspective::kClient),
      max_plaintext_size_(codec->MaxPlaintextSize(max_packet_length_)) {}

// Belongs between packets, as CanSetMaxPacketLength tells, because queued frames were measured
// against the old limit. The cap matches the plaintext arrays of kMaxPacketSize bytes used for
// serializing.
void QuicPacketBuilder::SetMaxPacketLength(size_t length) {
    if (length == max_packet_length_) return;
    max_packet_length_ = std::min(length, kMaxPacketSize);
    max_plaintext_size_ = codec_->MaxPlaintextSize(max_packet_length_);
}

void QuicPacketBuilder::SetEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter) {
    codec_->InstallEncrypter(level, std::move(encrypter));
    // How much sealing adds depends on the encrypter, so the room for plaintext is worked out
    // anew.
    max_plaintext_size_ = codec_->MaxPlaintextSize(max_packet_length_);
}

// Rounds up to 0, 1, 4 or 8: 3 becomes 4, 5 becomes 8, and anything larger stays at 8.
void QuicPacketBuilder::SetConnectionIdLength(size_t wanted) { connection_id_length_ = wanted <= 1 ? wanted : wanted <= 4 ? 4 : 8; }

// A full group is added to the distance because the length can't change within one. With a group
// limit of 10, 100 as the last number and 91 awaited, the delta is 20, and the length must tell 4
// * 20 = 80 numbers apart. The result waits in next_sequence_number_length_ until a packet may
// take it.
void QuicPacketBuilder::UpdateSequenceNumberLength(QuicSequenceNumber least_packet_awaited_by_peer, uint64_t packets_in_flight) {
    const uint64_t delta = max_packets_per_fec_group_ + sequence_number_ + 1 - least_packet_awaited_by_peer;
    next_sequence_number_length_ = MinSequenceNumberLength(4 * std::max(delta, packets_in_flight));
}

void QuicPacketBuilder::StopSendingVersion() {
    // A packet under construction already counts the version in its size, so that is taken off
    // again, once at most thanks to the exchange.
    if (std::exchange(send_version_in_packet_, false) && packet_size_ > 0) packet_size_ -= kQuicVersionSize;
}

// Tells whether the packet is in an FEC group, and opens one if protection is on and the packet is
// still empty. An open group or a queued frame pins the sequence number length. A group is named
// after its first packet: with 7 as the last number used, it is 8.
bool QuicPacketBuilder::UpdateLengthsAndMaybeStartFec() {
    if (fec_group_) return true;
    if (HasPendingFrames()) return false;
    sequence_number_length_ = next_sequence_number_length_;
    if (!should_fec_protect_) return false;
    fec_group_number_ = sequence_number_ + 1;
    fec_group_ = std::make_unique<QuicFecRecoveryGroup>();
    return true;
}

// While the packet is empty the header is measured on every call, since its settings may have
// changed in between. Afterwards the running total counts.
size_t QuicPacketBuilder::PacketSize() {
    if (HasPendingFrames()) return packet_size_;
    if (!fec_group_) sequence_number_length_ = next_sequence_number_length_;
    packet_size_ = PacketHeaderSize(connection_id_length_, send_version_in_packet_, sequence_number_length_, should_fec_protect_);
    return packet_size_;
}

size_t QuicPacketBuilder::ExpansionOnNewFrame() const {
    // A stream frame that was the last one needs its length once another follows.
    const bool ends_with_stream = HasPendingFrames() && KindOf(queued_frames_.back()) == STREAM_FRAME;
    // Under FEC protection a stream frame has its length from the start, so nothing is added
    // later.
    return ends_with_stream && !should_fec_protect_ ? kStreamDataLengthSize : 0;
}

// The inner minimum stops the subtraction at 0 instead of wrapping: with a limit of 1000, a size
// of 990 and 2 for the length leave 8, and a size of 999 leaves 0.
size_t QuicPacketBuilder::BytesFree() { return max_plaintext_size_ - std::min(PacketSize() + ExpansionOnNewFrame(), max_plaintext_size_); }

bool QuicPacketBuilder::HasRoomForStreamFrame(QuicStreamId stream_id, uint64_t offset) {
    // Strictly less, so that at least one byte of data fits beside the frame's own fields.
    return QuicPacketCodec::MinStreamFrameSize(stream_id, offset, true, should_fec_protect_) < BytesFree();
}

bool QuicPacketBuilder::HasPendingRetransmittableFrames() const {
    return std::any_of(queued_frames_.begin(), queued_frames_.end(), IsRetransmittable);
}

// Cuts a frame to the room left but doesn't queue it; the caller passes frame and buffer on to
// AddSavedFrame. The frame's data points into the buffer, which must live as long as the frame
// does.
size_t QuicPacketBuilder::CreateStreamFrame(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin,
                                            StreamFrameRecord* frame, std::unique_ptr<char[]>* buffer) {
    const bool is_in_fec_group = UpdateLengthsAndMaybeStartFec();
    const size_t min_size = QuicPacketCodec::MinStreamFrameSize(stream_id, offset, true, is_in_fec_group), free = BytesFree();
    if (min_size >= free) {
        LogRecord(kLogError) << "No room for Stream frame, BytesFree: " << free << " MinStreamFrameSize: " << min_size;
    }
    *frame = {stream_id, true, offset, {}};
    if (data.empty()) {
        if (!fin) LogError("Creating a stream frame with no data or fin.");
        return 0;
    }
    // With 100 bytes free and a minimum of 12, up to 88 bytes are taken. The inner minimum makes
    // it 0 when even the minimum doesn't fit.
    const size_t consumed = std::min(data.size(), free - std::min(min_size, free));
    buffer->reset(new char[consumed]);
    data.copy(buffer->get(), consumed);
    // The fin waits for the frame that carries the last byte; if some data is left over, a later
    // frame must bring it.
    frame->fin = fin && consumed == data.size();
    frame->data = {buffer->get(), consumed};
    return consumed;
}

bool QuicPacketBuilder::AddFrame(QuicFrame frame) {
    const bool is_in_fec_group = UpdateLengthsAndMaybeStartFec();
    // For a first frame, BytesFree also sets packet_size_ to the size of the header, on which the
    // sum below builds.
    const size_t length =
        codec_->SerializedFrameLength(frame, BytesFree(), !HasPendingFrames(), true, is_in_fec_group, sequence_number_length_);
    if (length == 0) return false;
    // The expansion pays for the length that the previous stream frame now needs. It looks at the
    // last queued frame, so it has to be added before the new one is pushed.
    packet_size_ += length + ExpansionOnNewFrame();
    queued_frames_.push_back(std::move(frame));
    return true;
}

// Takes the buffer over in either case: it is kept with the packet if the frame fits, and freed on
// return if not.
bool QuicPacketBuilder::AddSavedFrame(QuicFrame frame, std::unique_ptr<char[]> buffer) {
    if (!AddFrame(std::move(frame))) return false;
    if (buffer) buffers_.push_back(std::move(buffer));
    return true;
}

bool QuicPacketBuilder::AddPaddedSavedFrame(QuicFrame frame, std::unique_ptr<char[]> buffer) {
    if (!AddSavedFrame(std::move(frame), std::move(buffer))) return false;
    // Set after the frame is in, so that a frame that doesn't fit leaves the packet unpadded.
    needs_padding_ = true;
    return true;
}

void QuicPacketBuilder::MaybeAddPadding() {
    // Padding takes up the room that is left, so it has to be the last frame.
    if (needs_padding_ && BytesFree() > 0) AddFrame(PaddingFrameRecord());
}

PacketHeaderRecord QuicPacketBuilder::FillPacketHeader(QuicSequenceNumber fec_group, bool fec_flag) {
    PacketHeaderRecord header;
    header.public_header.connection_id = connection_id_;
    header.public_header.connection_id_length = connection_id_length_;
    header.public_header.version_flag = send_version_in_packet_;
    header.public_header.sequence_number_length = sequence_number_length_;
    header.packet_sequence_number = ++sequence_number_;
    header.fec_flag = fec_flag;
    header.entropy_flag = random_bool_source_.Next();
    // Computed from the header, hence after the number and the entropy flag are set.
    header.entropy_hash = PacketEntropyHash(header);
    // Numbers start at 1, which leaves 0 free to mean no group.
    header.is_in_fec_group = fec_group != 0;
    header.fec_group = fec_group;
    return header;
}

// On failure the result has no packet, which is what callers test for.
BuiltPacket QuicPacketBuilder::Seal(const PacketHeaderRecord& header, const PlainPacket& packet, char* buffer, size_t length) {
    BuiltPacket built;
    built.packet = codec_->SealPacket(encryption_level_, header.packet_sequence_number, packet, buffer, length);
    if (!built.packet) {
        LogRecord(kLogError) << "Failed to encrypt packet number " << header.packet_sequence_number;
        return built;
    }
    built.sequence_number = header.packet_sequence_number;
    built.sequence_number_length = header.public_header.sequence_number_length;
    built.entropy_hash = header.entropy_hash;
    built.is_fec_packet = header.fec_flag;
    return built;
}

BuiltPacket QuicPacketBuilder::SerializeQueuedFrames(char* buffer, size_t length) {
    if (!HasPendingFrames()) {
        LogError("Attempt to serialize empty packet");
        return {};
    }
    const PacketHeaderRecord header = FillPacketHeader(should_fec_protect_ ? fec_group_number_ : 0, false);
    MaybeAddPadding();
    char plaintext[kMaxPacketSize];
    const auto packet = codec_->SerializeDataPacket(header, queued_frames_, plaintext, packet_size_);
    if (!packet) {
        LogRecord(kLogError) << "Failed to serialize " << queued_frames_.size() << " frames.";
        return {};
    }
    // The group records the data before it is sealed, so its parity is built from plaintext.
    if (fec_group_) fec_group_->RecordPacket(encryption_level_, header.packet_sequence_number, packet->FecProtectedData());
    return Seal(header, *packet, buffer, length);
}

void QuicPacketBuilder::ClearPacket() {
    packet_size_ = 0;
    queued_frames_.clear();
    buffers_.clear();
    needs_padding_ = false;
}

BuiltPacket QuicPacketBuilder::SerializePacket(char* buffer, size_t length) {
    BuiltPacket built = SerializeQueuedFrames(buffer, length);
    // Frames that needn't arrive, such as acks, are of no use in a later packet and aren't kept
    // for one.
    std::erase_if(queued_frames_, [](const QuicFrame& frame) { return !IsRetransmittable(frame); });
    if (built.packet && HasPendingFrames()) {
        // Frames and buffers move out together, because stream frames point into the buffers.
        built.retransmittable_frames = std::make_unique<RetransmittableFrameSet>(
            RetransmittableFrameSet{std::exchange(queued_frames_, {}), encryption_level_, needs_padding_, std::exchange(buffers_, {})});
    }
    ClearPacket();
    return built;
}

BuiltPacket QuicPacketBuilder::ReserializeAllFrames(const RetransmittableFrameSet& frames, SequenceNumberLength original_length,
                                                    char* buffer, size_t length) {
    if (HasPendingFrames()) {
        LogError("Frames already queued.");
        return {};
    }
    fec_group_.reset();  // this packet would stand among its packets, unprotected
    const auto settings = std::tuple(next_sequence_number_length_, should_fec_protect_, encryption_level_);
    // Set as the next length, because the first AddFrame copies it into the packet; that works
    // because no frame is queued and the group is gone.
    next_sequence_number_length_ = original_length;
    should_fec_protect_ = false;
    encryption_level_ = frames.encryption_level;
    needs_padding_ = frames.needs_padding;
    // The frames are copied and their data stays with the caller's set. At the first one that
    // doesn't fit this stops, and no sequence number is used up.
    const bool all_fit =
        std::all_of(frames.frames.begin(), frames.frames.end(), [this](const QuicFrame& frame) { return AddFrame(frame); });
    BuiltPacket built;
    if (all_fit) built = SerializeQueuedFrames(buffer, length);
    ClearPacket();
    // The borrowed settings go back after success and failure alike, so that new packets aren't
    // affected.
    std::tie(next_sequence_number_length_, should_fec_protect_, encryption_level_) = settings;
    return built;
}

BuiltPacket QuicPacketBuilder::SerializeFec(char* buffer, size_t length) {
    if (!fec_group_ || fec_group_->PacketCount() == 0) {
        LogError("SerializeFEC called but no group or zero packets in group.");
        return {};
    }
    // The redundancy takes the next sequence number itself, and names its group by the number of
    // the first packet.
    const PacketHeaderRecord header = FillPacketHeader(fec_group_number_, true);
    char plaintext[kMaxPacketSize];
    const auto packet = codec_->SerializeFecPacket(header, fec_group_->Parity(), plaintext, sizeof plaintext);
    // Closed once the parity has been used, even if serializing failed; a new sequence number
    // length can take hold from here on.
    fec_group_.reset();
    packet_size_ = 0;
    if (!packet) {
        LogRecord(kLogError) << "Failed to serialize fec packet for group:" << fec_group_number_;
        return {};
    }
    return Seal(header, *packet, buffer, length);
}

void QuicPacketBuilder::StartFecProtectingPackets() {
    if (HasPendingFrames()) {
        LogError("Cannot start FEC protection with pending frames.");
        return;
    }
    // The group itself is opened by the next frame.
    should_fec_protect_ = true;
}

void QuicPacketBuilder::StopFecProtectingPackets() {
    if (fec_group_) {
        LogError("Cannot stop FEC protection with open FEC group.");
        return;
    }
    should_fec_protect_ = false;
    fec_group_number_ = 0;
}

// Protection stays on, so the next frame opens a new group. Queued frames would already belong to
// a packet measured for the old one.
void QuicPacketBuilder::ResetFecGroup() {
    if (HasPendingFrames()) {
        LogError("Cannot reset FEC group with pending frames.");
        return;
    }
    fec_group_.reset();
}

bool QuicPacketBuilder::ShouldSendFec(bool force_close) const {
    // At a limit of 10, a group of 4 is closed only by force. The limit may drop while a group is
    // open, so a count above it has to qualify too.
    return fec_group_ && fec_group_->PacketCount() > 0 && (force_close || fec_group_->PacketCount() >= max_packets_per_fec_group_);
}

}  // namespace net

/*
 * Brings what a connection receives to the right streams, creates and retires those streams, and
 * gives waiting ones their turn to write. Events come in through ConnectionVisitor, and GetStream
 * finds the stream or makes it if the peer may open it. Streams send through WriteData and queue
 * with MarkWriteBlocked until OnCanWrite reaches them. A closed stream leaves dynamic_streams_ at
 * once but lives on in closed_streams_ until the outermost event ends. The shared flow_controller_
 * must in the end count every stream's full length, so streams that closed before their end was
 * known stay in locally_closed_streams_.
 */
#include "net/quic/streams/quic_session.h"

#include "net/quic/streams/crypto_stream_base.h"

namespace net {

constexpr QuicStreamId kMaxStreamIdDelta = 200;  // between two streams that the peer opens

/// Hears the connection for the session. Closed streams go once the last call has ended.
class QuicSession::ConnectionVisitor : public QuicConnectionVisitor {
public:
    explicit ConnectionVisitor(QuicSession* session) : session_(session) {}

    void OnStreamFrames(const std::vector<StreamFrameRecord>& frames) override {
        Handle([&] { session_->OnStreamFrames(frames); });
    }
    void OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames) override {
        Handle([&] { session_->OnWindowUpdateFrames(frames); });
    }
    void OnBlockedFrames(const std::vector<BlockedFrameRecord>&) override {
        // There is nothing to do for the frames, but the cleanup after an event still runs.
        Handle([] {});
    }
    void OnRstStream(const RstStreamFrameRecord& frame) override {
        Handle([&] { session_->OnRstStream(frame); });
    }
    void OnGoAway(const GoAwayFrameRecord&) override {
        Handle([&] { session_->OnGoAway(); });
    }
    void OnCanWrite() override {
        Handle([&] { session_->OnCanWrite(); });
    }
    // Not wrapped in Handle: the connection may be closed from deep within a stream's own method,
    // and cleaning up here could destroy that stream.
    void OnConnectionClosed(QuicErrorCode error, bool from_peer) override { session_->OnConnectionClosed(error, from_peer); }
    void OnWriteBlocked() override {}
    void OnVersionNegotiated(QuicVersion) override {}
    void OnCongestionWindowChange(QuicTime) override {}
    bool HasDataToWrite() const override { return session_->HasDataToWrite(); }
    bool IsHandshakePending() const override { return session_->has_pending_handshake_; }
    bool HasOpenDataStreams() const override { return session_->GetNumOpenStreams() > 0; }

private:
    // Cleans up after the outermost call only. Work may make the connection call in again, and a
    // stream further up the stack may already be in closed_streams_.
    template <class Work>
    void Handle(Work work) {
        ++depth_;
        work();
        if (--depth_ == 0) session_->PostProcessAfterData();
    }

    QuicSession* const session_;
    int depth_ = 0;
};

// Own ids start at 2 on a server and at 3 on a client, since 1 is the handshake's; a server
// therefore counts 1 as already opened by its peer. The send window is the default until
// OnConfigNegotiated learns the peer's. The other initializers use connection_, so it has to stay
// declared before them.
QuicSession::QuicSession(std::unique_ptr<QuicConnection> connection, const QuicConfig& config)
    : connection_(std::move(connection)),
      visitor_(std::make_unique<ConnectionVisitor>(this)),
      config_(config),
      max_open_streams_(config.max_streams_per_connection.Get()),
      next_outgoing_stream_id_(connection_->perspective() == Perspective::kServer ? 2 : 3),
      largest_peer_created_stream_id_(connection_->perspective() == Perspective::kServer ? 1 : 0),
      flow_controller_(connection_.get(), 0, kInitialFlowControlWindow, config.initial_session_flow_control_window().GetSendValue(),
                       false) {}

QuicSession::~QuicSession() = default;

void QuicSession::Initialize() {
    connection_->set_visitor(visitor_.get());
    connection_->SetFromConfig(config_);
}

// ---- Finding streams

QuicStreamBase* QuicSession::GetStream(QuicStreamId id) {
    const auto found = static_streams_.find(id);
    return found == static_streams_.end() ? GetDynamicStream(id) : found->second;
}

// Null means that the frame has no stream to go to. The check for closed streams must come before
// the making of new ones, or a late frame would open its stream again. An id of our own that we
// haven't used yet is an error: if the next one is 7, a frame for 5 after its close is ignored,
// but one for 9 closes the connection.
QuicStreamBase* QuicSession::GetDynamicStream(QuicStreamId id) {
    if (static_streams_.contains(id)) return nullptr;
    if (const auto found = dynamic_streams_.find(id); found != dynamic_streams_.end()) return found->second.get();
    if (IsClosedStream(id)) return nullptr;
    if (!IsOwnParity(id)) return GetIncomingDataStream(id);
    if (connection_->connected()) connection_->SendConnectionClose(QUIC_PACKET_FOR_NONEXISTENT_STREAM);
    return nullptr;
}

// Closed ids aren't stored but worked out. If the peer's largest is 9 and 7 was passed over, then
// 5 is closed unless it is active, while 7 and 11 can still be opened.
bool QuicSession::IsClosedStream(QuicStreamId id) const {
    if (static_streams_.contains(id) || dynamic_streams_.contains(id)) return false;
    if (IsOwnParity(id)) return id < next_outgoing_stream_id_;
    return id <= largest_peer_created_stream_id_ && !implicitly_created_streams_.contains(id);
}

QuicStreamBase* QuicSession::GetIncomingDataStream(QuicStreamId id) {
    // From here on the id counts as used. If CreateIncomingDataStream declines it, IsClosedStream
    // holds for it and later frames find no stream.
    implicitly_created_streams_.erase(id);
    if (id > largest_peer_created_stream_id_) {
        // With 5 as the largest so far, 205 is still accepted and leaves 7 to 203, which is 99
        // ids, as passed over; 207 closes the connection.
        if (id - largest_peer_created_stream_id_ > kMaxStreamIdDelta) {
            LogRecord(kLogError) << "Trying to get stream: " << id << ", largest peer created stream: " << largest_peer_created_stream_id_
                                 << ", max delta: " << kMaxStreamIdDelta;
            if (connection_->connected()) connection_->SendConnectionClose(QUIC_INVALID_STREAM_ID);
            return nullptr;
        }
        for (QuicStreamId skipped = largest_peer_created_stream_id_ + 2; skipped < id; skipped += 2)
            implicitly_created_streams_.insert(skipped);
        largest_peer_created_stream_id_ = id;
    }
    auto stream = CreateIncomingDataStream(id);
    return stream ? &ActivateStream(std::move(stream)) : nullptr;
}

QuicStreamBase& QuicSession::ActivateStream(std::unique_ptr<QuicStreamBase> stream) {
    QuicStreamBase& activated = *stream;
    dynamic_streams_[activated.id()] = std::move(stream);
    connection_->SetOpenStreamCount(dynamic_streams_.size());
    return activated;
}

// ---- Receiving

void QuicSession::OnStreamFrames(const std::vector<StreamFrameRecord>& frames) {
    for (const StreamFrameRecord& frame : frames) {
        // Checked for each frame, because the one before may have closed the connection.
        if (!connection_->connected()) return;
        // Even without a stream, a fin tells how long it was, which settles the shared credit.
        if (QuicStreamBase* const stream = GetStream(frame.stream_id))
            stream->OnStreamFrame(frame);
        else if (frame.fin)
            UpdateFlowControlOnFinalReceivedByteOffset(frame.stream_id, frame.offset + frame.data.size());
    }
}

void QuicSession::OnRstStream(const RstStreamFrameRecord& frame) {
    if (static_streams_.contains(frame.stream_id))
        return connection_->CloseWithErrorDetails(QUIC_INVALID_STREAM_ID, "Attempt to reset a static stream");
    // If the id is new, this makes the stream first and then resets it.
    if (QuicStreamBase* const stream = GetDynamicStream(frame.stream_id))
        stream->OnStreamReset(frame);
    else
        UpdateFlowControlOnFinalReceivedByteOffset(frame.stream_id, frame.byte_offset);
}

/// A stream that was closed here has ended there, too: what we never read counts as read.
void QuicSession::UpdateFlowControlOnFinalReceivedByteOffset(QuicStreamId id, uint64_t final_offset) {
    // No entry means that there is nothing to settle: the end was known at the close, or has been
    // accounted for since.
    const auto closed = locally_closed_streams_.find(id);
    if (closed == locally_closed_streams_.end()) return;
    // If 1000 bytes had come before the close and the stream ends at 1500, then 500 are added to
    // both the received and the consumed bytes of the connection.
    const uint64_t unseen = final_offset - closed->second;
    const uint64_t highest = flow_controller_.highest_received_byte_offset() + unseen;
    // The arithmetic is unsigned. An end before what has already come would wrap to a huge
    // difference, and the second test catches a sum that wrapped.
    const bool is_possible = final_offset >= closed->second && highest >= unseen;
    if (!is_possible || (flow_controller_.UpdateHighestReceivedOffset(highest) && flow_controller_.FlowControlViolation()))
        return connection_->SendConnectionClose(QUIC_FLOW_CONTROL_RECEIVED_TOO_MUCH_DATA);
    flow_controller_.AddBytesConsumed(unseen);
    // Erased so that a second fin or reset can't count the same bytes again.
    locally_closed_streams_.erase(closed);
}

void QuicSession::OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames) {
    // The shared credit is acted on once, after the loop, when the streams' own new windows are in
    // place, too.
    bool was_blocked = false;
    for (const WindowUpdateFrameRecord& frame : frames) {
        if (frame.stream_id == 0)
            was_blocked |= flow_controller_.UpdateSendWindowOffset(frame.byte_offset);
        else if (QuicStreamBase* const stream = GetStream(frame.stream_id))
            stream->OnWindowUpdateFrame(frame);
    }
    if (was_blocked) OnCanWrite();
}

void QuicSession::OnConnectionClosed(QuicErrorCode error, bool from_peer) {
    // The first error is kept.
    if (error_ == QUIC_NO_ERROR) error_ = error;
    // Starts over from the beginning each time, because closing one stream may remove others and
    // invalidate iterators.
    while (!dynamic_streams_.empty()) {
        const auto& [id, stream] = *dynamic_streams_.begin();
        // A copy, since id refers into the map entry that goes away when the stream closes.
        const QuicStreamId closing = id;
        stream->OnConnectionClosed(error, from_peer);
        if (!dynamic_streams_.contains(closing)) continue;
        LogError(std::string(LogPrefix()) + "Stream failed to close under OnConnectionClosed");
        // Without this, a stream that stayed in the map would keep the loop going forever.
        CloseStream(closing);
    }
}

void QuicSession::PostProcessAfterData() {
    closed_streams_.clear();
    // A peer that never says where its streams end would make this map grow without limit. With a
    // maximum of 100, the 101st such stream closes the connection.
    if (connection_->connected() && locally_closed_streams_.size() > max_open_streams_)
        connection_->SendConnectionClose(QUIC_TOO_MANY_UNFINISHED_STREAMS);
}

// ---- Writing

void QuicSession::OnCanWrite() {
    // The count is taken beforehand, so a stream that queues again during the loop doesn't extend
    // it. Without shared credit, only the static streams get a turn, which relies on PopFront
    // giving those first.
    size_t writers =
        IsConnectionFlowControlBlocked() ? write_blocked_streams_.NumStaticStreams() : write_blocked_streams_.NumBlockedStreams();
    if (writers == 0) return;
    PacketBundlingScope scope(connection_.get(), PacketBundlingScope::kNoAck);
    for (; writers > 0; --writers) {
        if (!write_blocked_streams_.HasWriteBlockedStreams()) {
            LogError("WriteBlockedStream is missing");
            return connection_->CloseConnection(QUIC_INTERNAL_ERROR, false);
        }
        // Streams that haven't had their turn stay queued for the next call.
        if (!connection_->CanSendStreamData()) return;
        const QuicStreamId id = write_blocked_streams_.PopFront();
        // Cleared before the stream writes: if it is held up again, MarkWriteBlocked sets the flag
        // anew.
        if (id == kCryptoStreamId) has_pending_handshake_ = false;
        // The stream may have closed while it waited. One that its own window blocks can lose its
        // place, because UpdateSendWindowOffset makes it write directly.
        if (QuicStreamBase* const stream = GetStream(id); stream && !stream->flow_controller().IsBlocked()) stream->OnCanWrite();
    }
}

bool QuicSession::HasDataToWrite() const {
    // Follows the same rule as OnCanWrite: static streams can write even when the shared credit is
    // used up.
    return write_blocked_streams_.NumStaticStreams() > 0 || (!IsConnectionFlowControlBlocked() && write_blocked_streams_.HasDataStreams());
}

void QuicSession::MarkWriteBlocked(QuicStreamId id, uint32_t priority) {
    if (id == kCryptoStreamId) has_pending_handshake_ = true;
    write_blocked_streams_.PushBack(id, priority);
}

QuicConsumeResult QuicSession::WriteData(QuicStreamId id, std::string_view data, uint64_t offset, bool fin, FecProtection fec_protection,
                                         std::shared_ptr<AckNotifierDelegate> delegate) {
    // Only the handshake may go out unencrypted. The empty result tells the caller that nothing
    // was consumed.
    if (id != kCryptoStreamId && connection_->encryption_level() == ENCRYPTION_NONE) {
        LogError("Attempt to send the data of a stream without encryption");
        if (connection_->connected()) connection_->SendConnectionClose(QUIC_UNENCRYPTED_STREAM_DATA);
        return {};
    }
    return connection_->SendStreamData(id, data, offset, fin, fec_protection, std::move(delegate));
}

// ---- Closing streams

void QuicSession::SendRstStream(QuicStreamId id, QuicRstStreamErrorCode error, uint64_t bytes_written) {
    if (static_streams_.contains(id)) return LogError("Cannot send RST for a static stream with ID " + std::to_string(id));
    // The stream is closed even if the connection is gone and no frame can be sent.
    if (connection_->connected()) connection_->SendRstStream(id, error, bytes_written);
    CloseStreamInner(id, true);
}

// Safe to enter again for the same id: OnClose comes back here through CloseStream or
// SendRstStream, finds no entry and returns. That is why the entry is erased before OnClose is
// called.
void QuicSession::CloseStreamInner(QuicStreamId id, bool locally_reset) {
    const auto found = dynamic_streams_.find(id);
    if (found == dynamic_streams_.end()) return;
    QuicStreamBase& stream = *found->second;
    // Set before OnClose, which would otherwise send a second reset.
    if (locally_reset) stream.set_rst_sent();
    // Keeps the object alive, since the caller is often one of its own methods.
    closed_streams_.push_back(std::move(found->second));
    // Remembers how much had come, so that the rest can be charged to the connection when the peer
    // tells the end.
    if (!stream.HasFinalReceivedOffset()) locally_closed_streams_[id] = stream.flow_controller().highest_received_byte_offset();
    dynamic_streams_.erase(found);
    // GetNumOpenStreams subtracts the draining streams, so an id left here would make its count
    // too low.
    draining_streams_.erase(id);
    stream.OnClose();
    connection_->SetOpenStreamCount(dynamic_streams_.size());
}

// ---- The handshake

bool QuicSession::IsEncryptionEstablished() const { return GetCryptoStream().encryption_established(); }
bool QuicSession::IsCryptoHandshakeConfirmed() const { return GetCryptoStream().handshake_confirmed(); }

void QuicSession::ForEachStream(const std::function<void(QuicStreamBase&)>& use) {
    for (const auto& [id, stream] : static_streams_) use(*stream);
    std::vector<QuicStreamId> ids;  // one that may write again may also end, and others with it
    for (const auto& [id, stream] : dynamic_streams_) ids.push_back(id);
    for (const QuicStreamId id : ids)
        if (const auto found = dynamic_streams_.find(id); found != dynamic_streams_.end()) use(*found->second);
}

bool QuicSession::IsStreamFlowControlBlocked() const {
    const auto is_blocked = [](const auto& entry) { return entry.second->flow_controller().IsBlocked(); };
    return std::any_of(static_streams_.begin(), static_streams_.end(), is_blocked) ||
           std::any_of(dynamic_streams_.begin(), dynamic_streams_.end(), is_blocked);
}

void QuicSession::OnConfigNegotiated() {
    connection_->SetFromConfig(config_);
    max_open_streams_ = config_.max_streams_per_connection.Get();
    if (connection_->perspective() == Perspective::kServer) {  // clients may open a stream before they hear that another has ended
        // The larger margin wins: 50 becomes 60, where a tenth would give 55, and 200 becomes 220,
        // where ten would give 210.
        max_open_streams_ = std::max(max_open_streams_ + 10, size_t(float(max_open_streams_) * 1.1f));
        if (config_.HasClientSentConnectionOption("AFCW"_tag, Perspective::kServer)) {
            // Streams made later copy this flag from the session's controller; those that exist
            // already have to be told one by one.
            flow_controller_.set_auto_tune_receive_window(true);
            ForEachStream([](QuicStreamBase& stream) { stream.flow_controller().set_auto_tune_receive_window(true); });
        }
    }
    // Streams made before the handshake ended started with the default window and are raised here.
    // Later ones read the received value from config_.
    const QuicFixedUint32& stream_window = config_.initial_stream_flow_control_window();
    if (stream_window.HasReceivedValue() && IsWindowLargeEnough(stream_window.GetReceivedValue(), "stream"))
        ForEachStream([&](QuicStreamBase& stream) { stream.UpdateSendWindowOffset(stream_window.GetReceivedValue()); });
    const QuicFixedUint32& session_window = config_.initial_session_flow_control_window();
    if (session_window.HasReceivedValue() && IsWindowLargeEnough(session_window.GetReceivedValue(), "session"))
        flow_controller_.UpdateSendWindowOffset(session_window.GetReceivedValue());
}

bool QuicSession::IsWindowLargeEnough(uint32_t window, const char* whose) {
    // We may already have sent this much before the peer's value arrived, so a smaller one can't
    // be honored.
    if (window >= kInitialFlowControlWindow) return true;
    LogRecord(kLogError) << "Peer sent us an invalid " << whose << " flow control send window: " << window
                         << ", below default: " << kInitialFlowControlWindow;
    if (connection_->connected()) connection_->SendConnectionClose(QUIC_FLOW_CONTROL_INVALID_WINDOW);
    return false;
}

// The first establishment of encryption needs no action here. When the keys are replaced,
// unacknowledged initial data goes out again.
void QuicSession::OnCryptoHandshakeEvent(CryptoHandshakeEvent event) {
    if (event == CryptoHandshakeEvent::kEncryptionReestablished) {
        connection_->RetransmitUnacked(ALL_INITIAL_RETRANSMISSION);
    } else if (event == CryptoHandshakeEvent::kHandshakeConfirmed) {
        if (!config_.negotiated()) LogError(std::string(LogPrefix()) + "Handshake confirmed without parameter negotiation.");
        connection_->OnHandshakeConfirmed();
    }
}

}  // namespace net

/*
 * Sends a session's frames over its socket one at a time and keeps the flow control windows of the
 * whole connection in both directions. Frames wait in write_queue_ as producers, and a posted loop
 * pops one, has it made, writes it until its last byte is out and then tells its stream. Making a
 * frame this late lets a data frame fit the windows as they are when it leaves. Streams that find
 * the shared window empty wait by priority for a WINDOW_UPDATE. Consumed bytes are given back to
 * the peer in batches.
 */
#include <algorithm>

#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/spdy_session.h"
#include "net/spdy/session/spdy_session_pool.h"

namespace net {

namespace {

constexpr int32_t kMaxWindowSize = INT32_MAX;
constexpr Duration kLongestPerByte = std::chrono::microseconds(100);    // on a slow line that is alive
constexpr Duration kLastWords = std::chrono::seconds(1);                // for which a connection is still read that can't be written to
constexpr int kInvalidWindowUpdate = 27, kReceiveWindowViolation = 28;  // in the histogram of protocol errors

const HistogramSite kStreamState = HistogramSite::Enumeration("Net.SpdyFrameStreamFlowControlState", 2);
const HistogramSite kStreamAndSessionState = HistogramSite::Enumeration("Net.SpdyFrameStreamAndSessionFlowControlState", 4);

// Statuses 1 to 11 land on 11 to 21 and 12 to 16 on 32 to 36, so 3 gives 13 and 12 gives 32. The
// rest give -1.
int DetailOfRstStreamStatus(SpdyRstStreamStatus status) {
    const int code = int(status);
    return code >= 1 && code <= 11 ? code + 10 : code >= 12 && code <= 16 ? code + 20 : -1;
}

}  // namespace

// ---- The queue

void SpdySession::QueueWrite(PriorityLevel priority, SpdyQueuedWrite write) {
    if (IsDraining()) return;
    write_queue_.Push(priority, std::move(write));
    MaybePostWriteLoop();
}

void SpdySession::QueueStreamWrite(const WeakPtr<SpdyStream>& stream, SpdyFrameType type, std::unique_ptr<SpdyFrameProducer> producer) {
    QueueWrite(stream->priority(), {type, std::move(producer), stream});
}

// The frame is already serialized and carries no stream, so no stream is told when it has gone.
// SYN_STREAM must come through QueueStreamWrite instead, because TakeNextFrame skips one without a
// live stream.
void SpdySession::QueueSessionFrame(PriorityLevel priority, SpdyFrameType type, SpdySerializedFrame frame) {
    auto buffer = std::make_unique<SpdyBuffer>(std::move(frame));
    QueueWrite(priority, {type, std::make_unique<SpdyReadyFrameProducer>(std::move(buffer)), {}});
}

void SpdySession::SendRstStream(SpdyStreamId stream_id, PriorityLevel priority, SpdyRstStreamStatus status,
                                const std::string& description) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_SEND_RST_STREAM, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("status", int32_t(status));
        parameters.Set("description", description);
        return parameters;
    });
    // While the session drains, QueueWrite drops this frame, yet the log entry and the histogram
    // sample are still made.
    QueueSessionFrame(priority, SpdyFrameType::RST_STREAM, framer_->CreateRstStream(stream_id, status));
    RecordProtocolError(DetailOfRstStreamStatus(status));
}

// ---- The loop

void SpdySession::MaybePostWriteLoop() {
    // In a state other than idle a loop is posted, running or waiting for the socket, and it finds
    // the new frame by itself. Setting kWrite before posting keeps a second call from posting a
    // second loop.
    if (write_state_ != WriteState::kIdle) return;
    write_state_ = WriteState::kWrite;
    GetCurrentThreadTaskRunner()->PostTask(GetWeakPtr().Bind([this] { PumpWriteLoop(OK); }));
}

// Starts with OK from the posted task or with the socket's result from the write callback. A write
// that finishes at once hands its byte count to DoWriteComplete in the next round.
void SpdySession::PumpWriteLoop(int result) {
    Check(!in_io_loop_, "!in_io_loop_");
    in_io_loop_ = true;
    do {
        if (write_state_ == WriteState::kWriteComplete)
            DoWriteComplete(result);
        else
            result = DoWrite();
    } while (result != ERR_IO_PENDING && write_state_ != WriteState::kIdle);
    in_io_loop_ = false;
    if (IsDraining() && !in_flight_write_ && write_queue_.IsEmpty()) pool_->RemoveUnavailableSession(*this);  // and this is gone
}

// A frame that is only partly written is still in flight, so the loop is skipped and the rest goes
// out before another frame is popped.
int SpdySession::DoWrite() {
    while (!in_flight_write_) {
        if (TakeNextFrame()) continue;
        write_state_ = WriteState::kIdle;
        return ERR_IO_PENDING;
    }
    // Set before the write, because its callback enters PumpWriteLoop and must find
    // DoWriteComplete next.
    write_state_ = WriteState::kWriteComplete;
    // After a write error each frame counts as written in full, so streams go through their usual
    // steps while answers are still read.
    if (has_write_failed_) return int(in_flight_write_->GetRemainingSize());  // nobody hears it
    return connection_->socket()->Write(in_flight_write_->GetIOBufferForRemainingData(), int(in_flight_write_->GetRemainingSize()),
                                        GetWeakPtr().Bind([this](int result) { PumpWriteLoop(result); }));
}

/// False when nothing may go. What it takes may turn out to be no frame.
bool SpdySession::TakeNextFrame() {
    SpdyQueuedWrite write;
    if (!write_queue_.PopNext(write, MayOpenStream())) return false;
    if (write.frame_type == SpdyFrameType::SYN_STREAM) {
        // The stream went away while its headers waited. Skipping it before activation spends no
        // stream id on it.
        if (!write.stream) return true;
        // Has to come before ProduceFrame, since ProduceHeadersFrame checks for an id. Ids given
        // out on leaving keep rising on the wire, even when an urgent request overtakes an older
        // one.
        ActivateCreatedStream(*write.stream);
    }
    std::unique_ptr<SpdyBuffer> buffer = write.producer->ProduceFrame();
    // Null is no failure: the stream is gone, the session drains, or the data are stalled by a
    // window and will be queued again later.
    if (!buffer) return true;
    if (buffer->GetRemainingSize() == 0) {  // the peer would miss a part of the compressed headers
        DrainSession(ERR_SPDY_COMPRESSION_ERROR, "A frame could not be made.");
        return true;
    }
    in_flight_write_ = std::move(buffer);
    in_flight_write_frame_type_ = write.frame_type;
    // Kept apart because the buffer will be empty by the time the stream is told the size of its
    // frame.
    in_flight_write_frame_size_ = in_flight_write_->GetRemainingSize();
    in_flight_write_stream_ = write.stream;
    return true;
}

void SpdySession::DoWriteComplete(int result) {
    write_state_ = WriteState::kWrite;
    if (result == 0) result = ERR_CONNECTION_CLOSED;  // a socket that takes nothing never will
    if (result < 0) {
        ReadOnAfterWriteError(result);
        // The calls made on the error may have dropped the frame. If it is still there, it is
        // taken as sent in full.
        if (!in_flight_write_) return;
        result = int(in_flight_write_->GetRemainingSize());
    }
    // Estimates when even a slow line will have carried the bytes. A time already past gives way
    // to now, and one still ahead is extended: 1,500 bytes add 150 ms, and 1,500 more written at
    // once make it 300 ms.
    all_sent_by_ = std::max(all_sent_by_, settings_.time_source()) + kLongestPerByte * result;
    in_flight_write_->Consume(size_t(result));
    if (in_flight_write_->GetRemainingSize() > 0) return;
    if (in_flight_write_stream_) in_flight_write_stream_->OnFrameWriteComplete(in_flight_write_frame_type_, in_flight_write_frame_size_);
    ForgetInFlightWrite();
}

/// Whoever hangs up may have answered before, or said which requests he hasn't touched.
void SpdySession::ReadOnAfterWriteError(int error) {
    has_write_failed_ = true;
    GetCurrentThreadTaskRunner()->PostDelayedTask(GetWeakPtr().Bind([this, error] { DrainSession(error, "Write error"); }), kLastWords);
    MarkGoingAway();
    AbandonStreamsAfter(kLastStreamId, ERR_SPDY_SERVER_REFUSED_STREAM);
    FinishGoingAwayIfIdle();
}

void SpdySession::ForgetInFlightWrite() {
    in_flight_write_stream_ = {};
    const auto buffer = std::move(in_flight_write_);  // whose callbacks find a session without it
}

// ---- Data, and how much of it may be sent

std::unique_ptr<SpdyBuffer> SpdySession::CreateDataBuffer(SpdyStream& stream, std::string_view data, bool ends) {
    if (IsDraining()) return nullptr;
    const SpdyStreamId stream_id = stream.stream_id();
    Check(IsStreamActive(stream_id), "IsStreamActive(stream_id)");
    // An empty frame, such as a closing one with nothing but FIN, takes no window and passes even
    // when both are closed.
    const bool needs_window = !data.empty();
    const bool is_stalled_by_stream = needs_window && flow_control_state_ >= FLOW_CONTROL_STREAM && stream.send_window_size() <= 0;
    const bool is_stalled_by_session = needs_window && IsSendStalled();
    if (flow_control_state_ == FLOW_CONTROL_STREAM) kStreamState.Add(is_stalled_by_stream);
    if (flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION)
        kStreamAndSessionState.Add(is_stalled_by_stream + 2 * is_stalled_by_session);
    if (is_stalled_by_stream || is_stalled_by_session) {
        stream.set_send_stalled_by_flow_control();
        // With its own window closed, the stream isn't queued here. Its next WINDOW_UPDATE leads
        // to MaybeResumeSending, which queues it if the session is stalled then.
        if (!is_stalled_by_stream) WaitForSendWindow(stream);
        net_log_.LogEventWithParameters(is_stalled_by_stream ? NetLogEventType::HTTP2_SESSION_STREAM_STALLED_BY_STREAM_SEND_WINDOW
                                                             : NetLogEventType::HTTP2_SESSION_STREAM_STALLED_BY_SESSION_SEND_WINDOW,
                                        NetLog::MakeIntParameterCallback("stream_id", int32_t(stream_id)));
        return nullptr;
    }

    // The smallest limit wins, and FIN goes only with the last byte: 100 bytes under a larger
    // frame limit, a stream window of 60 and a session window of 40 give 40 bytes without FIN. A
    // negative stream window gets here only with empty data, where the huge value of its cast
    // loses to the size 0.
    size_t size = std::min(data.size(), kMaxDataFramePayload);
    if (flow_control_state_ >= FLOW_CONTROL_STREAM) size = std::min(size, size_t(stream.send_window_size()));
    if (flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION) size = std::min(size, size_t(session_send_window_size_));
    const bool fin = ends && size == data.size();
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_SEND_DATA, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("size", int32_t(size));
        parameters.Set("fin", fin);
        return parameters;
    });
    if (size > 0) SendLivenessPingIfSilent();
    auto buffer = std::make_unique<SpdyBuffer>(framer_->CreateDataFrame(stream_id, data.substr(0, size), fin ? FLAG_FIN : 0));
    // Only the shared window shrinks here. The stream takes the same payload off its own in
    // ProduceDataFrame.
    if (flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION && size > 0) DecreaseSendWindowSize(int32_t(size));
    return buffer;
}

void SpdySession::WaitForSendWindow(const SpdyStream& stream) {
    auto& queue = stalled_stream_queues_.at(size_t(stream.priority()));
    // A stream that stalls again while it waits keeps its place and isn't entered twice.
    if (std::find(queue.begin(), queue.end(), stream.stream_id()) == queue.end()) queue.push_back(stream.stream_id());
}

/// The most urgent first. One whose own window has closed meanwhile is resumed when that opens.
void SpdySession::ResumeStalledStreams() {
    for (int priority = HIGHEST; priority >= IDLE; --priority) {
        auto& queue = stalled_stream_queues_[size_t(priority)];
        // Resuming only queues a frame, and the window shrinks later in CreateDataBuffer. One
        // small WINDOW_UPDATE can thus wake many streams, and those that find it used up come back
        // to this queue.
        while (!queue.empty() && !IsSendStalled()) {
            const SpdyStreamId stream_id = queue.front();
            queue.pop_front();
            if (ActiveStream* const active = FindActive(stream_id)) active->stream->MaybeResumeSending();
        }
    }
}

void SpdySession::LogWindow(NetLogEventType type, int32_t delta, int32_t window_size) const {
    net_log_.LogEventWithParameters(type, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("delta", delta);
        parameters.Set("window_size", window_size);
        return parameters;
    });
}

void SpdySession::DecreaseSendWindowSize(int32_t delta) {
    session_send_window_size_ -= delta;
    LogWindow(NetLogEventType::HTTP2_SESSION_UPDATE_SEND_WINDOW, -delta, session_send_window_size_);
}

void SpdySession::IncreaseSendWindowSize(int32_t delta) {
    // Compares with the room left, since the sum itself could overflow. With 2,147,483,000 in the
    // window there is room for 647, so a delta of 1,000 drains the session.
    if (delta > kMaxWindowSize - session_send_window_size_) {
        RecordProtocolError(kInvalidWindowUpdate);
        return DrainSession(ERR_SPDY_PROTOCOL_ERROR, "Received WINDOW_UPDATE [delta: " + std::to_string(delta) +
                                                         "] for session overflows session_send_window_size_ [current: " +
                                                         std::to_string(session_send_window_size_) + "]");
    }
    session_send_window_size_ += delta;
    LogWindow(NetLogEventType::HTTP2_SESSION_UPDATE_SEND_WINDOW, delta, session_send_window_size_);
    ResumeStalledStreams();
}

void SpdySession::OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECEIVED_WINDOW_UPDATE_FRAME, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("delta", int32_t(delta));
        return parameters;
    });
    const bool is_valid = delta >= 1 && delta <= uint32_t(kMaxWindowSize);
    const std::string invalid = "Received WINDOW_UPDATE with an invalid delta_window_size ";
    // Stream 0 stands for the whole connection, so a bad delta there drains the session, while one
    // for a stream resets that stream alone.
    if (stream_id == 0) {
        if (flow_control_state_ != FLOW_CONTROL_STREAM_AND_SESSION)
            return LogWarning("Received WINDOW_UPDATE for session when session flow control is not turned on");
        if (is_valid) return IncreaseSendWindowSize(int32_t(delta));
        RecordProtocolError(kInvalidWindowUpdate);
        return DrainSession(ERR_SPDY_PROTOCOL_ERROR, invalid + std::to_string(delta));
    }
    if (flow_control_state_ == FLOW_CONTROL_NONE)
        return LogWarning("Received WINDOW_UPDATE for stream " + std::to_string(stream_id) + " when flow control is not turned on");
    ActiveStream* const active = FindActive(stream_id);
    if (!active) return LogWarning("Received WINDOW_UPDATE for invalid stream " + std::to_string(stream_id));
    if (is_valid) return active->stream->IncreaseSendWindowSize(int32_t(delta));
    ResetStream(stream_id, SpdyRstStreamStatus::FLOW_CONTROL_ERROR, invalid + std::to_string(int32_t(delta)));
}

// ---- How much may be received

void SpdySession::DecreaseRecvWindowSize(int32_t delta) {
    // The peer may use just what it has been told of, which leaves out consumed bytes not yet
    // announced. With 65,536 in the window and 20,000 of them unannounced, 45,536 may come and one
    // more drains the session.
    if (session_recv_window_size_ - session_unacked_recv_window_bytes_ < delta) {
        RecordProtocolError(kReceiveWindowViolation);
        return DrainSession(ERR_SPDY_FLOW_CONTROL_ERROR,
                            "delta_window_size is " + std::to_string(delta) +
                                " in DecreaseRecvWindowSize, which is larger than the receive window size of " +
                                std::to_string(session_recv_window_size_));
    }
    session_recv_window_size_ -= delta;
    LogWindow(NetLogEventType::HTTP2_SESSION_UPDATE_RECV_WINDOW, -delta, session_recv_window_size_);
}

void SpdySession::IncreaseRecvWindowSize(int32_t delta) {
    session_recv_window_size_ += delta;
    LogWindow(NetLogEventType::HTTP2_STREAM_UPDATE_RECV_WINDOW, delta, session_recv_window_size_);
    session_unacked_recv_window_bytes_ += delta;
    // Small returns are saved up into one frame. With a maximum of 65,536, 32,768 consumed bytes
    // still wait, and one more sends 32,769 and starts again at 0.
    if (session_unacked_recv_window_bytes_ > settings_.session_max_recv_window_size / 2)
        SendWindowUpdate(0, uint32_t(std::exchange(session_unacked_recv_window_bytes_, 0)), HIGHEST);
}

void SpdySession::SendStreamWindowUpdate(SpdyStreamId stream_id, uint32_t delta) {
    const ActiveStream* const active = FindActive(stream_id);
    // A closed stream must be sorted out by the caller, as SpdyStream::IncreaseRecvWindowSize
    // does.
    Check(active && flow_control_state_ >= FLOW_CONTROL_STREAM, "IsStreamActive(stream_id)");
    SendWindowUpdate(stream_id, delta, active->stream->priority());
}

void SpdySession::SendWindowUpdate(SpdyStreamId stream_id, uint32_t delta, PriorityLevel priority) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_SENT_WINDOW_UPDATE_FRAME, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("delta", int32_t(delta));
        return parameters;
    });
    QueueSessionFrame(priority, SpdyFrameType::WINDOW_UPDATE, framer_->CreateWindowUpdate(stream_id, delta));
}

}  // namespace net

/*
 * Runs one stream from request or push promise to close and tells a delegate what happens. A send
 * leaves a producer in the session's write queue; the session has the frame made when its turn
 * comes and reports when it is written. Received headers are merged and checked before data go to
 * the delegate, while a push without one stores both until it is claimed. io_state_ tracks which
 * side has finished, and each direction has its own window. A delegate may destroy the stream from
 * several of its callbacks, and a weak pointer is tested after those.
 */
#include "net/spdy/session/spdy_stream.h"

#include <algorithm>
#include <limits>

#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/http_messages.h"
#include "net/spdy/session/spdy_session.h"

namespace net {

namespace {

constexpr int64_t kLargestWindow = std::numeric_limits<int32_t>::max();

const HistogramSite kTimeToFirstByte = HistogramSite::Times("Net.SpdyStreamTimeToFirstByte");
const HistogramSite kDownloadTime = HistogramSite::Times("Net.SpdyStreamDownloadTime");
const HistogramSite kStreamTime = HistogramSite::Times("Net.SpdyStreamTime");
const HistogramSite kSendBytes = HistogramSite::Counts("Net.SpdySendBytes");
const HistogramSite kRecvBytes = HistogramSite::Counts("Net.SpdyRecvBytes");

/// Headers get the next stream id at the moment when they leave, and data keep to the window that the peer knows of then.
class StreamFrameProducer : public SpdyFrameProducer {
public:
    using Produce = std::unique_ptr<SpdyBuffer> (SpdyStream::*)();
    StreamFrameProducer(WeakPtr<SpdyStream> stream, Produce produce) : stream_(std::move(stream)), produce_(produce) {}
    // A stream destroyed while its frame was queued gives null, and the session goes on to the
    // next write.
    std::unique_ptr<SpdyBuffer> ProduceFrame() override { return stream_ ? (stream_.get()->*produce_)() : nullptr; }

private:
    const WeakPtr<SpdyStream> stream_;
    const Produce produce_;
};

}  // namespace

SpdyStream::SpdyStream(SpdyStreamType type, WeakPtr<SpdySession> session, QURL url, PriorityLevel priority,
                       int32_t initial_send_window_size, int32_t initial_recv_window_size, const BoundNetLog& net_log)
    : type_(type),
      url_(std::move(url)),
      priority_(priority),
      session_(std::move(session)),
      net_log_(net_log),
      send_window_size_(initial_send_window_size),
      max_recv_window_size_(initial_recv_window_size),
      recv_window_size_(initial_recv_window_size) {}

SpdyStream::~SpdyStream() {
    RecordHistograms();
    weak_.InvalidateWeakPtrs();  // what is still queued tells nobody any more
}

void SpdyStream::RecordHistograms() const {
    const bool was_pushed = type_ == SPDY_PUSH_STREAM;
    // The last byte time is set by data alone, so a response without a body isn't counted. A
    // request also needs its send time, which a push doesn't have.
    if (recv_first_byte_time_.IsNull() || recv_last_byte_time_.IsNull() || (send_time_.IsNull() && !was_pushed)) return;
    const TimeTicks start = was_pushed ? recv_first_byte_time_ : send_time_;
    kTimeToFirstByte.AddTime(recv_first_byte_time_ - start);
    kDownloadTime.AddTime(recv_last_byte_time_ - recv_first_byte_time_);
    kStreamTime.AddTime(recv_last_byte_time_ - start);
    kSendBytes.Add(send_bytes_);
    kRecvBytes.Add(recv_bytes_);
}

// ---- Its user

void SpdyStream::SetDelegate(SpdyStreamDelegate* delegate) {
    Check(!delegate_ && delegate, "!delegate_ && delegate");
    Check(IsIdle() || IsReservedRemote() || io_state_ == State::kHalfClosedLocalUnclaimed, "the stream waits for a delegate");
    delegate_ = delegate;
    // Posted, so that the delegate isn't called from within SetDelegate. The state stays unclaimed
    // until the task runs, and data that come meanwhile still line up behind the stored ones.
    if (io_state_ == State::kHalfClosedLocalUnclaimed)
        GetCurrentThreadTaskRunner()->PostTask(GetWeakPtr().Bind([this] { ReplayUnclaimedPushData(); }));
}

void SpdyStream::DetachDelegate() {
    // Cleared first, so that the closing that follows doesn't reach the delegate that is leaving.
    delegate_ = nullptr;
    Cancel();
}

void SpdyStream::Cancel() {
    if (IsClosed()) return;
    // An id is there once the session has activated the stream. Before that the peer knows nothing
    // of it, and there is nothing to reset.
    if (stream_id_ != 0)
        session_->ResetStream(stream_id_, SpdyRstStreamStatus::CANCEL, "");
    else
        session_->CloseCreatedStream(GetWeakPtr(), ERR_ABORTED);
}

// Keeps the headers until ProduceHeadersFrame needs them and returns ERR_IO_PENDING at once, with
// OnRequestHeadersSent as the later answer. Works once for a stream. With NO_MORE_DATA_TO_SEND the
// headers frame carries FIN, and SendData can't follow.
int SpdyStream::SendRequestHeaders(SpdyHeaderBlock headers, SpdySendStatus send_status) {
    Check(type_ != SPDY_PUSH_STREAM && IsIdle() && !request_headers_, "the request isn't sent yet");
    request_headers_ = std::move(headers);
    pending_send_status_ = send_status;
    session_->QueueStreamWrite(GetWeakPtr(), SpdyFrameType::SYN_STREAM,
                               std::make_unique<StreamFrameProducer>(GetWeakPtr(), &SpdyStream::ProduceHeadersFrame));
    return ERR_IO_PENDING;
}

// Takes one piece at a time: the next may come from OnDataSent on, and none after a piece with
// NO_MORE_DATA_TO_SEND. A piece of length 0 is accepted only as the last, which ProduceDataFrame
// checks.
void SpdyStream::SendData(std::shared_ptr<IOBuffer> data, int length, SpdySendStatus send_status) {
    Check(type_ != SPDY_PUSH_STREAM && pending_send_status_ == MORE_DATA_TO_SEND && !pending_send_data_, "there may be more data");
    Check(IsOpen() || io_state_ == State::kHalfClosedRemote, "IsOpen() || io_state_ == State::kHalfClosedRemote");
    pending_send_data_ = std::make_shared<ConsumableIOBuffer>(std::move(data), size_t(length));
    pending_send_status_ = send_status;
    QueueNextDataFrame();
}

// This and WasEverUsed answer false once the session is gone. The others down to GetProtocol need
// it alive.
bool SpdyStream::GetSSLInfo(SSLInfo& info) const { return session_ && session_->GetSSLInfo(info); }
int SpdyStream::GetPeerAddress(IPAndPort& address) const { return session_->GetPeerAddress(address); }
int SpdyStream::GetLocalAddress(IPAndPort& address) const { return session_->GetLocalAddress(address); }
bool SpdyStream::WasEverUsed() const { return session_ && session_->WasEverUsed(); }
SpdyMajorVersion SpdyStream::GetProtocolVersion() const { return session_->GetProtocolVersion(); }
NextProtocol SpdyStream::GetProtocol() const { return session_->protocol(); }

bool SpdyStream::GetLoadTimingInfo(LoadTimingInfo& info) const {
    return stream_id_ != 0 && session_ && session_->GetLoadTimingInfo(stream_id_, info);
}

QURL SpdyStream::GetUrlFromHeaders() const {
    // A push has no request of its own, so the promised URL counts. A request not yet sent gives
    // an empty one.
    if (type_ == SPDY_PUSH_STREAM) return url_;
    return request_headers_ ? BuildUrlFromSpdyHeaders(*request_headers_, GetProtocolVersion()) : QURL();
}

// ---- Sending

std::unique_ptr<SpdyBuffer> SpdyStream::ProduceHeadersFrame() {
    Check(IsIdle() && request_headers_ && stream_id_ > 0, "the stream has just got its id");
    send_time_ = TimeTicks::Now();
    return std::make_unique<SpdyBuffer>(session_->CreateSynStreamFrame(
        stream_id_, priority_, pending_send_status_ == NO_MORE_DATA_TO_SEND ? FLAG_FIN : 0, *request_headers_));
}

void SpdyStream::OnFrameWriteComplete(SpdyFrameType type, size_t frame_size) {
    const bool is_data = type == SpdyFrameType::DATA;
    // More of the piece is to come, so neither the state nor the delegate hears of this frame.
    if (is_data && !OnDataFrameSent(frame_size)) return;
    if (!is_data) io_state_ = State::kOpen;
    // Headers with FIN pass through kOpen to kHalfClosedLocal in one call. If the peer finished
    // first, the last data frame closes the stream.
    if (pending_send_status_ == NO_MORE_DATA_TO_SEND)
        io_state_ = io_state_ == State::kHalfClosedRemote ? State::kClosed : State::kHalfClosedLocal;

    Check(delegate_ != nullptr, "delegate_");
    const WeakPtr<SpdyStream> weak = GetWeakPtr();
    if (is_data)
        delegate_->OnDataSent();
    else
        delegate_->OnRequestHeadersSent();
    // The delegate comes first and may have destroyed the stream. Closing is left to the end
    // because the stream may not outlive it.
    if (weak && IsClosed()) session_->CloseActiveStream(stream_id_, OK);
}

/// Whether that was the last one of a piece.
bool SpdyStream::OnDataFrameSent(size_t frame_size) {
    // The frame size counts the header too: with a header of 8 bytes, a frame of 1,008 takes 1,000
    // off the piece.
    const size_t payload = frame_size - session_->GetDataFrameMinimumSize();
    Check(payload <= SpdySession::kMaxDataFramePayload, "payload <= kMaxDataFramePayload");
    send_bytes_ += int64_t(payload);
    pending_send_data_->Consume(int(payload));
    // A window or the frame limit cut the piece short. The rest queues anew, so frames of other
    // streams can go between.
    if (pending_send_data_->BytesRemaining() > 0) {
        QueueNextDataFrame();
        return false;
    }
    pending_send_data_ = nullptr;
    return true;
}

void SpdyStream::QueueNextDataFrame() {
    session_->QueueStreamWrite(GetWeakPtr(), SpdyFrameType::DATA,
                               std::make_unique<StreamFrameProducer>(GetWeakPtr(), &SpdyStream::ProduceDataFrame));
}

std::unique_ptr<SpdyBuffer> SpdyStream::ProduceDataFrame() {
    Check(pending_send_data_ && stream_id_ > 0, "pending_send_data_ && stream_id_ > 0");
    const bool ends = pending_send_status_ == NO_MORE_DATA_TO_SEND;
    Check(pending_send_data_->BytesRemaining() > 0 || ends, "only the last frame may be empty");
    std::unique_ptr<SpdyBuffer> buffer =
        session_->CreateDataBuffer(*this, {pending_send_data_->data(), size_t(pending_send_data_->BytesRemaining())}, ends);
    if (!buffer) return nullptr;  // stalled: MaybeResumeSending goes on

    // CreateDataBuffer may have taken less than offered, so the payload is worked out from the
    // frame. The session has already charged its own window.
    const int32_t payload = int32_t(buffer->GetRemainingSize() - session_->GetDataFrameMinimumSize());
    if (HasFlowControl() && payload > 0) ChangeSendWindowSize(-payload);
    return buffer;
}

// ---- How much may be sent

bool SpdyStream::HasFlowControl() const { return session_->flow_control_state() != SpdySession::FLOW_CONTROL_NONE; }

void SpdyStream::LogWindow(NetLogEventType type, int32_t delta, int32_t window_size) const {
    net_log_.LogEventWithParameters(type, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id_));
        parameters.Set("delta", delta);
        parameters.Set("window_size", window_size);
        return parameters;
    });
}

void SpdyStream::ChangeSendWindowSize(int32_t delta) {
    send_window_size_ += delta;
    LogWindow(NetLogEventType::HTTP2_STREAM_UPDATE_SEND_WINDOW, delta, send_window_size_);
}

void SpdyStream::IncreaseSendWindowSize(int32_t delta) {
    if (IsClosed()) return;
    // Widened to 64 bits before adding, as 2,147,483,647 plus 1 has no int32_t value.
    if (int64_t(send_window_size_) + delta > kLargestWindow)
        return ResetForFlowControlError("Received WINDOW_UPDATE [delta: " + std::to_string(delta) + "] for stream " +
                                        std::to_string(stream_id_) +
                                        " overflows send_window_size_ [current: " + std::to_string(send_window_size_) + "]");
    ChangeSendWindowSize(delta);
    MaybeResumeSending();
}

// Unlike with a WINDOW_UPDATE, delta may be negative here and push the window below zero. When the
// initial size falls from 65,536 to 16,384 with 10,000 left, the window becomes -39,152, and
// sending waits until it is at least 1 again.
void SpdyStream::AdjustSendWindowSize(int32_t delta) {
    if (IsClosed()) return;
    const int64_t window = int64_t(send_window_size_) + delta;
    if (window > kLargestWindow || window < -kLargestWindow)
        return ResetForFlowControlError(
            "An initial window size overflows send_window_size_ [current: " + std::to_string(send_window_size_) + "]");
    send_window_size_ = int32_t(window);
    MaybeResumeSending();
}

void SpdyStream::MaybeResumeSending() {
    const bool can_send = io_state_ == State::kOpen || io_state_ == State::kHalfClosedRemote;
    // CreateDataBuffer sets the flag when it refuses a frame. Without this test, a window change
    // could queue a second data frame for the same piece.
    if (!can_send || !send_stalled_by_flow_control_ || send_window_size_ < 1) return;
    // The flag stays set, so the later call from ResumeStalledStreams gets past the test above.
    if (session_->IsSendStalled()) return session_->WaitForSendWindow(*this);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_STREAM_FLOW_CONTROL_UNSTALLED,
                                    NetLog::MakeIntParameterCallback("stream_id", int32_t(stream_id_)));
    send_stalled_by_flow_control_ = false;
    QueueNextDataFrame();
}

// ---- How much may be received

/// False when the peer has sent too much, and the stream is gone.
bool SpdyStream::DecreaseRecvWindowSize(int32_t delta) {
    // Consumed bytes not yet announced don't count for the peer: with 1,000 in the window and 400
    // of them unannounced, 600 may come and 601 reset the stream.
    if (delta > recv_window_size_ - unacked_recv_window_bytes_) {
        ResetForFlowControlError("delta_window_size is " + std::to_string(delta) +
                                 " in DecreaseRecvWindowSize, which is larger than the receive window size of " +
                                 std::to_string(recv_window_size_));
        return false;
    }
    recv_window_size_ -= delta;
    LogWindow(NetLogEventType::HTTP2_STREAM_UPDATE_RECV_WINDOW, -delta, recv_window_size_);
    return true;
}

// Runs as buffers are consumed, which may be after the stream has closed. SendStreamWindowUpdate
// insists on an active one, so a late call ends here.
void SpdyStream::IncreaseRecvWindowSize(int32_t delta) {
    if (!session_ || !session_->IsStreamActive(stream_id_)) return;
    recv_window_size_ += delta;
    LogWindow(NetLogEventType::HTTP2_STREAM_UPDATE_RECV_WINDOW, delta, recv_window_size_);
    unacked_recv_window_bytes_ += delta;
    if (unacked_recv_window_bytes_ > max_recv_window_size_ / 2)
        session_->SendStreamWindowUpdate(stream_id_, uint32_t(std::exchange(unacked_recv_window_bytes_, 0)));
}

void SpdyStream::OnPaddingConsumed(size_t length) {
    // Padding reaches no consumer, so it is taken and given back at once. The window ends as
    // before, but the bytes count toward the next announcement. After a failed decrease the stream
    // is gone and gets nothing back.
    if (HasFlowControl() && DecreaseRecvWindowSize(int32_t(length))) IncreaseRecvWindowSize(int32_t(length));
}

// ---- Response headers

/// Of which the URL is all that counts.
void SpdyStream::OnPushPromiseHeadersReceived() {
    Check(type_ == SPDY_PUSH_STREAM && IsIdle(), "type_ == SPDY_PUSH_STREAM && IsIdle()");
    io_state_ = State::kReservedRemote;
}

int SpdyStream::OnInitialResponseHeadersReceived(const SpdyHeaderBlock& headers, Time response_time, TimeTicks recv_first_byte_time) {
    // This side sends nothing on a push, so it starts half closed. Without a delegate it goes to
    // the state in which headers and data are stored.
    if (type_ == SPDY_PUSH_STREAM)
        io_state_ = delegate_ ? State::kHalfClosedLocal : State::kHalfClosedLocalUnclaimed;
    else if (IsIdle())
        return ResetForProtocolError("Response received before request sent");
    response_time_ = response_time;
    recv_first_byte_time_ = recv_first_byte_time;
    return MergeWithResponseHeaders(headers);
}

int SpdyStream::OnAdditionalResponseHeadersReceived(const SpdyHeaderBlock& headers) {
    // A request/response stream takes one block of headers, and a push takes more until the
    // delegate calls them complete. Other types take them at any time.
    if (type_ == SPDY_REQUEST_RESPONSE_STREAM) return ResetForProtocolError("Additional headers received for request/response stream");
    if (type_ == SPDY_PUSH_STREAM && response_headers_status_ == RESPONSE_HEADERS_ARE_COMPLETE)
        return ResetForProtocolError("Additional headers received for push stream");
    return MergeWithResponseHeaders(headers);
}

int SpdyStream::MergeWithResponseHeaders(const SpdyHeaderBlock& new_headers) {
    if (new_headers.contains("transfer-encoding")) return ResetForProtocolError("Received transfer-encoding header");
    for (const auto& [name, value] : new_headers) {
        if (std::any_of(name.begin(), name.end(), [](char c) { return c >= 'A' && c <= 'Z'; }))
            return ResetForProtocolError("Upper case characters in header: " + name);
        // The map holds what earlier blocks brought, so a name repeated in a later block fails
        // too.
        if (!response_headers_.emplace(name, value).second) return ResetForProtocolError("Duplicate header: " + name);
    }
    if (!delegate_ || io_state_ == State::kHalfClosedLocalUnclaimed) return OK;  // the delegate gets all together

    const WeakPtr<SpdyStream> weak = GetWeakPtr();
    const SpdyResponseHeadersStatus status = delegate_->OnResponseHeadersUpdated(response_headers_);
    if (!weak) return OK;
    // Only a push may get the rest of its headers later.
    if (status == RESPONSE_HEADERS_ARE_INCOMPLETE && type_ != SPDY_PUSH_STREAM) {
        ResetForProtocolError("Incomplete headers");
        return ERR_INCOMPLETE_SPDY_HEADERS;
    }
    response_headers_status_ = status;
    return OK;
}

// ---- Data

void SpdyStream::OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) {
    if (IsResponseComplete()) return;  // whatever the peer adds
    const bool is_unclaimed = io_state_ == State::kHalfClosedLocalUnclaimed;
    // A null buffer, which marks the end, is treated like data here: ending before the headers are
    // complete closes the stream with an error.
    if (!is_unclaimed && response_headers_status_ == RESPONSE_HEADERS_ARE_INCOMPLETE) return CloseForDataWithoutHeaders();
    if (buffer && HasFlowControl()) {
        // Charged before the bytes are stored or passed on. The callback gives them back when they
        // are consumed, so a slow reader holds the peer back.
        if (!DecreaseRecvWindowSize(int32_t(buffer->GetRemainingSize()))) return;
        buffer->AddConsumeCallback(
            GetWeakPtr().Bind([this](size_t size, SpdyBuffer::ConsumeSource) { IncreaseRecvWindowSize(int32_t(size)); }));
    }
    if (buffer) {
        recv_bytes_ += int64_t(buffer->GetRemainingSize());
        recv_last_byte_time_ = TimeTicks::Now();
    }
    // The null that marks the end is stored as well, so the replay knows when to close the stream.
    if (is_unclaimed) return pending_recv_data_.push_back(std::move(buffer));
    if (buffer) return delegate_->OnDataReceived(std::move(buffer));

    // The request is still being sent. The delegate learns of the end through a null buffer, and
    // the stream closes after its last frame in OnFrameWriteComplete.
    if (io_state_ == State::kOpen) {
        io_state_ = State::kHalfClosedRemote;
        return delegate_->OnDataReceived(nullptr);
    }
    if (io_state_ != State::kHalfClosedLocal) return;
    io_state_ = State::kClosed;
    session_->CloseActiveStream(stream_id_, OK);
}

void SpdyStream::CloseForDataWithoutHeaders() {
    LogStreamError(ERR_SPDY_PROTOCOL_ERROR, "Data received with incomplete headers.");
    session_->CloseActiveStream(stream_id_, ERR_SPDY_PROTOCOL_ERROR);
}

/// All that came before there was a delegate.
void SpdyStream::ReplayUnclaimedPushData() {
    // The delegate may have left, or the stream closed, between the post and this run.
    if (!delegate_ || io_state_ != State::kHalfClosedLocalUnclaimed) return;
    io_state_ = State::kHalfClosedLocal;
    const WeakPtr<SpdyStream> weak = GetWeakPtr();
    const SpdyResponseHeadersStatus status = delegate_->OnResponseHeadersUpdated(response_headers_);
    if (!weak) return;
    response_headers_status_ = status;
    // A push may still get more headers, so this alone is no error. Data that already wait make it
    // one.
    if (status == RESPONSE_HEADERS_ARE_INCOMPLETE) {
        if (!pending_recv_data_.empty()) CloseForDataWithoutHeaders();
        return;
    }
    while (!pending_recv_data_.empty()) {
        std::unique_ptr<SpdyBuffer> buffer = std::move(pending_recv_data_.front());
        pending_recv_data_.pop_front();
        if (!buffer) return session_->CloseActiveStream(stream_id_, OK);
        delegate_->OnDataReceived(std::move(buffer));
        if (!weak) return;
    }
}

// ---- The end

int SpdyStream::ResetForProtocolError(const std::string& description) {
    session_->ResetStream(stream_id_, SpdyRstStreamStatus::PROTOCOL_ERROR, description);
    return ERR_SPDY_PROTOCOL_ERROR;
}

void SpdyStream::ResetForFlowControlError(const std::string& description) {
    session_->ResetStream(stream_id_, SpdyRstStreamStatus::FLOW_CONTROL_ERROR, description);
}

void SpdyStream::OnClose(int status) {
    if (IsResponseComplete()) status = OK;  // whoever has said all may hang up on the rest of the request
    io_state_ = State::kClosed;
    response_status_ = status;
    // Emptying the member first keeps a delegate from being told twice. The stream must outlive
    // this call, since stream_id_ is cleared after it.
    if (SpdyStreamDelegate* delegate = std::exchange(delegate_, nullptr)) delegate->OnClose(status);
    stream_id_ = 0;  // the delegate may still ask for it
}

void SpdyStream::LogStreamError(int status, const std::string& description) const {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_STREAM_ERROR, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id_));
        parameters.Set("status", status);
        parameters.Set("description", description);
        return parameters;
    });
}

}  // namespace net

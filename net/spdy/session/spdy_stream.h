#pragma once
#include "net/base/host_port_pair.h"
#include "net/base/load_timing_info.h"
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/base/next_protocol.h"
#include "net/base/request_priority.h"
#include "net/runtime/weak_ptr.h"
#include "net/spdy/spdy_buffer.h"
#include "net/url/qurl.h"

namespace net {

class SpdySession;
struct SSLInfo;

enum SpdyStreamType {
    SPDY_BIDIRECTIONAL_STREAM,  // a tunnel
    SPDY_REQUEST_RESPONSE_STREAM,
    SPDY_PUSH_STREAM,  // a response that the server sends unasked
};

enum SpdySendStatus { MORE_DATA_TO_SEND, NO_MORE_DATA_TO_SEND };
enum SpdyResponseHeadersStatus { RESPONSE_HEADERS_ARE_INCOMPLETE, RESPONSE_HEADERS_ARE_COMPLETE };

/// Who uses a stream. May end it, and itself, in any of these calls.
class SpdyStreamDelegate {
public:
    virtual ~SpdyStreamDelegate() = default;
    virtual void OnRequestHeadersSent() = 0;
    virtual SpdyResponseHeadersStatus OnResponseHeadersUpdated(const SpdyHeaderBlock& response_headers) = 0;  // with all that came so far
    virtual void OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) = 0;  // null: no more will come, though more may be sent
    virtual void OnDataSent() = 0;                                        // all of one `SendData`
    virtual void OnClose(int status) = 0;                                 // the last call
};

/// One request and its response, or one tunnel, among the others of a session. The session makes and owns it, and it ends with OnClose;
/// others hold it weakly. Lives on the network thread.
///
///                    headers sent          all sent                 all received
///     idle ----------------> open -----> half closed (local) ----------------> closed
///      |                      `-- all received --> half closed (remote) -- all sent --^
///      `-- promised --> reserved -- headers --> half closed (local), unclaimed until it has a delegate
class SpdyStream {
public:
    SpdyStream(SpdyStreamType type, WeakPtr<SpdySession> session, QURL url, PriorityLevel priority, int32_t initial_send_window_size,
               int32_t initial_recv_window_size, const BoundNetLog& net_log);
    ~SpdyStream();
    SpdyStream(const SpdyStream&) = delete;

    // For its user.

    /// A stream that was pushed then tells, soon, what it has received already.
    void SetDelegate(SpdyStreamDelegate* delegate);
    void DetachDelegate();  // and cancels
    void Cancel();          // the stream is gone afterwards
    /// Once, and before any data. Always ERR_IO_PENDING: the delegate is told.
    int SendRequestHeaders(SpdyHeaderBlock headers, SpdySendStatus send_status);
    /// One at a time.
    void SendData(std::shared_ptr<IOBuffer> data, int length, SpdySendStatus send_status);

    bool GetSSLInfo(SSLInfo& info) const;
    int GetPeerAddress(IPAndPort& address) const;
    int GetLocalAddress(IPAndPort& address) const;
    bool WasEverUsed() const;  // the connection
    bool GetLoadTimingInfo(LoadTimingInfo& info) const;
    SpdyMajorVersion GetProtocolVersion() const;
    NextProtocol GetProtocol() const;
    QURL GetUrlFromHeaders() const;

    SpdyStreamType type() const { return type_; }
    SpdyStreamId stream_id() const { return stream_id_; }  // 0 until its first frame is written
    PriorityLevel priority() const { return priority_; }
    const QURL& url() const { return url_; }
    const BoundNetLog& net_log() const { return net_log_; }
    Time request_time() const { return request_time_; }
    void set_request_time(Time time) { request_time_ = time; }
    Time response_time() const { return response_time_; }
    int response_status() const { return response_status_; }
    int64_t raw_received_bytes() const { return raw_received_bytes_; }
    int32_t send_window_size() const { return send_window_size_; }
    int32_t recv_window_size() const { return recv_window_size_; }

    bool IsIdle() const { return io_state_ == State::kIdle; }
    bool IsOpen() const { return io_state_ == State::kOpen; }
    bool IsReservedRemote() const { return io_state_ == State::kReservedRemote; }
    bool IsClosed() const { return io_state_ == State::kClosed; }
    /// All of the response is here, though not all of the request is sent.
    bool IsResponseComplete() const { return io_state_ == State::kHalfClosedRemote; }
    WeakPtr<SpdyStream> GetWeakPtr() { return weak_.GetWeakPtr(); }

    // For its session. Each of these may end the stream.

    void set_stream_id(SpdyStreamId id) { stream_id_ = id; }
    void set_send_stalled_by_flow_control() { send_stalled_by_flow_control_ = true; }
    void AddRawReceivedBytes(size_t count) { raw_received_bytes_ += int64_t(count); }
    std::unique_ptr<SpdyBuffer> ProduceHeadersFrame();
    std::unique_ptr<SpdyBuffer> ProduceDataFrame();  // null when no window allows it
    void OnFrameWriteComplete(SpdyFrameType type, size_t frame_size);
    void OnPushPromiseHeadersReceived();
    int OnInitialResponseHeadersReceived(const SpdyHeaderBlock& headers, Time response_time, TimeTicks recv_first_byte_time);
    int OnAdditionalResponseHeadersReceived(const SpdyHeaderBlock& headers);
    void OnDataReceived(std::unique_ptr<SpdyBuffer> buffer);  // null: no more will come
    void OnPaddingConsumed(size_t length);
    void AdjustSendWindowSize(int32_t delta);  // the peer has other settings now
    void IncreaseSendWindowSize(int32_t delta);
    void MaybeResumeSending();
    void OnClose(int status);
    void LogStreamError(int status, const std::string& description) const;

private:
    enum class State { kIdle, kOpen, kHalfClosedLocalUnclaimed, kHalfClosedLocal, kHalfClosedRemote, kReservedRemote, kClosed };

    void OnHeadersSent();
    bool OnDataFrameSent(size_t frame_size);
    void QueueNextDataFrame();
    int MergeWithResponseHeaders(const SpdyHeaderBlock& new_headers);
    void ReplayUnclaimedPushData();
    int ResetForProtocolError(const std::string& description);
    void ResetForFlowControlError(const std::string& description);
    void CloseForDataWithoutHeaders();
    bool DecreaseRecvWindowSize(int32_t delta);
    void IncreaseRecvWindowSize(int32_t delta);
    void ChangeSendWindowSize(int32_t delta);
    void LogWindow(NetLogEventType type, int32_t delta, int32_t window_size) const;
    bool HasFlowControl() const;
    void RecordHistograms() const;

    const SpdyStreamType type_;
    SpdyStreamId stream_id_ = 0;
    const QURL url_;
    const PriorityLevel priority_;
    const WeakPtr<SpdySession> session_;
    const BoundNetLog net_log_;
    SpdyStreamDelegate* delegate_ = nullptr;
    State io_state_ = State::kIdle;
    int response_status_ = OK;

    bool send_stalled_by_flow_control_ = false;
    int32_t send_window_size_;
    const int32_t max_recv_window_size_;
    int32_t recv_window_size_;
    int32_t unacked_recv_window_bytes_ = 0;  // that the peer doesn't know of yet

    std::optional<SpdyHeaderBlock> request_headers_;
    std::shared_ptr<ConsumableIOBuffer> pending_send_data_;
    SpdySendStatus pending_send_status_ = MORE_DATA_TO_SEND;

    SpdyHeaderBlock response_headers_;
    SpdyResponseHeadersStatus response_headers_status_ = RESPONSE_HEADERS_ARE_INCOMPLETE;
    std::deque<std::unique_ptr<SpdyBuffer>> pending_recv_data_;  // of a push that nobody has claimed; null at the end

    Time request_time_ = Time::Now(), response_time_;
    TimeTicks send_time_, recv_first_byte_time_, recv_last_byte_time_;
    int64_t raw_received_bytes_ = 0;
    int64_t send_bytes_ = 0, recv_bytes_ = 0;  // of data

    WeakPtrMaker<SpdyStream> weak_{this};
};

}  // namespace net

#pragma once
#include <set>

#include "net/http/http_request_info.h"
#include "net/http/http_server_properties.h"
#include "net/proxy/proxy_server.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/spdy/buffered_spdy_framer.h"
#include "net/spdy/session/spdy_stream.h"
#include "net/spdy/session/spdy_write_queue.h"

namespace net {

class PublicKeyPins;
class SpdySessionPool;

/// Whose requests may share a session.
struct SpdySessionKey {
    HostPortPair host_port_pair;
    ProxyServer proxy;  // on the way there
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;
    std::string accepted_bad_certs;  // a name for those that its requests take; empty for whoever takes none

    friend bool operator==(const SpdySessionKey&, const SpdySessionKey&) = default;
    friend bool operator<(const SpdySessionKey& a, const SpdySessionKey& b) { return a.Order() < b.Order(); }

private:
    std::tuple<PrivacyMode, const HostPortPair&, ProxyServer::Scheme, const HostPortPair&, const std::string&> Order() const {
        return {privacy_mode, host_port_pair, proxy.scheme(), proxy.GetHostPortPair(), accepted_bad_certs};
    }
};

/// What all sessions of a pool have in common.
struct SpdySessionSettings {
    std::weak_ptr<HttpServerProperties> http_server_properties;
    PublicKeyPins* transport_security_state = nullptr;  // or null
    bool verify_domain_authentication = true;           // before a session serves another host than its own
    bool send_initial_frames = true;
    bool enable_compression = true;
    bool enable_ping_checks = true;                   // of connections that have been silent
    NextProtocol default_protocol = kProtocolSPDY31;  // where none was negotiated
    int32_t session_max_recv_window_size = 15 << 20;
    int32_t stream_max_recv_window_size = 6 << 20;
    size_t initial_max_concurrent_streams = 0;  // until the server says how many; 0: the usual
    std::function<TimeTicks()> time_source = TimeTicks::Now;
    HostPortPair trusted_proxy;      // which may push what belongs to others
    std::string first_party_domain;  // whose hosts are measured apart; may be empty
};

/// One SPDY or HTTP/2 connection, which many streams share. Belongs to its pool, and may end at any time: others hold it weakly. Lives on
/// the network thread.
///
/// Two loops read and write, each from a task or a callback of its own: what happens in one of them only queues frames and posts tasks, so
/// neither is ever entered from within the other.
///
///     available -- told to go, or out of ids --> going away -- last stream closed --> draining -- all written --> destroyed by the pool
///          `-------------------- an error, or nobody needs it any more -----------------^
class SpdySession : BufferedSpdyFramerVisitor, SpdyFramerDebugVisitor, HigherLayeredPool {
public:
    enum FlowControlState { FLOW_CONTROL_NONE, FLOW_CONTROL_STREAM, FLOW_CONTROL_STREAM_AND_SESSION };
    static constexpr size_t kMaxDataFramePayload = 2852;
    static constexpr SpdyStreamId kLastStreamId = 0x7FFFFFFF;

    SpdySession(SpdySessionKey key, const SpdySessionSettings& settings, NetLog* net_log);
    ~SpdySession() override;

    /// Once, before anything else.
    void InitializeWithSocket(std::unique_ptr<ClientSocketHandle> connection, SpdySessionPool* pool, bool is_secure, int certificate_error);

    // For those who look for a way to a server.

    const SpdySessionKey& key() const { return key_; }
    bool IsAvailable() const { return availability_ == Availability::kAvailable; }  // for new streams
    /// Whether it has proved to speak for that host, too. Without asking, no secure request may use a session that was opened for another
    /// host, or over a certificate in error.
    bool CanServeDomain(const std::string& host) const;
    static bool CanPoolForHost(PublicKeyPins* transport_security_state, const SSLInfo& info, const std::string& old_host,
                               const std::string& new_host);
    bool MeetsHttp2TransportSecurity() const;
    void CloseSessionOnError(int error, const std::string& description) { DrainSession(error, description); }
    /// Its headers wait for their turn: the server says how many streams there may be at a time.
    int CreateStream(SpdyStreamType type, const QURL& url, PriorityLevel priority, const BoundNetLog& net_log, WeakPtr<SpdyStream>& stream);
    /// The stream that the server has pushed for that URL, or none. OK unless nothing can be fetched here.
    int ClaimPushedStream(const QURL& url, WeakPtr<SpdyStream>& stream, const BoundNetLog& net_log);

    bool IsReused() const;
    bool WasEverUsed() const { return connection_->socket()->HasCarriedData(); }
    bool GetSSLInfo(SSLInfo& info) const { return connection_->socket()->GetSSLInfo(info); }
    bool GetLoadTimingInfo(SpdyStreamId stream_id, LoadTimingInfo& info) const;
    bool WasIdleBefore() const { return connection_->reuse_type() == ClientSocketHandle::UNUSED_IDLE; }
    /// It has gone away, and what still waited there hasn't been refused: it had taken other requests, or had stood idle before the first.
    bool HasOnlyKeptWaiting() const { return !IsAvailable() && (has_taken_requests_ || WasIdleBefore()); }
    int GetPeerAddress(IPAndPort& address) const;
    int GetLocalAddress(IPAndPort& address) const;
    SpdyMajorVersion GetProtocolVersion() const { return framer_->protocol_version(); }
    NextProtocol protocol() const { return protocol_; }
    NextProtocol GetNegotiatedProtocol() const { return connection_->socket()->GetNegotiatedProtocol(); }  // by TLS, or unknown
    const BoundNetLog& net_log() const { return net_log_; }
    DictValue DescribeAsValue() const;
    WeakPtr<SpdySession> GetWeakPtr() { return weak_.GetWeakPtr(); }

    // For the pool.

    const std::set<SpdySessionKey>& pooling_aliases() const { return pooling_aliases_; }
    void AddPoolingAlias(const SpdySessionKey& key) { pooling_aliases_.insert(key); }
    bool IsIdle() const { return active_streams_.empty() && created_streams_.empty(); }
    void MarkGoingAway(bool wants_http11 = false);
    /// With those that never had their turn: unless we want the end ourselves, they may go over another connection.
    void AbandonStreamsAfter(SpdyStreamId last_good_stream_id, int error);
    void FinishGoingAwayIfIdle();
    /// If there is no answer, the session ends.
    void SendLivenessPing();

    // For streams.

    SpdySerializedFrame CreateSynStreamFrame(SpdyStreamId stream_id, PriorityLevel priority, uint8_t flags, const SpdyHeaderBlock& headers);
    /// With as much as the windows allow. Null, and the stream is stalled, when that is nothing.
    std::unique_ptr<SpdyBuffer> CreateDataBuffer(SpdyStream& stream, std::string_view data, bool ends);
    void QueueStreamWrite(const WeakPtr<SpdyStream>& stream, SpdyFrameType type, std::unique_ptr<SpdyFrameProducer> producer);
    void SendStreamWindowUpdate(SpdyStreamId stream_id, uint32_t delta);
    void CloseActiveStream(SpdyStreamId stream_id, int status);
    void CloseCreatedStream(const WeakPtr<SpdyStream>& stream, int status);
    void ResetStream(SpdyStreamId stream_id, SpdyRstStreamStatus status, const std::string& description);
    bool IsStreamActive(SpdyStreamId stream_id) const { return active_streams_.contains(stream_id); }
    /// Until the session may send again.
    void WaitForSendWindow(const SpdyStream& stream);
    bool IsSendStalled() const { return flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION && session_send_window_size_ <= 0; }
    FlowControlState flow_control_state() const { return flow_control_state_; }
    size_t GetDataFrameMinimumSize() const { return SpdyProtocol::DataFrameHeaderSize(GetProtocolVersion()); }

private:
    static constexpr Duration kUnclaimedPushLifetime = std::chrono::seconds(300);
    enum class Availability { kAvailable, kGoingAway, kDraining };
    enum class ReadState { kRead, kReadComplete };
    enum class WriteState { kIdle, kWrite, kWriteComplete };
    struct ActiveStream {
        std::unique_ptr<SpdyStream> stream;
        bool waiting_for_reply;
    };
    using ActiveStreams = std::map<SpdyStreamId, ActiveStream>;
    struct UnclaimedPushedStream {
        SpdyStreamId stream_id;
        TimeTicks created;
        size_t data_size = 0;  // that has come
    };
    using UnclaimedPushedStreams = std::map<QURL, UnclaimedPushedStream>;

    // Streams, in spdy_session.cc.
    void SendInitialFrames();
    void SendSettings(const SpdySettingsMap& settings);
    size_t OpenStreamCount() const { return active_streams_.size() - pushed_stream_count_; }  // of ours
    /// Asked at the last moment, since the server may change its mind about what has long been waiting.
    bool MayOpenStream() const { return OpenStreamCount() < max_concurrent_streams_; }
    void ActivateCreatedStream(SpdyStream& stream);
    void AddActiveStream(std::unique_ptr<SpdyStream> stream);
    void CloseActiveStreamEntry(ActiveStreams::iterator entry, int status);
    void DestroyStream(std::unique_ptr<SpdyStream> stream, int status);
    void LogAbandonedStream(const SpdyStream& stream, int status);
    void RecordHistograms() const;

    // The end, and whether it has come, in spdy_session_liveness.cc.
    bool IsDraining() const { return availability_ == Availability::kDraining; }
    void DrainSession(int error, const std::string& description);
    int CheckSecureAccess(const QURL& url);
    void RecordProtocolError(int detail) const;
    void SendGoAway(int error, const std::string& description);
    void SendLivenessPingIfSilent();
    void SendPing(uint64_t id, bool is_ack);
    void PlanToCheckPingStatus();
    void CheckPingStatus();
    void PostPingCheck(Duration delay);
    bool CloseOneIdleConnection() override;
    void OnPingFrame(uint64_t id, bool is_ack) override;
    void OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) override;

    // What comes, in spdy_session_read.cc.
    void PumpReadLoop(ReadState expected_state, int result);
    int DoRead();
    int DoReadComplete(int result);
    ActiveStream* FindActive(SpdyStreamId stream_id);
    void FailStream(ActiveStream& active, const std::string& description);
    void AddHeaderBytes(SpdyStream& stream) { stream.AddRawReceivedBytes(std::exchange(last_compressed_frame_len_, 0)); }
    void DeliverFirstResponseHeaders(const SpdyHeaderBlock& headers, SpdyStream& stream);
    void ApplySetting(SpdySettingsId id, uint32_t value);
    void ApplyInitialWindowSize(uint32_t size);
    void OnFramerError(SpdyFramerError error) override;
    void OnStreamError(SpdyStreamId stream_id, const std::string& description) override;
    void OnSynReplyFrame(SpdyStreamId stream_id, bool fin, const SpdyHeaderBlock& headers) override;
    void OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id, bool exclusive,
                        bool fin, const SpdyHeaderBlock& headers) override;
    void OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) override;
    void OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) override;
    void OnDataPadding(SpdyStreamId stream_id, size_t length) override;
    void OnSettingsFrameStart(bool clear_persisted) override;
    void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) override;
    void OnSettingsAckFrame() override {}
    void OnSettingsFrameEnd() override {}
    void OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) override;
    bool OnUnknownFrame(SpdyStreamId stream_id, int wire_type) override;
    void OnSendCompressedFrame(SpdyStreamId stream_id, SpdyFrameType type, size_t uncompressed_length, size_t frame_length) override;
    void OnReceiveCompressedFrame(SpdyStreamId, SpdyFrameType, size_t frame_length) override { last_compressed_frame_len_ = frame_length; }

    // What the server sends unasked, in spdy_session_push.cc.
    void OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin, bool unidirectional,
                          const SpdyHeaderBlock& headers) override;
    void OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, const SpdyHeaderBlock& headers) override;
    bool AcceptPushedStream(SpdyStreamId stream_id, SpdyStreamId associated_id, uint8_t spdy_priority, const SpdyHeaderBlock& headers);
    UnclaimedPushedStreams::iterator FindUnclaimed(const SpdyStream& stream);
    void ForgetUnclaimed(UnclaimedPushedStreams::iterator unclaimed);
    bool KeepsWithinUnclaimedLimit(const SpdyStream& stream, size_t more_data);
    void SweepUnclaimedPushedStreams();

    // What goes, in spdy_session_write.cc.
    void QueueWrite(PriorityLevel priority, SpdyQueuedWrite write);
    void QueueSessionFrame(PriorityLevel priority, SpdyFrameType type, SpdySerializedFrame frame);
    void SendRstStream(SpdyStreamId stream_id, PriorityLevel priority, SpdyRstStreamStatus status, const std::string& description);
    void MaybePostWriteLoop();
    void PumpWriteLoop(int result);
    int DoWrite();
    bool TakeNextFrame();
    void DoWriteComplete(int result);
    void ReadOnAfterWriteError(int error);
    void ForgetInFlightWrite();
    void ResumeStalledStreams();
    void DecreaseSendWindowSize(int32_t delta);
    void IncreaseSendWindowSize(int32_t delta);
    void DecreaseRecvWindowSize(int32_t delta);
    void IncreaseRecvWindowSize(int32_t delta);
    void SendWindowUpdate(SpdyStreamId stream_id, uint32_t delta, PriorityLevel priority);
    void LogWindow(NetLogEventType type, int32_t delta, int32_t window_size) const;
    void OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) override;

    const SpdySessionKey key_;
    const SpdySessionSettings settings_;
    const BoundNetLog net_log_;
    std::set<SpdySessionKey> pooling_aliases_;
    SpdySessionPool* pool_ = nullptr;
    std::unique_ptr<ClientSocketHandle> connection_;
    std::unique_ptr<BufferedSpdyFramer> framer_;
    NextProtocol protocol_;
    bool is_secure_ = false;
    int certificate_error_ = OK;  // that the connection was accepted with

    Availability availability_ = Availability::kAvailable;
    bool has_taken_requests_ = false;  // as the server says when it goes away
    int error_on_close_ = OK;

    // Streams
    SpdyStreamId stream_hi_water_mark_ = 1;  // the next id
    SpdyStreamId last_push_stream_id_ = 0;
    ActiveStreams active_streams_;
    UnclaimedPushedStreams unclaimed_pushed_streams_;
    size_t unclaimed_data_size_ = 0;                            // of all of them
    std::vector<std::unique_ptr<SpdyStream>> created_streams_;  // that wait for their turn, and have no id yet
    size_t pushed_stream_count_ = 0;                            // among the active ones
    size_t max_concurrent_streams_;                             // of ours
    TimeTicks next_push_sweep_time_;

    // Reading
    bool in_io_loop_ = false;
    ReadState read_state_ = ReadState::kRead;
    const std::shared_ptr<IOBuffer> read_buffer_;
    size_t last_compressed_frame_len_ = 0;
    TimeTicks last_read_time_;

    // Writing
    SpdyWriteQueue write_queue_;
    WriteState write_state_ = WriteState::kIdle;
    std::unique_ptr<SpdyBuffer> in_flight_write_;
    SpdyFrameType in_flight_write_frame_type_ = SpdyFrameType::DATA;
    size_t in_flight_write_frame_size_ = 0;
    WeakPtr<SpdyStream> in_flight_write_stream_;
    bool has_write_failed_ = false;

    // Flow control
    FlowControlState flow_control_state_ = FLOW_CONTROL_NONE;
    int32_t session_send_window_size_ = 0;
    int32_t session_recv_window_size_ = 0;
    int32_t session_unacked_recv_window_bytes_ = 0;  // that the peer doesn't know of yet
    int32_t stream_initial_send_window_size_;
    std::array<std::deque<SpdyStreamId>, kPriorityLevelCount> stalled_stream_queues_;

    // Pings
    int64_t pings_in_flight_ = 0;
    uint64_t next_ping_id_ = 1;
    TimeTicks last_ping_sent_time_, ping_answer_due_;
    TimeTicks all_sent_by_;  // the system takes an upload long before a slow line does, and a ping comes after it
    bool ping_check_pending_ = false;

    // Statistics
    int streams_initiated_count_ = 0, streams_pushed_count_ = 0, streams_pushed_and_claimed_count_ = 0, streams_abandoned_count_ = 0;
    int stalled_stream_count_ = 0;
    int64_t total_bytes_received_ = 0;
    bool sent_settings_ = false, received_settings_ = false;

    WeakPtrMaker<SpdySession> weak_{this};
};

}  // namespace net

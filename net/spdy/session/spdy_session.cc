/*
 * Sets up a SPDY or HTTP/2 session on a connected socket, decides which hosts may share it, and
 * owns its streams from creation to close. InitializeWithSocket has to follow construction: it
 * settles the protocol, on which window sizes, framer and first frames depend, and posts the start
 * of the read loop. A stream waits in created_streams_ without an id, moves to active_streams_
 * when its first frame leaves, and ends in DestroyStream, while callers hold just weak pointers to
 * it. Counters gathered on the way go into histograms when the session is destroyed.
 */
#include "net/spdy/session/spdy_session.h"

#include <algorithm>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/http_messages.h"
#include "net/spdy/session/spdy_session_pool.h"
#include "net/ssl/cipher_suites.h"
#include "net/ssl/ssl_client_socket.h"
#include "net/ssl/ssl_connection_status.h"

namespace net {

namespace {

constexpr int kReadBufferSize = 8192;
// Stands in when the settings give 0 for the limit.
constexpr size_t kInitialMaxConcurrentStreams = 100;
// Announced to the server in SETTINGS, where it limits the streams that the server may open, which
// are the pushed ones.
constexpr uint32_t kMaxConcurrentPushedStreams = 1000;
constexpr std::string_view kHttp2ConnectionPreface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

// Compares by position, so the HTTP/2 drafts and the final version must stay together in the
// enumeration.
constexpr bool SpeaksHttp2(NextProtocol protocol) { return protocol >= kProtocolHTTP2Draft14 && protocol <= kProtocolHTTP2; }
/// Of a stream, and of the session as a whole, until somebody says otherwise.
constexpr int32_t DefaultWindowSize(NextProtocol protocol) { return protocol < kProtocolHTTP2Draft14 ? 65536 : 65535; }

const HistogramSite kProtocolVersion = HistogramSite::Enumeration("Net.SpdyVersion2", 8);
const HistogramSite kStreamsPerSession = HistogramSite::Counts("Net.SpdyStreamsPerSession", 0, 300, 50);
const HistogramSite kStreamsPushed = HistogramSite::Counts("Net.SpdyStreamsPushedPerSession", 0, 300, 50);
const HistogramSite kStreamsPushedAndClaimed = HistogramSite::Counts("Net.SpdyStreamsPushedAndClaimedPerSession", 0, 300, 50);
const HistogramSite kStreamsAbandoned = HistogramSite::Counts("Net.SpdyStreamsAbandonedPerSession", 0, 300, 50);
const HistogramSite kStreamStalls = HistogramSite::Counts("Net.SpdyStreamStallsPerSession", 0, 300, 50);
const HistogramSite kSettingsSent = HistogramSite::Enumeration("Net.SpdySettingsSent", 2);
const HistogramSite kSettingsReceived = HistogramSite::Enumeration("Net.SpdySettingsReceived", 2);
const HistogramSite kSessionsWithStalls = HistogramSite::Enumeration("Net.SpdySessionsWithStalls", 2);
const HistogramSite kSettingsCwndSent = HistogramSite::Counts("Net.SpdySettingsCwndSent", 1, 200, 100);
const HistogramSite kSettingsRTT = HistogramSite::Counts("Net.SpdySettingsRTT", 1, 1200, 100);
const HistogramSite kSettingsRetransRate = HistogramSite::Counts("Net.SpdySettingsRetransRate", 1, 100, 50);
// The thresholds overlap on purpose: a session that received 30000 bytes is counted in the first
// three rows, above -1, 10240 and 25600, but not above 51200. The -1 lets a session with no bytes
// at all count too.
const struct {
    int64_t received_more_than;
    HistogramSite site;
} kSettingsCwnd[] = {
    {-1, HistogramSite::Counts("Net.SpdySettingsCwnd", 1, 200, 100)},
    {10 << 10, HistogramSite::Counts("Net.SpdySettingsCwnd10K", 1, 200, 100)},
    {25 << 10, HistogramSite::Counts("Net.SpdySettingsCwnd25K", 1, 200, 100)},
    {50 << 10, HistogramSite::Counts("Net.SpdySettingsCwnd50K", 1, 200, 100)},
    {100 << 10, HistogramSite::Counts("Net.SpdySettingsCwnd100K", 1, 200, 100)},
};
const HistogramSite kSocketConnected = HistogramSite::Boolean("Net.SpdySession.CreateStreamWithSocketConnected");
const HistogramSite kPriorityCount = HistogramSite::Counts("Net.SpdyPriorityCount", 0, 10, 11);
const HistogramSite kNoPeerAddress = HistogramSite::Boolean("Net.SpdySessionSocketNotConnectedGetPeerAddress");
const HistogramSite kNoLocalAddress = HistogramSite::Boolean("Net.SpdySessionSocketNotConnectedGetLocalAddress");

}  // namespace

// ---- From the first frame to the last

SpdySession::SpdySession(SpdySessionKey key, const SpdySessionSettings& settings, NetLog* net_log)
    : key_(std::move(key)),
      settings_(settings),
      net_log_(BoundNetLog::Create(net_log, NetLogSourceType::HTTP2_SESSION)),
      protocol_(settings.default_protocol),
      max_concurrent_streams_(settings.initial_max_concurrent_streams ? settings.initial_max_concurrent_streams
                                                                      : kInitialMaxConcurrentStreams),
      read_buffer_(std::make_shared<IOBuffer>(size_t(kReadBufferSize))),
      last_read_time_(settings.time_source()),
      stream_initial_send_window_size_(DefaultWindowSize(protocol_)) {
    // Pushes can't have outlived their time before one full lifetime has passed, so the first
    // sweep is due then.
    next_push_sweep_time_ = last_read_time_ + kUnclaimedPushLifetime;
    net_log_.LogBeginWithParameters(NetLogEventType::HTTP2_SESSION, [this](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("host", key_.host_port_pair.Text());
        parameters.Set("proxy", key_.proxy.AsPacItem());
        return parameters;
    });
}

SpdySession::~SpdySession() {
    // The loop would go on with members of a destroyed session.
    Check(!in_io_loop_, "!in_io_loop_");
    connection_->socket()->Disconnect();  // nobody else may use it
    RecordHistograms();
    net_log_.LogEnd(NetLogEventType::HTTP2_SESSION);
}

// Runs once, from the destructor, so the counters are final. The last part needs settings from the
// server and a property store that still exists.
void SpdySession::RecordHistograms() const {
    kStreamsPerSession.Add(streams_initiated_count_);
    kStreamsPushed.Add(streams_pushed_count_);
    kStreamsPushedAndClaimed.Add(streams_pushed_and_claimed_count_);
    kStreamsAbandoned.Add(streams_abandoned_count_);
    kStreamStalls.Add(stalled_stream_count_);
    kSettingsSent.Add(sent_settings_);
    kSettingsReceived.Add(received_settings_);
    kSessionsWithStalls.Add(stalled_stream_count_ > 0);
    const auto properties = settings_.http_server_properties.lock();
    if (!received_settings_ || !properties) return;
    for (const auto& [id, value] : properties->FindSpdySettings(key_.host_port_pair)) {
        if (id == SpdySettingsId::ROUND_TRIP_TIME) kSettingsRTT.Add(value);
        if (id == SpdySettingsId::DOWNLOAD_RETRANS_RATE) kSettingsRetransRate.Add(value);
        // What follows is for the congestion window alone; the two ids above are done by now.
        if (id != SpdySettingsId::CURRENT_CWND) continue;
        for (const auto& one : kSettingsCwnd)
            if (total_bytes_received_ > one.received_more_than) one.site.Add(value);
    }
}

void SpdySession::InitializeWithSocket(std::unique_ptr<ClientSocketHandle> connection, SpdySessionPool* pool, bool is_secure,
                                       int certificate_error) {
    // To be called once, outside the IO loop. Methods further down use connection_ and framer_
    // without asking whether they are set.
    Check(!connection_ && !in_io_loop_, "!connection_ && !in_io_loop_");
    connection_ = std::move(connection);
    pool_ = pool;
    is_secure_ = is_secure;
    certificate_error_ = certificate_error;

    const NextProtocol negotiated = connection_->socket()->GetNegotiatedProtocol();
    // If the socket negotiated nothing, the default protocol from the settings stays in force.
    if (negotiated != kProtocolUnknown) protocol_ = negotiated;
    // Worked out again because the constructor had just the default protocol to go by: 65536 for
    // SPDY becomes 65535 if HTTP/2 was negotiated.
    stream_initial_send_window_size_ = DefaultWindowSize(protocol_);
    // SPDY 3.1 and whatever ranks above it limit both each stream and the session as a whole; SPDY
    // 3 limits streams alone. Earlier protocols leave the flow control state untouched.
    if (protocol_ >= kProtocolSPDY31) {
        flow_control_state_ = FLOW_CONTROL_STREAM_AND_SESSION;
        session_send_window_size_ = session_recv_window_size_ = DefaultWindowSize(protocol_);
    } else if (protocol_ == kProtocolSPDY3) {
        flow_control_state_ = FLOW_CONTROL_STREAM;
    }

    // Can't be made earlier, since the frame format follows from the protocol settled above.
    framer_ = std::make_unique<BufferedSpdyFramer>(SpdyVersionForNextProtocol(protocol_), settings_.enable_compression);
    framer_->set_visitor(this);
    framer_->set_debug_visitor(this);
    // Counts from SPDY 2, which lands in bucket 0.
    kProtocolVersion.Add(protocol_ - kProtocolSPDY2);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_INITIALIZED, [this](NetLogDetailLevel) {
        DictValue parameters;
        const NetLogSource& source = connection_->socket()->GetNetLog().source();
        if (source.IsValid()) source.AddToParameters(parameters);
        parameters.Set("protocol", NextProtocolName(protocol_));
        return parameters;
    });

    connection_->AddHigherLayeredPool(this);
    if (settings_.send_initial_frames) SendInitialFrames();
    // Posted, so that the caller can finish its own setup before anything read from the socket
    // reaches it. The weak pointer drops the task if the session is gone by then.
    GetCurrentThreadTaskRunner()->PostTask(GetWeakPtr().Bind([this] { PumpReadLoop(ReadState::kRead, OK); }));
}

void SpdySession::SendInitialFrames() {
    // HTTP/2 wants these bytes first on the connection. They are queued ahead of the SETTINGS and
    // at the same priority, so nothing should be queued before them.
    if (SpeaksHttp2(protocol_)) QueueSessionFrame(HIGHEST, SpdyFrameType::SETTINGS, SpdySerializedFrame(kHttp2ConnectionPreface));
    SpdySettingsMap settings;
    settings[SpdySettingsId::MAX_CONCURRENT_STREAMS] = {0, kMaxConcurrentPushedStreams};
    // The window is mentioned only where the protocol has stream flow control and the value
    // differs from what the server assumes anyway.
    if (flow_control_state_ >= FLOW_CONTROL_STREAM && settings_.stream_max_recv_window_size != DefaultWindowSize(protocol_))
        settings[SpdySettingsId::INITIAL_WINDOW_SIZE] = {0, uint32_t(settings_.stream_max_recv_window_size)};
    SendSettings(settings);
    // INITIAL_WINDOW_SIZE applies to streams, so the session's window is raised separately, by the
    // difference: from 65535 to a maximum of 10485760 that is 10420225. A smaller maximum changes
    // nothing here.
    if (flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION && settings_.session_max_recv_window_size > session_recv_window_size_)
        IncreaseRecvWindowSize(settings_.session_max_recv_window_size - session_recv_window_size_);

    const auto properties = settings_.http_server_properties.lock();
    // Echoing a server's stored settings belongs to SPDY; HTTP/2 has no persisted settings.
    if (SpeaksHttp2(protocol_) || !properties) return;
    const SpdySettingsForServer persisted = properties->FindSpdySettings(key_.host_port_pair);
    if (persisted.empty()) return;
    const auto cwnd = persisted.find(SpdySettingsId::CURRENT_CWND);
    // Records 0 if settings were stored but the window wasn't among them.
    kSettingsCwndSent.Add(cwnd == persisted.end() ? 0 : cwnd->second);
    settings.clear();
    for (const auto& [id, value] : persisted) {
        // Takes effect at once, before the server has said anything on this connection. The flag
        // in the next line tells the server that these are values it asked to have kept.
        ApplySetting(id, value);
        settings[id] = {SETTINGS_FLAG_PERSISTED, value};
    }
    SendSettings(settings);
}

void SpdySession::SendSettings(const SpdySettingsMap& settings) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_SEND_SETTINGS, [&](NetLogDetailLevel) {
        ArrayValue lines;
        for (const auto& [id, setting] : settings)
            lines.push_back("[id:" + std::to_string(SpdyProtocol::SerializeSettingId(GetProtocolVersion(), id)) +
                            " flags:" + std::to_string(setting.flags) + " value:" + std::to_string(setting.value) + "]");
        DictValue parameters;
        parameters.Set("settings", std::move(lines));
        return parameters;
    });
    // Read again by the histograms and by DescribeAsValue.
    sent_settings_ = true;
    QueueSessionFrame(HIGHEST, SpdyFrameType::SETTINGS, framer_->CreateSettings(settings));
}

// ---- Whom it may serve, and what is known of it

bool SpdySession::CanServeDomain(const std::string& host) const {
    if (!settings_.verify_domain_authentication) return true;
    // Comes before the certificate is looked at: a session on its way out takes no new host,
    // whatever its certificate covers.
    if (IsDraining()) return false;
    SSLInfo info;
    // Without SSL information there is no certificate to compare, and the answer is yes.
    return !GetSSLInfo(info) || CanPoolForHost(settings_.transport_security_state, info, key_.host_port_pair.host, host);
}

bool SpdySession::CanPoolForHost(PublicKeyPins* transport_security_state, const SSLInfo& info, const std::string& old_host,
                                 const std::string& new_host) {
    // The low 16 bits hold the errors, and the bits above them are remarks: 0x10000 passes this
    // test, 0x10001 doesn't.
    constexpr CertStatus kAllErrors = 0xFFFF;
    // A client certificate was shown to one host for its own purposes, so the connection isn't
    // shared with another.
    if ((info.cert_status & kAllErrors) || info.client_cert_sent) return false;
    // Falls back to the host itself where there is no registrable domain, as with an IP address,
    // so that such hosts match only themselves.
    const auto domain_of = [](const std::string& host) {
        const std::string domain = GetRegistrableDomainOfHost(host, PrivateRegistryFilter::kInclude);
        return domain.empty() ? host : domain;
    };
    // A channel ID belongs to a registrable domain: a.example.com and b.example.com may share the
    // connection, example.org may not.
    if (info.channel_id_sent && domain_of(old_host) != domain_of(new_host)) return false;
    bool common_name_fallback_used = false;
    if (!info.cert || !info.cert->MatchesHost(new_host, common_name_fallback_used)) return false;
    std::string failure_log;
    // Pins are those of the new host, since the old one's were no concern of this certificate
    // check. Without a security state they are skipped.
    return !transport_security_state ||
           transport_security_state->VerifyPublicKeyPins(new_host, info.is_issued_by_known_root, info.public_key_hashes, failure_log);
}

bool SpdySession::MeetsHttp2TransportSecurity() const {
    // The demands come from HTTP/2, so SPDY and unencrypted sessions pass. For HTTP/2 over TLS,
    // missing SSL information counts as a failure.
    if (!is_secure_ || GetProtocolVersion() < HTTP2) return true;
    SSLInfo info;
    return GetSSLInfo(info) && VersionOfConnectionStatus(info.connection_status) >= kTLS12 &&
           IsStrongCipherSuite(CipherSuiteOfConnectionStatus(info.connection_status));
}

bool SpdySession::IsReused() const { return framer_->frames_received() > 0 || WasIdleBefore(); }

bool SpdySession::GetLoadTimingInfo(SpdyStreamId stream_id, LoadTimingInfo& info) const {
    // Stream 1 is the first that a client opens, and it alone is charged with the time to connect.
    // Any other id, including the 0 of a stream not yet activated, is reported as using an
    // existing connection.
    return connection_->FillLoadTimingInfo(stream_id != 1, info);
}

int SpdySession::GetPeerAddress(IPAndPort& address) const {
    const int result = connection_->socket()->GetPeerAddress(address);
    kNoPeerAddress.Add(result == ERR_SOCKET_NOT_CONNECTED);
    return result;
}

int SpdySession::GetLocalAddress(IPAndPort& address) const {
    const int result = connection_->socket()->GetLocalAddress(address);
    kNoLocalAddress.Add(result == ERR_SOCKET_NOT_CONNECTED);
    return result;
}

DictValue SpdySession::DescribeAsValue() const {
    DictValue info;
    info.Set("source_id", int32_t(net_log_.source().id));
    info.Set("host_port_pair", key_.host_port_pair.Text());
    ArrayValue aliases;
    for (const SpdySessionKey& alias : pooling_aliases_) aliases.push_back(alias.host_port_pair.Text());
    if (!aliases.empty()) info.Set("aliases", std::move(aliases));
    info.Set("proxy", key_.proxy.AsPacItem());
    info.Set("active_streams", int32_t(active_streams_.size()));
    info.Set("unclaimed_pushed_streams", int32_t(unclaimed_pushed_streams_.size()));
    info.Set("is_secure", is_secure_);
    // Asks the socket, not protocol_: if nothing was negotiated, this shows so, although the
    // session runs on its default protocol.
    info.Set("protocol_negotiated", NextProtocolName(connection_->socket()->GetNegotiatedProtocol()));
    info.Set("error", error_on_close_);
    info.Set("max_concurrent_streams", int32_t(max_concurrent_streams_));
    info.Set("streams_initiated_count", streams_initiated_count_);
    info.Set("streams_pushed_count", streams_pushed_count_);
    info.Set("streams_pushed_and_claimed_count", streams_pushed_and_claimed_count_);
    info.Set("streams_abandoned_count", streams_abandoned_count_);
    info.Set("frames_received", framer_->frames_received());
    info.Set("sent_settings", sent_settings_);
    info.Set("received_settings", received_settings_);
    info.Set("send_window_size", session_send_window_size_);
    info.Set("recv_window_size", session_recv_window_size_);
    info.Set("unacked_recv_window_bytes", session_unacked_recv_window_bytes_);
    return info;
}

// ---- The streams

int SpdySession::CreateStream(SpdyStreamType type, const QURL& url, PriorityLevel priority, const BoundNetLog& net_log,
                              WeakPtr<SpdyStream>& stream) {
    if (!IsAvailable()) return ERR_SPDY_SERVER_REFUSED_STREAM;  // another connection will take it
    if (const int result = CheckSecureAccess(url); result != OK) return result;
    const bool is_connected = connection_->socket()->IsConnected();
    kSocketConnected.Add(is_connected);
    if (!is_connected) {
        // The closed socket was noticed just now. Draining takes the session out of use, and the
        // caller gets the same error as for an unavailable session.
        DrainSession(ERR_CONNECTION_CLOSED, "Tried to create SPDY stream for a closed socket connection.");
        return ERR_SPDY_SERVER_REFUSED_STREAM;
    }
    // Being at the limit doesn't refuse the stream, it is just counted as stalled. With a limit of
    // 100, 98 open and 2 created streams make the next one count.
    if (OpenStreamCount() + created_streams_.size() >= max_concurrent_streams_) {
        ++stalled_stream_count_;
        net_log_.LogEvent(NetLogEventType::HTTP2_SESSION_STALLED_MAX_STREAMS);
    }
    // The session owns the stream; the caller gets a weak pointer, which goes dead when the stream
    // is destroyed. The send window is the initial one known at this moment.
    created_streams_.push_back(std::make_unique<SpdyStream>(type, GetWeakPtr(), url, priority, stream_initial_send_window_size_,
                                                            settings_.stream_max_recv_window_size, net_log));
    stream = created_streams_.back()->GetWeakPtr();
    kPriorityCount.Add(priority);
    return OK;
}

/// Ids have to rise on the wire, so a stream gets its own only when its first frame leaves.
void SpdySession::ActivateCreatedStream(SpdyStream& stream) {
    const auto place =
        std::find_if(created_streams_.begin(), created_streams_.end(), [&](const auto& created) { return created.get() == &stream; });
    // An id of 0 means that the stream hasn't been activated, which may happen once.
    Check(place != created_streams_.end() && stream.stream_id() == 0, "created_streams_ has the stream");
    Check(stream_hi_water_mark_ <= kLastStreamId, "stream_hi_water_mark_ <= kLastStreamId");
    // Moved out before the erase, which would otherwise destroy the stream.
    std::unique_ptr<SpdyStream> owned = std::move(*place);
    created_streams_.erase(place);
    owned->set_stream_id(stream_hi_water_mark_);
    // Steps by two because a client's ids are odd and the even ones belong to the server: after 5
    // comes 7.
    stream_hi_water_mark_ += 2;
    AddActiveStream(std::move(owned));
    if (stream_hi_water_mark_ <= kLastStreamId) return;
    // The stream just activated keeps its id, but there is none for a next one, so those that
    // still wait are refused instead of waiting in vain.
    MarkGoingAway();  // out of ids
    AbandonStreamsAfter(kLastStreamId, ERR_SPDY_SERVER_REFUSED_STREAM);
}

void SpdySession::AddActiveStream(std::unique_ptr<SpdyStream> stream) {
    // Id and type are read before the stream is moved into the map.
    const SpdyStreamId id = stream->stream_id();
    // The server opens a pushed stream itself, so no reply to a request of ours is outstanding.
    const bool waits = stream->type() != SPDY_PUSH_STREAM;
    Check(active_streams_.emplace(id, ActiveStream{std::move(stream), waits}).second, "active_streams_ doesn't have the id");
}

SpdySerializedFrame SpdySession::CreateSynStreamFrame(SpdyStreamId stream_id, PriorityLevel priority, uint8_t flags,
                                                      const SpdyHeaderBlock& headers) {
    // The id goes into the frame, so ActivateCreatedStream has to come first.
    Check(IsStreamActive(stream_id), "IsStreamActive(stream_id)");
    SendLivenessPingIfSilent();
    ++streams_initiated_count_;
    const bool is_http2 = GetProtocolVersion() >= HTTP2;
    const uint8_t spdy_priority = SpdyPriorityFromPriorityLevel(priority);
    net_log_.LogEventWithParameters(is_http2 ? NetLogEventType::HTTP2_SESSION_SEND_HEADERS : NetLogEventType::HTTP2_SESSION_SYN_STREAM,
                                    [&](NetLogDetailLevel level) {
                                        DictValue parameters;
                                        parameters.Set("headers", DescribeSpdyHeaders(headers, level));
                                        parameters.Set("fin", bool(flags & FLAG_FIN));
                                        parameters.Set("unidirectional", bool(flags & FLAG_UNIDIRECTIONAL));
                                        parameters.Set("priority", int32_t(spdy_priority));
                                        parameters.Set("stream_id", int32_t(stream_id));
                                        return parameters;
                                    });
    // Sets what the two record types have in common; priority and the SPDY flag differ and follow
    // below.
    const auto fill = [&](SpdyHeaderBlockRecord& record) {
        record.stream_id = stream_id;
        record.fin = flags & FLAG_FIN;
        record.header_block = headers;
    };
    // HTTP/2 has no SYN_STREAM and opens a stream with HEADERS. Priority is optional there and has
    // to be switched on, and a unidirectional flag would show up in the log but not in the frame.
    if (is_http2) {
        SpdyHeadersRecord record;
        fill(record);
        record.has_priority = true;
        record.priority = spdy_priority;
        return framer_->framer().SerializeHeaders(record);
    }
    SpdySynStreamRecord record;
    fill(record);
    record.priority = spdy_priority;
    record.unidirectional = flags & FLAG_UNIDIRECTIONAL;
    return framer_->framer().SerializeSynStream(record);
}

void SpdySession::CloseActiveStream(SpdyStreamId stream_id, int status) {
    const auto entry = active_streams_.find(stream_id);
    // An unknown id is ignored, as the stream may have been closed in the meantime.
    if (entry != active_streams_.end()) CloseActiveStreamEntry(entry, status);
}

void SpdySession::CloseActiveStreamEntry(ActiveStreams::iterator entry, int status) {
    // Out of the map before anybody is told, so that code run by OnClose no longer finds the
    // stream under its id. The iterator is dead after the erase.
    std::unique_ptr<SpdyStream> stream = std::move(entry->second.stream);
    active_streams_.erase(entry);
    if (stream->type() == SPDY_PUSH_STREAM) {
        // Has to happen while the stream still exists, because the entry is looked up through it.
        // A claimed push has none, but it counts as pushed until it closes.
        if (const auto unclaimed = FindUnclaimed(*stream); unclaimed != unclaimed_pushed_streams_.end()) ForgetUnclaimed(unclaimed);
        --pushed_stream_count_;
    }
    DestroyStream(std::move(stream), status);
    // This may have been the last stream that a departing session was waiting for.
    FinishGoingAwayIfIdle();
    // Others are short of a socket, and with one stream less the session may have become idle
    // enough to give up its own.
    if (connection_->IsPoolStalled()) CloseOneIdleConnection();
}

void SpdySession::CloseCreatedStream(const WeakPtr<SpdyStream>& stream, int status) {
    const auto place =
        std::find_if(created_streams_.begin(), created_streams_.end(), [&](const auto& created) { return created.get() == stream.get(); });
    // A dead weak pointer yields null, which matches no entry, so closing twice does nothing.
    if (place == created_streams_.end()) return;
    std::unique_ptr<SpdyStream> owned = std::move(*place);
    created_streams_.erase(place);
    DestroyStream(std::move(owned), status);
}

void SpdySession::ResetStream(SpdyStreamId stream_id, SpdyRstStreamStatus status, const std::string& description) {
    const auto entry = active_streams_.find(stream_id);
    if (entry == active_streams_.end()) return;
    // Sent first, while the stream can still tell its priority. The iterator is used again
    // afterwards, so SendRstStream must not remove the stream. Whatever the reset status, the
    // delegate hears ERR_SPDY_PROTOCOL_ERROR.
    SendRstStream(stream_id, entry->second.stream->priority(), status, description);
    CloseActiveStreamEntry(entry, ERR_SPDY_PROTOCOL_ERROR);
}

void SpdySession::DestroyStream(std::unique_ptr<SpdyStream> stream, int status) {
    if (in_flight_write_stream_.get() == stream.get()) in_flight_write_stream_ = {};  // its frame is written to the end all the same
    // Frames not yet begun go before OnClose, so that nothing left in the queue refers to a stream
    // about to be destroyed.
    write_queue_.DropStreamWrites(*stream);
    stream->OnClose(status);
    // Destroyed here rather than at the end of the function, so that it is gone before the write
    // loop is considered.
    stream = nullptr;
    if (IsAvailable()) MaybePostWriteLoop();  // the next one may have its turn
}

void SpdySession::LogAbandonedStream(const SpdyStream& stream, int status) {
    // A stream closed before activation appears with id 0. The URL goes in without user name,
    // password and fragment, which don't belong in a log.
    stream.LogStreamError(
        status, "ABANDONED (stream_id=" + std::to_string(stream.stream_id()) + "): " + stream.url().SpecWithoutCredentialsAndRef());
}

}  // namespace net

#include "net/quic/client/client_session.h"

#include "net/base/socket_traffic_counter.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/spdy_session.h"

namespace net {
namespace {

constexpr size_t kIPv6HeaderExcess = 20;  // over that of IPv4

enum Location { kDestructor, kAddObserver, kTryCreateStream, kCreateOutgoingStream, kNotifyFactoryLater, kNotifyFactory };
const HistogramSite kUnexpectedOpenStreams = HistogramSite::Enumeration("Net.QuicSession.UnexpectedOpenStreams", 6);
const HistogramSite kUnexpectedObservers = HistogramSite::Enumeration("Net.QuicSession.UnexpectedObservers", 6);
const HistogramSite kUnexpectedNotGoingAway = HistogramSite::Enumeration("Net.QuicSession.UnexpectedNotGoingAway", 6);

enum HandshakeState { kStarted, kEncryptionEstablished, kHandshakeConfirmed, kFailed };
const HistogramSite kHandshakeState = HistogramSite::Enumeration("Net.QuicHandshakeState", 4);
enum HandshakeFailureReason { kFailureUnknown, kFailureBlackHole, kFailurePublicReset };
const HistogramSite kHandshakeFailureReason = HistogramSite::Enumeration("Net.QuicSession.ConnectionClose.HandshakeNotConfirmed.Reason", 3);
const HistogramSite kUnknownFailure = HistogramSite::Sparse("Net.QuicSession.ConnectionClose.HandshakeFailureUnknown.QuicError");
const HistogramSite kBlackHoleFailure = HistogramSite::Sparse("Net.QuicSession.ConnectionClose.HandshakeFailureBlackHole.QuicError");

const HistogramSite kConfirmedTime = HistogramSite::Times("Net.QuicSession.HandshakeConfirmedTime");
const HistogramSite kConfirmedTimeAfterWait = HistogramSite::Times("Net.QuicServerInfo.WaitForDataReady.HandshakeConfirmedTime");
const HistogramSite kConfirmedTimeAfterDns = HistogramSite::Times("Net.QuicSession.HostResolution.HandshakeConfirmedTime");

const HistogramSite kOpenStreams = HistogramSite::Counts("Net.QuicSession.NumOpenStreams");
const HistogramSite kTooManyOpenStreams = HistogramSite::Boolean("Net.QuicSession.TooManyOpenStreams");
const HistogramSite kTotalStreams = HistogramSite::Counts("Net.QuicSession.NumTotalStreams");
const HistogramSite kFramesInPacket = HistogramSite::Counts("Net.QuicNumStreamFramesInPacket");
const HistogramSite kFramesPerStreamInPacket = HistogramSite::Counts("Net.QuicNumStreamFramesPerStreamInPacket");

const HistogramSite kServerCloseCode = HistogramSite::Sparse("Net.QuicSession.ConnectionCloseErrorCodeServer");
const HistogramSite kClientCloseCode = HistogramSite::Sparse("Net.QuicSession.ConnectionCloseErrorCodeClient");
const HistogramSite kOpenStreamsAtTimeout = HistogramSite::Counts("Net.QuicSession.ConnectionClose.NumOpenStreams.TimedOut");
const HistogramSite kTimeoutUnackedPackets = HistogramSite::Boolean("Net.QuicSession.TimedOutWithOpenStreams.HasUnackedPackets");
const HistogramSite kTimeoutRtoCount = HistogramSite::Counts("Net.QuicSession.TimedOutWithOpenStreams.ConsecutiveRTOCount");
const HistogramSite kTimeoutTlpCount = HistogramSite::Counts("Net.QuicSession.TimedOutWithOpenStreams.ConsecutiveTLPCount");
const HistogramSite kSilenceWithUnackedPackets =
    HistogramSite::Times("Net.QuicSession.LocallyTimedOutWithOpenStreams.TimeSinceLastReceived.UnackedPackets");
const HistogramSite kSilenceWithoutUnackedPackets =
    HistogramSite::Times("Net.QuicSession.LocallyTimedOutWithOpenStreams.TimeSinceLastReceived.NoUnackedPackets");
const HistogramSite kOpenStreamsAtHandshakeTimeout =
    HistogramSite::Counts("Net.QuicSession.ConnectionClose.NumOpenStreams.HandshakeTimedOut");
const HistogramSite kTotalStreamsAtHandshakeTimeout =
    HistogramSite::Counts("Net.QuicSession.ConnectionClose.NumTotalStreams.HandshakeTimedOut");
const HistogramSite kVersion = HistogramSite::Sparse("Net.QuicSession.QuicVersion");
const HistogramSite kCloseOnError = HistogramSite::Sparse("Net.QuicSession.CloseSessionOnError");
const HistogramSite kReadError = HistogramSite::Sparse("Net.QuicSession.ReadError");

const HistogramSite kSentClientHellos = HistogramSite::Counts("Net.QuicNumSentClientHellos");
// Hellos beyond the first, [0] for servers without TLS' safety, [1] with it.
HistogramSite ConnectHistogram(const char* name) { return HistogramSite::Counts(name, 0, 3, 4); }
const HistogramSite kSelectPort[] = {ConnectHistogram("Net.QuicSession.ConnectSelectPortForHTTP"),
                                     ConnectHistogram("Net.QuicSession.ConnectSelectPortForHTTPS")};
const HistogramSite kRandomPort[] = {ConnectHistogram("Net.QuicSession.ConnectRandomPortForHTTP"),
                                     ConnectHistogram("Net.QuicSession.ConnectRandomPortForHTTPS")};
const HistogramSite kRandomPortRequiringConfirmation[] = {
    ConnectHistogram("Net.QuicSession.ConnectRandomPortRequiringConfirmationForHTTP"),
    ConnectHistogram("Net.QuicSession.ConnectRandomPortRequiringConfirmationForHTTPS")};
const HistogramSite kWaitToRtt = HistogramSite::Counts("Net.QuicServerInfo.WaitForDataReadyToRtt", 0, 1000, 50);
const HistogramSite kMaxReorderingTime = HistogramSite::Counts("Net.QuicSession.MaxReorderingTime", 0, 100, 50);
const HistogramSite kMaxReorderingTimeLongRtt = HistogramSite::Counts("Net.QuicSession.MaxReorderingTimeLongRtt", 0, 100, 50);
const HistogramSite kMaxReordering = HistogramSite::Counts("Net.QuicSession.MaxReordering");

}  // namespace

// ---- Requests for streams

int QuicSessionStreamRequest::StartRequest(WeakPtr<QuicHttpClientSession> session, QuicClientDataStream** stream,
                                           CompletionCallback callback) {
    session_ = std::move(session);
    stream_ = stream;
    const int result = session_->TryCreateStream(this, stream);
    if (result == ERR_IO_PENDING) callback_ = std::move(callback);
    return result;
}

void QuicSessionStreamRequest::CancelRequest() {
    if (session_) session_->stream_requests_.remove(this);
    session_ = {};
    callback_ = nullptr;
}

void QuicSessionStreamRequest::OnRequestComplete(int result, QuicClientDataStream* stream) {
    session_ = {};
    *stream_ = stream;
    std::exchange(callback_, nullptr)(result);
}

// ---- Its life

QuicHttpClientSession::QuicHttpClientSession(std::unique_ptr<QuicConnection> connection, std::unique_ptr<ConnectedDatagramSocket> socket,
                                             QuicClientSessionOwner* owner, const QuicConfig& config, Parameters parameters)
    : QuicClientSessionBase(std::move(connection), config),
      server_(parameters.server),
      cert_verify_flags_(parameters.cert_verify_flags),
      accounts_server_(parameters.first_party_domain.empty() ? HostPortPair()
                                                             : HostPortPair{"accounts." + parameters.first_party_domain, 443}),
      net_log_(BoundNetLog::Create(parameters.net_log, NetLogSourceType::QUIC_SESSION)),
      owner_(owner),
      socket_(std::move(socket)),
      transport_security_state_(parameters.transport_security_state),
      server_info_(std::move(parameters.server_info)),
      crypto_stream_(std::make_unique<QuicCryptoClientStream>(server_, this, ProofVerifyContext{cert_verify_flags_, net_log_},
                                                              parameters.crypto_config)),
      logger_(std::make_unique<QuicConnectionLogger>(this, std::move(parameters.connection_description), net_log_)),
      packet_reader_(socket_.get(), this),
      dns_resolution_end_time_(parameters.dns_resolution_end_time) {
    this->connection().set_debug_visitor(logger_.get());
    this->connection().set_frame_added_observer(logger_.get());
    net_log_.LogBeginWithParameters(NetLogEventType::QUIC_SESSION, [this](NetLogDetailLevel) {
        DictValue values;
        values.Set("host", server_.host_port_pair.host);
        values.Set("port", int32_t(server_.host_port_pair.port));
        values.Set("is_https", server_.is_secure);
        values.Set("privacy_mode", server_.privacy_mode == PrivacyMode::kEnabled);
        values.Set("require_confirmation", require_confirmation_);
        values.Set("cert_verify_flags", int32_t(cert_verify_flags_));
        return values;
    });
    if (IPAndPort local; socket_->GetLocalAddress(local) == OK && local.Family() == FAMILY_IPV6)
        this->connection().SetMaxPacketLength(this->connection().MaxPacketLength() - kIPv6HeaderExcess);
}

void QuicHttpClientSession::Initialize() {
    AddStaticStream(crypto_stream_.get());
    QuicClientSessionBase::Initialize();
}

QuicHttpClientSession::~QuicHttpClientSession() { End(); }

void QuicHttpClientSession::End() {
    if (std::exchange(has_ended_, true)) return;
    RecordConnectStatistics();
    owner_ = nullptr;
    if (!dynamic_streams().empty()) kUnexpectedOpenStreams.Add(kDestructor);
    if (!observers_.empty()) kUnexpectedObservers.Add(kDestructor);
    if (!std::exchange(going_away_, true)) kUnexpectedNotGoingAway.Add(kDestructor);
    CloseAllStreams(ERR_UNEXPECTED);
    CloseAllObservers(ERR_UNEXPECTED);
    FailStreamRequests(ERR_ABORTED);
    if (connection().connected()) connection().CloseConnection(QUIC_INTERNAL_ERROR, false);
    if (IsEncryptionEstablished()) kHandshakeState.Add(kEncryptionEstablished);
    kHandshakeState.Add(IsCryptoHandshakeConfirmed() ? kHandshakeConfirmed : kFailed);
    kTotalStreams.Add(stream_count_);
    kSentClientHellos.Add(crypto_stream_->client_hellos_sent());

    connection().set_debug_visitor(nullptr);
    connection().set_frame_added_observer(nullptr);
    logger_ = nullptr;
    net_log_.LogEnd(NetLogEventType::QUIC_SESSION);
    net_log_ = {};
    socket_ = nullptr;
    weak_.InvalidateWeakPtrs();
}

void QuicHttpClientSession::RecordConnectStatistics() {
    if (!IsCryptoHandshakeConfirmed() || !owner_ || crypto_stream_->client_hellos_sent() == 0) return;
    SSLInfo info;
    const bool is_secure = GetSSLInfo(info) && info.is_valid();
    const int64_t extra_hellos = crypto_stream_->client_hellos_sent() - 1;
    if (owner_->ChoosesPorts()) {
        kSelectPort[is_secure].Add(extra_hellos);
    } else {
        kRandomPort[is_secure].Add(extra_hellos);
        if (require_confirmation_) kRandomPortRequiringConfirmation[is_secure].Add(extra_hellos);
    }

    const QuicConnectionCounters& counters = connection().GetCounters();
    if (server_info_ && counters.min_rtt_us >= 1 && !server_info_->wait_for_data_start_time().IsNull() &&
        !server_info_->wait_for_data_end_time().IsNull()) {
        const Duration wait = server_info_->wait_for_data_end_time() - server_info_->wait_for_data_start_time();
        kWaitToRtt.Add(100 * wait.InMicroseconds() / counters.min_rtt_us);
    }
    if (counters.max_sequence_reordering == 0) return;
    const int64_t reordering = counters.min_rtt_us < 1 ? 100 : 100 * counters.max_time_reordering_us / counters.min_rtt_us;
    kMaxReorderingTime.Add(reordering);
    if (counters.min_rtt_us >= 100000) kMaxReorderingTimeLongRtt.Add(reordering);
    kMaxReordering.Add(int64_t(counters.max_sequence_reordering));
}

// ---- The handshake

int QuicHttpClientSession::CryptoConnect(bool require_confirmation, CompletionCallback callback) {
    require_confirmation_ = require_confirmation;
    handshake_start_time_ = TimeTicks::Now();
    kHandshakeState.Add(kStarted);
    crypto_stream_->CryptoConnect();
    if (IsCryptoHandshakeConfirmed()) return OK;
    if (!connection().connected()) return ERR_QUIC_HANDSHAKE_FAILED;  // nobody would ever call back
    if (!require_confirmation_ && IsEncryptionEstablished()) return OK;
    callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

int QuicHttpClientSession::WaitForHandshakeConfirmation(CompletionCallback callback) {
    if (IsCryptoHandshakeConfirmed()) return OK;
    if (!connection().connected()) return ERR_QUIC_HANDSHAKE_FAILED;
    callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

void QuicHttpClientSession::RunCallback(int result) {
    if (callback_) std::exchange(callback_, nullptr)(result);
}

void QuicHttpClientSession::OnCryptoHandshakeEvent(CryptoHandshakeEvent event) {
    const bool is_confirmed = event == CryptoHandshakeEvent::kHandshakeConfirmed;
    if (is_confirmed && owner_ && owner_->OnBadPacketLoss(this, logger_->ReceivedPacketLossRate())) return;
    if (event != CryptoHandshakeEvent::kEncryptionFirstEstablished || !require_confirmation_) RunCallback(OK);
    if (has_ended_) return;
    if (is_confirmed) {
        const TimeTicks now = TimeTicks::Now();
        kConfirmedTime.AddTime(now - handshake_start_time_);
        if (server_info_ && !server_info_->wait_for_data_start_time().IsNull())
            kConfirmedTimeAfterWait.AddTime(now - server_info_->wait_for_data_start_time());
        if (!dns_resolution_end_time_.IsNull()) kConfirmedTimeAfterDns.AddTime(now - dns_resolution_end_time_);
        for (QuicClientSessionObserver* const observer : observers_) observer->OnCryptoHandshakeConfirmed();
        if (server_info_) server_info_->OnExternalCacheHit();
    }
    if (connection().connected()) QuicClientSessionBase::OnCryptoHandshakeEvent(event);
}

void QuicHttpClientSession::OnCryptoHandshakeMessageSent(const CryptoHandshakeMessage& message) {
    if (logger_) logger_->OnCryptoHandshakeMessageSent(message);
}
void QuicHttpClientSession::OnCryptoHandshakeMessageReceived(const CryptoHandshakeMessage& message) {
    if (logger_) logger_->OnCryptoHandshakeMessageReceived(message);
}

void QuicHttpClientSession::OnProofValid(const CachedState& cached) {
    if (!server_info_) return;
    *server_info_->mutable_state() = cached.state();
    server_info_->Persist();
}

void QuicHttpClientSession::OnProofVerifyDetailsAvailable(const ProofVerificationDetails& details) {
    cert_verify_result_ = std::make_unique<CertificateVerifyResult>(details.cert_verify_result);
    pinning_failure_log_ = details.pinning_failure_log;
    if (logger_) logger_->OnCertificateVerified(*cert_verify_result_);
}

bool QuicHttpClientSession::GetSSLInfo(SSLInfo& info) const {
    constexpr int kQuicVersion = 7 << 20;  // where TLS connections have theirs
    info.Reset();
    if (!cert_verify_result_) return false;
    const QuicTag aead = crypto_stream_->negotiated_parameters().aead;
    if (aead != "AESG"_tag && aead != "CC12"_tag) return false;
    info.connection_status = kQuicVersion | (aead == "AESG"_tag ? 0xC02F : 0xCC13);
    info.security_bits = aead == "AESG"_tag ? 128 : 256;
    info.cert_status = cert_verify_result_->cert_status;
    info.cert = cert_verify_result_->verified_cert;
    info.public_key_hashes = cert_verify_result_->public_key_hashes;
    info.is_issued_by_known_root = cert_verify_result_->is_issued_by_known_root;
    info.client_cert_sent = false;
    info.channel_id_sent = crypto_stream_->channel_id_sent();
    info.handshake_type = SSLInfo::HANDSHAKE_FULL;
    info.pinning_failure_log = pinning_failure_log_;
    return true;
}

bool QuicHttpClientSession::CanPool(const std::string& host, PrivacyMode privacy_mode) const {
    if (privacy_mode != server_.privacy_mode) return false;
    SSLInfo info;
    if (!GetSSLInfo(info) || !info.is_valid()) return true;
    return SpdySession::CanPoolForHost(transport_security_state_, info, server_.host_port_pair.host, host);
}

// ---- Streams

bool QuicHttpClientSession::MayCreateStreams() const { return IsEncryptionEstablished() && !goaway_received() && connection().connected(); }

int QuicHttpClientSession::TryCreateStream(QuicSessionStreamRequest* request, QuicClientDataStream** stream) {
    if (!MayCreateStreams()) return ERR_SPDY_SERVER_REFUSED_STREAM;  // another connection will take it
    if (going_away_) {
        kUnexpectedOpenStreams.Add(kTryCreateStream);
        return ERR_SPDY_SERVER_REFUSED_STREAM;
    }
    if (GetNumOpenStreams() < max_open_streams()) {
        *stream = CreateOutgoingStream();
        return OK;
    }
    stream_requests_.push_back(request);
    return ERR_IO_PENDING;
}

QuicClientDataStream* QuicHttpClientSession::CreateOutgoingStream() {
    auto made = std::make_unique<QuicClientDataStream>(GetNextStreamId(), this, net_log_);
    QuicClientDataStream* const stream = made.get();
    ActivateStream(std::move(made));
    ++stream_count_;
    kOpenStreams.Add(int64_t(GetNumOpenStreams()));
    kTooManyOpenStreams.Add(GetNumOpenStreams() > 100);
    return stream;
}

void QuicHttpClientSession::CloseStream(QuicStreamId id) {
    if (const auto stream = dynamic_streams().find(id); stream != dynamic_streams().end() && logger_) {
        const QuicStreamReassembler& received = stream->second->reassembler();
        logger_->UpdateReceivedFrameCounts(id, received.frames_received(), received.duplicate_frames_received());
    }
    QuicClientSessionBase::CloseStream(id);
    OnClosedStream();
}

void QuicHttpClientSession::SendRstStream(QuicStreamId id, QuicRstStreamErrorCode error, uint64_t bytes_written) {
    QuicClientSessionBase::SendRstStream(id, error, bytes_written);
    OnClosedStream();
}

void QuicHttpClientSession::OnClosedStream() {
    if (GetNumOpenStreams() >= max_open_streams() || stream_requests_.empty() || going_away_ || !MayCreateStreams()) return;
    QuicSessionStreamRequest* const request = stream_requests_.front();
    stream_requests_.pop_front();
    request->OnRequestComplete(OK, CreateOutgoingStream());
}

void QuicHttpClientSession::OnStreamFrames(const std::vector<StreamFrameRecord>& frames) {
    kFramesInPacket.Add(int64_t(frames.size()));
    std::map<QuicStreamId, int> frames_of_streams;
    for (const StreamFrameRecord& frame : frames) ++frames_of_streams[frame.stream_id];
    for (const auto& [id, count] : frames_of_streams) kFramesPerStreamInPacket.Add(count);
    QuicClientSessionBase::OnStreamFrames(frames);
}

// ---- Observers

void QuicHttpClientSession::AddObserver(QuicClientSessionObserver* observer) {
    if (!going_away_) {
        observers_.push_back(observer);
        return;
    }
    kUnexpectedObservers.Add(kAddObserver);
    observer->OnSessionClosed(ERR_UNEXPECTED);
}

void QuicHttpClientSession::CloseAllObservers(int error) {
    while (!observers_.empty()) {
        QuicClientSessionObserver* const observer = observers_.back();
        observers_.pop_back();
        observer->OnSessionClosed(error);
    }
}

void QuicHttpClientSession::CloseAllStreams(int error) {
    while (!dynamic_streams().empty()) {
        const auto& [id, stream] = *dynamic_streams().begin();
        const QuicStreamId closing = id;
        static_cast<QuicClientDataStream&>(*stream).OnError(error);
        CloseStream(closing);
    }
}

void QuicHttpClientSession::FailStreamRequests(int error) {
    while (!stream_requests_.empty()) {
        QuicSessionStreamRequest* const request = stream_requests_.front();
        stream_requests_.pop_front();
        request->OnRequestComplete(error, nullptr);
    }
}

// ---- Reading

bool QuicHttpClientSession::OnDatagramRead(const SealedPacket& packet, const IPAndPort& local_address, const IPAndPort& peer_address) {
    connection().ProcessUdpPacket(local_address, peer_address, packet);
    if (connection().connected()) return true;
    NotifyOwnerOfSessionClosedLater();
    return false;
}

void QuicHttpClientSession::OnReadError(int error) {
    kReadError.Add(-error);
    CloseSessionOnErrorInner(ERR_QUIC_PROTOCOL_ERROR, QUIC_PACKET_READ_ERROR);  // such as a closed port, which says nothing about TCP
    NotifyOwnerOfSessionClosedLater();
}

// ---- The end

void QuicHttpClientSession::GoAway() {
    going_away_ = true;
    if (owner_) owner_->OnSessionGoingAway(this);
}

/// Requests that have their streams go on. Those that still wait are sent again, to another session.
void QuicHttpClientSession::OnGoAway() {
    QuicClientSessionBase::OnGoAway();
    GoAway();
    FailStreamRequests(ERR_SPDY_SERVER_REFUSED_STREAM);
}

void QuicHttpClientSession::OnConnectionClosed(QuicErrorCode error, bool from_peer) {
    RecordConnectionClose(error, from_peer);
    GoAway();
    RunCallback(ERR_QUIC_PROTOCOL_ERROR);
    if (socket_) socket_->Close();
    QuicClientSessionBase::OnConnectionClosed(error, from_peer);
    CloseAllStreams(ERR_UNEXPECTED);
    CloseAllObservers(ERR_UNEXPECTED);
    FailStreamRequests(ERR_SPDY_SERVER_REFUSED_STREAM);  // they never left, and may go to another session
    NotifyOwnerOfSessionClosedLater();
}

void QuicHttpClientSession::RecordConnectionClose(QuicErrorCode error, bool from_peer) {
    (from_peer ? kServerCloseCode : kClientCloseCode).Add(error);
    const bool is_confirmed = IsCryptoHandshakeConfirmed();
    const int64_t open_streams = int64_t(GetNumOpenStreams());
    if (error == QUIC_CONNECTION_TIMED_OUT) {
        kOpenStreamsAtTimeout.Add(open_streams);
        const QuicSentPacketTracker& sent = connection().sent_packet_tracker();
        if (is_confirmed) {
            if (open_streams > 0) {
                disabled_reason_ = QuicDisabledReason::kTimeoutWithOpenStreams;
                kTimeoutUnackedPackets.Add(sent.HasUnackedPackets());
                kTimeoutRtoCount.Add(int64_t(sent.consecutive_rto_count()));
                kTimeoutTlpCount.Add(int64_t(sent.consecutive_tlp_count()));
            }
            (sent.HasUnackedPackets() ? kSilenceWithUnackedPackets : kSilenceWithoutUnackedPackets)
                .AddTime(SocketTrafficCounter::Instance().TimeSinceLastRead());
        } else {
            kOpenStreamsAtHandshakeTimeout.Add(open_streams);
            kTotalStreamsAtHandshakeTimeout.Add(stream_count_);
        }
    }
    if (is_confirmed) {
        if (error == QUIC_PUBLIC_RESET) disabled_reason_ = QuicDisabledReason::kPublicResetPostHandshake;
    } else if (error == QUIC_PUBLIC_RESET) {
        kHandshakeFailureReason.Add(kFailurePublicReset);
    } else if (connection().GetCounters().packets_received > 0) {
        kHandshakeFailureReason.Add(kFailureUnknown);
        kUnknownFailure.Add(error);
    } else {
        kHandshakeFailureReason.Add(kFailureBlackHole);
        kBlackHoleFailure.Add(error);
    }
    kVersion.Add(connection().version());
}

void QuicHttpClientSession::CloseSessionOnError(int error, QuicErrorCode quic_error) {
    kCloseOnError.Add(-error);
    CloseSessionOnErrorInner(error, quic_error);
    NotifyOwnerOfSessionClosed();
}

void QuicHttpClientSession::CloseSessionOnErrorLater(int error, QuicErrorCode quic_error) {
    kCloseOnError.Add(-error);
    CloseSessionOnErrorInner(error, quic_error);
    NotifyOwnerOfSessionClosedLater();
}

void QuicHttpClientSession::CloseSessionOnErrorInner(int error, QuicErrorCode quic_error) {
    GoAway();  // or the end of one request would begin the next
    RunCallback(error);
    CloseAllStreams(error);
    CloseAllObservers(error);
    FailStreamRequests(error == ERR_ABORTED ? ERR_ABORTED : ERR_SPDY_SERVER_REFUSED_STREAM);
    net_log_.LogEventWithParameters(NetLogEventType::QUIC_SESSION_CLOSE_ON_ERROR, NetLog::MakeIntParameterCallback("net_error", error));
    if (connection().connected()) connection().CloseConnection(quic_error, false);
}

void QuicHttpClientSession::NotifyOwnerOfSessionClosedLater() {
    if (has_ended_) return;
    if (!dynamic_streams().empty()) kUnexpectedOpenStreams.Add(kNotifyFactoryLater);
    if (!std::exchange(going_away_, true)) kUnexpectedNotGoingAway.Add(kNotifyFactoryLater);
    GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this] { NotifyOwnerOfSessionClosed(); }));
}

void QuicHttpClientSession::NotifyOwnerOfSessionClosed() {
    if (!dynamic_streams().empty()) kUnexpectedOpenStreams.Add(kNotifyFactory);
    if (!std::exchange(going_away_, true)) kUnexpectedNotGoingAway.Add(kNotifyFactory);
    if (owner_) owner_->OnSessionClosed(this);
}

DictValue QuicHttpClientSession::GetInfoAsValue(const std::set<HostPortPair>& aliases) const {
    ArrayValue active_streams, alias_names;
    for (const auto& [id, stream] : dynamic_streams()) active_streams.push_back(std::to_string(id));
    for (const HostPortPair& alias : aliases) alias_names.push_back(alias.Text());
    const QuicConnectionCounters& counters = const_cast<QuicConnection&>(connection()).GetCounters();
    SSLInfo ssl_info;
    DictValue info;
    info.Set("version", QuicVersionName(connection().version()));
    info.Set("open_streams", int32_t(GetNumOpenStreams()));
    info.Set("active_streams", std::move(active_streams));
    info.Set("total_streams", int32_t(stream_count_));
    info.Set("peer_address", connection().peer_address().Text());
    info.Set("connection_id", std::to_string(connection().connection_id()));
    info.Set("connected", connection().connected());
    info.Set("packets_sent", int32_t(counters.packets_sent));
    info.Set("packets_received", int32_t(counters.packets_received));
    info.Set("packets_lost", int32_t(counters.packets_lost));
    info.Set("secure", GetSSLInfo(ssl_info) && ssl_info.is_valid());
    info.Set("aliases", std::move(alias_names));
    return info;
}

}  // namespace net

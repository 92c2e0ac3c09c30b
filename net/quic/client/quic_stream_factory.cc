/*
 * Opens QUIC client sessions, shares them between servers, takes them apart when they end, and
 * judges from their failures whether QUIC should still be used for a port. CreateSession connects
 * a socket, builds a session around it and initializes it; ActivateSession then makes it findable
 * by server and by peer address, and OnResolution lets further servers join it. all_sessions_ owns
 * the sessions, while active_sessions_, session_aliases_ and ip_aliases_ hold plain pointers that
 * have to be changed together. OnSessionClosed undoes all of this and puts off the destruction.
 * How sessions fared goes into the server properties, disabled_reasons_ and lossy_connections_,
 * and the latter two feed DisabledReasonFor.
 */
#include "net/quic/client/quic_stream_factory.h"

#include "net/crypto/nss_util.h"
#include "net/quic/port_suggester.h"
#include "net/runtime/metrics/histogram.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"

// The sessions, and whether there should be any. Requests and their jobs are in quic_stream_factory_jobs.cc.

namespace net {
namespace {

constexpr int kSendBufferSize = 20 * 1452;  // so that the first packets always fit
constexpr size_t kMaxUndecryptablePackets = 100;
// 15 MiB for a whole session and 6 MiB for one stream, as announced to the server. Two streams can
// fill their windows, 12 MiB together, but a third then has only 3 MiB left until data is
// consumed.
constexpr uint32_t kSessionWindow = 15 << 20, kStreamWindow = 6 << 20;
constexpr uint16_t kUsualPort = 443;

const HistogramSite kPreferAes = HistogramSite::Boolean("Net.QuicSession.PreferAesGcm");
// The values are histogram samples: keep their order, and raise the bound of 3 below when a step
// is added.
enum CreationError { kConnectFailed, kReceiveBufferFailed, kSendBufferFailed };
const HistogramSite kCreationError = HistogramSite::Enumeration("Net.QuicSession.CreationError", 3);
const HistogramSite kPortsSuggested = HistogramSite::Counts("Net.QuicEphemeralPortsSuggested");
const HistogramSite kClosedDuringInitialize = HistogramSite::Boolean("Net.QuicSession.ClosedDuringInitializeSession");
const HistogramSite kConfigMissing = HistogramSite::Boolean("Net.QuicServerInfo.ExpectConfigMissingFromDiskCache");
const HistogramSite kActiveSessions = HistogramSite::Counts("Net.QuicActiveSessions");
const HistogramSite kNotConfirmedPackets = HistogramSite::Counts("Net.QuicHandshakeNotConfirmedNumPacketsReceived");
const HistogramSite kBrokenLocation = HistogramSite::Enumeration("Net.AlternateProtocolBrokenLocation", 4);
constexpr int kBrokenSeenByQuicStreamFactory = 1;
const HistogramSite kTimeouts = HistogramSite::Counts("Net.QuicStreamFactory.TimeoutsWithOpenStreams", 0, 20, 10);
const HistogramSite kPublicResets = HistogramSite::Counts("Net.QuicStreamFactory.PublicResetsPostHandshake", 0, 20, 10);
const HistogramSite kDisabledReasons = HistogramSite::Enumeration("Net.QuicStreamFactory.DisabledReasons", 4);
// Sparse, because the sample is a port number and not a small count.
const HistogramSite kIsDisabled = HistogramSite::Sparse("Net.QuicStreamFactory.QuicIsDisabled");

/// The same for one server as long as the process lives, so that its answers find their way through the same gaps.
uint64_t PortSeedFor(const HostPortPair& server, uint64_t seed) {
    // The first 8 of the 20 bytes of the digest. The port is mixed in as well, so two ports of one
    // host get different seeds.
    uint64_t mixed;
    std::memcpy(&mixed, dulm::sha1(server.host).data(), sizeof mixed);
    return mixed ^ seed ^ server.port;
}

}  // namespace

QuicStreamFactory::QuicStreamFactory(QuicSettings settings, QuicServices services)
    : settings_(std::move(settings)), services_(std::move(services)), port_seed_(DefaultRandomSource::Get().NextUint64()) {
    // Goes into the config_ that MakeSessionConfig copies, so it holds for every session made
    // here.
    config_.SetIdleConnectionStateLifetime(std::chrono::seconds(30), std::chrono::seconds(30));
    config_.connection_options.SetSendValue(settings_.quic_connection_options);

    // The crypto config lives in ground_ rather than in the factory itself, because closed
    // sessions still waiting for destruction share it and may outlast the factory.
    QuicCryptoClientConfig& crypto = ground_->crypto_config;
    crypto.set_user_agent_id(settings_.quic_user_agent_id);
    for (const std::string& suffix : settings_.quic_canonical_suffixes) crypto.AddCanonicalSuffix(suffix);
    crypto.common_cert_sets = settings_.quic_common_cert_sets;
    crypto.SetProofVerifier(std::make_unique<ProofVerifierVastelor>(services_.cert_verifier, services_.transport_security_state));
    if (services_.channel_id_service) crypto.SetChannelIDSource(std::make_unique<ServiceChannelIDSource>(services_.channel_id_service));
    const ProcessorInfo processor;
    // Takes both AES-NI and AVX. The histogram gets this answer about the hardware alone, while
    // the setting below can prefer AES on a slow machine, too.
    const bool is_aes_fast = processor.has_aesni && processor.has_avx;
    kPreferAes.Add(is_aes_fast);
    if (is_aes_fast || settings_.quic_prefer_aes) crypto.PreferAes();
    NetworkChangeNotifier::WatchIPAddressChanges(this);
}

// The order matters. Notifications and weak callbacks are cut off first, so that none arrives
// halfway through. Closing the sessions comes while the maps still exist, since OnSessionClosed
// works on them. The crypto config is stripped last: tasks posted by OnSessionClosed may keep
// ground_ alive after the services that its verifier and channel ID source use.
QuicStreamFactory::~QuicStreamFactory() {
    NetworkChangeNotifier::UnwatchIPAddressChanges(this);
    weak_.InvalidateWeakPtrs();
    for (const auto& [server, group] : active_jobs_) group->jobs.clear();  // requests may outlive us
    active_jobs_.clear();
    CloseAllSessions(ERR_ABORTED);
    // Sessions that are still in use no longer ask anybody.
    ground_->crypto_config.SetProofVerifier(nullptr);
    ground_->crypto_config.SetChannelIDSource(nullptr);
}

// ---- Making sessions

QuicConfig QuicStreamFactory::MakeSessionConfig(const QuicServerIdentity& server) const {
    // A copy, so that what is set for one server doesn't leak into the sessions of others.
    QuicConfig config = config_;
    config.socket_receive_buffer.SetSendValue(settings_.quic_socket_receive_buffer);
    config.max_undecryptable_packets = kMaxUndecryptablePackets;
    config.SetInitialSessionFlowControlWindowToSend(kSessionWindow);
    config.SetInitialStreamFlowControlWindowToSend(kStreamWindow);
    // Zero means that no round trip time is known, and then none is sent. A stored 50 ms goes out
    // as 50000.
    if (const int64_t rtt = ServerRtt(server).InMicroseconds(); rtt > 0) config.initial_round_trip_time_us.SetSendValue(uint32_t(rtt));
    // Each connection has a socket of its own, so incoming packets can do without a connection ID
    // to find it.
    config.bytes_for_connection_id.SetSendValue(0);
    return config;
}

// Gives what ProcessGoingAwaySession stored when an earlier session ended, or a zero duration for
// a server without stats.
Duration QuicStreamFactory::ServerRtt(const QuicServerIdentity& server) const {
    const ServerNetworkStats* const stats = server_properties().FindNetworkStats(server.host_port_pair);
    return stats ? stats->smoothed_round_trip_time : Duration();
}

int QuicStreamFactory::ConnectSocket(const QuicServerIdentity& server, const IPAndPort& address, const BoundNetLog& net_log,
                                     std::unique_ptr<ConnectedDatagramSocket>* socket) {
    // erase() uses up the mark that OnSessionGoingAway left after a GOAWAY, so only the next
    // socket for this server is bound the default way. Otherwise the same seed would lead it to
    // the same ports again. With port selection off, the mark isn't touched.
    const bool has_gone_away = settings_.enable_quic_port_selection && gone_away_servers_.erase(server) > 0;
    const auto bind_type = settings_.enable_quic_port_selection && !has_gone_away ? ConnectedDatagramSocket::kRandomBind
                                                                                  : ConnectedDatagramSocket::kDefaultBind;
    // Counter and suggester are shared pointers because the callback below is copied into the
    // socket's hands: the count can still be read here, and the suggester lives as long as the
    // callback does.
    const auto suggested = std::make_shared<int>(0);
    const auto ports = std::make_shared<QuicPortSuggester>(PortSeedFor(server.host_port_pair, port_seed_));
    auto made = services_.socket_factory->CreateDatagramClientSocket(
        bind_type,
        [=](int minimum, int maximum) {
            ++*suggested;
            return ports->Suggest(minimum, maximum);
        },
        services_.net_log, net_log.source());
    // Passes the result through and counts a failure under the step that caused it. The caller's
    // socket is set only after the last step; on an early return the half-prepared one is
    // destroyed.
    const auto check = [](int result, CreationError step) {
        if (result != OK) kCreationError.Add(step);
        return result;
    };
    int result = check(made->Connect(address), kConnectFailed);
    if (result != OK) return result;
    kPortsSuggested.Add(*suggested);
    if (result = check(made->SetReceiveBufferSize(int(settings_.quic_socket_receive_buffer)), kReceiveBufferFailed); result != OK)
        return result;
    if (result = check(made->SetSendBufferSize(kSendBufferSize), kSendBufferFailed); result != OK) return result;
    *socket = std::move(made);
    return OK;
}

int QuicStreamFactory::CreateSession(const QuicServerIdentity& server, int cert_verify_flags, std::unique_ptr<QuicServerInfo> server_info,
                                     const AddressList& addresses, TimeTicks dns_resolution_end_time, const BoundNetLog& net_log,
                                     QuicHttpClientSession** session) {
    *session = nullptr;
    std::unique_ptr<ConnectedDatagramSocket> socket;
    if (const int result = ConnectSocket(server, addresses.front(), net_log, &socket); result != OK) return result;
    // Has to come before the check of the persisted address, which compares against
    // local_address_. SetRequireConfirmation uses it later, too.
    if (IPAndPort local; socket->GetLocalAddress(local) == OK) local_address_ = local.address;
    // The exchange makes this a one-time check. If QUIC was last used from the same local address,
    // the handshake needn't be confirmed first; a different address leaves require_confirmation_
    // as it was.
    if (std::exchange(check_persisted_support_, false)) {
        IPAddressNumber last_address;
        if (server_properties().LastQuicAddress(last_address) && last_address == local_address_) require_confirmation_ = false;
    }

    // Made with the first session, on the thread that is current then, and shared by all
    // connections after it.
    if (!ground_->helper)
        ground_->helper =
            std::make_unique<QuicConnectionHelper>(GetCurrentThreadTaskRunner(), &ground_->clock, &DefaultRandomSource::Get());
    QuicVersionList versions;
    for (const uint32_t version : settings_.quic_versions) versions.push_back(QuicVersion(version));
    // The writer keeps the plain socket pointer. It stays valid when the unique_ptr moves into the
    // session below, because the socket itself doesn't move.
    auto connection = std::make_unique<QuicConnection>(
        DefaultRandomSource::Get().NextUint64(), addresses.front(), ground_->helper.get(),
        [&](QuicConnection* writing) { return std::make_shared<QuicSocketPacketWriter>(socket.get(), writing); }, Perspective::kClient,
        server.is_secure, std::move(versions));
    connection->SetMaxPacketLength(settings_.quic_max_packet_length);

    // Must run before the next line, which may replace a null server_info with one that has only
    // just been started and whose state isn't ready to be read.
    InitializeCachedState(server, server_info.get());
    if (server_info_provider_ && !server_info && (server_info = server_info_provider_(server))) server_info->Start();
    QuicClientSessionOwner* const owner = this;
    auto made = std::make_unique<QuicHttpClientSession>(
        std::move(connection), std::move(socket), owner, MakeSessionConfig(server),
        QuicHttpClientSession::Parameters{
            .server = server,
            .cert_verify_flags = cert_verify_flags,
            .crypto_config = &ground_->crypto_config,
            .server_info = std::move(server_info),
            .transport_security_state = services_.transport_security_state,
            .connection_description = NetworkChangeNotifier::ConnectionTypeToString(NetworkChangeNotifier::GetConnectionType()),
            .dns_resolution_end_time = dns_resolution_end_time,
            .first_party_domain = services_.first_party_domain,
            .net_log = services_.net_log});
    QuicHttpClientSession* const created = made.get();
    // Listed before Initialize(), because that may already close the session, and OnSessionClosed
    // expects to find it here. As OnSessionClosed leaves the destruction to a later task, the
    // pointer can still be asked below whether it is connected.
    all_sessions_.push_back(std::move(made));
    created->Initialize();
    const bool is_closed = !created->connection().connected();
    kClosedDuringInitialize.Add(is_closed);
    if (is_closed) return ERR_CONNECTION_CLOSED;
    *session = created;
    return OK;
}

void QuicStreamFactory::InitializeCachedState(const QuicServerIdentity& server, const QuicServerInfo* server_info) {
    if (!server_info) return;
    CachedState& cached = ground_->crypto_config.LookupOrCreate(server);
    // What the crypto config already knows, perhaps from a live handshake, isn't overwritten with
    // stored state.
    if (!cached.IsEmpty()) return;
    // Filled by the first call that gets this far, and tried again while it is still empty. Later
    // additions to the table don't count, so the histogram below covers servers that were known to
    // speak QUIC by then.
    if (quic_servers_at_start_.empty()) {
        for (const auto& [origin, services] : server_properties().AlternativeServiceTable())
            if (SpeakQuic(services)) quic_servers_at_start_.insert(origin);
    }
    if (quic_servers_at_start_.contains(server.host_port_pair)) kConfigMissing.Add(server_info->state().server_config.empty());
    // A server that isn't secure has no certificate to check, so its proof counts as valid at
    // once. For a secure one the proof is left to be verified.
    if (cached.Initialize(server_info->state(), ground_->clock.WallNow()) && !server.is_secure) cached.SetProofValid();
}

/// True: a session at one of these addresses can serve this server, too.
bool QuicStreamFactory::OnResolution(const QuicServerIdentity& server, const AddressList& addresses) {
    if (settings_.quic_disable_connection_pooling) return false;
    for (const IPAndPort& address : addresses) {
        // Secure and insecure sessions at one address are kept apart by the key.
        const auto found = ip_aliases_.find({address, server.is_secure});
        if (found == ip_aliases_.end()) continue;
        for (QuicHttpClientSession* const session : found->second) {
            // A shared address isn't enough: the session must also accept this host and privacy
            // mode. The first one that does is taken, in the order of the addresses.
            if (!session->CanPool(server.host_port_pair.host, server.privacy_mode)) continue;
            // Both maps get the new alias, so that OnSessionGoingAway finds every server to
            // remove. ip_aliases_ needs no entry, as the session was just found there.
            active_sessions_[server] = session;
            session_aliases_[session].insert(server);
            return true;
        }
    }
    return false;
}

// Expects that no other session is active for the server. A replaced one would keep the server
// among its aliases and erase the new entry when it goes away. The histogram counts the sessions
// there were before this one.
void QuicStreamFactory::ActivateSession(const QuicServerIdentity& server, QuicHttpClientSession* session) {
    kActiveSessions.Add(int64_t(active_sessions_.size()));
    active_sessions_[server] = session;
    session_aliases_[session].insert(server);
    ip_aliases_[{session->connection().peer_address(), server.is_secure}].push_back(session);
}

// ---- Their end

void QuicStreamFactory::OnSessionGoingAway(QuicHttpClientSession* session) {
    // Taking the aliases out makes a second call harmless to the maps: a session may go away first
    // and be closed later, and then finds no aliases here.
    const auto aliases = session_aliases_.extract(session);
    if (!aliases.empty()) {
        for (const QuicServerIdentity& server : aliases.mapped()) {
            if (session->goaway_received()) gone_away_servers_.insert(server);
            active_sessions_.erase(server);
            ProcessGoingAwaySession(session, server, true);
        }
    }
    // Also reached by sessions that were never activated or have gone away before. With false, it
    // neither confirms nor marks the alternative as broken, but the stats or the packet count are
    // still recorded.
    ProcessGoingAwaySession(session, session->server(), false);
    // Only ActivateSession adds to ip_aliases_, and it adds an alias at the same time, so without
    // aliases there is nothing to remove.
    if (aliases.empty()) return;
    const auto by_address = ip_aliases_.find({session->connection().peer_address(), session->server().is_secure});
    if (by_address == ip_aliases_.end()) return;
    std::erase(by_address->second, session);
    if (by_address->second.empty()) ip_aliases_.erase(by_address);
}

// Turns the end of a session into knowledge for the next one. After a confirmed handshake, round
// trip time and bandwidth are stored; a smoothed_rtt_us of 50000 comes back through ServerRtt as
// the initial 50 ms. Without one, a server that relied on the session gets its alternative marked
// as recently broken.
void QuicStreamFactory::ProcessGoingAwaySession(QuicHttpClientSession* session, const QuicServerIdentity& server, bool was_active) {
    const QuicConnectionCounters& counters = session->connection().GetCounters();
    if (session->IsCryptoHandshakeConfirmed()) {
        if (was_active) server_properties().ConfirmAlternative(ServiceOf(server));  // once: somebody may have had enough of it since
        server_properties().StoreNetworkStats(
            server.host_port_pair, {Duration::Microseconds(counters.smoothed_rtt_us), counters.estimated_bandwidth.ToBitsPerSecond()});
        return;
    }
    kNotConfirmedPackets.Add(int64_t(counters.packets_received));
    if (!was_active) return;
    kBrokenLocation.Add(kBrokenSeenByQuicStreamFactory);
    server_properties().MarkAlternativeRecentlyBroken(ServiceOf(server));
}

void QuicStreamFactory::OnSessionClosed(QuicHttpClientSession* session) {
    /// It may have called us out of the packet that it is handling, and so goes later.
    struct RetiredSession {
        // Declared first and so destroyed last: the session may still use the crypto config, clock
        // and helper in it while it is being destroyed.
        std::shared_ptr<SessionGround> ground;
        std::unique_ptr<QuicHttpClientSession> session;
    };
    MaybeDisableQuic(session);
    OnSessionGoingAway(session);
    // The session must be in the list, as the result is dereferenced unchecked; hence it may be
    // reported closed only once.
    const auto found = std::find_if(all_sessions_.begin(), all_sessions_.end(), [=](const auto& each) { return each.get() == session; });
    const auto retired = std::make_shared<RetiredSession>(RetiredSession{ground_, std::move(*found)});
    all_sessions_.erase(found);
    session->End();
    // The empty task only holds the reference. When it is dropped, the session goes, outside of
    // its own call stack.
    GetCurrentThreadTaskRunner()->PostTask([retired] {});
}

// Takes the front anew each time, since closing changes the list under any iterator. The loop
// relies on each close removing its session through OnSessionClosed.
void QuicStreamFactory::CloseAllSessions(int error) {
    while (!all_sessions_.empty()) all_sessions_.front()->CloseSessionOnError(error, QUIC_INTERNAL_ERROR);
}

void QuicStreamFactory::OnIPAddressChanged() {
    CloseAllSessions(ERR_NETWORK_CHANGED);
    SetRequireConfirmation(true);
}
// Unlike a new IP address, this leaves require_confirmation_ alone.
void QuicStreamFactory::OnCertAdded() { CloseAllSessions(ERR_CERT_DATABASE_CHANGED); }
void QuicStreamFactory::OnCACertChanged() { CloseAllSessions(ERR_CERT_DATABASE_CHANGED); }

void QuicStreamFactory::SetRequireConfirmation(bool required) {
    require_confirmation_ = required;
    // Without a local address, which CreateSession reads from a connected socket, only the flag
    // changes and nothing is persisted.
    if (!local_address_.empty()) server_properties().RecordQuicUse(!required, local_address_);
}

// ---- Is it worth it?

int QuicStreamFactory::CountReasons(QuicDisabledReason reason) const {
    return int(std::count(disabled_reasons_.begin(), disabled_reasons_.end(), reason));
}

// A threshold of 0 switches its check off. Losses are counted per port, but resets and timeouts
// for all ports together, so those two can rule out every port at once. If several thresholds are
// reached, loss is named first, then resets, then timeouts.
QuicDisabledReason QuicStreamFactory::DisabledReasonFor(uint16_t port) const {
    const auto is_reached = [](uint32_t threshold, uint32_t count) { return threshold > 0 && count >= threshold; };
    const auto lossy = lossy_connections_.find(port);
    if (lossy != lossy_connections_.end() && is_reached(settings_.quic_max_lossy_connections, lossy->second))
        return QuicDisabledReason::kBadPacketLossRate;
    for (const auto& [reason, threshold] :
         {std::pair(QuicDisabledReason::kPublicResetPostHandshake, settings_.quic_public_reset_threshold),
          std::pair(QuicDisabledReason::kTimeoutWithOpenStreams, settings_.quic_open_stream_timeout_threshold)})
        if (is_reached(threshold, uint32_t(CountReasons(reason)))) return reason;
    return QuicDisabledReason::kNone;
}

std::string QuicStreamFactory::DisabledReason() const {
    // Speaks for port 443 only; losses on another port don't show up here.
    switch (DisabledReasonFor(kUsualPort)) {
        case QuicDisabledReason::kNone:
            return "";
        case QuicDisabledReason::kPublicResetPostHandshake:
            return "Public resets after successful handshakes";
        case QuicDisabledReason::kTimeoutWithOpenStreams:
            return "Connection timeouts with streams open";
        case QuicDisabledReason::kBadPacketLossRate:
            return "Bad packet loss rate.";
    }
    return "";
}

void QuicStreamFactory::MaybeDisableQuic(QuicHttpClientSession* session) {
    const uint16_t port = session->server().host_port_pair.port;
    // Closes on a port that is already switched off stay out of the window, so they can't push out
    // the reasons that led to it.
    if (QuicSwitchedOffForPort(port)) return;
    const QuicDisabledReason reason = session->disabled_reason();
    disabled_reasons_.push_back(reason);
    // A sliding window of the latest closes, at least one long. With room for 3 and a timeout
    // threshold of 2, timeout, none, timeout reaches it; timeout, none, none, timeout doesn't,
    // because the first has dropped out. A threshold above the window's size can't be reached.
    if (disabled_reasons_.size() > std::max(settings_.quic_max_disabled_reasons, 1u)) disabled_reasons_.pop_front();

    // Adds a sample only when the count beats its highest value so far, so a count that falls and
    // rises again isn't reported twice.
    const auto note_most = [](int count, int& most, const HistogramSite& histogram) {
        if (count <= most) return;
        most = count;
        histogram.Add(count);
    };
    note_most(CountReasons(QuicDisabledReason::kTimeoutWithOpenStreams), most_timeouts_, kTimeouts);
    note_most(CountReasons(QuicDisabledReason::kPublicResetPostHandshake), most_public_resets_, kPublicResets);
    // Only the window has changed since the first check, so it was this session's reason that
    // tipped it.
    if (!QuicSwitchedOffForPort(port)) return;
    session->CloseSessionOnErrorLater(ERR_ABORTED, reason == QuicDisabledReason::kTimeoutWithOpenStreams
                                                       ? QUIC_TIMEOUTS_WITH_OPEN_STREAMS
                                                       : QUIC_PUBLIC_RESETS_POST_HANDSHAKE);
    kDisabledReasons.Add(int(reason));
}

// True means that QUIC is now off for the port and the session will be closed. Only lossy
// connections in a row count: one below the threshold sets the port back to 0, so with a maximum
// of 2, lossy, good, lossy leaves QUIC on.
bool QuicStreamFactory::OnBadPacketLoss(QuicHttpClientSession* session, float packet_loss_rate) {
    const uint16_t port = session->server().host_port_pair.port;
    uint32_t& lossy_connections = lossy_connections_[port];
    if (packet_loss_rate < settings_.quic_packet_loss_threshold) {
        lossy_connections = 0;
        return false;
    }
    server_properties().MarkAlternativeRecentlyBroken(ServiceOf(session->server()));
    // Asked before the count goes up, so that kIsDisabled gets a sample only from the call that
    // switches the port off.
    const bool was_disabled = QuicSwitchedOffForPort(port);
    ++lossy_connections;
    if (const uint32_t most = settings_.quic_max_lossy_connections; port == kUsualPort && most > 0)
        AddSampleToHistogram(
            GetOrCreateSparseHistogram("Net.QuicStreamFactory.BadPacketLossEvents" + std::to_string(most), kUsualHistogramFlags),
            std::min(most, lossy_connections));
    if (!QuicSwitchedOffForPort(port)) return false;
    session->CloseSessionOnErrorLater(ERR_ABORTED, QUIC_BAD_PACKET_LOSS_RATE);
    if (!was_disabled) kIsDisabled.Add(port);
    return true;
}

// ---- For those who look for faults

Value QuicStreamFactory::SessionsInfoToValue() const {
    ArrayValue sessions;
    for (const auto& [server, session] : active_sessions_) {
        // at() relies on every active session having aliases, which holds as long as the two maps
        // are changed together.
        const std::set<QuicServerIdentity>& aliases = session_aliases_.at(session);
        if (server != *aliases.begin()) continue;  // each once
        // Servers that differ only in privacy mode, say, share a host and port and appear once in
        // this set.
        std::set<HostPortPair> hosts;
        for (const QuicServerIdentity& alias : aliases) hosts.insert(alias.host_port_pair);
        sessions.emplace_back(session->GetInfoAsValue(hosts));
    }
    return sessions;
}

}  // namespace net

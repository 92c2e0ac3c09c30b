#pragma once
#include "net/cert/certificate_database.h"
#include "net/dns/host_resolver.h"
#include "net/dns/network_change_notifier.h"
#include "net/http/http_server_properties.h"
#include "net/quic/client/quic_http_stream.h"
#include "net/quic/client/quic_stream_source.h"
#include "net/socket/client_socket_factory.h"

namespace net {

struct QuicSettings {
    bool enable_quic_port_selection = true;       // another one for each server, though the same for one
    float quic_server_info_timeout_ratio = 0.25;  // of the round trip, for loading what is known of a server
    bool quic_connection_racing = false;          // while that takes its time, try without
    bool quic_disable_disk_cache = false;
    bool quic_always_require_confirmation = false;  // a request may go only to a server that has answered
    bool quic_disable_connection_pooling = false;   // for servers with the same address
    bool quic_prefer_aes = false;                   // also where the processor doesn't help
    uint32_t quic_socket_receive_buffer = 1 << 20;
    size_t quic_max_packet_length = 1350;
    std::string quic_user_agent_id;
    std::vector<uint32_t> quic_versions = {25};
    std::vector<uint32_t> quic_connection_options;                // tags
    std::vector<std::string> quic_canonical_suffixes;             // ".cdn.example": those hosts share what is known of a server
    std::shared_ptr<const CommonCertSets> quic_common_cert_sets;  // if anybody has them
    // When to switch it off; 0 means never.
    uint32_t quic_max_lossy_connections = 0;   // of one port
    float quic_packet_loss_threshold = 1;      // from which a connection is one
    uint32_t quic_public_reset_threshold = 0;  // after handshakes that went well
    uint32_t quic_open_stream_timeout_threshold = 0;
    uint32_t quic_max_disabled_reasons = 20;  // how many are remembered
};

/// Whom it asks. They outlive it; those with a remark may be null.
struct QuicServices {
    HostResolver* host_resolver = nullptr;
    ClientSocketFactory* socket_factory = nullptr;
    CertVerifier* cert_verifier = nullptr;
    std::shared_ptr<HttpServerProperties> http_server_properties;
    ChannelIDService* channel_id_service = nullptr;     // may be null
    PublicKeyPins* transport_security_state = nullptr;  // may be null
    std::string first_party_domain;                     // may be empty
    NetLog* net_log = nullptr;                          // may be null
};

/// Finds or makes the session for each server, and decides whether QUIC is worth it. Sessions serve all hosts for which their certificates
/// are good and that have the same address. Lives on the network thread.
///
///     request → a session that is there, or a job
///     job     → address → what is known of the server, from the cache → connection and handshake → all requests for that server
class QuicStreamFactory : public QuicStreamSource, QuicClientSessionOwner, IPAddressObserver, CertificateDatabase::Observer {
public:
    QuicStreamFactory(QuicSettings settings, QuicServices services);
    ~QuicStreamFactory() override;
    QuicStreamFactory(const QuicStreamFactory&) = delete;

    std::unique_ptr<QuicStreamRequest> CreateRequest() override;
    bool QuicSwitchedOffForPort(uint16_t port) const override { return DisabledReasonFor(port) != QuicDisabledReason::kNone; }
    std::string DisabledReason() const override;  // for port 443
    Value SessionsInfoToValue() const override;

    void CloseAllSessions(int error);
    void OfferServerInfoProvider(QuicServerInfoProvider provider) override {
        if (!server_info_provider_) server_info_provider_ = std::move(provider);
    }
    bool require_confirmation() const { return require_confirmation_; }

private:
    class Job;
    class QuicStreamFactoryRequest;
    /// For one server.
    struct JobGroup {
        std::vector<std::shared_ptr<Job>> jobs;           // two while they race
        std::vector<QuicStreamFactoryRequest*> requests;  // that wait for them
    };
    using AliasKey = std::pair<IPAndPort, bool>;  // with whether it is secure

    // For requests.
    int Create(QuicStreamFactoryRequest* request, const QuicDestination& destination, const std::string& method,
               const BoundNetLog& net_log);
    int AttachToSession(QuicStreamFactoryRequest* request, const QuicServerIdentity& server);

    // For jobs.
    std::unique_ptr<QuicServerInfo> ServerInfoToLoad(const QuicServerIdentity& server);
    bool WasQuicRecentlyBroken(const QuicServerIdentity& server) const;
    static AlternativeService ServiceOf(const QuicServerIdentity& server);
    static bool SpeakQuic(const std::vector<AlternativeServiceEntry>& services);  // one of them
    bool OnResolution(const QuicServerIdentity& server, const AddressList& addresses);
    int CreateSession(const QuicServerIdentity& server, int cert_verify_flags, std::unique_ptr<QuicServerInfo> server_info,
                      const AddressList& addresses, TimeTicks dns_resolution_end_time, const BoundNetLog& net_log,
                      QuicHttpClientSession** session);
    int ConnectSocket(const QuicServerIdentity& server, const IPAndPort& address, const BoundNetLog& net_log,
                      std::unique_ptr<ConnectedDatagramSocket>* socket);
    void InitializeCachedState(const QuicServerIdentity& server, const QuicServerInfo* server_info);
    QuicConfig MakeSessionConfig(const QuicServerIdentity& server) const;
    void ActivateSession(const QuicServerIdentity& server, QuicHttpClientSession* session);
    const std::shared_ptr<JobGroup>& JobsFor(const QuicServerIdentity& server);
    void CreateAuxiliaryJob(const Job& job);
    void OnJobComplete(Job* job, int result);
    Duration ServerRtt(const QuicServerIdentity& server) const;

    // From sessions.
    void OnSessionGoingAway(QuicHttpClientSession* session) override;
    void OnSessionClosed(QuicHttpClientSession* session) override;
    bool OnBadPacketLoss(QuicHttpClientSession* session, float packet_loss_rate) override;
    bool ChoosesPorts() const override { return settings_.enable_quic_port_selection; }
    void ProcessGoingAwaySession(QuicHttpClientSession* session, const QuicServerIdentity& server, bool was_active);
    void MaybeDisableQuic(QuicHttpClientSession* session);
    QuicDisabledReason DisabledReasonFor(uint16_t port) const;
    int CountReasons(QuicDisabledReason reason) const;
    void SetRequireConfirmation(bool required);

    // What sessions were made with is of no use any more.
    void OnIPAddressChanged() override;
    void OnCertAdded() override;
    void OnCACertChanged() override;

    HttpServerProperties& server_properties() const { return *services_.http_server_properties; }

    /// What sessions need until they are destroyed.
    struct SessionGround {
        QuicClock clock;
        std::unique_ptr<QuicConnectionHelper> helper;  // made with the first session
        QuicCryptoClientConfig crypto_config;
    };

    const QuicSettings settings_;
    const QuicServices services_;
    const std::shared_ptr<SessionGround> ground_ = std::make_shared<SessionGround>();
    QuicServerInfoProvider server_info_provider_;
    QuicConfig config_;
    const uint64_t port_seed_;

    bool require_confirmation_ = true;  // until QUIC has worked on this network
    bool check_persisted_support_ = true;
    IPAddressNumber local_address_;  // of the latest socket

    std::vector<std::unique_ptr<QuicHttpClientSession>> all_sessions_;
    std::map<QuicServerIdentity, QuicHttpClientSession*> active_sessions_;  // that take new streams
    std::map<QuicHttpClientSession*, std::set<QuicServerIdentity>> session_aliases_;
    std::map<AliasKey, std::vector<QuicHttpClientSession*>> ip_aliases_;
    std::set<QuicServerIdentity> gone_away_servers_;  // the next socket takes its port from the system
    std::set<HostPortPair> quic_servers_at_start_;

    std::map<QuicServerIdentity, std::shared_ptr<JobGroup>> active_jobs_;

    std::map<uint16_t, uint32_t> lossy_connections_;   // by port, in a row
    std::deque<QuicDisabledReason> disabled_reasons_;  // of the latest sessions
    int most_public_resets_ = 0, most_timeouts_ = 0;   // among them, at any time
    WeakPtrMaker<QuicStreamFactory> weak_{this};
};

}  // namespace net

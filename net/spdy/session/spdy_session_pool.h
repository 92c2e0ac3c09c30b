#pragma once
#include "net/cert/certificate_database.h"
#include "net/dns/host_resolver.h"
#include "net/dns/network_change_notifier.h"
#include "net/spdy/session/spdy_session.h"
#include "net/ssl/ssl_settings_service.h"

namespace net {

/// Owns all sessions of one network session, and finds one that can serve a request: that of its server, or of another one that has the
/// same address and a certificate for both. Lives on the network thread; what it is given outlives it.
class SpdySessionPool : IPAddressObserver, SSLSettingsService::Observer, CertificateDatabase::Observer {
public:
    SpdySessionPool(HostResolver* resolver, std::shared_ptr<SSLSettingsService> ssl_config_service, SpdySessionSettings settings);
    ~SpdySessionPool() override;

    WeakPtr<SpdySession> FindAvailableSession(const SpdySessionKey& key, const BoundNetLog& net_log);  // or null
    /// Over a connection that has just agreed to speak it, when no session for the key is available.
    WeakPtr<SpdySession> CreateSessionFromSocket(const SpdySessionKey& key, std::unique_ptr<ClientSocketHandle> connection,
                                                 const BoundNetLog& net_log, int certificate_error, bool is_secure);

    void CloseCurrentSessions(int error);
    void CloseCurrentIdleSessions();
    void CloseAllSessions();
    void RetireSessions();  // nothing new begins on them
    ArrayValue SessionPoolInfoToValue() const;

    // For the sessions.

    void MakeSessionUnavailable(SpdySession& session);
    void RemoveUnavailableSession(SpdySession& session);  // which is gone afterwards

private:
    WeakPtr<SpdySession> FindByAddress(const SpdySessionKey& key, const BoundNetLog& net_log);
    std::vector<WeakPtr<SpdySession>> Snapshot() const;
    void CloseSessions(int error, const std::string& description, bool idle_only);
    void OnIPAddressChanged() override;
    void OnSSLConfigChanged() override { CloseCurrentSessions(ERR_NETWORK_CHANGED); }
    void OnCertAdded() override { CloseCurrentSessions(ERR_CERT_DATABASE_CHANGED); }
    void OnCACertChanged() override { CloseCurrentSessions(ERR_CERT_DATABASE_CHANGED); }

    HostResolver* const resolver_;
    const std::shared_ptr<SSLSettingsService> ssl_config_service_;  // or null
    const SpdySessionSettings settings_;
    std::vector<std::unique_ptr<SpdySession>> sessions_;         // in the order of their making
    std::map<SpdySessionKey, SpdySession*> available_sessions_;  // also by the keys that others were given for them
    std::map<IPAndPort, SpdySessionKey> aliases_;                // the session at each address
};

}  // namespace net

#pragma once
#include <list>

#include "net/quic/client/client_data_stream.h"
#include "net/quic/client/connection_logger.h"
#include "net/quic/client/crypto_client_stream.h"
#include "net/quic/connection/quic_packet_reader.h"

namespace net {

class QuicHttpClientSession;

/// Why a session makes one think about QUIC as such. Histograms hold the numbers.
enum class QuicDisabledReason {
    kNone = 0,
    kPublicResetPostHandshake = 1,
    kTimeoutWithOpenStreams = 2,
    kBadPacketLossRate = 3,
};

class QuicClientSessionObserver {
public:
    virtual ~QuicClientSessionObserver() = default;
    virtual void OnCryptoHandshakeConfirmed() = 0;  // only takes note
    virtual void OnSessionClosed(int error) = 0;    // it isn't observed any more
};

/// Whoever keeps the sessions.
class QuicClientSessionOwner {
public:
    virtual void OnSessionGoingAway(QuicHttpClientSession* session) = 0;                       // no new streams, please
    virtual void OnSessionClosed(QuicHttpClientSession* session) = 0;                          // nobody needs it any more
    virtual bool OnBadPacketLoss(QuicHttpClientSession* session, float packet_loss_rate) = 0;  // true: it was closed
    virtual bool ChoosesPorts() const = 0;

protected:
    ~QuicClientSessionOwner() = default;
};

/// Asks a session for a stream, and waits while there are too many. Destroying it cancels.
class QuicSessionStreamRequest {
public:
    ~QuicSessionStreamRequest() { CancelRequest(); }
    /// OK with a stream, which belongs to the session; ERR_IO_PENDING, and then the callback tells; or an error.
    int StartRequest(WeakPtr<QuicHttpClientSession> session, QuicClientDataStream** stream, CompletionCallback callback);
    void CancelRequest();

private:
    friend class QuicHttpClientSession;
    void OnRequestComplete(int result, QuicClientDataStream* stream);

    WeakPtr<QuicHttpClientSession> session_;
    QuicClientDataStream** stream_ = nullptr;
    CompletionCallback callback_;
};

/// The connection to one server, for HTTP. It belongs to its owner, who destroys it some time after it has ended. Lives on the network
/// thread.
///
///     CryptoConnect → encrypted (may send, unless confirmation is required) → confirmed → going away → closed
class QuicHttpClientSession : public QuicClientSessionBase, QuicPacketReaderVisitor {
public:
    /// What is pointed to outlives it.
    struct Parameters {
        QuicServerIdentity server;
        int cert_verify_flags = 0;
        QuicCryptoClientConfig* crypto_config = nullptr;
        std::unique_ptr<QuicServerInfo> server_info = nullptr;  // for what it learns; or null
        PublicKeyPins* transport_security_state = nullptr;      // or null
        std::string connection_description = "";                // of the network
        TimeTicks dns_resolution_end_time = {};                 // or none
        std::string first_party_domain = "";                    // whose accounts are measured apart; may be empty
        NetLog* net_log = nullptr;
    };
    /// The connection writes to the socket. There may be no owner.
    QuicHttpClientSession(std::unique_ptr<QuicConnection> connection, std::unique_ptr<ConnectedDatagramSocket> socket,
                          QuicClientSessionOwner* owner, const QuicConfig& config, Parameters parameters);
    ~QuicHttpClientSession() override;

    void Initialize() override;
    void StartReading() { packet_reader_.StartReading(); }
    /// OK once requests may be sent; ERR_IO_PENDING, and then the callback tells.
    int CryptoConnect(bool require_confirmation, CompletionCallback callback);
    int WaitForHandshakeConfirmation(CompletionCallback callback);

    void AddObserver(QuicClientSessionObserver* observer);
    void RemoveObserver(QuicClientSessionObserver* observer) { std::erase(observers_, observer); }

    bool GetSSLInfo(SSLInfo& info) const;
    /// Whether it has proved to speak for that host, too.
    bool CanPool(const std::string& host, PrivacyMode privacy_mode) const;

    void CloseSessionOnError(int error, QuicErrorCode quic_error);
    void CloseSessionOnErrorLater(int error, QuicErrorCode quic_error);  // the owner is told by a task
    /// Whatever still counts on it is told that it is over. Nothing remains that others could reach, but the object may still be in use.
    void End();

    DictValue GetInfoAsValue(const std::set<HostPortPair>& aliases) const;
    const BoundNetLog& net_log() const { return net_log_; }
    const QuicServerIdentity& server() const { return server_; }
    bool IsAccountsServer(const HostPortPair& server) const { return server == accounts_server_; }
    QuicDisabledReason disabled_reason() const { return disabled_reason_; }
    WeakPtr<QuicHttpClientSession> GetWeakPtr() { return weak_.GetWeakPtr(); }

    // QuicSession
    void SendRstStream(QuicStreamId id, QuicRstStreamErrorCode error, uint64_t bytes_written) override;
    void CloseStream(QuicStreamId id) override;
    void OnCryptoHandshakeEvent(CryptoHandshakeEvent event) override;
    void OnCryptoHandshakeMessageSent(const CryptoHandshakeMessage& message) override;
    void OnCryptoHandshakeMessageReceived(const CryptoHandshakeMessage& message) override;
    void OnProofValid(const CachedState& cached) override;
    void OnProofVerifyDetailsAvailable(const ProofVerificationDetails& details) override;

private:
    friend class QuicSessionStreamRequest;
    int TryCreateStream(QuicSessionStreamRequest* request, QuicClientDataStream** stream);
    QuicClientDataStream* CreateOutgoingStream();
    bool MayCreateStreams() const;
    void OnClosedStream();

    const QuicCryptoStreamBase& GetCryptoStream() const override { return *crypto_stream_; }
    std::unique_ptr<QuicStreamBase> CreateIncomingDataStream(QuicStreamId) override { return nullptr; }
    void OnStreamFrames(const std::vector<StreamFrameRecord>& frames) override;
    void OnConnectionClosed(QuicErrorCode error, bool from_peer) override;
    void OnGoAway() override;
    void OnReadError(int error) override;
    bool OnDatagramRead(const SealedPacket& packet, const IPAndPort& local_address, const IPAndPort& peer_address) override;

    void RecordConnectionClose(QuicErrorCode error, bool from_peer);
    void RecordConnectStatistics();
    void CloseSessionOnErrorInner(int error, QuicErrorCode quic_error);
    void GoAway();
    void CloseAllStreams(int error);
    void CloseAllObservers(int error);
    void FailStreamRequests(int error);
    void NotifyOwnerOfSessionClosed();
    void NotifyOwnerOfSessionClosedLater();
    void RunCallback(int result);

    const QuicServerIdentity server_;
    const int cert_verify_flags_;
    const HostPortPair accounts_server_;  // where users sign in
    BoundNetLog net_log_;
    QuicClientSessionOwner* owner_;
    std::unique_ptr<ConnectedDatagramSocket> socket_;
    PublicKeyPins* const transport_security_state_;
    const std::unique_ptr<QuicServerInfo> server_info_;
    const std::unique_ptr<QuicCryptoClientStream> crypto_stream_;
    std::unique_ptr<QuicConnectionLogger> logger_;
    QuicPacketReader packet_reader_;
    bool require_confirmation_ = false;
    bool going_away_ = false, has_ended_ = false;
    QuicDisabledReason disabled_reason_ = QuicDisabledReason::kNone;

    std::unique_ptr<CertificateVerifyResult> cert_verify_result_;  // of the last proof
    std::string pinning_failure_log_;

    std::vector<QuicClientSessionObserver*> observers_;
    std::list<QuicSessionStreamRequest*> stream_requests_;  // that wait for a stream to end
    CompletionCallback callback_;                           // of whoever waits for the handshake
    int stream_count_ = 0;                                  // of all that there were
    const TimeTicks dns_resolution_end_time_;
    TimeTicks handshake_start_time_;
    WeakPtrMaker<QuicHttpClientSession> weak_{this};
};

}  // namespace net

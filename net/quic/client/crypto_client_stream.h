#pragma once
#include "net/quic/handshake/crypto_client_config.h"
#include "net/quic/streams/crypto_stream_base.h"
#include "net/quic/streams/headers_session.h"

namespace net {

/// A session that learns who the server is.
class QuicClientSessionBase : public QuicHeadersSession {
public:
    using QuicHeadersSession::QuicHeadersSession;
    virtual void OnProofValid(const CachedState& cached) = 0;  // it may be kept for the next time
    virtual void OnProofVerifyDetailsAvailable(const ProofVerificationDetails& details) = 0;
};

/// The client's side of the handshake:
///
///     nothing known    CHLO →  ← REJ with the server's configuration and proof   verify it, then as below
///     all known        CHLO with half of a key →  (requests may follow)  ← SHLO with the other half
///
/// Afterwards only updates of the configuration may come, for the next time. Any fault closes the connection.
class QuicCryptoClientStream : public QuicCryptoStreamBase {
public:
    /// The configuration outlives it.
    QuicCryptoClientStream(QuicServerIdentity server, QuicClientSessionBase* session, ProofVerifyContext verify_context,
                           QuicCryptoClientConfig* crypto_config);

    void CryptoConnect();
    int client_hellos_sent() const { return client_hellos_sent_; }
    bool channel_id_sent() const { return channel_id_sent_; }

private:
    enum class State {
        kIdle,
        kInitialize,
        kSendClientHello,
        kReceiveRejection,
        kVerifyProof,
        kVerifyProofComplete,
        kGetChannelID,
        kGetChannelIDComplete,
        kReceiveServerHello,
        kInitializeConfigUpdate,
        kNone,
    };
    void OnHandshakeMessage(const CryptoHandshakeMessage& message) override;
    void HandleServerConfigUpdate(const CryptoHandshakeMessage& message);

    /// Until something has to come from elsewhere.
    void DoHandshakeLoop(const CryptoHandshakeMessage* message);
    void DoInitialize(const CachedState& cached);
    void DoSendClientHello(CachedState& cached);
    void DoReceiveRejection(const CryptoHandshakeMessage& message, CachedState& cached);
    QuicAsyncStatus DoVerifyProof(const CachedState& cached);
    void DoVerifyProofComplete(CachedState& cached);
    QuicAsyncStatus DoGetChannelID(const CachedState& cached);
    void DoGetChannelIDComplete();
    void DoReceiveServerHello(const CryptoHandshakeMessage& message, CachedState& cached);
    void DoInitializeConfigUpdate(CachedState& cached);

    void Fail(QuicErrorCode error, const std::string& details = "");
    void AcceptWithoutProof(CachedState& cached);
    bool RequiresChannelID(const CachedState& cached) const;
    void UseCrypters(EncryptionLevel level, CrypterPair crypters);
    QuicConnection& connection() const { return session_->connection(); }
    int64_t WallNow() const { return connection().clock()->WallNow(); }

    const QuicServerIdentity server_;
    QuicClientSessionBase* const session_;
    const ProofVerifyContext verify_context_;
    QuicCryptoClientConfig* const crypto_config_;
    State next_state_ = State::kIdle;
    int client_hellos_sent_ = 0;
    bool stateless_reject_received_ = false;

    uint64_t generation_counter_ = 0;  // of what is being verified
    bool verify_ok_ = false;
    std::string verify_error_details_;
    std::unique_ptr<ProofVerificationDetails> verify_details_;

    std::unique_ptr<ChannelIDKey> channel_id_key_;
    bool channel_id_sent_ = false;
    WeakPtrMaker<QuicCryptoClientStream> pending_{this};  // questions to the verifier and the source of channel ids
};

}  // namespace net

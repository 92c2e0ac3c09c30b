/*
 * Runs the client's side of the QUIC crypto handshake as a state machine. CryptoConnect, messages
 * from the server and answers to asynchronous lookups enter DoHandshakeLoop, which takes step
 * after step until one has to wait or next_state_ is kNone. The path leads from the cached server
 * config over its proof and an optional channel ID to the client hello, then to a rejection, which
 * goes round again, or to the server hello. The cached config is shared through crypto_config_, so
 * another connection can change it between two steps.
 */
#include "net/quic/client/crypto_client_stream.h"

#include "net/runtime/metrics/histogram_site.h"

namespace net {

// Four hellos may go out; when a fifth is due, the connection is closed.
constexpr int kMaxClientHellos = 4;
constexpr size_t kMinimumInchoateHelloSize = 1024, kFramingOverhead = 50;

static const HistogramSite kVerifyProofFailed = HistogramSite::Boolean("Net.QuicVerifyProofFailed.HandshakeConfirmed");
static const HistogramSite kConfigUpdatesIgnored = HistogramSite::Counts("Net.QuicNumServerConfig.UpdateMessagesIgnored");

QuicCryptoClientStream::QuicCryptoClientStream(QuicServerIdentity server, QuicClientSessionBase* session, ProofVerifyContext verify_context,
                                               QuicCryptoClientConfig* crypto_config)
    : QuicCryptoStreamBase(session),
      server_(std::move(server)),
      session_(session),
      verify_context_(std::move(verify_context)),
      crypto_config_(crypto_config) {}

void QuicCryptoClientStream::CryptoConnect() {
    next_state_ = State::kInitialize;
    DoHandshakeLoop(nullptr);
}

// The state is set before the connection is closed, so the loop ends when the failed step returns,
// and a late answer finds nothing to do.
void QuicCryptoClientStream::Fail(QuicErrorCode error, const std::string& details) {
    next_state_ = State::kNone;
    CloseConnectionWithDetails(error, details);
}

void QuicCryptoClientStream::OnHandshakeMessage(const CryptoHandshakeMessage& message) {
    QuicCryptoStreamBase::OnHandshakeMessage(message);
    // An update of the config is accepted only after the handshake, any other message only before
    // its end.
    if (message.tag() == "SCUP"_tag) {
        if (!handshake_confirmed_) return Fail(QUIC_CRYPTO_UPDATE_BEFORE_HANDSHAKE_COMPLETE);
        return HandleServerConfigUpdate(message);
    }
    if (handshake_confirmed_) return Fail(QUIC_CRYPTO_MESSAGE_AFTER_HANDSHAKE_COMPLETE);
    DoHandshakeLoop(&message);
}

void QuicCryptoClientStream::HandleServerConfigUpdate(const CryptoHandshakeMessage& message) {
    std::string details;
    const QuicErrorCode error = crypto_config_->ProcessServerConfigUpdate(message, WallNow(), &crypto_config_->LookupOrCreate(server_),
                                                                          negotiated_parameters_, &details);
    if (error != QUIC_NO_ERROR) return Fail(error, "Server config update invalid: " + details);
    pending_.InvalidateWeakPtrs();  // what was being verified is no longer of interest
    next_state_ = State::kInitializeConfigUpdate;
    // Uses the same loop, but as the handshake is confirmed, DoVerifyProofComplete stops at kNone
    // instead of going on to a client hello.
    DoHandshakeLoop(nullptr);
}

void QuicCryptoClientStream::DoHandshakeLoop(const CryptoHandshakeMessage* message) {
    CachedState& cached = crypto_config_->LookupOrCreate(server_);
    // An answer may come when all is over.
    for (QuicAsyncStatus status = QUIC_SUCCESS; status != QUIC_PENDING && next_state_ != State::kNone;) {
        // Preset to kIdle, so a step that named no successor would end in the error at the bottom
        // instead of being repeated.
        const State state = std::exchange(next_state_, State::kIdle);
        status = QUIC_SUCCESS;
        switch (state) {
            case State::kInitialize:
                DoInitialize(cached);
                break;
            case State::kSendClientHello:
                // Doesn't go round again: what follows needs a new message from the server, and
                // the one at hand is used up.
                return DoSendClientHello(cached);
            case State::kReceiveRejection:
                if (!message) return Fail(QUIC_CRYPTO_INTERNAL_ERROR);
                DoReceiveRejection(*message, cached);
                break;
            case State::kVerifyProof:
                // If the answer is pending, the loop ends, and the callback enters it again at
                // kVerifyProofComplete. Otherwise that state follows at once.
                status = DoVerifyProof(cached);
                break;
            case State::kVerifyProofComplete:
                DoVerifyProofComplete(cached);
                break;
            case State::kGetChannelID:
                status = DoGetChannelID(cached);
                break;
            case State::kGetChannelIDComplete:
                DoGetChannelIDComplete();
                break;
            case State::kReceiveServerHello:
                if (!message) return Fail(QUIC_CRYPTO_INTERNAL_ERROR);
                DoReceiveServerHello(*message, cached);
                break;
            case State::kInitializeConfigUpdate:
                DoInitializeConfigUpdate(cached);
                break;
            case State::kIdle:
            case State::kNone:
                return Fail(QUIC_INVALID_CRYPTO_MESSAGE_TYPE);  // nothing was expected
        }
    }
}

/// What was kept since another connection has to prove itself again.
void QuicCryptoClientStream::DoInitialize(const CachedState& cached) {
    // Without a config or a signature there is nothing to check yet, so the path leads on to a
    // hello, whose rejection can bring them.
    const bool has_proof = !cached.IsEmpty() && !cached.state().server_config_signature.empty();
    next_state_ = has_proof && server_.is_secure ? State::kVerifyProof : State::kGetChannelID;
}

void QuicCryptoClientStream::DoSendClientHello(CachedState& cached) {
    next_state_ = State::kNone;
    if (!connection().connected()) return;
    if (stateless_reject_received_)  // the server wants a new connection
        return connection().CloseConnection(QUIC_CRYPTO_HANDSHAKE_STATELESS_REJECT, false);
    const EncryptionLevel level_of_requests = connection().encryption_level();
    // The server can't have the keys yet when it reads a hello, so this goes out unencrypted, even
    // if an earlier round has raised the level.
    connection().SetDefaultEncryptionLevel(ENCRYPTION_NONE);
    if (client_hellos_sent_ == kMaxClientHellos) return Fail(QUIC_CRYPTO_TOO_MANY_REJECTS);
    ++client_hellos_sent_;
    CryptoHandshakeMessage hello;
    session_->config().ToHandshakeMessage(&hello);
    const QuicVersion version = connection().supported_versions().front();
    if (!cached.IsComplete(WallNow())) {
        crypto_config_->FillInchoateClientHello(server_, version, cached, &negotiated_parameters_, &hello);
        const size_t max_length = connection().MaxPacketLength();
        if (max_length < kMinimumInchoateHelloSize + kFramingOverhead) return Fail(QUIC_INTERNAL_ERROR);
        // Pads the hello to nearly a full packet: a packet length of 1350 gives a minimum of 1300.
        // Lengths below 1024 + 50 = 1074 were refused above.
        hello.set_minimum_size(max_length - kFramingOverhead);
        next_state_ = State::kReceiveRejection;
        SendHandshakeMessage(hello);
        connection().SetDefaultEncryptionLevel(level_of_requests);  // they may have begun: only the hello is for everybody
        return;
    }

    if (negotiated_parameters_.server_nonce.empty() && cached.HasServerNonce())
        negotiated_parameters_.server_nonce = cached.GetNextServerNonce();
    std::string details;
    const QuicErrorCode error =
        crypto_config_->FillClientHello(server_, connection().connection_id(), version, cached, WallNow(), connection().random_generator(),
                                        channel_id_key_.get(), &negotiated_parameters_, &hello, &details);
    if (error != QUIC_NO_ERROR) {
        // Done before closing, so that the next connection doesn't try the same config again.
        cached.InvalidateServerConfig();
        return Fail(error, details);
    }
    channel_id_sent_ = channel_id_key_ != nullptr;
    if (cached.proof_verify_details()) session_->OnProofVerifyDetailsAvailable(*cached.proof_verify_details());
    next_state_ = State::kReceiveServerHello;
    // The order matters: the hello leaves unencrypted, and then the initial keys take over. Later
    // packets use them without waiting for the server's answer.
    SendHandshakeMessage(hello);
    UseCrypters(ENCRYPTION_INITIAL, std::move(negotiated_parameters_.initial_crypters));
    // The old value is false for the first full hello and true when an earlier one was rejected.
    const bool is_first = !std::exchange(encryption_established_, true);
    session_->OnCryptoHandshakeEvent(is_first ? CryptoHandshakeEvent::kEncryptionFirstEstablished
                                              : CryptoHandshakeEvent::kEncryptionReestablished);
}

void QuicCryptoClientStream::UseCrypters(EncryptionLevel level, CrypterPair crypters) {
    connection().InstallAlternativeDecrypter(level, std::move(crypters.decrypter), level == ENCRYPTION_INITIAL);
    connection().InstallEncrypter(level, std::move(crypters.encrypter));
    connection().SetDefaultEncryptionLevel(level);
}

void QuicCryptoClientStream::DoReceiveRejection(const CryptoHandshakeMessage& message, CachedState& cached) {
    if (message.tag() != "REJ"_tag && message.tag() != "SREJ"_tag) return Fail(QUIC_INVALID_CRYPTO_MESSAGE_TYPE, "Expected REJ");
    // DoSendClientHello reads this later and closes the connection instead of sending another
    // hello. The rejection is still processed and its proof checked, so the cache is ready for the
    // next connection.
    stateless_reject_received_ = message.tag() == "SREJ"_tag;
    std::string details;
    const QuicErrorCode error =
        crypto_config_->ProcessRejection(message, WallNow(), &cached, server_.is_secure, &negotiated_parameters_, &details);
    if (error != QUIC_NO_ERROR) return Fail(error, details);
    next_state_ = State::kGetChannelID;
    // Nothing to verify, for example because another connection has already verified this config.
    if (cached.proof_valid()) return;
    if (!server_.is_secure)
        AcceptWithoutProof(cached);
    else if (!cached.state().server_config_signature.empty())
        next_state_ = State::kVerifyProof;
}

void QuicCryptoClientStream::AcceptWithoutProof(CachedState& cached) {
    cached.SetProofValid();
    session_->OnProofValid(cached);
}

// ---- Is it the server?

QuicAsyncStatus QuicCryptoClientStream::DoVerifyProof(const CachedState& cached) {
    // Set before the verifier is asked, since its callback enters the loop at this state. The
    // counter notes which config is being checked, and verify_ok_ stays false until an answer says
    // otherwise.
    next_state_ = State::kVerifyProofComplete;
    generation_counter_ = cached.generation_counter();
    verify_ok_ = false;
    const QuicAsyncStatus status = crypto_config_->proof_verifier()->VerifyProof(
        server_.host_port_pair.host, cached.state().server_config, cached.state().certs, cached.state().server_config_signature,
        &verify_context_, &verify_error_details_, &verify_details_,
        pending_.GetWeakPtr().Bind([this](bool ok, const std::string& error_details, std::unique_ptr<ProofVerificationDetails> details) {
            verify_ok_ = ok;
            verify_error_details_ = error_details;
            verify_details_ = std::move(details);
            DoHandshakeLoop(nullptr);
        }));
    // Notes a success that is returned at once, as the callback does for a pending one. A failure
    // keeps the false from above.
    if (status == QUIC_SUCCESS) verify_ok_ = true;
    return status;
}

void QuicCryptoClientStream::DoVerifyProofComplete(CachedState& cached) {
    if (!verify_ok_) {
        if (verify_details_) session_->OnProofVerifyDetailsAvailable(*verify_details_);
        kVerifyProofFailed.Add(handshake_confirmed_);
        // If the counter has moved, the failed proof belongs to an older config, and the new one
        // is left alone.
        if (generation_counter_ == cached.generation_counter()) cached.ClearProof();  // the next connection asks for another
        return Fail(QUIC_PROOF_INVALID, "Proof invalid: " + verify_error_details_);
    }
    // The verdict concerns the config read in DoVerifyProof. Marking a changed one valid would
    // vouch for data that wasn't checked here, so the proof is verified again.
    if (generation_counter_ != cached.generation_counter()) {  // another connection has changed it meanwhile
        next_state_ = State::kVerifyProof;
        return;
    }
    cached.SetProofValid();
    session_->OnProofValid(cached);
    cached.SetProofVerifyDetails(std::move(verify_details_));
    next_state_ = handshake_confirmed_ ? State::kNone : State::kGetChannelID;
}

// ---- Who are we?

bool QuicCryptoClientStream::RequiresChannelID(const CachedState& cached) const {
    // A channel ID lets the server recognise the client, so none is used in privacy mode.
    if (!server_.is_secure || server_.privacy_mode == PrivacyMode::kEnabled || !crypto_config_->channel_id_source()) return false;
    const CryptoHandshakeMessage* const config = cached.GetServerConfig();
    QuicTagVector demands;
    return config && config->GetTaglist("PDMD"_tag, &demands) == QUIC_NO_ERROR && ContainsTag(demands, "CHID"_tag);
}

QuicAsyncStatus QuicCryptoClientStream::DoGetChannelID(const CachedState& cached) {
    // Drops the key of an earlier round, since a rejection may have brought a config with other
    // demands.
    channel_id_key_ = nullptr;
    if (!RequiresChannelID(cached)) {
        next_state_ = State::kSendClientHello;
        return QUIC_SUCCESS;
    }
    next_state_ = State::kGetChannelIDComplete;
    return crypto_config_->channel_id_source()->GetChannelIDKey(server_.host_port_pair.host, &channel_id_key_,
                                                                pending_.GetWeakPtr().Bind([this](std::unique_ptr<ChannelIDKey> key) {
                                                                    channel_id_key_ = std::move(key);
                                                                    DoHandshakeLoop(nullptr);
                                                                }));
}

void QuicCryptoClientStream::DoGetChannelIDComplete() {
    // The server demands a key, so a failed lookup and an empty answer both end the handshake
    // here.
    if (!channel_id_key_) return Fail(QUIC_INVALID_CHANNEL_ID_SIGNATURE, "Channel ID lookup failed");
    next_state_ = State::kSendClientHello;
}

// ---- The end of the handshake, and what comes later

void QuicCryptoClientStream::DoReceiveServerHello(const CryptoHandshakeMessage& message, CachedState& cached) {
    next_state_ = State::kNone;
    const bool is_encrypted = connection().AlternativeDecrypter() == nullptr;  // else it would still wait for its first packet
    if (message.tag() == "REJ"_tag || message.tag() == "SREJ"_tag) {
        // A server that rejects the hello has no keys from it, so its rejection must be
        // unencrypted. A server hello has to show that it has them, so there the test is reversed.
        if (is_encrypted) return Fail(QUIC_CRYPTO_ENCRYPTION_LEVEL_INCORRECT, "encrypted REJ message");
        // The loop goes on with the same message, which DoReceiveRejection then reads.
        next_state_ = State::kReceiveRejection;
        return;
    }
    if (message.tag() != "SHLO"_tag) return Fail(QUIC_INVALID_CRYPTO_MESSAGE_TYPE, "Expected SHLO or REJ");
    if (!is_encrypted) return Fail(QUIC_CRYPTO_ENCRYPTION_LEVEL_INCORRECT, "unencrypted SHLO message");

    std::string details;
    QuicErrorCode error =
        crypto_config_->ProcessServerHello(message, connection().server_supported_versions(), &cached, &negotiated_parameters_, &details);
    if (error == QUIC_NO_ERROR) error = session_->config().ProcessPeerHello(message, HelloType::kServer, &details);
    if (error != QUIC_NO_ERROR) return Fail(error, "Server hello invalid: " + details);
    session_->OnConfigNegotiated();
    if (!connection().connected()) return;  // what the server grants isn't acceptable
    UseCrypters(ENCRYPTION_FORWARD_SECURE, std::move(negotiated_parameters_.forward_secure_crypters));
    // Set before the event, so that its handler finds the handshake confirmed.
    handshake_confirmed_ = true;
    session_->OnCryptoHandshakeEvent(CryptoHandshakeEvent::kHandshakeConfirmed);
}

void QuicCryptoClientStream::DoInitializeConfigUpdate(CachedState& cached) {
    next_state_ = State::kNone;
    bool is_ignored = false;
    if (!server_.is_secure)
        AcceptWithoutProof(cached);
    else if (!cached.IsEmpty() && !cached.state().server_config_signature.empty())
        next_state_ = State::kVerifyProof;
    else
        is_ignored = true;
    // Adds 1 if a secure server's config has no signature to verify, and 0 otherwise.
    kConfigUpdatesIgnored.Add(is_ignored);
}

}  // namespace net

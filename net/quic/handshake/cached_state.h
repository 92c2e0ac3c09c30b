#pragma once
#include <queue>

#include "net/quic/crypto/crypto_handshake_message.h"
#include "net/quic/handshake/proof_verifier.h"
#include "net/quic/handshake/quic_server_info.h"
#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// What a server has told its client, so that the next connection can begin with a full hello. It may be used only once its proof was
/// verified; whatever changes it takes that back, and moves the generation on.
class CachedState {
public:
    /// Histograms hold the numbers.
    enum class ServerConfigState { kEmpty = 0, kInvalid = 1, kExpired = 3, kInvalidExpiry = 4, kValid = 5 };

    bool IsEmpty() const { return state_.server_config.empty(); }
    bool IsComplete(int64_t wall_seconds) const;
    const CryptoHandshakeMessage* GetServerConfig() const;  // null: there is none that makes sense

    ServerConfigState SetServerConfig(std::string_view server_config, int64_t wall_seconds, std::string* error_details);
    void InvalidateServerConfig();
    void SetProof(const std::vector<std::string>& certs, std::string_view signature);
    void ClearProof();
    void SetProofValid() { server_config_valid_ = true; }
    void SetProofInvalid();
    void SetProofVerifyDetails(std::unique_ptr<ProofVerificationDetails> details) { proof_verify_details_ = std::move(details); }
    void set_source_address_token(std::string_view token) { state_.source_address_token = token; }

    /// With what was kept since the last time. It is as good as new, but for its proof.
    bool Initialize(const QuicServerInfoState& state, int64_t wall_seconds);
    /// With what is known of another host of the same servers.
    void InitializeFrom(const CachedState& other);

    const QuicServerInfoState& state() const { return state_; }
    bool proof_valid() const { return server_config_valid_; }
    uint64_t generation_counter() const { return generation_counter_; }
    const ProofVerificationDetails* proof_verify_details() const { return proof_verify_details_.get(); }

    // From a server that keeps nothing between two hellos.
    void AddServerDesignatedConnectionId(QuicConnectionId id) { server_designated_connection_ids_.push(id); }
    void AddServerNonce(std::string nonce) { server_nonces_.push(std::move(nonce)); }
    bool HasServerNonce() const { return !server_nonces_.empty(); }
    std::string GetNextServerNonce();

private:
    QuicServerInfoState state_;
    mutable std::unique_ptr<CryptoHandshakeMessage> parsed_server_config_;
    bool server_config_valid_ = false;
    uint64_t generation_counter_ = 0;
    std::unique_ptr<ProofVerificationDetails> proof_verify_details_;
    std::queue<QuicConnectionId> server_designated_connection_ids_;
    std::queue<std::string> server_nonces_;
};

}  // namespace net

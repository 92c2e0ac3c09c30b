#pragma once
#include <map>

#include "net/quic/handshake/cached_state.h"
#include "net/quic/handshake/certificate_compression.h"
#include "net/quic/handshake/channel_id.h"
#include "net/quic/handshake/key_derivation.h"
#include "net/quic/handshake/key_exchange.h"
#include "net/quic/protocol/quic_time.h"

namespace net {

/// What the two ends of one connection have agreed on, and what they need until then.
struct QuicCryptoNegotiatedParameters {
    QuicTag key_exchange = 0;
    QuicTag aead = 0;
    std::string initial_premaster_secret, forward_secure_premaster_secret, subkey_secret;
    CrypterPair initial_crypters, forward_secure_crypters;  // until the connection takes them
    std::string client_nonce, server_nonce;
    std::string hkdf_input_suffix;          // all that both ends have seen of the hello
    std::vector<std::string> cached_certs;  // those that the server needn't send
    std::unique_ptr<QuicKeyExchange> client_key_exchange;
};

/// What clients want of the handshake, whatever the server.
struct QuicCryptoConfig {
    // The best first.
    QuicTagVector key_exchanges = {"C255"_tag, "P256"_tag};
    QuicTagVector aeads = {"CC12"_tag, "AESG"_tag};
    std::shared_ptr<const CommonCertSets> common_cert_sets;  // none unless somebody has them
};

/// The client's side of all handshakes: builds the hellos, reads the answers, and remembers for each server what spares the next connection
/// a round trip. Lives on the network thread and outlives its connections.
class QuicCryptoClientConfig : public QuicCryptoConfig {
public:
    void SetProofVerifier(std::unique_ptr<ProofVerifier> verifier) { proof_verifier_ = std::move(verifier); }
    void SetChannelIDSource(std::unique_ptr<ChannelIDSource> source) { channel_id_source_ = std::move(source); }
    ProofVerifier* proof_verifier() const { return proof_verifier_.get(); }
    ChannelIDSource* channel_id_source() const { return channel_id_source_.get(); }

    /// Hosts that end so (".cdn.example") belong to the same servers: what one has told, helps with all.
    void AddCanonicalSuffix(std::string suffix) { canonical_suffixes_.push_back(std::move(suffix)); }
    void set_user_agent_id(std::string id) { user_agent_id_ = std::move(id); }
    void set_disable_ecdsa(bool disabled) { disable_ecdsa_ = disabled; }
    void PreferAes();

    CachedState& LookupOrCreate(const QuicServerIdentity& server);

    /// Asks for the server's configuration.
    void FillInchoateClientHello(const QuicServerIdentity& server, QuicVersion preferred_version, const CachedState& cached,
                                 QuicCryptoNegotiatedParameters* parameters, CryptoHandshakeMessage* hello) const;
    /// After it, both ends have the initial keys. There may be no channel id. The error's text is filled with it.
    QuicErrorCode FillClientHello(const QuicServerIdentity& server, QuicConnectionId connection_id, QuicVersion preferred_version,
                                  const CachedState& cached, int64_t wall_seconds, RandomSource* random, const ChannelIDKey* channel_id_key,
                                  QuicCryptoNegotiatedParameters* parameters, CryptoHandshakeMessage* hello,
                                  std::string* error_details) const;

    QuicErrorCode ProcessRejection(const CryptoHandshakeMessage& rejection, int64_t wall_seconds, CachedState* cached, bool is_secure,
                                   QuicCryptoNegotiatedParameters* parameters, std::string* error_details) const;
    /// `negotiated_versions`: what the server offered when it didn't take ours; else none.
    QuicErrorCode ProcessServerHello(const CryptoHandshakeMessage& hello, const QuicVersionList& negotiated_versions, CachedState* cached,
                                     QuicCryptoNegotiatedParameters* parameters, std::string* error_details) const;
    QuicErrorCode ProcessServerConfigUpdate(const CryptoHandshakeMessage& update, int64_t wall_seconds, CachedState* cached,
                                            const QuicCryptoNegotiatedParameters& parameters, std::string* error_details) const;

private:
    bool PopulateFromCanonicalConfig(const QuicServerIdentity& server, CachedState& state);
    QuicErrorCode CacheNewServerConfig(const CryptoHandshakeMessage& message, int64_t wall_seconds, CachedState* cached,
                                       const std::vector<std::string>& cached_certs, std::string* error_details) const;
    QuicErrorCode AddChannelID(const ChannelIDKey& key, const std::string& connection_id, const std::string& server_config,
                               const QuicCryptoNegotiatedParameters& parameters, CryptoHandshakeMessage* hello,
                               std::string* error_details) const;

    std::map<QuicServerIdentity, CachedState> cached_states_;
    std::map<QuicServerIdentity, QuicServerIdentity> canonical_server_map_;  // from a suffix to the server last used for it
    std::vector<std::string> canonical_suffixes_;
    std::unique_ptr<ProofVerifier> proof_verifier_;
    std::unique_ptr<ChannelIDSource> channel_id_source_;
    bool disable_ecdsa_ = false;
    std::string user_agent_id_;
};

}  // namespace net

/*
 * Writes the client's handshake messages and takes in the server's answers. LookupOrCreate gives
 * the state kept for a server; while that has no usable config, an inchoate hello asks for one,
 * and ProcessRejection stores what comes back through CacheNewServerConfig. FillClientHello then
 * chooses algorithms from the config and derives the initial keys, and ProcessServerHello derives
 * the forward secure ones. The negotiated parameters carry nonces, key exchange and key input from
 * one step to the next, so one handshake must use the same object throughout.
 */
#include "net/quic/handshake/crypto_client_config.h"

#include "net/quic/crypto/crypto_framer.h"
#include "net/quic/crypto/fnv_hash.h"
#include "net/quic/wire/quic_data_writer.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"

namespace net {

using namespace std::literals;

constexpr size_t kMinimumClientHelloSize = 1024;  // so that nobody gets much for little at somebody else's expense

static const HistogramSite kPopulatedFromCanonicalConfig =
    HistogramSite::Boolean("Net.QuicCryptoClientConfig.PopulatedFromCanonicalConfig");
// A sample is a set of reasons packed into bits, so the values lie far apart, which suits a sparse
// histogram.
static const HistogramSite kSecureRejectReasons = HistogramSite::Sparse("Net.QuicClientHelloRejectReasons.Secure");
static const HistogramSite kInsecureRejectReasons = HistogramSite::Sparse("Net.QuicClientHelloRejectReasons.Insecure");

/// Gives the error, with its text.
static QuicErrorCode Fault(QuicErrorCode error, const char* text, std::string* error_details) {
    *error_details = text;
    return error;
}

// FillClientHello goes by our own order, so the first place decides. The others keep their order:
// A, B, AESG becomes AESG, A, B. Without AESG in the list nothing changes.
void QuicCryptoClientConfig::PreferAes() {
    const auto aes = std::find(aeads.begin(), aeads.end(), "AESG"_tag);
    if (aes != aeads.end()) std::rotate(aeads.begin(), aes, aes + 1);
}

// ---- What is remembered

CachedState& QuicCryptoClientConfig::LookupOrCreate(const QuicServerIdentity& server) {
    // Another host's state is tried only when the entry is new, so the histogram has one sample
    // for each entry made, not for each lookup.
    const auto [entry, is_new] = cached_states_.try_emplace(server);
    if (is_new) kPopulatedFromCanonicalConfig.Add(PopulateFromCanonicalConfig(server, entry->second));
    return entry->second;
}

// Lets hosts under one suffix share what is known. With the suffix ".x", the first host a.x is
// only noted and gets nothing; when b.x comes, it starts from the state of a.x if the proof of
// that is valid, and is noted in its place. False means that the state stays as it was.
bool QuicCryptoClientConfig::PopulateFromCanonicalConfig(const QuicServerIdentity& server, CachedState& state) {
    const auto suffix = std::find_if(canonical_suffixes_.begin(), canonical_suffixes_.end(), [&](const std::string& text) {
        return EndsWithText(server.host_port_pair.host, text, MatchCase::kIgnoreAscii);
    });
    if (suffix == canonical_suffixes_.end()) return false;
    QuicServerIdentity canonical = server;
    // Only the host is replaced, so servers that differ in another part of their identity, such as
    // the port, do not share.
    canonical.host_port_pair.host = *suffix;
    const auto [entry, is_first] = canonical_server_map_.try_emplace(std::move(canonical), server);
    if (is_first) return false;
    // This may add an empty state, whose proof is not valid, so it ends at the next line. `state`
    // refers into the same map, which therefore has to keep references good when it grows.
    const CachedState& known = cached_states_[entry->second];
    if (!known.proof_valid()) return false;
    // The newest host becomes the source for the next one. If the proof was not valid, the older
    // host stays noted.
    entry->second = server;
    state.InitializeFrom(known);
    return true;
}

// ---- Hellos

void QuicCryptoClientConfig::FillInchoateClientHello(const QuicServerIdentity& server, QuicVersion preferred_version,
                                                     const CachedState& cached, QuicCryptoNegotiatedParameters* parameters,
                                                     CryptoHandshakeMessage* hello) const {
    hello->set_tag("CHLO"_tag);
    // The padding comes with serialization, so fields can still be added after this.
    hello->set_minimum_size(kMinimumClientHelloSize);
    if (CryptoUtils::IsValidSNI(server.host_port_pair.host)) hello->SetStringPiece("SNI"_tag, server.host_port_pair.host);
    hello->SetValue("VER"_tag, QuicVersionToTag(preferred_version));
    if (!user_agent_id_.empty()) hello->SetStringPiece("UAID"_tag, user_agent_id_);
    if (!cached.state().source_address_token.empty()) hello->SetStringPiece("STK"_tag, cached.state().source_address_token);
    // Only secure servers are asked for a proof; the tag says which kinds the client takes, and
    // changes when ECDSA is disabled.
    if (server.is_secure) hello->SetTaglist("PDMD"_tag, {disable_ecdsa_ ? "X59R"_tag : "X509"_tag});
    if (common_cert_sets) hello->SetStringPiece("CCS"_tag, common_cert_sets->GetCommonHashes());
    // A copy, because the answer may name these certificates by hash and is decompressed with
    // exactly this list, even if the cached state has changed by then.
    parameters->cached_certs = cached.state().certs;
    std::vector<uint64_t> hashes;
    // Must be the same hash that CertCompressor::DecompressChain computes to find a certificate
    // again.
    for (const std::string& cert : parameters->cached_certs) hashes.push_back(Fnv1a64(cert));
    if (!hashes.empty()) hello->SetVector("CCRT"_tag, hashes);
}

// Makes a full hello out of an inchoate one, and the initial keys with it. The order matters: the
// keys depend on the serialized bytes, so every field has to be in place before them. After an
// error, hello and parameters may be partly filled.
QuicErrorCode QuicCryptoClientConfig::FillClientHello(const QuicServerIdentity& server, QuicConnectionId connection_id,
                                                      QuicVersion preferred_version, const CachedState& cached, int64_t wall_seconds,
                                                      RandomSource* random, const ChannelIDKey* channel_id_key,
                                                      QuicCryptoNegotiatedParameters* parameters, CryptoHandshakeMessage* hello,
                                                      std::string* error_details) const {
    const auto fault = [error_details](QuicErrorCode error, const char* text) { return Fault(error, text, error_details); };
    FillInchoateClientHello(server, preferred_version, cached, parameters, hello);
    const CryptoHandshakeMessage* const config = cached.GetServerConfig();
    if (!config) return fault(QUIC_CRYPTO_INTERNAL_ERROR, "Handshake not ready");

    std::string_view server_config_id;
    if (!config->GetStringPiece("SCID"_tag, &server_config_id)) return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "SCFG missing SCID");
    // Tells the server which of its configs the hello was made for.
    hello->SetStringPiece("SCID"_tag, server_config_id);

    QuicTagVector their_aeads, their_key_exchanges;
    if (config->GetTaglist("AEAD"_tag, &their_aeads) != QUIC_NO_ERROR ||
        config->GetTaglist("KEXS"_tag, &their_key_exchanges) != QUIC_NO_ERROR)
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Missing AEAD or KEXS");
    size_t index;
    // Our order wins: with ours A, B and theirs B, A, the choice is A. `index` is the place of the
    // key exchange in the server's list, needed for its public value below.
    if (!FindMutualTag(aeads, their_aeads, TagPriority::kOurs, &parameters->aead) ||
        !FindMutualTag(key_exchanges, their_key_exchanges, TagPriority::kOurs, &parameters->key_exchange, &index))
        return fault(QUIC_CRYPTO_NO_SUPPORT, "Unsupported AEAD or KEXS");
    hello->SetTaglist("AEAD"_tag, {parameters->aead});
    hello->SetTaglist("KEXS"_tag, {parameters->key_exchange});

    std::string_view public_value, orbit;
    // The public values stand in the same order as KEXS: if the server lists P, Q and Q was
    // chosen, index is 1 and the second value is taken.
    if (config->GetNthValue24("PUBS"_tag, index, &public_value) != QUIC_NO_ERROR)
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Missing public value");
    if (!config->GetStringPiece("OBIT"_tag, &orbit) || orbit.size() != 8)
        return fault(QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND, "SCFG missing OBIT");
    // Kept in the parameters because each key derivation of this handshake takes it, up to the one
    // in ProcessServerHello.
    parameters->client_nonce = CryptoUtils::GenerateNonce(wall_seconds, random, orbit);
    hello->SetStringPiece("NONC"_tag, parameters->client_nonce);
    // Comes from an earlier rejection. The key derivation takes it as well, so both ends must have
    // the same one.
    if (!parameters->server_nonce.empty()) hello->SetStringPiece("SNO"_tag, parameters->server_nonce);

    // Has to outlive this call: ProcessServerHello combines the same private value with a second
    // public value from the server.
    parameters->client_key_exchange = QuicKeyExchange::Create(parameters->key_exchange, random);
    if (!parameters->client_key_exchange) return fault(QUIC_CRYPTO_INTERNAL_ERROR, "Configured to support an unknown key exchange");
    if (!parameters->client_key_exchange->ComputeSharedKey(public_value, &parameters->initial_premaster_secret))
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Key exchange failure");
    hello->SetStringPiece("PUBS"_tag, parameters->client_key_exchange->PublicValue());

    const std::string id = LittleEndianBytes(connection_id);
    const std::string& server_config = cached.state().server_config;
    // Comes before the final serialization, since the keys must cover the signature, too.
    if (channel_id_key) {
        const QuicErrorCode error = AddChannelID(*channel_id_key, id, server_config, *parameters, hello, error_details);
        if (error != QUIC_NO_ERROR) return error;
    }
    const std::string* const serialized = hello->GetSerialized();
    if (!serialized) return fault(QUIC_CRYPTO_INTERNAL_ERROR, "Handshake not ready");
    // Connection ID, the hello's exact bytes and the server config, in this order.
    // ProcessServerHello uses it again under another label. A change to the hello after this would
    // leave the two ends with different keys.
    parameters->hkdf_input_suffix = id + *serialized + server_config;
    // The zero byte parts the label from what follows, and needs the s suffix to survive. No
    // subkey secret is asked for here; it comes with the forward secure keys.
    if (!CryptoUtils::DeriveKeys(parameters->initial_premaster_secret, parameters->aead, parameters->client_nonce, parameters->server_nonce,
                                 "QUIC key expansion\0"s + parameters->hkdf_input_suffix, Perspective::kClient,
                                 &parameters->initial_crypters, nullptr))
        return fault(QUIC_CRYPTO_SYMMETRIC_KEY_SETUP_FAILED, "Symmetric key setup failed");
    return QUIC_NO_ERROR;
}

/// The key signs the hello as it is without padding; keys are later made from the padded one, with the signature.
QuicErrorCode QuicCryptoClientConfig::AddChannelID(const ChannelIDKey& key, const std::string& connection_id,
                                                   const std::string& server_config, const QuicCryptoNegotiatedParameters& parameters,
                                                   CryptoHandshakeMessage* hello, std::string* error_details) const {
    // Put back at the end, so that the hello that is sent has its full size again.
    const size_t minimum_size = hello->minimum_size();
    hello->set_minimum_size(0);
    const std::string* const unpadded = hello->GetSerialized();
    // Serves twice, as the text to sign and as input for the keys that seal the signature. It is a
    // copy, made before CETV changes the hello.
    const std::string input = "QUIC CETV block\0"s + connection_id + (unpadded ? *unpadded : "") + server_config;
    const auto signature = unpadded ? key.Sign(input) : std::nullopt;
    // Reached when the hello could not be serialized as well as when the key did not sign.
    if (!signature) return Fault(QUIC_INVALID_CHANNEL_ID_SIGNATURE, "Channel ID signature failed", error_details);
    CryptoHandshakeMessage proof("CETV"_tag);
    proof.SetStringPiece("CIDK"_tag, key.SerializeKey());
    proof.SetStringPiece("CIDS"_tag, *signature);

    // Keys of their own, from another label and the unpadded hello. They seal a single message, so
    // packet number 0 is used just once with them, and the initial crypters stay untouched.
    CrypterPair crypters;  // for this only
    if (!CryptoUtils::DeriveKeys(parameters.initial_premaster_secret, parameters.aead, parameters.client_nonce, parameters.server_nonce,
                                 input, Perspective::kClient, &crypters, nullptr))
        return Fault(QUIC_CRYPTO_SYMMETRIC_KEY_SETUP_FAILED, "Symmetric key setup failed", error_details);
    const std::string& plain = *proof.GetSerialized();
    std::string sealed(crypters.encrypter->GetCiphertextSize(plain.size()), '\0');
    size_t sealed_size;
    if (!crypters.encrypter->EncryptPacket(0, "", plain, sealed.data(), &sealed_size, sealed.size()))
        return Fault(QUIC_ENCRYPTION_FAILURE, "Packet encryption failed", error_details);
    // Sent encrypted, since the public key in it would let anybody on the way recognize the
    // client. The buffer is cut to the size really written.
    hello->SetStringPiece("CETV"_tag, std::string_view(sealed).substr(0, sealed_size));
    // The serialization made above has neither CETV nor padding and must not be used again.
    hello->MarkDirty();
    hello->set_minimum_size(minimum_size);
    return QUIC_NO_ERROR;
}

// ---- Answers

QuicErrorCode QuicCryptoClientConfig::CacheNewServerConfig(const CryptoHandshakeMessage& message, int64_t wall_seconds, CachedState* cached,
                                                           const std::vector<std::string>& cached_certs, std::string* error_details) const {
    std::string_view server_config, token, proof, certs;
    if (!message.GetStringPiece("SCFG"_tag, &server_config))
        return Fault(QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND, "Missing SCFG", error_details);
    using State = CachedState::ServerConfigState;
    // The config is stored before token and proof are looked at, so a later error does not undo
    // it. An expired config has its own error code; the other failures share one.
    const State state = cached->SetServerConfig(server_config, wall_seconds, error_details);
    if (state == State::kExpired) return QUIC_CRYPTO_SERVER_CONFIG_EXPIRED;
    if (state != State::kValid) return QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER;
    if (message.GetStringPiece("STK"_tag, &token)) cached->set_source_address_token(token);

    // Proof and certificates belong together. Both are stored, neither is accepted as a bare
    // config, and one alone is an error that names the missing half.
    const bool has_proof = message.GetStringPiece("PROF"_tag, &proof), has_certs = message.GetStringPiece(kCertificateTag, &certs);
    if (has_proof && has_certs) {
        std::vector<std::string> chain;
        // cached_certs has to be the list whose hashes the hello sent, or entries of the cached
        // kind are not found.
        if (!CertCompressor::DecompressChain(certs, cached_certs, common_cert_sets.get(), &chain))
            return Fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Certificate data invalid", error_details);
        // Only stores them. Nothing here asks the verifier, so the proof has still to be verified
        // before the config is used.
        cached->SetProof(chain, proof);
        return QUIC_NO_ERROR;
    }
    // An older proof does not vouch for the config just stored. This happens before the error for
    // a missing half, too.
    if (proof_verifier_) cached->ClearProof();
    if (!has_proof && !has_certs) return QUIC_NO_ERROR;
    return Fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, has_proof ? "Certificate missing" : "Proof missing", error_details);
}

// Takes in a REJ or SREJ, after which a full hello can be tried. Both bring a config; a stateless
// one must also name the connection ID to come back with.
QuicErrorCode QuicCryptoClientConfig::ProcessRejection(const CryptoHandshakeMessage& rejection, int64_t wall_seconds, CachedState* cached,
                                                       bool is_secure, QuicCryptoNegotiatedParameters* parameters,
                                                       std::string* error_details) const {
    const bool is_stateless = rejection.tag() == "SREJ"_tag;
    if (rejection.tag() != "REJ"_tag && !is_stateless)
        return Fault(QUIC_CRYPTO_INTERNAL_ERROR, "Message is not REJ or SREJ", error_details);
    const QuicErrorCode error = CacheNewServerConfig(rejection, wall_seconds, cached, parameters->cached_certs, error_details);
    if (error != QUIC_NO_ERROR) return error;
    std::string_view nonce;
    // The next FillClientHello sends it back and puts it into the keys. Without a new one the
    // earlier nonce stays.
    if (rejection.GetStringPiece("SNO"_tag, &nonce)) parameters->server_nonce = nonce;

    if (QuicTagVector reasons; rejection.GetTaglist("RREJ"_tag, &reasons) == QUIC_NO_ERROR) {
        // Reason n sets bit n - 1: reasons 1 and 3 give 1 + 4 = 5. Zero and anything from 32 up
        // are left out, so the shift is at most 30.
        uint32_t packed = 0;
        for (const QuicTag reason : reasons)
            if (reason > 0 && reason < 32) packed |= uint32_t(1) << (reason - 1);
        (is_secure ? kSecureRejectReasons : kInsecureRejectReasons).Add(packed);
    }
    if (!is_stateless) return QUIC_NO_ERROR;

    QuicConnectionId connection_id;
    // The ID is required, the nonce is not. By now the config has been cached, and stays so even
    // if this fails.
    if (rejection.GetUint64("RCID"_tag, &connection_id) != QUIC_NO_ERROR)
        return Fault(QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND, "Missing RCID", error_details);
    cached->AddServerDesignatedConnectionId(connection_id);
    if (!nonce.empty()) cached->AddServerNonce(std::string(nonce));
    return QUIC_NO_ERROR;
}

// Needs the parameters that FillClientHello filled: the key exchange is used without a check for
// null, and nonces and key input must be those of the hello sent.
QuicErrorCode QuicCryptoClientConfig::ProcessServerHello(const CryptoHandshakeMessage& hello, const QuicVersionList& negotiated_versions,
                                                         CachedState* cached, QuicCryptoNegotiatedParameters* parameters,
                                                         std::string* error_details) const {
    const auto fault = [error_details](QuicErrorCode error, const char* text) { return Fault(error, text, error_details); };
    if (hello.tag() != "SHLO"_tag) return fault(QUIC_INVALID_CRYPTO_MESSAGE_TYPE, "Bad tag");
    QuicTagVector versions;
    if (hello.GetTaglist("VER"_tag, &versions) != QUIC_NO_ERROR)
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "server hello missing version list");
    // The list must equal the one from version negotiation in length and order: after A, B neither
    // B, A nor A alone will do. A difference can mean that somebody on the way changed the list to
    // force another version. An empty list leaves nothing to compare.
    if (!negotiated_versions.empty() &&
        !std::equal(versions.begin(), versions.end(), negotiated_versions.begin(), negotiated_versions.end(),
                    [](QuicTag tag, QuicVersion version) { return QuicTagToVersion(tag) == version; }))
        return fault(QUIC_VERSION_NEGOTIATION_MISMATCH, "Downgrade attack detected");

    std::string_view token, public_value;
    if (hello.GetStringPiece("STK"_tag, &token)) cached->set_source_address_token(token);
    if (!hello.GetStringPiece("PUBS"_tag, &public_value))
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "server hello missing forward secure public value");
    // The private value is that of the hello, but the server's public value is new, and so is the
    // secret.
    if (!parameters->client_key_exchange->ComputeSharedKey(public_value, &parameters->forward_secure_premaster_secret))
        return fault(QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER, "Key exchange failure");
    // Nonces and suffix are those of the initial keys, which ties these to the same hello; the
    // label and the secret differ.
    if (!CryptoUtils::DeriveKeys(parameters->forward_secure_premaster_secret, parameters->aead, parameters->client_nonce,
                                 parameters->server_nonce, "QUIC forward secure key expansion\0"s + parameters->hkdf_input_suffix,
                                 Perspective::kClient, &parameters->forward_secure_crypters, &parameters->subkey_secret))
        return fault(QUIC_CRYPTO_SYMMETRIC_KEY_SETUP_FAILED, "Symmetric key setup failed");
    return QUIC_NO_ERROR;
}

// Changes only the cached state, for later connections. The parameters are const, so the keys in
// use stay, and they supply the certificates that the hello offered.
QuicErrorCode QuicCryptoClientConfig::ProcessServerConfigUpdate(const CryptoHandshakeMessage& update, int64_t wall_seconds,
                                                                CachedState* cached, const QuicCryptoNegotiatedParameters& parameters,
                                                                std::string* error_details) const {
    if (update.tag() != "SCUP"_tag)
        return Fault(QUIC_INVALID_CRYPTO_MESSAGE_TYPE, "Server-config update must have the tag SCUP.", error_details);
    return CacheNewServerConfig(update, wall_seconds, cached, parameters.cached_certs, error_details);
}

}  // namespace net

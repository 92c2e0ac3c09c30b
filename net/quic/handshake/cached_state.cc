/*
 * Holds a server's config with the certificates and signature that prove it, and tells whether
 * they can still be used. SetServerConfig and Initialize check the expiry before they take a
 * config, and IsComplete checks it again, since time has passed. The parsed config is kept beside
 * its text and must change with it. A new config, or a different proof given to SetProof, ends the
 * validity of the old proof and raises the generation counter.
 */
#include "net/quic/handshake/cached_state.h"

#include "net/quic/crypto/crypto_framer.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

static const HistogramSite kInchoateClientHelloReason = HistogramSite::Enumeration("Net.QuicInchoateClientHelloReason", 6);
static const HistogramSite kDiskCacheState = HistogramSite::Enumeration("Net.QuicServerInfo.DiskCacheState", 6);
static const HistogramSite kInvalidDuration =
    HistogramSite::Times("Net.QuicClientHelloServerConfig.InvalidDuration", std::chrono::seconds(60), std::chrono::hours(20 * 24));

bool CachedState::IsComplete(int64_t wall_seconds) const {
    // These numbers go into the histogram, so a new reason belongs at the end and must stay below
    // 6.
    enum Reason { kEmpty, kNoProof, kInvalidConfig, kExpired, kInvalidExpiry };
    const auto refuse = [](Reason reason) {
        kInchoateClientHelloReason.Add(reason);
        return false;
    };
    if (IsEmpty()) return refuse(kEmpty);
    if (!server_config_valid_) return refuse(kNoProof);
    const CryptoHandshakeMessage* const config = GetServerConfig();
    if (!config) return refuse(kInvalidConfig);
    uint64_t expiry;
    if (config->GetUint64("EXPY"_tag, &expiry) != QUIC_NO_ERROR) return refuse(kInvalidExpiry);
    // The second of expiry is already too late: with an expiry of 100, 99 passes and 100 doesn't.
    // Past this line the time is at least the expiry, so the unsigned difference below can't wrap.
    if (uint64_t(wall_seconds) < expiry) return true;
    kInvalidDuration.AddTime(std::chrono::seconds(uint64_t(wall_seconds) - expiry));
    return refuse(kExpired);
}

const CryptoHandshakeMessage* CachedState::GetServerConfig() const {
    // Parsed on first use and then kept. A text that doesn't parse leaves null, so the next call
    // tries again. The pointer belongs to this object and mustn't be used after the config
    // changes.
    if (!parsed_server_config_ && !IsEmpty()) parsed_server_config_ = CryptoFramer::ParseMessage(state_.server_config);
    return parsed_server_config_.get();
}

CachedState::ServerConfigState CachedState::SetServerConfig(std::string_view server_config, int64_t wall_seconds,
                                                            std::string* error_details) {
    // The same text again needs no new parse and keeps its proof, yet its expiry is still checked.
    // A refused config leaves the stored text as it was.
    const bool is_known = server_config == state_.server_config;
    std::unique_ptr<CryptoHandshakeMessage> parsed = is_known ? nullptr : CryptoFramer::ParseMessage(server_config);
    const CryptoHandshakeMessage* const config = is_known ? GetServerConfig() : parsed.get();
    const auto refuse = [error_details](const char* why, ServerConfigState state) {
        *error_details = why;
        return state;
    };
    if (!config) return refuse("SCFG invalid", ServerConfigState::kInvalid);
    uint64_t expiry;
    if (config->GetUint64("EXPY"_tag, &expiry) != QUIC_NO_ERROR) return refuse("SCFG missing EXPY", ServerConfigState::kInvalidExpiry);
    if (uint64_t(wall_seconds) >= expiry) return refuse("SCFG has expired", ServerConfigState::kExpired);
    if (!is_known) {
        state_.server_config = server_config;
        // The proof was for the old text and can't vouch for the new one.
        SetProofInvalid();
        parsed_server_config_ = std::move(parsed);
    }
    return ServerConfigState::kValid;
}

void CachedState::InvalidateServerConfig() {
    state_.server_config.clear();
    parsed_server_config_ = nullptr;
    SetProofInvalid();
    server_designated_connection_ids_ = {};
}

void CachedState::SetProof(const std::vector<std::string>& certs, std::string_view signature) {
    // The same proof again keeps its validity and the generation.
    if (signature == state_.server_config_signature && certs == state_.certs) return;
    SetProofInvalid();
    state_.certs = certs;
    state_.server_config_signature = signature;
}

void CachedState::ClearProof() {
    SetProofInvalid();
    state_.certs.clear();
    state_.server_config_signature.clear();
}

void CachedState::SetProofInvalid() {
    server_config_valid_ = false;
    ++generation_counter_;
}

bool CachedState::Initialize(const QuicServerInfoState& state, int64_t wall_seconds) {
    ServerConfigState result = ServerConfigState::kEmpty;
    std::string error_details;
    if (!state.server_config.empty()) result = SetServerConfig(state.server_config, wall_seconds, &error_details);
    kDiskCacheState.Add(int(result));
    if (result != ServerConfigState::kValid) return false;
    // Only now do the certificates and the signature come in too. The config text is the one
    // SetServerConfig has just accepted, so the parsed config still fits.
    state_ = state;
    return true;
}

void CachedState::InitializeFrom(const CachedState& other) {
    state_ = other.state_;
    // Not copied: GetServerConfig parses the copied text when it is next asked.
    parsed_server_config_ = nullptr;
    server_config_valid_ = other.server_config_valid_;
    server_designated_connection_ids_ = other.server_designated_connection_ids_;
    if (other.proof_verify_details_) proof_verify_details_ = other.proof_verify_details_->Clone();
    ++generation_counter_;
}

std::string CachedState::GetNextServerNonce() {
    // Each nonce is handed out once, oldest first. Callers must be ready for an empty string when
    // none is left.
    if (server_nonces_.empty()) {
        LogError("Attempting to consume a server nonce that was never designated.");
        return "";
    }
    // Moved out first, as pop destroys the element.
    std::string nonce = std::move(server_nonces_.front());
    server_nonces_.pop();
    return nonce;
}

}  // namespace net

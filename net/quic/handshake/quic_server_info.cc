/*
 * Turns what is known of a server into bytes for storage and back: SerializeAndClear writes the
 * fields in the order in which ReadServerInfo expects them, behind a version number, and both it
 * and a failed Parse leave the state empty.
 */
#include "net/quic/handshake/quic_server_info.h"

#include "net/runtime/pickle.h"

namespace net {

constexpr int32_t kServerInfoVersion = 1;

std::string QuicServerIdentity::ToText() const {
    return (is_secure ? "https://" : "http://") + host_port_pair.Text() + (privacy_mode == PrivacyMode::kEnabled ? "/private" : "");
}

static bool ReadServerInfo(std::string_view bytes, QuicServerInfoState& state) {
    const Pickle pickle = Pickle::ReadOnly(bytes);
    PickleReader reader(pickle);
    int32_t version;
    uint32_t count;
    if (!reader.ReadInt(version) || version != kServerInfoVersion || !reader.ReadString(state.server_config) ||
        !reader.ReadString(state.source_address_token) || !reader.ReadString(state.server_config_signature) || !reader.ReadUInt32(count))
        return false;
    // The count comes from the stored bytes, so no room is reserved for it; one that is too high
    // fails at the first missing string.
    for (; count > 0; --count)
        if (!reader.ReadString(state.certs.emplace_back())) return false;
    return true;
}

bool QuicServerInfo::Parse(std::string_view bytes) {
    // Reading appends to certs, so old ones must go first.
    state_ = {};
    if (ReadServerInfo(bytes, state_)) return true;
    state_ = {};
    return false;
}

std::string QuicServerInfo::SerializeAndClear() {
    Pickle pickle;
    pickle.WriteInt(kServerInfoVersion);
    pickle.WriteString(state_.server_config);
    pickle.WriteString(state_.source_address_token);
    pickle.WriteString(state_.server_config_signature);
    pickle.WriteUInt32(uint32_t(state_.certs.size()));
    for (const std::string& cert : state_.certs) pickle.WriteString(cert);
    state_ = {};
    return std::string(pickle.Bytes());
}

}  // namespace net

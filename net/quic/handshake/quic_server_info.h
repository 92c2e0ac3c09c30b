#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "net/base/host_port_pair.h"
#include "net/base/net_errors.h"
#include "net/http/http_request_info.h"
#include "net/runtime/time.h"

namespace net {

/// A QUIC server, as one client sees it: what is learnt from it in one way isn't used in another.
struct QuicServerIdentity {
    HostPortPair host_port_pair;
    bool is_secure = false;
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;

    std::string ToText() const;  // "https://example.org:443/private"

    friend bool operator==(const QuicServerIdentity&, const QuicServerIdentity&) = default;
    friend bool operator<(const QuicServerIdentity& a, const QuicServerIdentity& b) {
        if (a.host_port_pair != b.host_port_pair) return a.host_port_pair < b.host_port_pair;
        return std::pair(a.is_secure, a.privacy_mode) < std::pair(b.is_secure, b.privacy_mode);
    }
};

/// What a server's next greeting can be spared.
struct QuicServerInfoState {
    std::string server_config, source_address_token, server_config_signature;
    std::vector<std::string> certs;  // in DER form, the leaf first

    friend bool operator==(const QuicServerInfoState&, const QuicServerInfoState&) = default;
};

/// Keeps that for one server beyond the life of the process; where, is up to each kind. Lives on the network thread.
class QuicServerInfo {
public:
    explicit QuicServerInfo(QuicServerIdentity server) : server_(std::move(server)) {}
    virtual ~QuicServerInfo() = default;

    virtual void Start() = 0;  // loading
    /// OK, or ERR_IO_PENDING and the callback tells; without one, nobody is told. One may wait at a time.
    virtual int WaitForDataReady(CompletionCallback callback) = 0;
    virtual void ResetWaitForDataReadyCallback() = 0;   // the caller ends
    virtual void CancelWaitForDataReadyCallback() = 0;  // he has waited long enough
    virtual bool IsDataReady() const = 0;
    virtual bool IsReadyToPersist() = 0;
    /// The state is written, now or once it has been loaded. It is empty afterwards.
    virtual void Persist() = 0;
    virtual void OnExternalCacheHit() = 0;  // it was of use, though nobody has read it

    const QuicServerIdentity& server() const { return server_; }
    const QuicServerInfoState& state() const { return state_; }
    QuicServerInfoState* mutable_state() { return &state_; }
    TimeTicks wait_for_data_start_time() const { return wait_for_data_start_time_; }
    TimeTicks wait_for_data_end_time() const { return wait_for_data_end_time_; }

protected:
    bool Parse(std::string_view bytes);  // false leaves an empty state
    std::string SerializeAndClear();

    TimeTicks wait_for_data_start_time_, wait_for_data_end_time_;

private:
    const QuicServerIdentity server_;
    QuicServerInfoState state_;
};

/// Makes one for a server.
using QuicServerInfoProvider = std::function<std::unique_ptr<QuicServerInfo>(const QuicServerIdentity& server)>;

}  // namespace net

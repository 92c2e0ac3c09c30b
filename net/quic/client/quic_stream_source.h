#pragma once
#include "net/http/http_request_info.h"
#include "net/http/http_stream.h"
#include "net/quic/handshake/quic_server_info.h"
#include "net/runtime/values.h"

// What the rest of the stack asks of QUIC.

namespace net {

struct QuicDestination {
    HostPortPair server;
    std::string host;  // that its certificate has to name
    bool is_secure = false;
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;
    int cert_verify_flags = 0;
};

/// Asks for a stream. Destroying it cancels.
class QuicStreamRequest {
public:
    virtual ~QuicStreamRequest() = default;
    /// OK at once: there was a session already.
    virtual int Request(const QuicDestination& destination, const std::string& method, const BoundNetLog& net_log,
                        CompletionCallback callback) = 0;
    virtual std::unique_ptr<HttpStreamBase> ReleaseStream() = 0;  // after OK
};

class QuicStreamSource {
public:
    virtual ~QuicStreamSource() = default;
    virtual std::unique_ptr<QuicStreamRequest> CreateRequest() = 0;
    virtual bool QuicSwitchedOffForPort(uint16_t port) const = 0;  // after bad experiences
    virtual std::string DisabledReason() const = 0;
    virtual Value SessionsInfoToValue() const = 0;
    /// Where what servers tell is kept. The first who has a place offers it.
    virtual void OfferServerInfoProvider(QuicServerInfoProvider provider) = 0;
};

}  // namespace net

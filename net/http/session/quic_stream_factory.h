#pragma once
#include "net/http/http_request_info.h"
#include "net/http/http_stream.h"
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

class QuicStreamFactory {
public:
    virtual ~QuicStreamFactory() = default;
    virtual std::unique_ptr<QuicStreamRequest> CreateRequest() = 0;
    virtual bool QuicSwitchedOffForPort(uint16_t port) const = 0;  // after bad experiences
    virtual std::string DisabledReason() const = 0;
    virtual Value SessionsInfoToValue() const = 0;
};

/// Stands in until there is one.
class NoQuicStreams : public QuicStreamFactory {
public:
    std::unique_ptr<QuicStreamRequest> CreateRequest() override { return std::make_unique<Refusal>(); }
    bool QuicSwitchedOffForPort(uint16_t) const override { return true; }
    std::string DisabledReason() const override { return ""; }
    Value SessionsInfoToValue() const override { return ArrayValue(); }

private:
    struct Refusal : QuicStreamRequest {
        int Request(const QuicDestination&, const std::string&, const BoundNetLog&, CompletionCallback) override {
            return ERR_QUIC_PROTOCOL_ERROR;
        }
        std::unique_ptr<HttpStreamBase> ReleaseStream() override { return nullptr; }
    };
};

}  // namespace net

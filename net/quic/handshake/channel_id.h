#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "net/quic/handshake/async_status.h"
#include "net/ssl/channel_id_service.h"

namespace net {

/// The key by which a server knows this client again. It signs each full hello to a server that asks for that.
class ChannelIDKey {
public:
    virtual ~ChannelIDKey() = default;
    virtual std::optional<std::string> Sign(const std::string& data) const = 0;
    virtual std::string SerializeKey() const = 0;  // the public half; empty when there is none to be had
};

class EcChannelIDKey : public ChannelIDKey {
public:
    explicit EcChannelIDKey(std::unique_ptr<ECPrivateKey> key) : key_(std::move(key)) {}
    std::optional<std::string> Sign(const std::string& data) const override;  // 64 bytes: r, then s
    std::string SerializeKey() const override { return key_->WriteRawPublicPoint().value_or(""); }

private:
    const std::unique_ptr<ECPrivateKey> key_;
};

/// Where hellos get that key. Lives on the network thread.
class ChannelIDSource {
public:
    using Callback = std::function<void(std::unique_ptr<ChannelIDKey> key)>;  // null: there is none
    virtual ~ChannelIDSource() = default;
    virtual QuicAsyncStatus GetChannelIDKey(const std::string& host, std::unique_ptr<ChannelIDKey>* key, Callback callback) = 0;
};

/// Has them from the service that TLS connections use, too. When it dies, those who still wait are never called.
class ServiceChannelIDSource : public ChannelIDSource {
public:
    explicit ServiceChannelIDSource(ChannelIDService* service) : service_(service) {}
    QuicAsyncStatus GetChannelIDKey(const std::string& host, std::unique_ptr<ChannelIDKey>* key, Callback callback) override;

private:
    struct Job {
        std::unique_ptr<ECPrivateKey> key;
        Callback callback;
        ChannelIDService::Request request;  // ends before what it writes to
    };
    ChannelIDService* const service_;
    std::set<std::shared_ptr<Job>> active_jobs_;
};

}  // namespace net

#pragma once
#include "platform/sockets/network.h"
#include "platform/url/server/authority.h"
#include "simulator/services/services.h"

namespace dulm::services {

/// The speech service's two doors on `Network::current()`, both under TLS: the direct stream, and HTTP whose bodies flow while they are
/// written. Works on a queue of its own, for as long as it lives; the services must outlive it.
class SpeechServer : public NSObject {
public:
    struct Ports {
        uint16_t stream = 0, web = 0;
    };
    SpeechServer(Services& services, CertificateAuthority authority, Ports wanted);  // others where those are taken
    ~SpeechServer() override;

    Ports ports() const { return {streamDoor_->port, webDoor_->port}; }
    static void leadPhoneTo(Ports ports, const std::string& address = "127.0.0.1");  // in the phone's process

private:
    class Visitor;
    struct Talk;
    std::shared_ptr<NetworkListener> openDoor(uint16_t port, bool speaksHTTP);
    std::shared_ptr<Talk> talkOfPair(const std::string& pairingId);

    Services& services_;
    const CertificateAuthority authority_;
    const std::shared_ptr<SSL_CTX> tls_ = serverTLS(authority_);
    const QueueRef queue_ = Queue::serial("speech server");
    std::list<std::shared_ptr<Visitor>> visitors_;
    std::map<std::string, std::weak_ptr<Talk>> pairs_;
    std::shared_ptr<NetworkListener> streamDoor_, webDoor_;
};

}  // namespace dulm::services

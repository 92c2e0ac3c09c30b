/*
 * Lets a process reach the simulated services in two ways. Requests scripted for http go straight
 * to the services, while connections to the web ports are led to two local HTTP servers, which put
 * each request to the same scripted network. Speech goes past that network: its server is made
 * with the services themselves.
 */
#include "simulator/services/testing/reach.h"

#include "platform/system/network_settings.h"
#include "platform/url/server/http_server.h"
#include "simulator/services/speech_server.h"

namespace dulm::services {

ScriptedServer& reach(Services& services) {
    auto& network = ScriptedServer::install();
    network.on("http", [&services](const ServerRequest& request) { return services.answer(request); });
    return network;
}

namespace {
struct Doors : NSObject {
    Doors(ScriptedServer& network, Services& services)
        : network(strong(&network)), speech(make<SpeechServer>(services, authority, SpeechServer::Ports())) {
        auto& settings = NetworkSettings::current();
        settings.lead("test", 80, {"10.0.0.1", plain.port()});
        settings.lead("test", 443, {"10.0.0.1", secure.port()});
        SpeechServer::leadPhoneTo(speech->ports());
        settings.trustAuthority(authority.certificate());
    }
    ServerAnswer answer(const ServerRequest& request) {
        // The request has host and target apart, so the full address is put together again before
        // the network is asked.
        const auto answer = network->answerTo((request.isSecure ? "https://" : "http://") + request.host + request.target, request);
        return answer ? *answer : ServerAnswer{.hangsUp = true};
    }

    const std::shared_ptr<ScriptedServer> network;
    // Must stay above the servers: members are made in this order, and both secure and speech are
    // built from it.
    const CertificateAuthority authority;
    HTTPServer plain{[this](const ServerRequest& request) { return answer(request); }};
    HTTPServer secure{[this](const ServerRequest& request) { return answer(request); }, {.authority = authority}};
    const std::shared_ptr<SpeechServer> speech;
};
}  // namespace

void openDoorsTo(ScriptedServer& network, Services& services) { Process::current().hold(make<Doors>(network, services)); }

}  // namespace dulm::services

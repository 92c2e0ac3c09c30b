#pragma once
#include "foundation/config/hosts.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/system/network_settings.h"
#include "simulator/services/speech_server.h"
#include "simulator/services/speech_service.h"

namespace dulm::services {

/// The speech service in a simulated world, which the running process reaches and trusts for as long as this lives.
struct SpeechNearby {
    explicit SpeechNearby(Services& services) : services(services) {
        Network::setCurrent(network);
        server = make<SpeechServer>(services, authority, SpeechServer::Ports());
        SpeechServer::leadPhoneTo(server->ports());
        NetworkSettings::current().trustAuthority(authority.certificate());
    }

    /// As in a network that lets only the web through: without a word, or with that error number.
    void blockStream(int errorNumber = 0) {
        NetworkSettings::current().lead(hosts::speechStream, 14259, {"10.9.9.9", 14259});
        if (errorNumber)
            network->refusing["10.9.9.9"] = errorNumber;
        else
            network->unreachable.insert("10.9.9.9");
    }
    Services::Held<SpeechService> operator->() { return services.get<SpeechService>(); }

    Services& services;
    const std::shared_ptr<MemoryNetwork> network = make<MemoryNetwork>();
    const CertificateAuthority authority;
    std::shared_ptr<SpeechServer> server;
};

}  // namespace dulm::services

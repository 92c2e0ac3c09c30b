#pragma once
#include "accounts/testing/accounts_world.h"
#include "net/loader/vidud.h"
#include "simulator/services/search_service.h"
#include "voice/search/domain_manager.h"

namespace dulm {

/// A phone with accounts and a search domain.
struct SearchWorld : AccountsWorld {
    struct Module : ServiceModule {
        void configure() override { bindSingleton<JEUSearchDomainManager>(); }
    };
    SearchWorld() : AccountsWorld(Simulation::usualSeed, {make<Module>()}) {}
    auto searchService() { return services.get<services::SearchService>(); }
};

/// As the speech service hears it. The stack takes no requests: they stay with the test's network.
inline std::string userAgentOfInstalledStack() {
    net::ViDud::setRequestFilterBlock([](auto&) { return false; });
    net::ViDud::installWithPartialUserAgent("Stack/1");
    return net::ViDud::userAgent().value();
}

}  // namespace dulm

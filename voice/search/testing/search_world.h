#pragma once
#include "accounts/testing/accounts_world.h"
#include "simulator/services/search_service.h"
#include "voice/search/domain_manager.h"
#include "voice/search/neighbours.h"

namespace dulm {

/// Stands in for the application around the search.
struct RecordedSearchNeighbours : JEUSearchNeighbours {
    struct Module : ServiceModule {
        void configure() override {
            bindSingleton<JEUSearchDomainManager>();
            bindObject<JEUSearchNeighbours>(make<RecordedSearchNeighbours>());
        }
    };
    static RecordedSearchNeighbours& bound() { return static_cast<RecordedSearchNeighbours&>(*current()); }

    std::optional<std::string> userAgent() override { return "Stack/1"; }
    void closeAllSpdySessions() override { ++spdyResets; }
    int spdyResets = 0;
};

/// A phone with accounts and a search domain.
struct SearchWorld : AccountsWorld {
    SearchWorld() : AccountsWorld(Simulation::usualSeed, {make<RecordedSearchNeighbours::Module>()}) {}
    auto searchService() { return services.get<services::SearchService>(); }
};

}  // namespace dulm

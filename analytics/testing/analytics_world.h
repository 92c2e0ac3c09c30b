#pragma once
#include "analytics/batching_dispatcher.h"
#include "analytics/dictionary_builder.h"
#include "analytics/dzw.h"
#include "analytics/thread.h"
#include "platform/dispatch/testing/world.h"
#include "simulator/services/analytics_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm {

/// A phone with the library, a tracker, and the collection service at the other end. Nothing is sent until somebody asks.
struct AnalyticsWorld {
    explicit AnalyticsWorld(uint64_t seed = 1) : world(seed) {
        library.setDispatchInterval(-1);
        world.run(1ms);
    }
    services::Services services;
    SimulatedWorld world;
    ScriptedServer& network = reach(services);
    DZW& library = DZW::sharedInstance();
    std::shared_ptr<DZWTracker> tracker = library.trackerWithTrackingId("QA-1-1");

    static Dictionary event(const std::string& action) {
        return DZWDictionaryBuilder::createEventWithCategory("Test", action, {}, {}).build();
    }
    void sendEvents(int count) {
        for (int i = 0; i < count; ++i) tracker->send(event(std::to_string(i)));
    }
    int64_t storedHits() { return *library.dispatcher()->dataStore()->hitCount(); }
    auto service() { return services.get<services::AnalyticsService>(); }

    /// Sends all that is stored, and answers that parameter of the hits which came of it.
    std::vector<std::string> deliver(const std::string& parameter = "ea") {
        library.dispatch();
        world.run(1s);
        std::vector<std::string> values;
        for (auto& hit : std::exchange(service()->hits, {})) values.push_back(hit[parameter]);
        return values;
    }
};

}  // namespace dulm

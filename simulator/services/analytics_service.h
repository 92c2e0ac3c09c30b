#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// Collects usage hits, one at "/collect" or up to twenty at "/batch". Like a real one it answers 200 to a hit that it can't use, and
/// only counts it.
class AnalyticsService : public Service {
public:
    explicit AnalyticsService(Services& all) : Service(all, "analytics") {}

    std::vector<Parameters> hits;  // as they came; one whose answer was lost comes again
    int unusableHits = 0;
    bool takesBatches = true;

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // "hits", "unusable", and under "events" how often each action came

private:
    void collect(const std::string& line);
};

}  // namespace dulm::services

#pragma once
#include "fetcher/session/fetch_log.h"
#include "fetcher/session/session_fetcher.h"

namespace dulm {

/// Records what session fetchers do: `shared<BVKSessionFetcherLog>().setLoggingEnabled(true)`.
class BVKSessionFetcherLog : public BVKFetchLog, public BVKSessionFetcherLogging {
public:
    BVKSessionFetcherLog() : BVKFetchLog("fetch", "BVKSessionFetcher") {}
    void setLoggingEnabled(bool enabled) override;

    void logFetchWithError(BVKSessionFetcher& fetcher, const NSError& error) override;
    std::shared_ptr<NSInputStream> loggedInputStream(BVKSessionFetcher& fetcher, std::shared_ptr<NSInputStream> stream) override;
    BodyStreamProvider loggedStreamProvider(BVKSessionFetcher& fetcher, BodyStreamProvider provider) override;
};

}  // namespace dulm

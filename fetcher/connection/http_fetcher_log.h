#pragma once
#include "fetcher/connection/http_fetcher.h"
#include "fetcher/session/fetch_log.h"

namespace dulm {

/// Records what the older fetchers do, with a switch of its own: `shared<BVKHTTPFetcherLog>().setLoggingEnabled(true)`.
class BVKHTTPFetcherLog : public BVKFetchLog {
public:
    BVKHTTPFetcherLog() : BVKFetchLog("httpfetcher", "BVKHTTPFetcher") {}
    void logFetchWithError(BVKHTTPFetcher& fetcher, const NSError& error);
    std::shared_ptr<NSInputStream> loggedInputStreamForInputStream(BVKHTTPFetcher& fetcher, std::shared_ptr<NSInputStream> stream);
};

}  // namespace dulm

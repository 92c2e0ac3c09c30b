#pragma once
#include "fetcher/session/files.h"
#include "fetcher/session/session_fetcher.h"

namespace dulm {

struct BVKSessionFetcher::ClassState : NSObject {
    Lock lock;
    std::map<std::string, std::weak_ptr<BVKSessionFetcher>> fetchersByIdentifier;
    std::map<std::string, Job> systemCompletionHandlers;
    std::atomic<bool> hasRestoredSessions = false;  // those that the program before this one has left
    TestBlock globalTestBlock;
    std::shared_ptr<UIApplication> substituteApplication;
    NSUserDefaults* userDefaults = nullptr;  // null: the standard ones
    std::shared_ptr<BVKSessionFetcherLogging> logging;
    std::shared_ptr<BVKSessionFetcherLogging> currentLogging() {
        std::lock_guard guard(lock);
        return logging;
    }
    Lock trustEvaluation;  // one certificate at a time
};

}  // namespace dulm

#include "fetcher/connection/http_fetcher_service.h"

#include <algorithm>

#include "fetcher/session/waiting.h"

namespace dulm {

BVKHTTPFetcherService::Fetcher BVKHTTPFetcherService::fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) {
    auto fetcher = BVKHTTPFetcher::fetcherWithRequest(request);
    std::lock_guard guard(lock_);
    fetcher->setFetchHistory(fetchHistory_);
    fetcher->setDelegateQueue(delegateQueue_);
    fetcher->setRunLoopModes(runLoopModes_);
    fetcher->setCredential(credential_);
    fetcher->setProxyCredential(proxyCredential_);
    fetcher->setShouldFetchInBackground(shouldFetchInBackground_);
    fetcher->setAllowedInsecureSchemes(allowedInsecureSchemes_);
    fetcher->setAllowLocalhostRequest(allowLocalhostRequest_);
    fetcher->setAuthorizer(authorizer_);
    fetcher->setService(strong(this));
    const auto own = fetcher->mutableRequest();
    if (!userAgent_.empty() && !own->valueForHTTPHeaderField("User-Agent")) own->setValue(userAgent_, "User-Agent");
    if (timeout_ > 0) own->timeoutInterval = durationFromSeconds(timeout_);
    return fetcher;
}

// Who may fetch now

static std::string hostOf(const NSURL& url) { return url.host().empty() && url.isFileURL() ? "localhost" : std::string(url.host()); }

bool BVKHTTPFetcherService::fetcherShouldBeginFetching(const Fetcher& fetcher) {
    const std::string host = hostOf(fetcher->mutableRequest()->URL);
    if (host.empty()) return true;
    std::lock_guard guard(lock_);
    auto& running = runningHosts_[host];
    if (std::find(running.begin(), running.end(), fetcher) != running.end()) return true;
    fetcher->setServiceHost(host);
    const bool hasRoom = maxRunningFetchersPerHost_ == 0 || running.size() < maxRunningFetchersPerHost_;
    (hasRoom ? running : delayedHosts_[host]).push_back(fetcher);
    return hasRoom;
}

void BVKHTTPFetcherService::fetcherDidStop(const Fetcher& fetcher) {
    const std::string host = fetcher->serviceHost();
    if (host.empty()) return;
    fetcher->setServiceHost("");
    std::vector<Fetcher> next;
    {
        std::lock_guard guard(lock_);
        auto &running = runningHosts_[host], &delayed = delayedHosts_[host];
        std::erase(running, fetcher);
        std::erase(delayed, fetcher);
        while (!delayed.empty() && (maxRunningFetchersPerHost_ == 0 || running.size() < maxRunningFetchersPerHost_)) {
            const auto first = std::min_element(delayed.begin(), delayed.end(),
                                                [](auto& a, auto& b) { return a->servicePriority() < b->servicePriority(); });
            next.push_back(*first);
            running.push_back(*first);
            delayed.erase(first);
        }
        if (running.empty()) runningHosts_.erase(host);
        if (delayed.empty()) delayedHosts_.erase(host);
    }
    for (auto& one : next)
        one->performOnStartThread([one] {
            if (!one->serviceHost().empty()) one->beginFetchMayDelay(false, true);  // else it was stopped meanwhile
        });
}

bool BVKHTTPFetcherService::isDelayingFetcher(const Fetcher& fetcher) {
    std::lock_guard guard(lock_);
    const auto delayed = delayedHosts_.find(fetcher->serviceHost());
    return delayed != delayedHosts_.end() && std::find(delayed->second.begin(), delayed->second.end(), fetcher) != delayed->second.end();
}

// All of them

void BVKHTTPFetcherService::stop(const FetchersByHost& fetchers) {
    for (auto& [host, all] : fetchers)
        for (auto& one : all) one->performOnStartThread([one] { one->stopFetching(); });
}

void BVKHTTPFetcherService::stopAllFetchers() {
    FetchersByHost delayed, running;
    {
        std::lock_guard guard(lock_);
        delayed.swap(delayedHosts_);
        running.swap(runningHosts_);
    }
    stop(delayed);
    stop(running);
}

template <class Map>
static size_t countOf(const Map& fetchers) {
    size_t count = 0;
    for (auto& [host, all] : fetchers) count += all.size();
    return count;
}

size_t BVKHTTPFetcherService::numberOfRunningFetchers() { return countOf(read(runningHosts_)); }
size_t BVKHTTPFetcherService::numberOfDelayedFetchers() { return countOf(read(delayedHosts_)); }

std::vector<BVKHTTPFetcherService::Fetcher> BVKHTTPFetcherService::issuedFetchersWithRequestURL(const NSURL& url) {
    std::vector<Fetcher> found;
    std::lock_guard guard(lock_);
    for (auto* fetchers : {&runningHosts_, &delayedHosts_}) {
        const auto ofHost = fetchers->find(std::string(url.host()));
        if (ofHost == fetchers->end()) continue;
        for (auto& one : ofHost->second)
            if (one->mutableRequest()->URL == url) found.push_back(one);
    }
    return found;
}

bool BVKHTTPFetcherService::waitForCompletionOfAllFetchersWithTimeout(double timeout) {
    return waitUntil([this] { return numberOfFetchers() == 0; }, timeout, isMainThread() || !delegateQueue());
}

}  // namespace dulm

#pragma once
#include "fetcher/connection/http_fetcher.h"

namespace dulm {

/// Makes the older fetchers with common settings, lets only so many of them fetch from one host at a time, and gives them a
/// history to share. May be used on any thread.
class BVKHTTPFetcherService : public NSObject, public BVKHTTPFetcherServiceProtocol, private Guarded {
public:
    Fetcher fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) override;
    Fetcher fetcherWithURL(const NSURL& url) { return fetcherWithRequest(make<NSMutableURLRequest>(url)); }
    Fetcher fetcherWithURLString(const std::string& url) { return fetcherWithURL(NSURL::fromString(url)); }

    // What fetchers ask.
    bool fetcherShouldBeginFetching(const Fetcher& fetcher) override;
    void fetcherDidStop(const Fetcher& fetcher) override;
    bool isDelayingFetcher(const Fetcher& fetcher) override;

    void stopAllFetchers();
    size_t numberOfFetchers() { return numberOfRunningFetchers() + numberOfDelayedFetchers(); }
    size_t numberOfRunningFetchers();
    size_t numberOfDelayedFetchers();
    std::vector<Fetcher> issuedFetchersWithRequestURL(const NSURL& url);  // running ones first
    bool waitForCompletionOfAllFetchersWithTimeout(double seconds);

    uint64_t maxRunningFetchersPerHost() { return read(maxRunningFetchersPerHost_); }  // 0: as many as like
    void setMaxRunningFetchersPerHost(uint64_t count) { write(maxRunningFetchersPerHost_, count); }
    BVKHTTPFetchHistory& fetchHistory() { return *fetchHistory_; }

    // What new fetchers start with: see BVKHTTPFetcher.
    QueueRef delegateQueue() override { return read(delegateQueue_); }
    void setDelegateQueue(QueueRef queue) override { write(delegateQueue_, std::move(queue)); }
    void setRunLoopModes(std::vector<LoopMode> modes) { write(runLoopModes_, std::move(modes)); }
    void setUserAgent(std::string userAgent) { write(userAgent_, std::move(userAgent)); }  // for requests that have none
    void setTimeout(double seconds) { write(timeout_, seconds); }                          // 0: the requests' own
    void setCredential(std::shared_ptr<NSURLCredential> credential) { write(credential_, std::move(credential)); }
    void setProxyCredential(std::shared_ptr<NSURLCredential> credential) { write(proxyCredential_, std::move(credential)); }
    void setAllowedInsecureSchemes(std::vector<std::string> schemes) { write(allowedInsecureSchemes_, std::move(schemes)); }
    void setAllowLocalhostRequest(bool allow) { write(allowLocalhostRequest_, allow); }
    void setShouldFetchInBackground(bool should) { write(shouldFetchInBackground_, should); }
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer() { return read(authorizer_); }
    void setAuthorizer(std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer) { write(authorizer_, std::move(authorizer)); }

private:
    using FetchersByHost = std::map<std::string, std::vector<Fetcher>>;
    static void stop(const FetchersByHost& fetchers);

    const std::shared_ptr<BVKHTTPFetchHistory> fetchHistory_ = make<BVKHTTPFetchHistory>();
    // All guarded by the lock.
    FetchersByHost delayedHosts_, runningHosts_;
    uint64_t maxRunningFetchersPerHost_ = 10;
    QueueRef delegateQueue_;
    std::vector<LoopMode> runLoopModes_;
    std::string userAgent_;
    double timeout_ = 0;
    std::shared_ptr<NSURLCredential> credential_, proxyCredential_;
    std::vector<std::string> allowedInsecureSchemes_;
    bool allowLocalhostRequest_ = false, shouldFetchInBackground_ = false;
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer_;
};

}  // namespace dulm

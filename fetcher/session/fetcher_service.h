/*
 * Hands out fetchers that carry common settings, then stays in touch with them while they fetch.
 * Each fetcher is given the service itself, through which it asks for a place at its host and for
 * a session, and reports when it begins, pauses or stops. Settings are copied into a fetcher when
 * it is made, so a later change reaches only fetchers made afterwards; the limit per host and the
 * dispatcher are looked up while fetchers run. Getters answer copies taken under the lock.
 */
#pragma once
#include "fetcher/session/session_delegate_dispatcher.h"
#include "platform/dispatch/last_resort.h"

namespace dulm {

/// Makes fetchers with common settings, lets only so many of them fetch from one host at a time, and gives them a session,
/// and with it connections and cookies, to share. May be used on any thread; it must live as long as it shall start those
/// that wait.
class BVKSessionFetcherService : public NSObject, public BVKSessionFetcherServiceProtocol, private Guarded {
public:
    // Leaves the dispatcher empty; didMake fills it in, so sessions are shared only once that has
    // run.
    BVKSessionFetcherService();
    ~BVKSessionFetcherService() override;

    Fetcher fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) override {
        return fetcherWithRequest<BVKSessionFetcher>(request);
    }
    Fetcher fetcherWithURL(const NSURL& url) { return fetcherWithRequest(make<NSMutableURLRequest>(url)); }
    Fetcher fetcherWithURLString(const std::string& url) { return fetcherWithURL(NSURL::fromString(url)); }
    /// A fetcher of a class of one's own.
    template <class T>
    std::shared_ptr<T> fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) {
        // The common settings come after T's constructor, which therefore can't see them and whose
        // own choices they replace. What the caller sets on the answered fetcher comes later
        // still, and wins.
        auto fetcher = make<T>(request, configuration());
        setUp(*fetcher, request);
        return fetcher;
    }

    // What fetchers ask.
    bool fetcherShouldBeginFetching(const Fetcher& fetcher) override;
    // A fetcher that got a turn from sessionForFetcherCreation reports its new session here. Until
    // then the dispatcher has none to give to others.
    void fetcherDidCreateSession(const Fetcher& fetcher) override;
    void fetcherDidBeginFetching(const Fetcher& fetcher) override;
    void fetcherDidStop(const Fetcher& fetcher) override;
    void fetcherDidBeginRetryDelay(const Fetcher& fetcher) override;
    bool isDelayingFetcher(const Fetcher& fetcher) override;
    std::shared_ptr<NSURLSession> session() override;
    SharedSession sessionForFetcherCreation() override;
    // The dispatcher itself is the delegate of the shared session; null when sessions aren't
    // shared.
    std::shared_ptr<NSURLSessionDelegate> sessionDelegate() override { return read(dispatcher_); }
    std::optional<Date> stoppedAllFetchersDate() override { return read(stoppedAllFetchersDate_); }
    uint64_t timesStoppedAllFetchers() override { return timesStoppedAllFetchers_; }

    // Stops the waiting ones as well. The service stays usable: fetchers that begin afterwards are
    // listed as before.
    void stopAllFetchers();
    size_t numberOfFetchers() { return numberOfRunningFetchers() + numberOfDelayedFetchers(); }
    size_t numberOfRunningFetchers();
    size_t numberOfDelayedFetchers();
    std::vector<Fetcher> issuedFetchers();  // running ones first
    std::vector<Fetcher> issuedFetchersWithRequestURL(const NSURL& url);
    /// Gives the shared session up; the next fetcher makes another.
    void resetSession();
    bool waitForCompletionOfAllFetchersWithTimeout(double seconds);
    /// Answers every fetcher with the same data or error.
    static std::shared_ptr<BVKSessionFetcherService> mockFetcherServiceWithFakedData(std::optional<Data> data, NSError error);

    using FetchersByHost = std::map<std::string, std::vector<Fetcher>>;
    FetchersByHost delayedFetchersByHost() { return read(delayedFetchersByHost_); }
    FetchersByHost runningFetchersByHost() { return read(runningFetchersByHost_); }
    uint64_t maxRunningFetchersPerHost() { return read(maxRunningFetchersPerHost_); }  // 0: as many as like
    // Looked up whenever a fetcher begins, stops or starts a retry delay. Lowering it stops
    // nobody: with 8 running and a new limit of 4, a waiting fetcher starts only when fewer than 4
    // take a place.
    void setMaxRunningFetchersPerHost(uint64_t count) { write(maxRunningFetchersPerHost_, count); }
    // There is no separate flag: having a dispatcher means that sessions are shared.
    bool reuseSession() override { return read(dispatcher_) != nullptr; }
    void setReuseSession(bool reuse) override;
    double unusedSessionTimeout() { return read(unusedSessionTimeout_); }  // seconds
    void setUnusedSessionTimeout(double seconds);

    // What new fetchers start with: see BVKSessionFetcher.
    std::shared_ptr<NSURLSessionConfiguration> configuration() { return read(configuration_); }
    void setConfiguration(std::shared_ptr<NSURLSessionConfiguration> configuration) { write(configuration_, std::move(configuration)); }
    BVKSessionFetcher::ConfigurationBlock configurationBlock() { return read(configurationBlock_); }
    void setConfigurationBlock(BVKSessionFetcher::ConfigurationBlock block) { write(configurationBlock_, std::move(block)); }
    std::shared_ptr<NSHTTPCookieStorage> cookieStorage() { return read(cookieStorage_); }
    void setCookieStorage(std::shared_ptr<NSHTTPCookieStorage> storage) { write(cookieStorage_, std::move(storage)); }
    int64_t cookieStorageMethod() { return read(cookieStorageMethod_); }  // when 0 or more, it counts more than the storage
    void setCookieStorageMethod(int64_t method) { write(cookieStorageMethod_, method); }
    QueueRef callbackQueue() override { return read(callbackQueue_); }
    // Null stands for the main queue, so the field itself is never null and fetchers can be given
    // it as it is.
    void setCallbackQueue(QueueRef queue) override { write(callbackQueue_, queue ? queue : process_.main); }
    QueueRef sessionDelegateQueue() { return read(sessionDelegateQueue_); }
    void setSessionDelegateQueue(QueueRef queue) { write(sessionDelegateQueue_, queue ? queue : process_.main); }
    QueueRef delegateQueue() override { return nullptr; }
    std::shared_ptr<NSURLCredential> credential() { return read(credential_); }
    void setCredential(std::shared_ptr<NSURLCredential> credential) { write(credential_, std::move(credential)); }
    std::shared_ptr<NSURLCredential> proxyCredential() { return read(proxyCredential_); }
    void setProxyCredential(std::shared_ptr<NSURLCredential> credential) { write(proxyCredential_, std::move(credential)); }
    std::vector<std::string> allowedInsecureSchemes() { return read(allowedInsecureSchemes_); }
    void setAllowedInsecureSchemes(std::vector<std::string> schemes) { write(allowedInsecureSchemes_, std::move(schemes)); }
    bool allowLocalhostRequest() { return read(allowLocalhostRequest_); }
    void setAllowLocalhostRequest(bool allow) { write(allowLocalhostRequest_, allow); }
    bool allowInvalidServerCertificates() { return read(allowInvalidServerCertificates_); }
    void setAllowInvalidServerCertificates(bool allow) { write(allowInvalidServerCertificates_, allow); }
    bool isRetryEnabled() { return read(retryEnabled_); }
    void setRetryEnabled(bool enabled) { write(retryEnabled_, enabled); }
    BVKSessionFetcher::RetryBlock retryBlock() { return read(retryBlock_); }
    void setRetryBlock(BVKSessionFetcher::RetryBlock block) { write(retryBlock_, std::move(block)); }
    double maxRetryInterval() { return read(maxRetryInterval_); }
    void setMaxRetryInterval(double seconds) { write(maxRetryInterval_, seconds); }
    double minRetryInterval() { return read(minRetryInterval_); }
    void setMinRetryInterval(double seconds) { write(minRetryInterval_, seconds); }
    Dictionary properties() { return read(properties_); }
    void setProperties(Dictionary properties) { write(properties_, std::move(properties)); }
    bool skipBackgroundTask() { return read(skipBackgroundTask_); }
    void setSkipBackgroundTask(bool skip) { write(skipBackgroundTask_, skip); }
    std::string userAgent() { return read(userAgent_); }
    void setUserAgent(std::string userAgent) { write(userAgent_, std::move(userAgent)); }
    BVKSessionFetcher::TestBlock testBlock() { return read(testBlock_); }
    void setTestBlock(BVKSessionFetcher::TestBlock block) { write(testBlock_, std::move(block)); }
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer() { return read(authorizer_); }
    // Does more than store: the old authorizer loses its link to this service, if it still has it,
    // and the new one gets one. Writing the field directly would skip both.
    void setAuthorizer(std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer);

protected:
    void didMake() override;

private:
    using Dispatcher = std::shared_ptr<BVKSessionFetcherSessionDelegateDispatcher>;
    void setUp(BVKSessionFetcher& fetcher, const std::shared_ptr<NSURLRequest>& request);
    static Dispatcher delegateDispatcherForFetcher(const Fetcher& fetcher);
    // Takes no lock itself, because replaceDispatcher calls it with the lock held.
    Dispatcher makeDispatcher();
    void replaceDispatcher(bool wanted, bool onlyIfDifferent);
    void detachAuthorizer();
    // The caller must hold the lock, as this reads the limit and the retry set directly.
    bool hasRoomBeside(const std::vector<Fetcher>& running) const;
    // Runs the change with the lock held, then fills free places at that host. The change should
    // only touch fields, and leave starting or stopping fetchers to others.
    void changePlaces(const std::string& host, const Job& change);

    // Must stay declared before the two queues: members are initialised in the order of
    // declaration, and the constructor takes both queues from here.
    Process& process_;
    LastResort lastResort_;
    // All guarded by the lock.
    FetchersByHost delayedFetchersByHost_, runningFetchersByHost_;
    // Bare pointers that are compared but never followed. They keep no fetcher alive, so
    // fetcherDidStop has to take them out.
    std::set<const BVKSessionFetcher*> inRetryDelay_;  // among the running ones
    uint64_t maxRunningFetchersPerHost_ = 10;
    // Replaced as a whole by resetSession. Whoever waits on one must compare it with this field
    // afterwards, as sessionForFetcherCreation does.
    Dispatcher dispatcher_;
    double unusedSessionTimeout_ = 60;
    std::optional<Date> stoppedAllFetchersDate_;
    // Atomic because its getter reads it without the lock, unlike the date beside it.
    std::atomic<uint64_t> timesStoppedAllFetchers_ = 0;
    // Has a value only during waitForCompletionOfAllFetchersWithTimeout; fetcherDidStop collects
    // fetchers while it does. Otherwise stopped fetchers aren't kept alive here.
    std::optional<std::vector<Fetcher>> stoppedFetchersToWaitFor_;

    std::shared_ptr<NSURLSessionConfiguration> configuration_;
    BVKSessionFetcher::ConfigurationBlock configurationBlock_;
    std::shared_ptr<NSHTTPCookieStorage> cookieStorage_;
    // Negative means that none was chosen; setUp then leaves the fetcher with the storage alone.
    int64_t cookieStorageMethod_ = -1;
    QueueRef callbackQueue_, sessionDelegateQueue_;
    std::shared_ptr<NSURLCredential> credential_, proxyCredential_;
    std::vector<std::string> allowedInsecureSchemes_;
    bool allowLocalhostRequest_ = false, allowInvalidServerCertificates_ = false, retryEnabled_ = false, skipBackgroundTask_ = false;
    BVKSessionFetcher::RetryBlock retryBlock_;
    double maxRetryInterval_ = 0, minRetryInterval_ = 0;
    Dictionary properties_;
    std::string userAgent_;
    BVKSessionFetcher::TestBlock testBlock_;
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer_;
};

}  // namespace dulm

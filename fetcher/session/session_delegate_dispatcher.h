#pragma once
#include "fetcher/session/session_fetcher.h"

namespace dulm {

class BVKSessionFetcherService;

/// Posted when a shared session has ended, with the service as sender and the session under the key.
inline constexpr const char* kBVKSessionFetcherServiceSessionBecameInvalidNotification =
    "kBVKSessionFetcherServiceSessionBecameInvalidNotification";
inline constexpr const char* kBVKSessionFetcherServiceSessionKey = "kBVKSessionFetcherServiceSessionKey";

/// The delegate of the session that a service's fetchers share: hands each task's events to the fetcher that began it, and
/// gives the session up when no fetcher has used it for a while. May be used on any thread.
class BVKSessionFetcherSessionDelegateDispatcher : public NSObject, public NSURLSessionDelegate, private Guarded {
public:
    using Fetcher = std::shared_ptr<BVKSessionFetcher>;
    /// An interval of 0 or less keeps the session for ever. Seconds.
    BVKSessionFetcherSessionDelegateDispatcher(std::weak_ptr<BVKSessionFetcherService> parentService, double sessionDiscardInterval);
    ~BVKSessionFetcherSessionDelegateDispatcher() override;

    std::shared_ptr<NSURLSession> session() { return read(session_); }
    void setSession(std::shared_ptr<NSURLSession> session) { write(session_, std::move(session)); }
    /// Held by the one fetcher that makes the session.
    Semaphore& sessionCreationSemaphore() { return sessionCreationSemaphore_; }
    double discardInterval() { return read(discardInterval_); }
    void setDiscardInterval(double seconds) { write(discardInterval_, seconds); }

    void setFetcher(const Fetcher& fetcher, const Task& task);
    void removeFetcher(const Fetcher& fetcher);  // without any left, the session is soon given up
    Fetcher fetcherForTask(const Task& task);
    void removeTaskFromMap(const Task& task);
    void startSessionUsage();  // somebody is about to use it: not now
    /// Lets the tasks finish and the session end. Waits for a fetcher that is just making the session.
    void abandon();
    std::string description() const override;

    void willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>&,
                                    const std::shared_ptr<NSURLRequest>&, const RedirectCompletion&) override;
    void didReceiveResponse(const Session&, const Task&, const std::shared_ptr<NSURLResponse>&, const ResponseCompletion&) override;
    void didBecomeDownloadTask(const Session&, const Task&, const std::shared_ptr<NSURLSessionDownloadTask>&) override;
    void didReceiveChallenge(const Session&, const Task&, const NSURLAuthenticationChallenge&, const ChallengeCompletion&) override;
    void needNewBodyStream(const Session&, const Task&, const StreamCompletion&) override;
    void didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;
    void didReceiveData(const Session&, const Task&, const Data&) override;
    void willCacheResponse(const Session&, const Task&, const NSCachedURLResponse&, const CacheCompletion&) override;
    void didWriteData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;
    void didResumeAtOffset(const Session&, const Task&, int64_t offset, int64_t expected) override;
    void didFinishDownloadingToURL(const Session&, const Task&, const NSURL& file) override;
    void didCompleteWithError(const Session&, const Task&, const NSError&) override;
    void didBecomeInvalidWithError(const Session&, const NSError&) override;

private:
    void startDiscardTimer();  // these under the lock
    void destroyDiscardTimer();
    void discardTimerFired();

    Process& process_;
    const std::weak_ptr<BVKSessionFetcherService> parentService_;
    Semaphore sessionCreationSemaphore_{1};
    // All guarded by the lock.
    std::shared_ptr<NSURLSession> session_;
    std::map<Task, Fetcher> taskToFetcherMap_;
    std::shared_ptr<Timer> discardTimer_;
    double discardInterval_;
};

}  // namespace dulm

#pragma once
#include "fetcher/session/fetcher_authorization.h"
#include "fetcher/session/guarded.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/url/session.h"

namespace dulm {

class BVKSessionFetcher;
class BVKSessionFetcherSessionDelegateDispatcher;

inline constexpr const char* BVKSessionFetcherErrorDomain = "com.quemba.BVKSessionFetcher";
inline constexpr const char* BVKSessionFetcherStatusDomain = "com.quemba.HTTPStatus";  // its codes are the server's
inline constexpr const char* BVKSessionFetcherStatusDataKey = "data";                  // what the server said with it
enum BVKSessionFetcherError : int64_t {
    BVKSessionFetcherErrorCannotBegin = -1,
    BVKSessionFetcherErrorChunkBytesUnavailable = -2,
    BVKSessionFetcherErrorBackgroundTaskLost = -4,
    BVKSessionFetcherErrorNoTask = -6,
};

// In the error of a fetch that was retried.
inline constexpr const char* kBVKSessionFetcherElapsedIntervalWithRetriesKey = "kBVKSessionFetcherElapsedIntervalWithRetriesKey";
inline constexpr const char* kBVKSessionFetcherNumberOfRetriesDoneKey = "kBVKSessionFetcherNumberOfRetriesDoneKey";

// Notifications, posted on the main thread with the fetcher as sender.
inline constexpr const char* kBVKSessionFetcherStartedNotification = "kBVKSessionFetcherStartedNotification";  // once a try
inline constexpr const char* kBVKSessionFetcherStoppedNotification = "kBVKSessionFetcherStoppedNotification";
inline constexpr const char* kBVKSessionFetcherCompletionInvokedNotification = "kBVKSessionFetcherCompletionInvokedNotification";
inline constexpr const char* kBVKSessionFetcherRetryDelayStartedNotification = "kBVKSessionFetcherRetryDelayStartedNotification";
inline constexpr const char* kBVKSessionFetcherRetryDelayStoppedNotification = "kBVKSessionFetcherRetryDelayStoppedNotification";

/// A turn at making the session that a service's fetchers share. The next fetcher waits until it is gone, so it is never
/// lost, whatever happens to the one who has it.
struct SessionCreation : NSObject {
    explicit SessionCreation(std::shared_ptr<BVKSessionFetcherSessionDelegateDispatcher> dispatcher);
    ~SessionCreation() override;
    const std::shared_ptr<BVKSessionFetcherSessionDelegateDispatcher> dispatcher;  // the new session's delegate
};

/// What a fetcher asks of the service that made it.
class BVKSessionFetcherServiceProtocol {
public:
    using Fetcher = std::shared_ptr<BVKSessionFetcher>;
    struct SharedSession {
        std::shared_ptr<NSURLSession> session;
        std::shared_ptr<SessionCreation> creation;  // when there is no session yet and the caller is to make it
    };
    virtual ~BVKSessionFetcherServiceProtocol() = default;
    virtual bool fetcherShouldBeginFetching(const Fetcher& fetcher) = 0;  // false: the service begins it later
    virtual void fetcherDidCreateSession(const Fetcher& fetcher) = 0;
    virtual void fetcherDidBeginFetching(const Fetcher& fetcher) = 0;
    virtual void fetcherDidStop(const Fetcher& fetcher) = 0;
    virtual void fetcherDidBeginRetryDelay(const Fetcher& fetcher) = 0;  // it stops before it tries again
    virtual Fetcher fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) = 0;
    virtual bool isDelayingFetcher(const Fetcher& fetcher) = 0;
    virtual std::shared_ptr<NSURLSession> session() = 0;
    virtual SharedSession sessionForFetcherCreation() = 0;  // may wait for another fetcher that is making it
    virtual std::shared_ptr<NSURLSessionDelegate> sessionDelegate() = 0;
    virtual std::optional<Date> stoppedAllFetchersDate() = 0;
    virtual uint64_t timesStoppedAllFetchers() = 0;  // tells what came first, even within one instant
    virtual QueueRef callbackQueue() = 0;
    virtual void setCallbackQueue(QueueRef queue) = 0;
    virtual bool reuseSession() = 0;
    virtual void setReuseSession(bool reuse) = 0;
    virtual QueueRef delegateQueue() = 0;
};

/// The record of fetches for developers, where the program has one.
class BVKSessionFetcherLogging {
public:
    using BodyStreamProvider = std::function<void(std::function<void(std::shared_ptr<NSInputStream>)>)>;
    virtual ~BVKSessionFetcherLogging() = default;
    virtual void logFetchWithError(BVKSessionFetcher& fetcher, const NSError& error) = 0;
    virtual std::shared_ptr<NSInputStream> loggedInputStream(BVKSessionFetcher&, std::shared_ptr<NSInputStream> stream) { return stream; }
    virtual BodyStreamProvider loggedStreamProvider(BVKSessionFetcher&, BodyStreamProvider provider) { return provider; }
};

/// Fetches one URL: signs the request, sends it, tries again when that may help, and calls the completion once.
///
///     auto fetcher = service->fetcherWithURLString("https://quemba.test/words");
///     fetcher->beginFetchWithCompletionHandler([](auto& data, auto& error) { … });
///
/// A status of 300 or more is an error, with what the server said under "data". Settings are to be made before the fetch
/// begins. Everything may be called on any thread; the caller's blocks run on the callback queue, the main queue unless set
/// otherwise, and always later. The fetcher keeps itself alive while it has work to do.
class BVKSessionFetcher : public NSObject, public NSURLSessionDelegate, protected Guarded {
public:
    using CompletionHandler = std::function<void(const std::optional<Data>& data, const NSError& error)>;
    using TestResponse = std::function<void(std::shared_ptr<NSHTTPURLResponse>, std::optional<Data>, NSError)>;
    using TestBlock = std::function<void(const std::shared_ptr<BVKSessionFetcher>&, const TestResponse&)>;
    using BodyStreamProvider = BVKSessionFetcherLogging::BodyStreamProvider;
    using ConfigurationBlock = std::function<void(BVKSessionFetcher&, NSURLSessionConfiguration&)>;
    using ResponseBlock = std::function<void(const std::shared_ptr<NSURLResponse>&, const ResponseCompletion&)>;
    using RedirectBlock =
        std::function<void(const std::shared_ptr<NSHTTPURLResponse>&, const std::shared_ptr<NSURLRequest>&, const RedirectCompletion&)>;
    using ProgressBlock = std::function<void(int64_t now, int64_t total, int64_t expected)>;  // -1: not known
    using ReceivedBlock = std::function<void(int64_t now, int64_t total)>;
    using AccumulateBlock = std::function<void(const std::optional<Data>&)>;  // none: forget what came so far
    using CacheBlock = std::function<void(const NSCachedURLResponse&, const CacheCompletion&)>;
    using RetryBlock = std::function<void(bool willRetry, const NSError&, std::function<void(bool)> response)>;
    using ResumeDataBlock = std::function<void(const Data&)>;

    static std::shared_ptr<BVKSessionFetcher> fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request);
    static std::shared_ptr<BVKSessionFetcher> fetcherWithURL(const NSURL& url);
    static std::shared_ptr<BVKSessionFetcher> fetcherWithURLString(const std::string& url);
    static std::shared_ptr<BVKSessionFetcher> fetcherWithDownloadResumeData(const Data& resumeData);
    explicit BVKSessionFetcher(const std::shared_ptr<NSURLRequest>& request = nullptr,
                               std::shared_ptr<NSURLSessionConfiguration> configuration = nullptr);
    ~BVKSessionFetcher() override;

    // The fetch

    virtual void beginFetchWithCompletionHandler(CompletionHandler completion);
    /// Calls `target->didFinish(fetcher, data, error)`, and holds the target until then.
    template <class T>
    void beginFetchWithDelegate(std::shared_ptr<T> target, void (T::*didFinish)(const std::shared_ptr<BVKSessionFetcher>&,
                                                                                const std::optional<Data>&, const NSError&)) {
        beginFetchWithCompletionHandler(
            [this, target = std::move(target), didFinish](auto& data, auto& error) { ((*target).*didFinish)(strong(this), data, error); });
    }
    /// For the service, and for who signs requests.
    void beginFetchMayDelay(bool mayDelay, bool mayAuthorize);
    virtual void stopFetching();  // no completion follows
    bool isFetching();
    /// Blocks until the fetch and its callbacks are over; false when the time ran out.
    virtual bool waitForCompletionWithTimeout(double seconds);

    // What came back

    std::optional<Data> downloadedData() const;
    void setDownloadedData(std::optional<Data> data);
    int64_t downloadedLength() const { return read(downloadedLength_); }
    int64_t statusCode() const;  // 0: no answer, or none of a web server
    virtual HTTPHeaderFields responseHeaders() const;
    std::shared_ptr<NSURLResponse> response() const;

    // What to fetch

    std::shared_ptr<NSMutableURLRequest> mutableRequest() const { return read(settings_.request); }
    void setMutableRequest(std::shared_ptr<NSMutableURLRequest> request);
    std::optional<Data> bodyData() const { return read(settings_.bodyData); }
    void setBodyData(std::optional<Data> data);
    NSURL bodyFileURL() const { return read(settings_.bodyFileURL); }
    void setBodyFileURL(NSURL url) { write(settings_.bodyFileURL, std::move(url)); }
    BodyStreamProvider bodyStreamProvider() const { return read(settings_.bodyStreamProvider); }
    void setBodyStreamProvider(BodyStreamProvider provider) { write(settings_.bodyStreamProvider, std::move(provider)); }
    int64_t bodyLength();
    bool useUploadTask() const { return read(settings_.useUploadTask); }
    void setUseUploadTask(bool use) { write(settings_.useUploadTask, use); }
    /// Changes only when the whole new file has come. None: the body is kept in memory.
    NSURL destinationFileURL() const { return read(settings_.destinationFileURL); }
    void setDestinationFileURL(NSURL url);
    std::optional<Data> downloadResumeData() const { return read(settings_.downloadResumeData); }
    void setDownloadResumeData(std::optional<Data> data) { write(settings_.downloadResumeData, std::move(data)); }

    // Sessions

    std::shared_ptr<NSURLSessionConfiguration> configuration() const { return read(settings_.configuration); }
    void setConfiguration(std::shared_ptr<NSURLSessionConfiguration> configuration) {
        write(settings_.configuration, std::move(configuration));
    }
    ConfigurationBlock configurationBlock() const { return read(callbacks_.configurationBlock); }
    void setConfigurationBlock(ConfigurationBlock block) { write(callbacks_.configurationBlock, std::move(block)); }
    std::shared_ptr<NSURLSession> session() const { return read(session_); }
    void setSession(std::shared_ptr<NSURLSession> session) { write(session_, std::move(session)); }
    std::shared_ptr<NSURLSessionTask> sessionTask() const { return read(sessionTask_); }
    bool canShareSession() const { return read(canShareSession_); }
    std::string taskDescription() const { return read(settings_.taskDescription); }
    void setTaskDescription(std::string description) { write(settings_.taskDescription, std::move(description)); }
    float taskPriority() const { return read(settings_.taskPriority); }  // below 0: the platform's own
    void setTaskPriority(float priority) { write(settings_.taskPriority, priority); }
    QueueRef callbackQueue() const { return read(callbacks_.queue); }  // null once the fetch is over
    void setCallbackQueue(QueueRef queue) { write(callbacks_.queue, queue ? queue : process_.main); }
    QueueRef sessionDelegateQueue() const { return read(settings_.delegateQueue); }
    void setSessionDelegateQueue(QueueRef queue) { write(settings_.delegateQueue, queue ? queue : process_.main); }
    std::shared_ptr<NSHTTPCookieStorage> cookieStorage() const { return read(settings_.cookieStorage); }  // null: no cookies
    void setCookieStorage(std::shared_ptr<NSHTTPCookieStorage> storage) { write(settings_.cookieStorage, std::move(storage)); }
    /// 0: none; 1: unchanged; 2: the platform's shared one; 3: a new one for this fetcher alone.
    void setCookieStorageMethod(int64_t method);

    // Trust

    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer() const { return read(settings_.authorizer); }
    void setAuthorizer(std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer) { write(settings_.authorizer, std::move(authorizer)); }
    std::shared_ptr<NSURLCredential> credential() const { return read(credential_); }
    void setCredential(std::shared_ptr<NSURLCredential> credential) { write(credential_, std::move(credential)); }
    std::shared_ptr<NSURLCredential> proxyCredential() const { return read(proxyCredential_); }
    void setProxyCredential(std::shared_ptr<NSURLCredential> credential) { write(proxyCredential_, std::move(credential)); }
    bool allowInvalidServerCertificates() const { return read(allowInvalidServerCertificates_); }
    void setAllowInvalidServerCertificates(bool allow) { write(allowInvalidServerCertificates_, allow); }
    // Carried for whoever asks; the fetch itself doesn't look at them.
    std::vector<std::string> allowedInsecureSchemes() const { return read(allowedInsecureSchemes_); }
    void setAllowedInsecureSchemes(std::vector<std::string> schemes) { write(allowedInsecureSchemes_, std::move(schemes)); }
    bool allowLocalhostRequest() const { return read(allowLocalhostRequest_); }
    void setAllowLocalhostRequest(bool allow) { write(allowLocalhostRequest_, allow); }

    // The service

    std::shared_ptr<BVKSessionFetcherServiceProtocol> service() const { return read(settings_.service); }
    void setService(std::shared_ptr<BVKSessionFetcherServiceProtocol> service) { write(settings_.service, std::move(service)); }
    std::string serviceHost() const { return read(serviceHost_); }  // where the service counts it
    void setServiceHost(std::string host) { write(serviceHost_, std::move(host)); }
    int64_t servicePriority() const { return servicePriority_; }  // lower ones first; INT64_MIN never waits
    void setServicePriority(int64_t priority) { servicePriority_ = priority; }

    // Callbacks

    CompletionHandler completionHandler() const { return read(callbacks_.completionHandler); }
    virtual void setCompletionHandler(CompletionHandler completion) { write(callbacks_.completionHandler, std::move(completion)); }
    ResponseBlock didReceiveResponseBlock() const { return read(callbacks_.didReceiveResponseBlock); }
    void setDidReceiveResponseBlock(ResponseBlock block) { write(callbacks_.didReceiveResponseBlock, std::move(block)); }
    RedirectBlock willRedirectBlock() const { return read(callbacks_.willRedirectBlock); }
    void setWillRedirectBlock(RedirectBlock block) { write(callbacks_.willRedirectBlock, std::move(block)); }
    ProgressBlock sendProgressBlock() const { return read(callbacks_.sendProgressBlock); }
    void setSendProgressBlock(ProgressBlock block) { write(callbacks_.sendProgressBlock, std::move(block)); }
    AccumulateBlock accumulateDataBlock() const { return read(callbacks_.accumulateDataBlock); }
    void setAccumulateDataBlock(AccumulateBlock block) { write(callbacks_.accumulateDataBlock, std::move(block)); }
    ReceivedBlock receivedProgressBlock() const { return read(callbacks_.receivedProgressBlock); }
    void setReceivedProgressBlock(ReceivedBlock block) { write(callbacks_.receivedProgressBlock, std::move(block)); }
    ProgressBlock downloadProgressBlock() const { return read(callbacks_.downloadProgressBlock); }
    void setDownloadProgressBlock(ProgressBlock block) { write(callbacks_.downloadProgressBlock, std::move(block)); }
    CacheBlock willCacheURLResponseBlock() const { return read(callbacks_.willCacheURLResponseBlock); }
    void setWillCacheURLResponseBlock(CacheBlock block) { write(callbacks_.willCacheURLResponseBlock, std::move(block)); }
    ResumeDataBlock resumeDataBlock() const { return read(callbacks_.resumeDataBlock); }
    void setResumeDataBlock(ResumeDataBlock block) { write(callbacks_.resumeDataBlock, std::move(block)); }

    // Trying again

    bool isRetryEnabled() const { return read(retryEnabled_); }
    void setRetryEnabled(bool enabled);
    /// Has the last word on each retry, by calling `response`.
    RetryBlock retryBlock() const { return read(callbacks_.retryBlock); }
    void setRetryBlock(RetryBlock block) { write(callbacks_.retryBlock, std::move(block)); }
    double maxRetryInterval() const { return read(maxRetryInterval_); }  // seconds; -1: not set
    void setMaxRetryInterval(double seconds) { write(maxRetryInterval_, seconds > 0 ? seconds : -1); }
    double minRetryInterval() const;
    void setMinRetryInterval(double seconds);
    double retryFactor() const { return read(retryFactor_); }
    void setRetryFactor(double factor) { write(retryFactor_, factor); }
    uint64_t retryCount() const { return read(retryCount_); }
    double nextRetryInterval() const;
    static bool isRetryError(const NSError& error);
    std::optional<Date> initialBeginFetchDate() const { return read(initialBeginFetchDate_); }

    // Background sessions: the system goes on with them when the program has ended.

    virtual bool useBackgroundSession() const { return read(settings_.useBackgroundSession); }
    virtual void setUseBackgroundSession(bool use) { write(settings_.useBackgroundSession, use); }
    bool isUsingBackgroundSession() const { return usingBackgroundSession_; }
    std::string sessionIdentifier() const { return read(sessionIdentifier_); }  // empty: none
    void setSessionIdentifier(const std::string& identifier);
    std::string createSessionIdentifierWithMetadata(const Dictionary& metadata = {});
    std::optional<Dictionary> sessionIdentifierMetadata();
    Dictionary sessionIdentifierDefaultMetadata() const;
    bool wasCreatedFromBackgroundSession() const { return read(wasCreatedFromBackgroundSession_); }
    Dictionary sessionUserInfo();  // comes back with the identifier
    void setSessionUserInfo(Dictionary info) { write(sessionUserInfo_, std::move(info)); }
    /// The living fetcher with that identifier, or a new one for a session that the program left behind; null for others'.
    static std::shared_ptr<BVKSessionFetcher> fetcherWithSessionIdentifier(const std::string& identifier);
    /// To be called when the program starts: takes up again what was fetching in the background.
    static std::vector<std::shared_ptr<BVKSessionFetcher>> fetchersForBackgroundSessions();
    static void whenBackgroundSessionsAreKnown(Job job);  // at once, unless the disk refuses the settings for a while
    static std::vector<std::string> activePersistedBackgroundSessions();
    static void handleEventsForBackgroundURLSession(const std::string& identifier, Job completionHandler);
    Job systemCompletionHandler() const;
    void setSystemCompletionHandler(Job handler);
    static void setSystemCompletionHandler(Job handler, const std::string& identifier);
    static Job systemCompletionHandlerForSessionIdentifier(const std::string& identifier);
    UIApplication::BackgroundTask backgroundTaskIdentifier() const { return read(backgroundTaskIdentifier_); }
    bool skipBackgroundTask() const { return read(settings_.skipBackgroundTask); }
    void setSkipBackgroundTask(bool skip) { write(settings_.skipBackgroundTask, skip); }
    static UIApplication& fetcherUIApplication();
    static void setSubstituteUIApplication(std::shared_ptr<UIApplication> application);
    static void setUserDefaults(NSUserDefaults& defaults);  // in place of the standard ones

    // The caller's own

    Value userData() const { return read(userData_); }
    void setUserData(Value data) { write(userData_, std::move(data)); }
    Dictionary properties() const { return read(properties_); }
    void setProperties(Dictionary properties) { write(properties_, std::move(properties)); }
    void addPropertiesFromDictionary(const Dictionary& properties);
    Value propertyForKey(const std::string& key) const;
    void setProperty(const Value& value, const std::string& key);  // null removes
    std::string comment() const { return read(comment_); }
    void setComment(std::string comment) { write(comment_, std::move(comment)); }
    template <class... A>
    void setCommentWithFormat(std::string_view pattern, const A&... arguments) {
        setComment(format(pattern, arguments...));
    }

    // Simulated answers

    TestBlock testBlock() const { return read(callbacks_.testBlock); }
    /// Answers in place of the network; three times nothing lets the fetch go there after all.
    void setTestBlock(TestBlock block) { write(callbacks_.testBlock, std::move(block)); }
    static void setGlobalTestBlock(TestBlock block);  // for all fetchers that have none

    // The record for developers

    static void setLogging(std::shared_ptr<BVKSessionFetcherLogging> logging);
    std::string log() const { return read(log_); }
    void setLog(std::string text) { write(log_, std::move(text)); }
    std::string logRequestBody() const { return read(logRequestBody_); }
    void setLogRequestBody(std::string text) { write(logRequestBody_, std::move(text)); }
    std::string logResponseBody() const { return read(logResponseBody_); }
    void setLogResponseBody(std::string text) { write(logResponseBody_, std::move(text)); }
    bool deferResponseBodyLogging() const { return read(deferResponseBodyLogging_); }
    void setDeferResponseBodyLogging(bool defer);
    bool hasLoggedError() const { return read(hasLoggedError_); }
    void setHasLoggedError(bool logged) { write(hasLoggedError_, logged); }
    NSURL redirectedFromURL() const { return read(redirectedFromURL_); }
    void setRedirectedFromURL(NSURL url) { write(redirectedFromURL_, std::move(url)); }
    std::string loggedStreamData() const { return read(loggedStreamData_); }
    void appendLoggedStreamData(std::string_view bytes);
    void clearLoggedStreamData() { write(loggedStreamData_, {}); }

    std::string description() const override;

    // What sessions report. See NSURLSessionDelegate.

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
    void URLSessionDidFinishEventsForBackgroundURLSession(const Session&) override;

protected:
    virtual bool canFetchWithBackgroundSession() const { return true; }
    virtual bool shouldReleaseCallbacksUponCompletion() const { return true; }
    virtual void stopFetchReleasingCallbacks(bool release);
    virtual int64_t statusCodeUnsynchronized() const;  // the caller holds the lock

    // Run a block of the caller's on his queue. Null queues take nothing.
    enum class AfterStop { Skip, Run };
    void invokeOnCallbackQueue(AfterStop afterStop, Job block) { invokeOnQueue(callbackQueue(), afterStop, std::move(block)); }
    void invokeOnQueue(const QueueRef& queue, AfterStop afterStop, Job block);
    void failToBeginFetchWithError(NSError error);
    void finishWithError(const NSError& error, bool shouldRetry);
    void handOverResumeData(const NSError& taskError, bool willRetry);
    NSError withCountOfRetries(const NSError& error) const;
    Result<> moveDataToDestination();
    void logNowWithError(const NSError& error);
    void releaseCallbacks();

private:
    struct ClassState;  // what all fetchers of a process have in common
    static std::shared_ptr<ClassState> classState();

    struct Try;
    NSError beginError(BVKSessionFetcherError code) const;
    bool take(Try& next);
    NSError whatForbids(const Try& next) const;
    void prepare(Try& next, bool mayDelay, bool mayAuthorize);
    void findSession(Try& next);
    bool prepareBody(const Try& next);
    void makeTask(Try& next);
    std::shared_ptr<NSURLSessionTask> taskOf(const Try& next, std::string& complaint) const;
    void startTask(Try& next);
    void setSessionTask(std::shared_ptr<NSURLSessionTask> task);

    void invokeFetchCallbacks(const std::optional<Data>& data, const NSError& error);
    void postOnMainThread(const std::string& name, const Dictionary& userInfo = {});
    void sendStopNotificationIfNeeded();

    bool mayHaveCredentials(const NSURL& url) const;
    void shouldRetryNow(int64_t status, const NSError& error, bool forceAssumeRetry, std::function<void(bool)> response);
    NSError statusError(int64_t status) const;
    std::optional<double> askedInterval() const;
    double nextRetryIntervalUnsynchronized() const;
    double secondsSinceFirstTry() const { return firstTryAt_ ? seconds(process_.engine.now() - *firstTryAt_) : 0; }
    void beginRetryTimer();
    void destroyRetryTimer();
    void retryFetch();

    void simulateFetch(const TestBlock& answers);
    void simulateBody(std::shared_ptr<NSHTTPURLResponse> response, std::optional<Data> responseData, NSError error);
    void simulateDataCallbacks(std::optional<Data> body, std::shared_ptr<NSHTTPURLResponse> response, std::optional<Data> responseData,
                               NSError error);
    void simulateByteTransferReport(int64_t length, const ProgressBlock& block);

    void restoreFromMetadata();
    void checkRestoredSession(NSURLSession& session);
    void beginBackgroundTask();
    void endBackgroundTask();
    static std::vector<std::string> persistedSessions();
    void changePersistedBackgroundSessions(const std::function<bool(std::vector<std::string>&)>& change);
    void addPersistedBackgroundSessionToDefaults();
    void removePersistedBackgroundSessionFromDefaults();
    void forgetSessionIdentifier();

    Process& process_;
    const std::shared_ptr<ClassState> class_;
    const std::shared_ptr<Group> callbackGroup_ = make<Group>();

    // All that follows is guarded by the lock.

    struct Settings {
        std::shared_ptr<NSMutableURLRequest> request;
        NSURL meantFor;  // whose server the caller's credentials are for; redirects don't change it
        std::optional<Data> bodyData, downloadResumeData;
        NSURL bodyFileURL, destinationFileURL;
        BodyStreamProvider bodyStreamProvider;
        bool useUploadTask = false, useBackgroundSession = false, skipBackgroundTask = false;
        std::shared_ptr<NSURLSessionConfiguration> configuration;
        std::string taskDescription;
        float taskPriority = -1;
        QueueRef delegateQueue;
        std::shared_ptr<NSHTTPCookieStorage> cookieStorage;
        std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer;
        std::shared_ptr<BVKSessionFetcherServiceProtocol> service;
    };
    Settings settings_;

    struct Callbacks {  // all let go when the fetch is over
        QueueRef queue;
        CompletionHandler completionHandler;
        ConfigurationBlock configurationBlock;
        ResponseBlock didReceiveResponseBlock;
        RedirectBlock willRedirectBlock;
        ProgressBlock sendProgressBlock, downloadProgressBlock;
        AccumulateBlock accumulateDataBlock;
        ReceivedBlock receivedProgressBlock;
        CacheBlock willCacheURLResponseBlock;
        ResumeDataBlock resumeDataBlock;
        RetryBlock retryBlock;
        TestBlock testBlock;
    };
    Callbacks callbacks_;

    int64_t bodyLength_ = NSURLSessionTransferSizeUnknown, downloadedLength_ = 0;
    std::vector<Data> downloaded_;  // in pieces
    bool hasDownloaded_ = false;    // even if there is nothing in it
    std::shared_ptr<NSURLResponse> response_;
    NSURL redirectedFromURL_;
    std::shared_ptr<NSURLSession> session_;
    std::shared_ptr<NSURLSessionTask> sessionTask_;
    bool canShareSession_ = false, shouldInvalidateSession_ = false;

    std::shared_ptr<NSURLCredential> credential_, proxyCredential_;
    bool allowInvalidServerCertificates_ = false, allowLocalhostRequest_ = false;
    std::vector<std::string> allowedInsecureSchemes_;
    std::string serviceHost_;
    std::atomic<int64_t> servicePriority_ = 0;  // without the lock: the service asks all that wait or run, again and again
    bool userStoppedFetching_ = false, isStopNotificationNeeded_ = false;
    NSError downloadFinishedError_;

    bool retryEnabled_ = false, hasAttemptedAuthRefresh_ = false;
    mutable double minRetryInterval_ = 0;  // 0: drawn when it is first asked for, which most fetches never need
    double maxRetryInterval_ = -1, retryFactor_ = 0, lastRetryInterval_ = 0;
    uint64_t retryCount_ = 0;
    std::shared_ptr<Timer> retryTimer_;
    std::optional<Date> initialBeginFetchDate_;
    std::optional<Duration> firstTryAt_;  // by a clock that nobody sets
    uint64_t timesStoppedAllBefore_ = 0;  // it first began

    std::atomic<bool> usingBackgroundSession_ = false;  // without the lock, as above
    bool didCreateSessionIdentifier_ = false, wasCreatedFromBackgroundSession_ = false;
    std::string sessionIdentifier_, sessionIdentifierUUID_;
    Dictionary sessionUserInfo_;
    UIApplication::BackgroundTask backgroundTaskIdentifier_ = UIApplication::UIBackgroundTaskInvalid;

    Value userData_;
    Dictionary properties_;
    std::string comment_ = "(No fetcher comment set)";
    bool isUsingTestBlock_ = false;
    std::string log_, logRequestBody_, logResponseBody_, loggedStreamData_;
    bool deferResponseBodyLogging_ = false, hasLoggedError_ = false;
};

}  // namespace dulm

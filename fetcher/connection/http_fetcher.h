#pragma once
#include "fetcher/connection/fetch_history.h"
#include "fetcher/session/fetcher_authorization.h"
#include "fetcher/session/guarded.h"
#include "platform/base/growing_data.h"
#include "platform/dispatch/last_resort.h"
#include "platform/storage/file_handle.h"
#include "platform/system/application.h"
#include "platform/url/connection.h"

namespace dulm {

class BVKHTTPFetcher;

inline constexpr const char* BVKHTTPFetcherErrorDomain = "com.quemba.BVKHTTPFetcher";
inline constexpr const char* BVKHTTPFetcherStatusDomain = "com.quemba.HTTPStatus";  // its codes are the server's
enum BVKHTTPFetcherError : int64_t {
    BVKHTTPFetcherErrorCannotBegin = -1,
    BVKHTTPFetcherErrorChallengeRefused = -2,
    BVKHTTPFetcherErrorFileWriteFailed = -4,  // in the domain of the statuses
    BVKHTTPFetcherErrorBackgroundExpired = -6,
};

// Notifications, with the fetcher as sender.
inline constexpr const char* kBVKHTTPFetcherStartedNotification = "kBVKHTTPFetcherStartedNotification";  // once a try
inline constexpr const char* kBVKHTTPFetcherStoppedNotification = "kBVKHTTPFetcherStoppedNotification";
inline constexpr const char* kBVKHTTPFetcherCompletionInvokedNotification = "kBVKHTTPFetcherCompletionInvokedNotification";
inline constexpr const char* kBVKHTTPFetcherRetryDelayStartedNotification = "kBVKHTTPFetcherRetryDelayStartedNotification";
inline constexpr const char* kBVKHTTPFetcherRetryDelayStoppedNotification = "kBVKHTTPFetcherRetryDelayStoppedNotification";

/// What a fetcher asks of the service that made it.
class BVKHTTPFetcherServiceProtocol {
public:
    using Fetcher = std::shared_ptr<BVKHTTPFetcher>;
    virtual ~BVKHTTPFetcherServiceProtocol() = default;
    virtual bool fetcherShouldBeginFetching(const Fetcher& fetcher) = 0;  // false: the service begins it later
    virtual void fetcherDidStop(const Fetcher& fetcher) = 0;
    virtual Fetcher fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) = 0;
    virtual bool isDelayingFetcher(const Fetcher& fetcher) = 0;
    virtual QueueRef delegateQueue() = 0;
    virtual void setDelegateQueue(QueueRef queue) = 0;
};

/// Fetches one URL over a connection: the older way, which knows the tags of earlier responses. New code uses BVKSessionFetcher.
///
/// A status of 300 or more is an error, with what the server said under "data". The caller's blocks run on the delegate
/// queue if there is one, else on the loop of the thread that began the fetch; there they may be called at once. Settings
/// are to be made before the fetch begins.
class BVKHTTPFetcher : public NSObject, private NSURLConnectionDelegate, private Guarded {
public:
    using CompletionHandler = std::function<void(const std::optional<Data>& data, const NSError& error)>;
    using SentDataBlock = std::function<void(int64_t now, int64_t total, int64_t expected)>;
    using ReceivedDataBlock = std::function<void(const Data& soFar)>;
    using RetryBlock = std::function<bool(bool suggested, const NSError& error)>;

    static std::shared_ptr<BVKHTTPFetcher> fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request);
    static std::shared_ptr<BVKHTTPFetcher> fetcherWithURL(const NSURL& url);
    static std::shared_ptr<BVKHTTPFetcher> fetcherWithURLString(const std::string& url);
    explicit BVKHTTPFetcher(const std::shared_ptr<NSURLRequest>& request = nullptr);

    // The fetch

    /// False when it failed to begin; the completion hears why, later.
    bool beginFetchWithCompletionHandler(CompletionHandler completion);
    bool beginFetchMayDelay(bool mayDelay, bool mayAuthorize);  // for the service
    void stopFetching();                                        // no completion follows
    bool isFetching();
    bool waitForCompletionWithTimeout(double seconds);  // false when the time ran out

    // What came back

    int64_t statusCode() const { return statusCodeOf(response()); }  // 0: no answer, or none of a web server
    HTTPHeaderFields responseHeaders() const;
    std::shared_ptr<NSURLResponse> response() const { return read(response_); }
    std::optional<Data> downloadedData() const;
    uint64_t downloadedLength() const { return read(downloadedLength_); }

    // What to fetch

    std::shared_ptr<NSMutableURLRequest> mutableRequest() const { return read(settings_.request); }
    std::optional<Data> bodyData() const { return read(settings_.bodyData); }
    void setBodyData(std::optional<Data> data) { write(settings_.bodyData, std::move(data)); }
    std::shared_ptr<NSInputStream> postStream() const { return read(settings_.postStream); }
    void setPostStream(std::shared_ptr<NSInputStream> stream) { write(settings_.postStream, std::move(stream)); }
    std::string downloadPath() const { return read(settings_.downloadPath); }  // empty: the body is kept in memory
    void setDownloadPath(std::string path) { write(settings_.downloadPath, std::move(path)); }
    std::string temporaryDownloadPath() const { return read(temporaryDownloadPath_); }

    // How to fetch it

    void setCredential(std::shared_ptr<NSURLCredential> credential) { write(credential_, std::move(credential)); }
    void setProxyCredential(std::shared_ptr<NSURLCredential> credential) { write(proxyCredential_, std::move(credential)); }
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer() const { return read(settings_.authorizer); }
    void setAuthorizer(std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer) { write(settings_.authorizer, std::move(authorizer)); }
    std::shared_ptr<BVKHTTPFetchHistory> fetchHistory() const { return read(settings_.fetchHistory); }
    void setFetchHistory(std::shared_ptr<BVKHTTPFetchHistory> history) { write(settings_.fetchHistory, std::move(history)); }
    QueueRef delegateQueue() const { return read(settings_.delegateQueue); }
    void setDelegateQueue(QueueRef queue) { write(settings_.delegateQueue, std::move(queue)); }
    /// For a thread that turns its own loop and wants to hear there; others that aren't the main thread hear on the main queue.
    void setRunLoopModes(std::vector<LoopMode> modes) { write(runLoopModes_, std::move(modes)); }
    void setShouldFetchInBackground(bool should) { write(shouldFetchInBackground_, should); }
    // Carried for whoever asks; the fetch itself doesn't look at them.
    std::vector<std::string> allowedInsecureSchemes() const { return read(allowedInsecureSchemes_); }
    void setAllowedInsecureSchemes(std::vector<std::string> schemes) { write(allowedInsecureSchemes_, std::move(schemes)); }
    bool allowLocalhostRequest() const { return read(allowLocalhostRequest_); }
    void setAllowLocalhostRequest(bool allow) { write(allowLocalhostRequest_, allow); }

    std::shared_ptr<BVKHTTPFetcherServiceProtocol> service() const { return read(settings_.service); }
    void setService(std::shared_ptr<BVKHTTPFetcherServiceProtocol> service) { write(settings_.service, std::move(service)); }
    std::string serviceHost() const { return read(serviceHost_); }  // where the service counts it
    void setServiceHost(std::string host) { write(serviceHost_, std::move(host)); }
    int64_t servicePriority() const { return read(servicePriority_); }  // lower ones first; INT64_MIN never waits
    void setServicePriority(int64_t priority) { write(servicePriority_, priority); }
    /// Runs it where the fetch was begun: at once when that is here or doesn't matter.
    void performOnStartThread(Job job);

    void setSentDataBlock(SentDataBlock block) { write(callbacks_.sentDataBlock, std::move(block)); }
    void setReceivedDataBlock(ReceivedDataBlock block) { write(callbacks_.receivedDataBlock, std::move(block)); }

    // Trying again

    bool isRetryEnabled() const { return read(isRetryEnabled_); }
    void setRetryEnabled(bool enabled);
    void setRetryBlock(RetryBlock block) { write(callbacks_.retryBlock, std::move(block)); }  // has the last word
    double maxRetryInterval() const { return read(maxRetryInterval_); }                       // seconds; -1: not set
    void setMaxRetryInterval(double seconds) { write(maxRetryInterval_, seconds > 0 ? seconds : -1); }
    double minRetryInterval() const { return read(minRetryInterval_); }
    void setMinRetryInterval(double seconds);  // not above 0: one to two seconds, by chance
    double retryFactor() const { return read(retryFactor_); }
    void setRetryFactor(double factor) { write(retryFactor_, factor); }
    uint64_t retryCount() const { return read(retryCount_); }
    double nextRetryInterval() const;
    static bool isRetryError(const NSError& error);

    // The caller's own

    Value userData() const { return read(userData_); }
    void setUserData(Value data) { write(userData_, std::move(data)); }
    Dictionary properties() const { return read(properties_); }
    void setProperties(Dictionary properties) { write(properties_, std::move(properties)); }
    void addPropertiesFromDictionary(const Dictionary& properties);
    Value propertyForKey(const std::string& key) const { return Value(properties())[key]; }
    void setProperty(const Value& value, const std::string& key);  // null removes
    std::string comment() const { return read(comment_); }
    void setComment(std::string comment) { write(comment_, std::move(comment)); }

    // The record for developers: see BVKHTTPFetcherLog.

    std::string log() const { return read(log_); }
    void setLogRequestBody(std::string text) { write(logRequestBody_, std::move(text)); }    // in place of the real ones,
    void setLogResponseBody(std::string text) { write(logResponseBody_, std::move(text)); }  // once
    void setShouldDeferResponseBodyLogging(bool defer);

    std::string description() const override;

private:
    friend class BVKHTTPFetcherLog;
    struct ClassState;

    void didMake() override;
    std::shared_ptr<NSURLRequest> willSendRequest(const Connection& connection, const std::shared_ptr<NSURLRequest>& request,
                                                  const std::shared_ptr<NSURLResponse>& redirectResponse) override;
    void didReceiveAuthenticationChallenge(const Connection& connection, const NSURLAuthenticationChallenge& challenge,
                                           const NSURLSessionDelegate::ChallengeCompletion& completion) override;
    std::shared_ptr<NSInputStream> needNewBodyStream(const Connection& connection, const std::shared_ptr<NSURLRequest>& request) override;
    void didSendBodyData(const Connection& connection, int64_t now, int64_t total, int64_t expected) override;
    void didReceiveResponse(const Connection& connection, const std::shared_ptr<NSURLResponse>& response) override;
    void didReceiveData(const Connection& connection, const Data& data) override;
    void connectionDidFinishLoading(const Connection& connection) override;
    void didFailWithError(const Connection& connection, const NSError& error) override;

    struct Settings;
    bool take(Settings& settings);
    bool begin(const Settings& settings, bool mayDelay, bool mayAuthorize);
    bool prepareBody(const Settings& settings);
    bool canSendBodyAgain() const;
    static bool mayAuthorize(const Settings& settings);
    static void performLater(const QueueRef& queue, Job job);
    Result<> openDownloadFile();
    bool failToBegin(NSError error);
    bool isCurrent(const Connection& connection) const { return read(connection_) == connection && !read(hasConnectionEnded_); }
    void endWithError(const Connection& connection, const NSError& error);
    bool substituteCachedData(const std::optional<Data>& cached);
    Result<> keepDownload();

    void invokeCallbacks(const std::optional<Data>& data, const NSError& error);
    void releaseCallbacks();
    void stopFetchReleasingCallbacks(bool release);
    void postStopNotificationIfNeeded();
    void beginBackgroundTask();
    void endBackgroundTask();
    void backgroundFetchExpired();
    void removeTemporaryFile();
    void logWithError(const NSError& error);

    NSError statusError(int64_t status) const;
    bool shouldRetryNowForStatus(int64_t status, const NSError& error);
    void beginRetryTimer();
    void destroyRetryTimer();
    void retryFetch();
    double drawMinRetryInterval() const { return 1.0 + randomBelow(65536) / 65535.0; }

    LastResort lastResort_;

    // All that follows is guarded by the lock.

    struct Settings {
        std::shared_ptr<NSMutableURLRequest> request;
        NSURL signedFor;  // whose server the caller's credentials are meant for; redirects don't change it
        std::optional<Data> bodyData;
        std::shared_ptr<NSInputStream> postStream;
        std::string downloadPath;
        std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer;
        std::shared_ptr<BVKHTTPFetchHistory> fetchHistory;
        std::shared_ptr<BVKHTTPFetcherServiceProtocol> service;
        QueueRef delegateQueue;
    };
    Settings settings_;

    struct Callbacks {
        CompletionHandler completionHandler;
        SentDataBlock sentDataBlock;
        ReceivedDataBlock receivedDataBlock;
        RetryBlock retryBlock;
    };
    Callbacks callbacks_;

    bool hasAddedTag_ = false;  // "If-None-Match" is the history's
    std::shared_ptr<NSURLConnection> connection_;
    GrowingData received_;
    bool hasReceived_ = false;  // even if there is nothing in it
    std::string temporaryDownloadPath_;
    std::shared_ptr<NSFileHandle> downloadFileHandle_;
    uint64_t downloadedLength_ = 0;
    std::shared_ptr<NSURLResponse> response_;

    std::shared_ptr<NSURLCredential> credential_, proxyCredential_;
    std::vector<std::string> allowedInsecureSchemes_;
    bool allowLocalhostRequest_ = false;
    std::string serviceHost_;
    int64_t servicePriority_ = 0;

    std::vector<LoopMode> runLoopModes_;
    std::shared_ptr<Thread> thread_;  // that began the fetch
    bool isStopped_ = false;          // by the caller, since it was last begun
    bool hasConnectionEnded_ = false, isStopNotificationNeeded_ = false;
    bool shouldFetchInBackground_ = false;
    UIApplication::BackgroundTask backgroundTask_ = UIApplication::UIBackgroundTaskInvalid;

    bool isRetryEnabled_ = false, hasAttemptedAuthRefresh_ = false;
    double minRetryInterval_ = 0, maxRetryInterval_ = 0, retryFactor_ = 0, lastRetryInterval_ = 0;
    uint64_t retryCount_ = 0;
    std::shared_ptr<Timer> retryTimer_;
    std::optional<Duration> firstTryAt_;  // by a clock that nobody sets

    Value userData_;
    Dictionary properties_;
    std::string comment_ = "(No fetcher comment set)";
    std::string log_, logRequestBody_, logResponseBody_, loggedStreamData_;
    NSURL redirectedFromURL_;
    bool hasLoggedError_ = false, shouldDeferResponseBodyLogging_ = false;
};

}  // namespace dulm

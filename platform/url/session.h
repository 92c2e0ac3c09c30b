#pragma once
#include "platform/storage/kept_file.h"
#include "platform/url/credential.h"
#include "platform/url/session_task.h"
#include "platform/url/url_cache.h"
#include "platform/url/url_protocol.h"

namespace dulm {

inline constexpr int64_t NSURLSessionTransferSizeUnknown = -1;

enum NSURLSessionResponseDisposition {
    NSURLSessionResponseCancel = 0,
    NSURLSessionResponseAllow = 1,
    NSURLSessionResponseBecomeDownload = 2
};

/// How a session works. It copies what it needs when it is made: later changes don't reach it.
class NSURLSessionConfiguration : public NSObject {
public:
    static std::shared_ptr<NSURLSessionConfiguration> defaultSessionConfiguration();    // with the shared cache
    static std::shared_ptr<NSURLSessionConfiguration> ephemeralSessionConfiguration();  // with one of its own
    /// Its tasks outlive the program: a session made with the same identifier after a restart goes on with them.
    static std::shared_ptr<NSURLSessionConfiguration> backgroundSessionConfigurationWithIdentifier(const std::string& identifier);
    std::shared_ptr<NSURLSessionConfiguration> copy() const;

    std::string identifier;  // of a background session
    /// Null, unless the caller names a jar: its requests take no cookies then, and keep none. Nor does one that bears an "Authorization",
    /// wherever redirects lead it: a cookie that was set for one account would speak for it in the requests of others.
    std::shared_ptr<NSHTTPCookieStorage> HTTPCookieStorage;
    std::shared_ptr<NSURLCache> URLCache;  // null: nothing is kept
    HTTPHeaderFields HTTPAdditionalHeaders;
    Duration timeoutIntervalForResource = std::chrono::hours(24 * 7);
    std::vector<NSURLProtocolClass> protocolClasses;  // asked in this order, before what the session can do itself
};

/// Hears how the tasks of a session go, on the session's delegate queue, one call at a time. Where a completion is handed
/// over, the task waits until it is called, on whatever thread.
class NSURLSessionDelegate {
public:
    using Session = std::shared_ptr<NSURLSession>;
    using Task = std::shared_ptr<NSURLSessionTask>;
    using RedirectCompletion = std::function<void(std::shared_ptr<NSURLRequest>)>;  // null: the redirect is the answer
    using ChallengeCompletion = std::function<void(NSURLSessionAuthChallengeDisposition, std::shared_ptr<NSURLCredential>)>;
    using StreamCompletion = std::function<void(std::shared_ptr<NSInputStream>)>;
    using ResponseCompletion = std::function<void(NSURLSessionResponseDisposition)>;
    using CacheCompletion = std::function<void(std::optional<NSCachedURLResponse>)>;  // none: it isn't kept

    virtual ~NSURLSessionDelegate() = default;
    virtual void didBecomeInvalidWithError(const Session&, const NSError&) {}
    virtual void URLSessionDidFinishEventsForBackgroundURLSession(const Session&) {}

    virtual void willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>&,
                                            const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) {
        completion(newRequest);
    }
    virtual void didReceiveChallenge(const Session&, const Task&, const NSURLAuthenticationChallenge&,
                                     const ChallengeCompletion& completion) {
        completion(NSURLSessionAuthChallengePerformDefaultHandling, nullptr);
    }
    virtual void needNewBodyStream(const Session&, const Task&, const StreamCompletion& completion) { completion(nullptr); }
    virtual void didSendBodyData(const Session&, const Task&, int64_t /*bytesSent*/, int64_t /*totalBytesSent*/, int64_t /*expected*/) {}
    virtual void didReceiveResponse(const Session&, const Task&, const std::shared_ptr<NSURLResponse>&,
                                    const ResponseCompletion& completion) {
        completion(NSURLSessionResponseAllow);
    }
    virtual void didBecomeDownloadTask(const Session&, const Task&, const std::shared_ptr<NSURLSessionDownloadTask>&) {}
    virtual void didReceiveData(const Session&, const Task&, const Data&) {}
    virtual void willCacheResponse(const Session&, const Task&, const NSCachedURLResponse& proposed, const CacheCompletion& completion) {
        completion(proposed);
    }
    virtual void didWriteData(const Session&, const Task&, int64_t /*bytesWritten*/, int64_t /*totalBytesWritten*/, int64_t /*expected*/) {}
    virtual void didResumeAtOffset(const Session&, const Task&, int64_t /*offset*/, int64_t /*expected*/) {}
    /// The file is gone when this returns: move it, or read it.
    virtual void didFinishDownloadingToURL(const Session&, const Task&, const NSURL& /*file*/) {}
    virtual void didCompleteWithError(const Session&, const Task&, const NSError&) {}
};

/// Loads URLs for one delegate, which it holds until it has become invalid. May be used on any thread.
class NSURLSession : public NSObject {
public:
    using Deliver = std::function<void(Job)>;
    /// Without a queue, the delegate is called on a queue of the session's own; `deliver` runs its calls elsewhere.
    NSURLSession(const std::shared_ptr<NSURLSessionConfiguration>& configuration, std::shared_ptr<NSURLSessionDelegate> delegate,
                 QueueRef delegateQueue, Deliver deliver = {});
    ~NSURLSession() override;

    const std::shared_ptr<const NSURLSessionConfiguration> configuration;
    const QueueRef delegateQueue;
    std::shared_ptr<NSURLSessionDelegate> delegate() const;

    // Null once the session has been told to become invalid.
    std::shared_ptr<NSURLSessionDataTask> dataTaskWithRequest(const std::shared_ptr<NSURLRequest>& request);
    std::shared_ptr<NSURLSessionUploadTask> uploadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request, const Data& body);
    std::shared_ptr<NSURLSessionUploadTask> uploadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request, const NSURL& file);
    std::shared_ptr<NSURLSessionUploadTask> uploadTaskWithStreamedRequest(const std::shared_ptr<NSURLRequest>& request);
    std::shared_ptr<NSURLSessionDownloadTask> downloadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request);
    std::shared_ptr<NSURLSessionDownloadTask> downloadTaskWithResumeData(const Data& resumeData);

    using Tasks = std::vector<std::shared_ptr<NSURLSessionTask>>;
    /// The tasks that have not completed, on the delegate's queue.
    void getTasksWithCompletionHandler(std::function<void(const Tasks&)> completion);

    /// For the start of the program: parts of downloads that nobody has gone on with for a week leave the disk.
    static void removeForgottenDownloads();
    static void removeDownload(const Data& resumeData);  // nobody will go on with it
    void finishTasksAndInvalidate();
    void invalidateAndCancel();

protected:
    void didMake() override;

private:
    friend class URLLoad;
    template <class T>
    std::shared_ptr<T> add(std::shared_ptr<URLLoad> load);
    void taskCompleted(const NSURLSessionTask* task);
    void replaceTask(const NSURLSessionTask* task, std::shared_ptr<NSURLSessionTask> by);
    void becomeInvalidWhenIdle();
    void abandon();
    // Of a background session, what has yet to complete outlives the program.
    void keepTasks();
    void saveTasks() {
        if (tasksFile_) tasksFile_->saveChange();
    }
    Value savedTasks() const;
    bool restoreTasks(const Value& saved);

    struct End;
    Process& process_;
    const Deliver deliver_;
    const NSObject* end_ = nullptr;  // held by the process: breaks what holds session and delegate together
    mutable Lock lock_;              // guards what follows
    std::shared_ptr<NSURLSessionDelegate> delegate_;
    std::map<uint64_t, std::shared_ptr<NSURLSessionTask>> tasks_;
    uint64_t tasksMade_ = 0;
    size_t restored_ = 0;  // tasks of the program before this one that have yet to complete
    bool invalidating_ = false, abandoned_ = false;
    std::optional<KeptFile> tasksFile_;
};

}  // namespace dulm

#pragma once
#include "platform/url/cookie.h"

namespace dulm {

class NSURLSession;
class URLLoad;

/// One transfer of a session. It waits until `resume` is called, tells the session's delegate how it goes, and completes
/// exactly once, also when it is cancelled. May be used on any thread.
class NSURLSessionTask : public NSObject {
public:
    enum State {
        NSURLSessionTaskStateRunning = 0,
        NSURLSessionTaskStateSuspended = 1,
        NSURLSessionTaskStateCanceling = 2,
        NSURLSessionTaskStateCompleted = 3
    };

    void resume();
    void cancel();

    State state() const;
    uint64_t taskIdentifier() const;  // within its session
    std::shared_ptr<NSURLRequest> originalRequest() const;
    std::shared_ptr<NSURLRequest> currentRequest() const;  // after redirects
    std::shared_ptr<NSURLResponse> response() const;
    NSError error() const;
    int64_t countOfBytesSent() const;
    int64_t countOfBytesReceived() const;
    std::string taskDescription() const;  // the caller's own words; background sessions keep them
    void setTaskDescription(const std::string& description);
    float priority() const;
    void setPriority(float priority);  // 0 to 1: a hint for the server
    std::string description() const override;

    static constexpr float defaultPriority = 0.5F;

protected:
    friend class URLLoad;
    friend class NSURLSession;
    explicit NSURLSessionTask(std::shared_ptr<URLLoad> load) : load_(std::move(load)) {}
    const std::shared_ptr<URLLoad> load_;
};

class NSURLSessionDataTask : public NSURLSessionTask {
public:
    explicit NSURLSessionDataTask(std::shared_ptr<URLLoad> load) : NSURLSessionTask(std::move(load)) {}
};

class NSURLSessionUploadTask : public NSURLSessionDataTask {
public:
    using NSURLSessionDataTask::NSURLSessionDataTask;
};

class NSURLSessionDownloadTask : public NSURLSessionTask {
public:
    explicit NSURLSessionDownloadTask(std::shared_ptr<URLLoad> load) : NSURLSessionTask(std::move(load)) {}
    /// Cancels. The block gets what `downloadTaskWithResumeData` can go on from, or nothing; on the delegate's queue.
    void cancelByProducingResumeData(std::function<void(const std::optional<Data>& resumeData)> completion);
};

}  // namespace dulm

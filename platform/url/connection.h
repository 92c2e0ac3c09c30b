#pragma once
#include "platform/url/session.h"

namespace dulm {

class NSURLConnection;

/// Hears how a connection goes: at most one response after the redirects, then data, then one of the two ends.
class NSURLConnectionDelegate {
public:
    using Connection = std::shared_ptr<NSURLConnection>;
    virtual ~NSURLConnectionDelegate() = default;
    /// Before a redirect is followed. Null: the redirect is the answer.
    virtual std::shared_ptr<NSURLRequest> willSendRequest(const Connection&, const std::shared_ptr<NSURLRequest>& request,
                                                          const std::shared_ptr<NSURLResponse>& /*redirectResponse*/) {
        return request;
    }
    virtual void didReceiveAuthenticationChallenge(const Connection&, const NSURLAuthenticationChallenge&,
                                                   const NSURLSessionDelegate::ChallengeCompletion& completion) {
        completion(NSURLSessionAuthChallengePerformDefaultHandling, nullptr);
    }
    virtual std::shared_ptr<NSInputStream> needNewBodyStream(const Connection&, const std::shared_ptr<NSURLRequest>&) { return nullptr; }
    virtual void didSendBodyData(const Connection&, int64_t /*bytesWritten*/, int64_t /*totalBytesWritten*/, int64_t /*expected*/) {}
    virtual void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>&) {}
    virtual void didReceiveData(const Connection&, const Data&) {}
    virtual std::optional<NSCachedURLResponse> willCacheResponse(const Connection&, const NSCachedURLResponse& proposed) {
        return proposed;
    }
    virtual void connectionDidFinishLoading(const Connection&) {}
    virtual void didFailWithError(const Connection&, const NSError&) {}
};

/// Loads one request: the older way, with the registered protocol classes. Its delegate, which it
/// holds until the end, is called on the run loop of the thread that starts it, unless it has a queue.
class NSURLConnection : public NSObject, private NSURLSessionDelegate {
public:
    NSURLConnection(const std::shared_ptr<NSURLRequest>& request, std::shared_ptr<NSURLConnectionDelegate> delegate);
    /// Makes one and starts it.
    static std::shared_ptr<NSURLConnection> connectionWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                  std::shared_ptr<NSURLConnectionDelegate> delegate);
    // Before the start.
    void setDelegateQueue(QueueRef queue) { queue_ = std::move(queue); }
    void useSharedCookies() { usesSharedCookies_ = true; }  // for a page; else there are none
    void start();
    void cancel();  // the delegate hears nothing more
    std::shared_ptr<NSURLRequest> originalRequest() const { return request_; }
    std::shared_ptr<NSURLRequest> currentRequest() const;

    struct Answer {
        std::shared_ptr<NSURLResponse> response;
        Data data;
    };
    using AnswerHandler = std::function<void(const std::shared_ptr<NSURLResponse>&, const std::optional<Data>&, const NSError&)>;
    /// Blocks. Never on the main queue where a user waits.
    static Result<Answer> sendSynchronousRequest(const std::shared_ptr<NSURLRequest>& request);
    static void sendAsynchronousRequest(const std::shared_ptr<NSURLRequest>& request, const QueueRef& queue, AnswerHandler completion);

private:
    std::shared_ptr<NSURLConnectionDelegate> delegate();
    void dropDelegate();
    template <class F>
    void tell(F call) {
        if (auto hearing = delegate()) call(*hearing);
    }
    void willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>&,
                                    const std::shared_ptr<NSURLRequest>&, const RedirectCompletion&) override;
    void didReceiveChallenge(const Session&, const Task&, const NSURLAuthenticationChallenge&, const ChallengeCompletion&) override;
    void needNewBodyStream(const Session&, const Task&, const StreamCompletion&) override;
    void didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;
    void didReceiveResponse(const Session&, const Task&, const std::shared_ptr<NSURLResponse>&, const ResponseCompletion&) override;
    void didReceiveData(const Session&, const Task&, const Data&) override;
    void willCacheResponse(const Session&, const Task&, const NSCachedURLResponse&, const CacheCompletion&) override;
    void didCompleteWithError(const Session&, const Task&, const NSError&) override;

    const std::shared_ptr<NSURLRequest> request_;
    QueueRef queue_;
    bool usesSharedCookies_ = false;
    mutable Lock lock_;  // guards what follows
    std::shared_ptr<NSURLConnectionDelegate> delegate_;
    std::shared_ptr<NSURLSessionTask> task_;
};

/// All that an address holds, or nothing when it can't be had. Blocks.
std::optional<Data> dataWithContentsOfURL(const NSURL& url);

}  // namespace dulm

#pragma once
#include "platform/base/growing_data.h"
#include "platform/url/loading/download_file.h"
#include "platform/url/loading/event_line.h"
#include "platform/url/loading/http_rules.h"
#include "platform/url/loading/protocol_run.h"
#include "platform/url/session.h"

namespace dulm {

/// The work behind a task: one request, then another after a redirect or with a credential, until a response stands and its
/// body has come. Lives on the loading queue; what tasks ask for is guarded by a lock.
class URLLoad : public NSObject, public ExchangeListener, public NSURLProtocolClient {
public:
    enum Kind { DataLoad, UploadLoad, DownloadLoad };
    URLLoad(const std::shared_ptr<NSURLSession>& session, Kind kind, std::shared_ptr<NSURLRequest> request, UploadBody body = {});
    /// Nothing when that is no resume data, or its file has gone.
    static std::shared_ptr<URLLoad> fromResumeData(const std::shared_ptr<NSURLSession>& session, const Data& resumeData);

    using ResumeDataBlock = std::function<void(const std::optional<Data>&)>;
    // From any thread.
    void resume();
    void cancel(ResumeDataBlock resumeData = {});

    const Kind kind;
    const std::shared_ptr<NSURLRequest> originalRequest;
    const UploadBody body;
    uint64_t identifier = 0;               // both set before anybody else sees it
    std::weak_ptr<NSURLSessionTask> task;  // changed under the lock

    struct Status {
        NSURLSessionTask::State state = NSURLSessionTask::NSURLSessionTaskStateSuspended;
        std::shared_ptr<NSURLRequest> currentRequest;
        std::shared_ptr<NSURLResponse> response;
        NSError error;
        std::string description;
        float priority = NSURLSessionTask::defaultPriority;
    };
    Status status() const;
    void change(const std::function<void(Status&)>& how);
    int64_t bytesSent() const { return sent_.total; }
    int64_t bytesReceived() const { return received_; }

    /// For the end of the process: lets go of everything that holds it.
    void abandon();

private:
    //  Sending ──────────────────────────────┬─→ Receiving
    //     ↑  └─→ Deciding: the response stands ─┘
    //     └── Draining ←─┘ another request follows
    enum Phase {
        Sending,    // no response yet
        Deciding,   // somebody is asked what the response means
        Draining,   // the next request is known; the rest of this response is of no use
        Receiving,  // this response is the answer
    };
    /// One request and what has come of it. The next one begins with a new one of these.
    struct Attempt {
        int number = 0;
        std::shared_ptr<NSURLRequest> request;
        std::optional<NSURLProtocolClass> protocolClass;  // when one wants to load it
        Phase phase = Sending;
        std::shared_ptr<Exchange> exchange;
        std::shared_ptr<ProtocolRun> protocol;  // in place of an exchange
        // While Deciding or Draining.
        std::shared_ptr<NSURLResponse> heldResponse;
        std::string heldBytes;
        std::optional<NSError> heldEnd;
        std::shared_ptr<NSURLRequest> next;
    };
    /// What the delegate has answered to challenges.
    struct Credentials {
        std::shared_ptr<SecTrust> trust;
        std::shared_ptr<NSURLCredential> forServer, forProxy;
        std::string method;
        int failures = 0;
    };
    /// Bytes that move faster than the delegate hears of them: one report at a time is under way, and tells all that is new.
    struct Progress {
        std::atomic<int64_t> total{0}, expected{-1};
        std::atomic<bool> reportIsComing{false};
        int64_t reported = 0;  // the delegate queue's
    };
    using Session = std::shared_ptr<NSURLSession>;
    using Task = std::shared_ptr<NSURLSessionTask>;
    using Call = std::function<void(NSURLSessionDelegate&, const Session&, const Task&)>;
    using Report = void (NSURLSessionDelegate::*)(const Session&, const Task&, int64_t now, int64_t total, int64_t expected);
    using Answered = std::function<void(Job consequence)>;

    // Its life, and the way to the delegate: load.cc.
    void onQueue(Job job) { loading_->queue->perform(std::move(job)); }
    void keepSession();  // under the mutex
    Task currentTask() const;
    void call(const Call& call);
    void tell(Call call);
    void ask(std::function<void(NSURLSessionDelegate&, const Session&, const Task&, const Answered&)> question);
    void reportSoon(Progress& progress, Report report);
    void reportNow(Progress& progress, Report report);
    void watchTime();
    void finish(NSError error);
    void breakOff(const NSError& error);
    void complete(const NSError& error);
    void stopSource();
    void setPaused(bool paused);

    // Until a response stands: load_request.cc.
    void begin();
    void noteWhoAsks(const NSURLRequest& request);
    std::shared_ptr<NSHTTPCookieStorage> cookieJar() const;
    void send(std::shared_ptr<NSURLRequest> request);
    bool answerFromCache(const NSURLSessionConfiguration& configuration);
    void findBody();
    void startWithBody(const std::shared_ptr<NSInputStream>& stream);
    void startProtocol(const std::shared_ptr<NSInputStream>& stream);
    void findCookies(const std::shared_ptr<NSInputStream>& stream);
    void startExchange(const std::shared_ptr<NSInputStream>& stream, const std::vector<NSHTTPCookie>& cookies);
    void exchangeBegan() override { lastActivity_ = loading_->now(); }
    void exchangeSent(int64_t bytes) override;
    void exchangeGotHead(ExchangeHead head) override;
    void exchangeGotBytes(std::string_view bytes) override;
    void exchangeEnded(const NSError& error, const std::shared_ptr<SecTrust>& untrusted) override;
    void wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) override;
    void didSendBody(int64_t sent, int64_t expected) override;
    void askAboutRedirect(const std::shared_ptr<NSHTTPURLResponse>& response, const std::shared_ptr<NSURLRequest>& next);
    void askAboutChallenge(const NSURLAuthenticationChallenge& challenge, const std::shared_ptr<NSURLResponse>& response);
    void useCredential(const NSURLAuthenticationChallenge& challenge, const std::shared_ptr<NSURLCredential>& credential);
    void follow(std::shared_ptr<NSURLRequest> next);
    void keepResponse();

    // From then on: load_answer.cc.
    void didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) override;
    void didLoadData(const Data& data) override { take(data.view()); }
    void didFinishLoading() override { finish({}); }
    void didFailWithError(const NSError& error) override { finish(error); }
    void forgetChangedAnswer(const std::shared_ptr<NSURLResponse>& response);
    void answerAtOnce(const NSCachedURLResponse& answer);
    void take(std::string_view bytes);
    void hearData(const Data& data);
    void askAboutCaching();
    void beginDownload(const NSURLResponse& response);
    void becomeDownload();
    void write(std::string_view bytes);
    void hearFinishedFile();
    NSError withResumeData(const NSError& error);

    const std::shared_ptr<URLLoading> loading_;
    const std::weak_ptr<NSURLSession> session_;
    const std::shared_ptr<EventLine> line_;

    mutable std::mutex mutex_;  // a leaf, guards the next two
    Status status_;
    Session keptSession_;  // while it runs

    Attempt attempt_;
    Credentials credentials_;
    bool over_ = false, streamUsed_ = false;
    int redirects_ = 0;
    uint64_t timesJarWasEmptied_ = 0;  // as its user asked
    Duration began_{}, lastActivity_{};
    std::shared_ptr<Timer> watchdog_;

    Progress sent_, written_;
    std::atomic<int64_t> received_{0}, unheard_{0};         // and how many of them the delegate has yet to hear
    std::optional<GrowingData> cacheable_ = GrowingData();  // the body so far, unless it is no case for the cache
    DownloadFile file_;                                     // the loading queue's, or the delegate's once a data task has become a download
    std::atomic<bool> becameDownload_{false};
};

}  // namespace dulm

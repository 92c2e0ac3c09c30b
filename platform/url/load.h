#pragma once
#include "platform/url/event_line.h"
#include "platform/url/session.h"
#include "platform/url/transport.h"

namespace dulm {

class NSFileHandle;

/// What an upload sends; of other loads the request says.
struct UploadBody {
    std::optional<Data> data;
    std::string file;
    bool isStreamed = false;
};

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
    void suspend();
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
    std::atomic<int64_t> sent{0}, received{0};

    /// For the end of the process: lets go of everything that holds it.
    void abandon();

private:
    struct Partial {  // what a download has so far
        std::string path;
        std::string validator;  // of the response that it belongs to: an entity tag, or a date
        int64_t written = 0;
        std::shared_ptr<NSFileHandle> file;
    };
    enum Phase {
        Sending,    // no response yet
        Deciding,   // somebody is asked what the response means
        Draining,   // the next request is known; the rest of this response is of no use
        Receiving,  // this response is the answer
    };
    using Session = std::shared_ptr<NSURLSession>;
    using Task = std::shared_ptr<NSURLSessionTask>;
    using Call = std::function<void(NSURLSessionDelegate&, const Session&, const Task&)>;

    void exchangeSent(int64_t bytes) override;
    void exchangeGotHead(ExchangeHead head) override;
    void exchangeGotBytes(std::string_view bytes) override;
    void exchangeEnded(const NSError& error, const std::shared_ptr<SecTrust>& untrusted) override;
    void wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) override;
    void didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) override;
    void didLoadData(const Data& data) override;
    void didFinishLoading() override;
    void didFailWithError(const NSError& error) override;

    void onQueue(Job job) { loading_->queue->perform(std::move(job)); }
    Task currentTask() const;
    void tell(Call call);
    void call(const Call& call);

    void begin();
    void send(std::shared_ptr<NSURLRequest> request);
    void loadLocally(const NSURL& url);
    bool answerFromCache();
    void findBody();
    void findCookies();
    void startExchange(const std::vector<NSHTTPCookie>& cookies);
    void storeCookies(const ExchangeHead& head);
    std::shared_ptr<NSURLRequest> redirectedRequest(const NSHTTPURLResponse& response) const;
    void askAboutRedirect(const std::shared_ptr<NSHTTPURLResponse>& response, const std::shared_ptr<NSURLRequest>& next);
    bool askForCredential(const std::shared_ptr<NSHTTPURLResponse>& response);
    void askForTrust(const std::shared_ptr<SecTrust>& trust, const NSError& error);
    void follow(std::shared_ptr<NSURLRequest> next);
    void accept(const std::shared_ptr<NSURLResponse>& response);
    void take(std::string_view bytes);
    void hearData(const Data& data);
    void becomeDownload();
    void askAboutCaching();
    bool openFile(Partial& partial);
    void write(std::string_view bytes);
    void reportWritten();
    void hearFinishedFile();
    std::optional<Data> resumeData();
    void finish(NSError error);
    void complete(const NSError& error);
    void stopSource();
    void setPaused(bool paused);
    void watchTime();

    const std::shared_ptr<URLLoading> loading_;
    const std::weak_ptr<NSURLSession> session_;
    const std::shared_ptr<EventLine> line_;

    mutable std::mutex mutex_;  // a leaf, guards the next two
    Status status_;
    Session keptSession_;  // while it runs

    std::shared_ptr<Exchange> exchange_;
    std::shared_ptr<NSURLProtocol> protocol_;
    Phase phase_ = Sending;
    bool begun_ = false, over_ = false, suspended_ = false;
    int requests_ = 0, redirects_ = 0, failures_ = 0;
    std::shared_ptr<NSURLRequest> request_, next_;
    std::shared_ptr<NSURLResponse> pending_;  // while Deciding
    std::string held_;                        // its bytes so far
    std::optional<NSError> held_end_;         // its end
    std::shared_ptr<NSInputStream> stream_;
    bool streamUsed_ = false;
    std::shared_ptr<SecTrust> acceptedTrust_;
    std::shared_ptr<NSURLCredential> credential_, proxyCredential_;
    std::string authenticationMethod_;

    Duration began_{}, lastActivity_{};
    std::shared_ptr<Timer> watchdog_;
    std::atomic<int64_t> unheard_{0};  // bytes that the delegate has yet to hear
    std::atomic<bool> waitsForDelegate_{false};
    bool isCached_ = false;  // the answer came from there
    std::vector<Data> cacheable_;
    size_t cacheableSize_ = 0;

    // Of a download: the loading queue's, or the delegate's once a data task has become one.
    Partial partial_;
    std::atomic<bool> becameDownload_{false};
    std::atomic<int64_t> written_{0}, expected_{-1};
    std::atomic<bool> reportIsComing_{false}, sentReportIsComing_{false};
    int64_t reported_ = 0, sentReported_ = 0;  // the delegate queue's
};

}  // namespace dulm

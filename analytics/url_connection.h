#pragma once
#include "platform/url/connection.h"

namespace dulm {

/// One request of the library. It starts by itself and calls its handler once, on the given queue, with whatever has arrived.
class DZWConnection {
public:
    using Handler = NSURLConnection::AnswerHandler;
    virtual ~DZWConnection() = default;
    virtual void cancel() = 0;  // on the library's thread; the handler gets neither data nor an error
};

/// A kind of connection, for whoever wants the hits to take another way out.
struct DZWConnectionClass {
    std::function<std::shared_ptr<DZWConnection>(std::shared_ptr<NSURLRequest>, QueueRef completionQueue, DZWConnection::Handler)> connect;
    std::function<void(bool)> setDryRun;
};

/// The usual kind: it runs on the library's thread, follows redirects and caches nothing.
class DZWURLConnection : public NSObject, public DZWConnection, public NSURLConnectionDelegate {
public:
    static DZWConnectionClass connectionClass();
    DZWURLConnection(std::shared_ptr<NSURLRequest> request, QueueRef completionQueue, Handler handler)
        : request_(std::move(request)), completionQueue_(std::move(completionQueue)), completionHandler_(std::move(handler)) {}

    void cancel() override;

    /// While it is set nothing is sent, and every request is answered with 200.
    static void setDryRun(bool dryRun);
    static bool dryRun();

private:
    void didMake() override;
    void start();
    void finish(const NSError& error);
    void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) override;
    void didReceiveData(const Connection&, const Data& data) override;
    std::optional<NSCachedURLResponse> willCacheResponse(const Connection&, const NSCachedURLResponse&) override { return std::nullopt; }
    void connectionDidFinishLoading(const Connection&) override { finish({}); }
    void didFailWithError(const Connection&, const NSError& error) override { finish(error); }

    const std::shared_ptr<NSURLRequest> request_;
    const QueueRef completionQueue_;
    Handler completionHandler_;
    std::weak_ptr<NSURLConnection> connection_;  // holds us while it runs
    std::shared_ptr<NSURLResponse> response_;
    std::optional<std::string> data_;
};

}  // namespace dulm

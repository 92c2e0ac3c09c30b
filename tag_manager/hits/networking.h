#pragma once
#include <deque>

#include "foundation/config/host_watcher.h"
#include "platform/base/property.h"
#include "platform/url/connection.h"
#include "tag_manager/hits/dispatch_util.h"

namespace dulm {

/// The request of one hit. Lives on the tag manager's thread; any may cancel it.
class TAGNetOperation : public NSObject, public NSURLConnectionDelegate {
public:
    using Completion = std::function<void(const TAGNetOperation&)>;

    TAGNetOperation(std::shared_ptr<NSURLRequest> request, Completion completion)
        : request_(std::move(request)), completion_(std::move(completion)) {}

    void start();
    void cancel();

    const std::shared_ptr<NSURLResponse>& response() const { return response_; }  // null when none came, and after a cancel
    const std::string& data() const { return data_; }
    const NSError& error() const { return error_; }
    bool isCancelled() const { return isCancelled_; }
    bool isExecuting() const { return connection_ != nullptr; }
    bool isFinished() const { return !completion_; }

private:
    void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) override;
    void didReceiveData(const Connection&, const Data& data) override;
    std::optional<NSCachedURLResponse> willCacheResponse(const Connection&, const NSCachedURLResponse&) override { return std::nullopt; }
    void connectionDidFinishLoading(const Connection&) override { finish(); }
    void didFailWithError(const Connection&, const NSError& error) override;
    void finish();

    const std::shared_ptr<NSURLRequest> request_;
    Completion completion_;
    std::shared_ptr<NSURLConnection> connection_;
    std::shared_ptr<NSURLResponse> response_;
    std::string data_;
    NSError error_;
    bool isCancelled_ = false;
};

/// Sends hits one after the other, and knows whether that is worth trying. Lives on the tag manager's thread.
class TAGNetworking : public NSObject {
public:
    /// The completion is called once, however the request ends.
    std::shared_ptr<TAGNetOperation> sendURL(const NSURL& url, TAGNetOperation::Completion completion);
    bool isIdle() const { return operations_.empty(); }

    Property<bool> isReachable = true;  // changes on the main thread

private:
    void didMake() override;
    static std::shared_ptr<NSURLRequest> requestWithURL(const NSURL& url);
    void startNext();

    std::shared_ptr<HostWatcher> reachability_;
    std::deque<std::shared_ptr<TAGNetOperation>> operations_;  // the first is under way
};

}  // namespace dulm

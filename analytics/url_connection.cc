/*
 * Carries one request on the library's thread and reports its end on the caller's queue. Being
 * made schedules start(), which answers by itself in a dry run or else opens an NSURLConnection
 * whose callbacks gather response and body. Every ending goes through finish(), and an empty
 * completionHandler_ means that the request is over.
 */
#include "analytics/url_connection.h"

#include "analytics/thread.h"

namespace dulm {

// Atomic because it may be set on one thread while start() reads it on the library's.
struct DZWDryRun : NSObject {
    std::atomic<bool> isOn = false;
};

void DZWURLConnection::setDryRun(bool dryRun) { shared<DZWDryRun>().isOn = dryRun; }
bool DZWURLConnection::dryRun() { return shared<DZWDryRun>().isOn; }

DZWConnectionClass DZWURLConnection::connectionClass() {
    return {[](auto request, auto queue, auto handler) { return make<DZWURLConnection>(request, queue, handler); }, setDryRun};
}

void DZWURLConnection::didMake() {
    DZWThread::get().loop().perform([self = strong(this)] { self->start(); });
}

void DZWURLConnection::start() {
    if (!completionHandler_) return;  // cancelled already
    if (dryRun()) {
        response_ = make<NSHTTPURLResponse>(NSURL(), 200, "");
        // An empty body, as opposed to none.
        data_.emplace();
        return finish({});
    }
    connection_ = NSURLConnection::connectionWithRequest(request_, strong(this));
}

void DZWURLConnection::cancel() {
    // Cancelling may release the last other reference to this object, which is still needed for
    // finish().
    const auto self = strong(this);
    data_.reset();
    if (const auto connection = connection_.lock()) connection->cancel();
    finish({});
}

void DZWURLConnection::didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) {
    response_ = response;
    // A further response begins the body anew.
    data_.reset();
}

void DZWURLConnection::didReceiveData(const Connection&, const Data& data) {
    if (!data_) data_.emplace();
    *data_ += data.view();
}

void DZWURLConnection::finish(const NSError& error) {
    const auto data = data_ ? std::optional(Data(*data_)) : std::nullopt;
    // Taking the handler out first makes a second ending, such as one after cancel(), do nothing.
    if (auto handler = std::exchange(completionHandler_, nullptr))
        completionQueue_->async([handler, response = response_, data, error] { handler(response, data, error); });
}

}  // namespace dulm

#include "analytics/url_connection.h"

#include "analytics/thread.h"

namespace dulm {

struct DZWDryRun : NSObject {
    std::atomic<bool> isOn = false;
};

void DZWURLConnection::setDryRun(bool dryRun) { shared<DZWDryRun>().isOn = dryRun; }
bool DZWURLConnection::dryRun() { return shared<DZWDryRun>().isOn; }

void DZWURLConnection::didMake() {
    DZWThread::get().loop().perform([self = strong(this)] { self->start(); });
}

void DZWURLConnection::start() {
    if (!completionHandler_) return;  // cancelled already
    if (dryRun()) {
        response_ = make<NSHTTPURLResponse>(NSURL(), 200, "");
        data_ = Data();
        return finish({});
    }
    connection_ = NSURLConnection::connectionWithRequest(request_, strong(this));
}

void DZWURLConnection::cancel() {
    const auto self = strong(this);
    data_.reset();
    if (const auto connection = connection_.lock()) connection->cancel();
    finish({});
}

void DZWURLConnection::didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) {
    response_ = response;
    data_.reset();
}

void DZWURLConnection::didReceiveData(const Connection&, const Data& data) { data_ = data_ ? Data(data_->string() + data.string()) : data; }

void DZWURLConnection::finish(const NSError& error) {
    if (auto handler = std::exchange(completionHandler_, nullptr))
        completionQueue_->async([handler, response = response_, data = data_, error] { handler(response, data, error); });
}

}  // namespace dulm

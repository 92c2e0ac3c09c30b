#include "tag_manager/hits/networking.h"

#include "foundation/config/hosts.h"

namespace dulm {

void TAGNetOperation::start() {
    if (isExecuting() || isFinished()) return;
    connection_ = NSURLConnection::connectionWithRequest(request_, strong(this));
}

void TAGNetOperation::cancel() {
    TAGDispatchUtil::thread().perform([this, self = strong(this)] {
        if (connection_) connection_->cancel();
        response_ = nullptr;
        data_.clear();
        isCancelled_ = true;
        finish();
    });
}

void TAGNetOperation::didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) {
    response_ = response;
    data_.clear();
}

void TAGNetOperation::didFailWithError(const Connection&, const NSError& error) {
    error_ = error;
    finish();
}

void TAGNetOperation::finish() {
    const auto self = strong(this);
    connection_ = nullptr;
    if (const auto completion = std::exchange(completion_, nullptr)) completion(*this);
}

void TAGNetworking::didMake() {
    reachability_ =
        make<HostWatcher>(hosts::search, weakly(this, [this](HostStatus status) { isReachable = status != HostStatus::NotReachable; }));
    reachability_->start();
}

std::shared_ptr<NSURLRequest> TAGNetworking::requestWithURL(const NSURL& url) {
    const auto request = make<NSMutableURLRequest>(url);
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    request->setValue(TAGDispatchUtil::userAgentString(), "User-Agent");
    return request;
}

std::shared_ptr<TAGNetOperation> TAGNetworking::sendURL(const NSURL& url, TAGNetOperation::Completion completion) {
    auto finished = [this, completion = std::move(completion)](const TAGNetOperation& done) {
        std::erase_if(operations_, [&](const auto& operation) { return operation.get() == &done; });
        startNext();
        completion(done);
    };
    const auto operation = make<TAGNetOperation>(requestWithURL(url), weakly(this, finished));
    operations_.push_back(operation);
    startNext();
    return operation;
}

void TAGNetworking::startNext() {
    if (!operations_.empty()) operations_.front()->start();
}

}  // namespace dulm

/*
 * Sends requests strictly one after the other. sendURL() appends an operation and startNext()
 * starts the first in the queue; however that ends, finish() calls its completion, which takes it
 * out, starts the next and then tells the caller. The host watcher keeps isReachable up to date
 * meanwhile.
 */
#include "tag_manager/hits/networking.h"

#include "foundation/config/hosts.h"
#include "platform/base/text.h"

namespace dulm {

constexpr size_t longestAnswerToAHit = 1 << 20;

void TAGNetOperation::start() {
    // startNext() calls this on the first operation whenever another is added, so one that is
    // under way must not connect again.
    if (isExecuting() || isFinished()) return;
    connection_ = NSURLConnection::connectionWithRequest(request_, strong(this));
}

void TAGNetOperation::cancel() {
    TAGDispatchUtil::thread().perform([this, self = strong(this)] {
        if (connection_) connection_->cancel();
        // Without its response a cancelled request can't pass for a success, even if a good status
        // had come; the flag is set before finish() so that the completion sees it.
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

void TAGNetOperation::didReceiveData(const Connection&, const Data& data) {
    data_ += data.view();
    if (data_.size() <= longestAnswerToAHit || !connection_) return;
    connection_->cancel();  // the status is known, and an answer without an end would hold back all other hits
    finish();
}

void TAGNetOperation::didFailWithError(const Connection&, const NSError& error) {
    error_ = error;
    finish();
}

void TAGNetOperation::finish() {
    // Dropping the connection, or the completion taking this out of the queue, may release the
    // last other reference.
    const auto self = strong(this);
    connection_ = nullptr;
    // Emptied before the call: a second finish(), as when a cancel follows the end, calls nobody.
    if (const auto completion = std::exchange(completion_, nullptr)) completion(*this);
}

void TAGNetworking::didMake() {
    reachability_ =
        make<HostWatcher>(hosts::search, weakly(this, [this](HostStatus status) { isReachable = status != HostStatus::NotReachable; }));
    reachability_->start();
}

std::shared_ptr<NSURLRequest> TAGNetworking::requestWithURL(const NSURL& url) {
    // A container chooses the address: one that names a file of the phone fails like one that is none.
    const bool isOnTheWeb = equalIgnoringAsciiCase(url.scheme(), "https") || equalIgnoringAsciiCase(url.scheme(), "http");
    const auto request = make<NSMutableURLRequest>(isOnTheWeb ? url : NSURL());
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    request->setValue(TAGDispatchUtil::userAgentString(), "User-Agent");
    return request;
}

std::shared_ptr<TAGNetOperation> TAGNetworking::sendURL(const NSURL& url, TAGNetOperation::Completion completion) {
    auto finished = [this, completion = std::move(completion)](const TAGNetOperation& done) {
        // Found by identity, not taken from the front, since an operation that is still waiting
        // can be cancelled too.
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

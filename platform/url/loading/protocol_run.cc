/*
 * Carries calls between the loading queue and a thread with a run loop that the protocol objects
 * share. Starting, pausing and cancelling become jobs for that thread, the only place where
 * protocol_ is touched. What the object reports comes back through pass onto the loading queue,
 * where load_ decides whether anybody still listens.
 */
#include "platform/url/loading/protocol_run.h"

#include "platform/url/transport.h"
#include "platform/url/url_error.h"

namespace dulm {

namespace {
struct ProtocolThread : NSObject {
    const std::shared_ptr<Thread> thread = Thread::launch("URL protocols", [] { RunLoop::current().run(); });
};
}  // namespace

static void onProtocolThread(Job job) { shared<ProtocolThread>().thread->loop().perform(std::move(job)); }

void ProtocolRun::start() {
    onProtocolThread([self = strong(this), client = std::weak_ptr<NSURLProtocolClient>(weak(this))] {
        self->protocol_ = self->class_.make(self->request_, client);
        // Reported the same way as a failure of the object itself, so the load sees no difference.
        if (!self->protocol_) return self->didFailWithError(urlError(NSURLErrorUnsupportedURL, self->request_->URL, "unsupported URL"));
        self->protocol_->startLoading();
    });
}

void ProtocolRun::setPaused(bool paused) {
    onProtocolThread([self = strong(this), paused] {
        if (self->protocol_) self->protocol_->setPaused(paused);
    });
}

void ProtocolRun::cancel() {
    // Cut off at once, so that words already queued by pass find no load, even before the object
    // has been stopped.
    load_.reset();
    onProtocolThread([self = strong(this)] {
        // Taken out first, so a second cancel doesn't stop the object again and a later setPaused
        // finds none.
        if (const auto protocol = std::exchange(self->protocol_, nullptr)) protocol->stopLoading();
    });
}

void ProtocolRun::pass(Word word, std::function<void(NSURLProtocolClient&)> call) {
    URLLoading::current().queue->async([self = strong(this), word, call = std::move(call)] {
        // Locked before the reset: the last word itself still arrives, and those after it don't.
        const auto load = self->load_.lock();
        if (word == TheLast) self->load_.reset();
        if (load) call(*load);
    });
}

void ProtocolRun::wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) {
    pass(TheLast, [request, response](auto& load) { load.wasRedirectedToRequest(request, response); });
}

void ProtocolRun::didSendBody(int64_t sent, int64_t expected) {
    pass(NotTheLast, [=](auto& load) { load.didSendBody(sent, expected); });
}

void ProtocolRun::didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) {
    pass(NotTheLast, [response](auto& load) { load.didReceiveResponse(response); });
}

void ProtocolRun::didLoadData(const Data& data) {
    pass(NotTheLast, [data](auto& load) { load.didLoadData(data); });
}

void ProtocolRun::didFinishLoading() {
    pass(TheLast, [](auto& load) { load.didFinishLoading(); });
}

void ProtocolRun::didFailWithError(const NSError& error) {
    pass(TheLast, [error](auto& load) { load.didFailWithError(error); });
}

}  // namespace dulm

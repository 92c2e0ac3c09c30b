/*
 * Loads one request through a session made just for it, and passes what that session reports to an
 * older-style delegate. The start sets up session and task under the lock; the callbacks then
 * fetch the delegate under the same lock but call it outside, until the end or a cancel drops it.
 * The static requests build on this: a Gatherer collects the pieces into one answer for a handler,
 * and the synchronous form blocks on a semaphore until that handler has run.
 */
#include "platform/url/connection.h"

namespace dulm {

// The request is copied, so what the caller later changes in its own doesn't reach the load.
NSURLConnection::NSURLConnection(const std::shared_ptr<NSURLRequest>& request, std::shared_ptr<NSURLConnectionDelegate> delegate)
    : request_(request->mutableCopy()), delegate_(std::move(delegate)) {}

std::shared_ptr<NSURLConnection> NSURLConnection::connectionWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                        std::shared_ptr<NSURLConnectionDelegate> delegate) {
    auto connection = make<NSURLConnection>(request, std::move(delegate));
    connection->start();
    return connection;
}

void NSURLConnection::start() {
    std::unique_lock guard(lock_);
    // A connection made with a null delegate stops here too and never loads.
    if (task_ || !delegate_) return;  // started twice, or cancelled before
    auto configuration = NSURLSessionConfiguration::defaultSessionConfiguration();
    if (usesSharedCookies_) configuration->HTTPCookieStorage = NSHTTPCookieStorage::sharedHTTPCookieStorage();
    configuration->protocolClasses = NSURLProtocol::registeredClasses();
    NSURLSession::Deliver deliver;
    // Without a queue, callbacks become jobs on the starting thread's run loop, so that loop has
    // to run for the delegate to hear anything.
    if (!queue_) deliver = [thread = strong(&Thread::current())](Job job) { thread->loop().perform(std::move(job)); };
    // Delegates hold their connections. When the session lets go of us, even because the process ends, we let go of ours.
    std::shared_ptr<NSURLSessionDelegate> forSession(
        static_cast<NSURLSessionDelegate*>(this), [self = strong(this)](auto*) mutable { std::exchange(self, nullptr)->dropDelegate(); });
    // The session's pointer to us has a deleter that deletes nothing: it drops the delegate and
    // releases self. Until then self keeps the connection alive, even when the caller keeps no
    // reference.
    const auto session = make<NSURLSession>(configuration, std::move(forSession), queue_, std::move(deliver));
    const auto task = task_ = session->dataTaskWithRequest(request_);
    // Callbacks take the lock themselves, so it is released before the task can run.
    guard.unlock();
    // The task exists already and still runs to its end; after it the session lets go of its
    // delegate, which runs the deleter above.
    session->finishTasksAndInvalidate();
    task->resume();
}

void NSURLConnection::cancel() {
    // The delegate may hold the last reference to this connection, so dropping it could otherwise
    // destroy the object in the middle of the call.
    const auto self = strong(this);
    dropDelegate();
    std::unique_lock guard(lock_);
    const auto task = task_;
    guard.unlock();
    if (task) task->cancel();
}

void NSURLConnection::dropDelegate() {
    std::shared_ptr<NSURLConnectionDelegate> gone;  // outside the lock
    // Declared after gone, so it is destroyed first: the lock is free again by the time the
    // delegate's destructor may run.
    std::lock_guard guard(lock_);
    gone.swap(delegate_);
}

std::shared_ptr<NSURLRequest> NSURLConnection::currentRequest() const {
    std::lock_guard guard(lock_);
    // Once started, the task's request counts, which may differ from ours after a redirect.
    return task_ ? task_->currentRequest() : request_;
}

std::shared_ptr<NSURLConnectionDelegate> NSURLConnection::delegate() {
    std::lock_guard guard(lock_);
    // The copy keeps the delegate alive through a call, even if another thread drops it meanwhile.
    return delegate_;
}

void NSURLConnection::willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>& response,
                                                 const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) {
    const auto hearing = delegate();
    completion(hearing ? hearing->willSendRequest(strong(this), newRequest, response) : nullptr);
}

void NSURLConnection::didReceiveChallenge(const Session&, const Task&, const NSURLAuthenticationChallenge& challenge,
                                          const ChallengeCompletion& completion) {
    tell([&](auto& hearing) { hearing.didReceiveAuthenticationChallenge(strong(this), challenge, completion); });
}

void NSURLConnection::needNewBodyStream(const Session&, const Task&, const StreamCompletion& completion) {
    tell([&](auto& hearing) { completion(hearing.needNewBodyStream(strong(this), currentRequest())); });
}

void NSURLConnection::didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) {
    tell([&](auto& hearing) { hearing.didSendBodyData(strong(this), now, total, expected); });
}

void NSURLConnection::didReceiveResponse(const Session&, const Task&, const std::shared_ptr<NSURLResponse>& response,
                                         const ResponseCompletion& completion) {
    tell([&](auto& hearing) { hearing.didReceiveResponse(strong(this), response); });
    // The older delegate has no say here, so loading goes on whether or not one is left.
    completion(NSURLSessionResponseAllow);
}

void NSURLConnection::didReceiveData(const Session&, const Task&, const Data& data) {
    tell([&](auto& hearing) { hearing.didReceiveData(strong(this), data); });
}

void NSURLConnection::willCacheResponse(const Session&, const Task&, const NSCachedURLResponse& proposed,
                                        const CacheCompletion& completion) {
    const auto hearing = delegate();
    completion(hearing ? hearing->willCacheResponse(strong(this), proposed) : std::nullopt);
}

void NSURLConnection::didCompleteWithError(const Session&, const Task&, const NSError& error) {
    const auto self = strong(this);
    tell([&](auto& hearing) { error ? hearing.didFailWithError(self, error) : hearing.connectionDidFinishLoading(self); });
    // Dropped after the last call, which breaks the cycle between a delegate and the connection it
    // holds.
    dropDelegate();
}

// Whole answers

namespace {
struct Gatherer : NSObject, NSURLConnectionDelegate {
    explicit Gatherer(NSURLConnection::AnswerHandler completion) : completion(std::move(completion)) {}
    const NSURLConnection::AnswerHandler completion;
    std::shared_ptr<NSURLResponse> response;
    std::string bytes;

    void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& received) override {
        response = received;
        // The bytes kept belong to the latest response.
        bytes.clear();
    }
    void didReceiveData(const Connection&, const Data& data) override { bytes += data.view(); }
    void connectionDidFinishLoading(const Connection&) override { completion(response, Data(std::move(bytes)), {}); }
    // What had arrived before the failure is left out, but the response, if there was one, is
    // passed on.
    void didFailWithError(const Connection&, const NSError& error) override { completion(response, {}, error); }
};
}  // namespace

void NSURLConnection::sendAsynchronousRequest(const std::shared_ptr<NSURLRequest>& request, const QueueRef& queue,
                                              AnswerHandler completion) {
    auto connection = make<NSURLConnection>(request, make<Gatherer>(std::move(completion)));
    // Has to come before the start, which reads the queue.
    connection->setDelegateQueue(queue);
    connection->start();
}

Result<NSURLConnection::Answer> NSURLConnection::sendSynchronousRequest(const std::shared_ptr<NSURLRequest>& request) {
    struct Waiting {  // shared, since the wait ends with the process
        Semaphore done;
        Answer answer;
        NSError error;
    };
    auto waiting = std::make_shared<Waiting>();
    // The answer needs a queue of its own: the calling thread is blocked below, so its run loop
    // couldn't deliver it.
    sendAsynchronousRequest(request, Queue::serial("synchronous request"), [waiting](auto& response, auto& data, auto& error) {
        waiting->answer = {response, data.value_or(Data())};
        waiting->error = error;
        waiting->done.signal();
    });
    waiting->done.wait();
    if (waiting->error) return waiting->error;
    return waiting->answer;
}

std::optional<Data> dataWithContentsOfURL(const NSURL& url) {
    if (!url) return {};
    const auto answer = NSURLConnection::sendSynchronousRequest(make<NSMutableURLRequest>(url));
    // An error status counts as nothing: a 404 page gives nullopt, a 200 with an empty body gives
    // empty data.
    return answer && statusCodeOf(answer->response) < 400 ? std::optional(answer->data) : std::nullopt;
}

}  // namespace dulm

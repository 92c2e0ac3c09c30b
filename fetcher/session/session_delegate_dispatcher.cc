#include "fetcher/session/session_delegate_dispatcher.h"

#include "fetcher/session/fetcher_service.h"
#include "platform/system/notification_center.h"

namespace dulm {

SessionCreation::SessionCreation(std::shared_ptr<BVKSessionFetcherSessionDelegateDispatcher> d) : dispatcher(std::move(d)) {}
SessionCreation::~SessionCreation() { dispatcher->sessionCreationSemaphore().signal(); }

using Dispatcher = BVKSessionFetcherSessionDelegateDispatcher;

Dispatcher::BVKSessionFetcherSessionDelegateDispatcher(std::weak_ptr<BVKSessionFetcherService> parentService, double sessionDiscardInterval)
    : process_(Process::current()), parentService_(std::move(parentService)), discardInterval_(sessionDiscardInterval) {}

Dispatcher::~BVKSessionFetcherSessionDelegateDispatcher() { destroyDiscardTimer(); }

std::string Dispatcher::description() const {
    std::lock_guard guard(lock_);
    return format("%@ %p %@ %@", isa(), static_cast<const void*>(this), session_ ? session_->description() : "<no session>",
                  taskToFetcherMap_.empty() ? "<no tasks>" : format("%tu tasks", taskToFetcherMap_.size()));
}

// Who has which task

void Dispatcher::setFetcher(const Fetcher& fetcher, const Task& task) {
    if (!fetcher) return;
    std::lock_guard guard(lock_);
    taskToFetcherMap_[task] = fetcher;
    destroyDiscardTimer();
}

void Dispatcher::removeFetcher(const Fetcher& fetcher) {
    std::lock_guard guard(lock_);
    std::erase_if(taskToFetcherMap_, [&](auto& entry) { return entry.second == fetcher; });
    if (taskToFetcherMap_.empty()) startDiscardTimer();
}

Dispatcher::Fetcher Dispatcher::fetcherForTask(const Task& task) {
    std::lock_guard guard(lock_);
    const auto found = taskToFetcherMap_.find(task);
    return found == taskToFetcherMap_.end() ? nullptr : found->second;
}

void Dispatcher::removeTaskFromMap(const Task& task) {
    std::lock_guard guard(lock_);
    taskToFetcherMap_.erase(task);
}

// The session's life

void Dispatcher::startSessionUsage() {
    std::lock_guard guard(lock_);
    destroyDiscardTimer();
}

void Dispatcher::startDiscardTimer() {
    destroyDiscardTimer();
    if (discardInterval_ <= 0 || !session_) return;
    discardTimer_ = process_.main->after(durationFromSeconds(discardInterval_), [weak = weak(this)] {
        if (auto self = weak.lock()) self->discardTimerFired();
    });
}

void Dispatcher::destroyDiscardTimer() {
    if (discardTimer_) std::exchange(discardTimer_, nullptr)->invalidate();
}

void Dispatcher::discardTimerFired() {
    std::shared_ptr<BVKSessionFetcherService> service;
    {
        std::lock_guard guard(lock_);
        if (taskToFetcherMap_.empty()) service = parentService_.lock();
    }
    if (service) service->resetSession();
}

void Dispatcher::abandon() {
    sessionCreationSemaphore_.wait();
    std::shared_ptr<NSURLSession> ended;
    {
        std::lock_guard guard(lock_);
        destroyDiscardTimer();
        ended.swap(session_);
    }
    if (ended) ended->finishTasksAndInvalidate();
    sessionCreationSemaphore_.signal();
}

void Dispatcher::didBecomeInvalidWithError(const Session& session, const NSError&) {
    std::map<Task, Fetcher> left;
    {
        std::lock_guard guard(lock_);
        if (session_ == session) session_ = nullptr;
        left = taskToFetcherMap_;
    }
    for (auto& [task, fetcher] : left)
        if (fetcher->session() == session) didCompleteWithError(session, task, urlError(NSURLErrorCancelled));
    NSNotificationCenter::defaultCenter().post(kBVKSessionFetcherServiceSessionBecameInvalidNotification, parentService_.lock(),
                                               {{kBVKSessionFetcherServiceSessionKey, session}});
}

// Events. Where a task has no fetcher any more, whoever waits for an answer gets the one that ends it.

void Dispatcher::willPerformHTTPRedirection(const Session& session, const Task& task, const std::shared_ptr<NSHTTPURLResponse>& response,
                                            const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) {
    const auto fetcher = fetcherForTask(task);
    fetcher ? fetcher->willPerformHTTPRedirection(session, task, response, newRequest, completion) : completion(nullptr);
}

void Dispatcher::didReceiveResponse(const Session& session, const Task& task, const std::shared_ptr<NSURLResponse>& response,
                                    const ResponseCompletion& completion) {
    const auto fetcher = fetcherForTask(task);
    fetcher ? fetcher->didReceiveResponse(session, task, response, completion) : completion(NSURLSessionResponseCancel);
}

void Dispatcher::didReceiveChallenge(const Session& session, const Task& task, const NSURLAuthenticationChallenge& challenge,
                                     const ChallengeCompletion& completion) {
    const auto fetcher = fetcherForTask(task);
    fetcher ? fetcher->didReceiveChallenge(session, task, challenge, completion)
            : completion(NSURLSessionAuthChallengeCancelAuthenticationChallenge, nullptr);
}

void Dispatcher::needNewBodyStream(const Session& session, const Task& task, const StreamCompletion& completion) {
    const auto fetcher = fetcherForTask(task);
    fetcher ? fetcher->needNewBodyStream(session, task, completion) : completion(nullptr);
}

void Dispatcher::willCacheResponse(const Session& session, const Task& task, const NSCachedURLResponse& proposed,
                                   const CacheCompletion& completion) {
    const auto fetcher = fetcherForTask(task);
    fetcher ? fetcher->willCacheResponse(session, task, proposed, completion) : completion({});
}

void Dispatcher::didBecomeDownloadTask(const Session& session, const Task& task,
                                       const std::shared_ptr<NSURLSessionDownloadTask>& download) {
    const auto fetcher = fetcherForTask(task);
    removeTaskFromMap(task);
    if (!fetcher) return;
    setFetcher(fetcher, download);
    fetcher->didBecomeDownloadTask(session, task, download);
}

void Dispatcher::didCompleteWithError(const Session& session, const Task& task, const NSError& error) {
    const auto fetcher = fetcherForTask(task);
    removeTaskFromMap(task);
    if (fetcher) fetcher->didCompleteWithError(session, task, error);
}

void Dispatcher::didSendBodyData(const Session& session, const Task& task, int64_t now, int64_t total, int64_t expected) {
    if (const auto fetcher = fetcherForTask(task)) fetcher->didSendBodyData(session, task, now, total, expected);
}

void Dispatcher::didReceiveData(const Session& session, const Task& task, const Data& data) {
    if (const auto fetcher = fetcherForTask(task)) fetcher->didReceiveData(session, task, data);
}

void Dispatcher::didWriteData(const Session& session, const Task& task, int64_t now, int64_t total, int64_t expected) {
    if (const auto fetcher = fetcherForTask(task)) fetcher->didWriteData(session, task, now, total, expected);
}

void Dispatcher::didResumeAtOffset(const Session& session, const Task& task, int64_t offset, int64_t expected) {
    if (const auto fetcher = fetcherForTask(task)) fetcher->didResumeAtOffset(session, task, offset, expected);
}

void Dispatcher::didFinishDownloadingToURL(const Session& session, const Task& task, const NSURL& file) {
    if (const auto fetcher = fetcherForTask(task)) fetcher->didFinishDownloadingToURL(session, task, file);
}

}  // namespace dulm

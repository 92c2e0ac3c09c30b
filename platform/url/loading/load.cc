/*
 * Runs the life of a load from `resume` to `complete` and carries its events to the delegate. What
 * the delegate hears goes through `line_`, which keeps the order, and its answers come back to the
 * loading queue. `status_` and `keptSession_` are guarded by the mutex, while `attempt_` and
 * `over_` belong to the loading queue as long as the load runs. `finish` lets queued events be
 * heard before the end, `breakOff` puts the end in their place, and both lead to `complete`.
 */
#include "platform/url/loading/load.h"

namespace dulm {

constexpr Duration defaultTimeout = 60s;

static std::optional<Data> resumeDataIn(const NSError& error) {
    const auto found = error.userInfo().find(NSURLSessionDownloadTaskResumeData);
    return found == error.userInfo().end() ? std::nullopt : std::optional(*found->second.getIf<Data>());
}

URLLoad::URLLoad(const Session& session, Kind k, std::shared_ptr<NSURLRequest> request, UploadBody b)
    : kind(k),
      originalRequest(std::move(request)),
      body(std::move(b)),
      loading_(strong(&URLLoading::current())),
      session_(session),
      line_(make<EventLine>(loading_->queue, session->deliver_)) {
    status_.currentRequest = originalRequest;
}

URLLoad::Status URLLoad::status() const {
    std::lock_guard guard(mutex_);
    return status_;
}

// `how` runs under the lock, which isn't recursive: it must not call `status` or anything else
// that takes it.
void URLLoad::change(const std::function<void(Status&)>& how) {
    std::lock_guard guard(mutex_);
    how(status_);
}

/// But for one that was made while the process ended: nobody would part the two.
void URLLoad::keepSession() {
    // `session_` is weak, so this reference is what keeps the session alive until `complete` or
    // `abandon` takes it out.
    if (const Session session = session_.lock(); session && !session->abandoned_) keptSession_ = session;
}

void URLLoad::resume() {
    {
        std::lock_guard guard(mutex_);
        // Only a suspended load starts, so `begin` is queued once however often this is called,
        // and not at all after a cancel.
        if (status_.state != NSURLSessionTask::NSURLSessionTaskStateSuspended) return;
        status_.state = NSURLSessionTask::NSURLSessionTaskStateRunning;
        keepSession();
    }
    noteWhoAsks(*originalRequest);
    if (const Session session = session_.lock()) session->saveTasks();
    loading_->queue->async([self = strong(this)] { self->begin(); });
}

void URLLoad::cancel(ResumeDataBlock resumeDataBlock) {
    bool isOver = false;
    {
        std::lock_guard guard(mutex_);
        // Covers cancelling and completed alike. A second cancel then only gets its block called,
        // without resume data.
        isOver = status_.state >= NSURLSessionTask::NSURLSessionTaskStateCanceling;
        if (!isOver) status_.state = NSURLSessionTask::NSURLSessionTaskStateCanceling;
        // A load that was never resumed holds no session yet, but needs one for its end to reach
        // the delegate.
        if (!keptSession_ && !isOver) keepSession();
    }
    loading_->queue->async([self = strong(this), isOver, block = std::move(resumeDataBlock)] {
        NSError error = urlError(NSURLErrorCancelled, self->status().currentRequest->URL, "cancelled");
        // Done before `breakOff`, because `complete` deletes the file unless the error carries
        // resume data.
        if (block && !isOver && !self->over_) error = self->withResumeData(error);
        if (const Session session = self->session_.lock(); session && block)
            session->deliver_([block, error] { block(resumeDataIn(error)); });
        if (!isOver) self->breakOff(error);
    });
}

void URLLoad::abandon() {
    Session kept;
    {
        std::lock_guard guard(mutex_);
        // Swapped out so that the session, if this was its last owner, is destroyed after the lock
        // is released.
        kept.swap(keptSession_);
    }
    line_->close();
    attempt_ = {};
}

// The way to the delegate

URLLoad::Task URLLoad::currentTask() const {
    std::lock_guard guard(mutex_);
    return task.lock();
}

void URLLoad::tell(Call what) {
    line_->tell([self = strong(this), what = std::move(what)] { self->call(what); });
}

void URLLoad::call(const Call& what) {
    // Stands in when the session has no delegate, so the base class's own methods are called.
    static NSURLSessionDelegate nobody;
    const Session session = session_.lock();
    const Task about = currentTask();
    if (!session || !about) return;
    const auto delegate = session->delegate();
    what(delegate ? *delegate : nobody, session, about);
}

/// Later events wait for the answer. What follows from it is done on the loading queue, unless the load has moved on by then.
void URLLoad::ask(std::function<void(NSURLSessionDelegate&, const Session&, const Task&, const Answered&)> question) {
    line_->ask([self = strong(this), number = attempt_.number, question = std::move(question)](EventLine::Next goOn) {
        const Answered answered = [self, number, goOn, isAnswered = std::make_shared<bool>()](Job consequence) {
            self->onQueue([=] {
                // An answer to attempt 1 that arrives when attempt 2 is under way has no
                // consequence, nor has a second answer. `isAnswered` is touched only on the
                // loading queue and needs no lock. The line goes on in either case, since `goOn`
                // is called outside this job.
                if (self->over_ || self->attempt_.number != number || std::exchange(*isAnswered, true)) return;
                // The time taken to answer must not count as idle.
                self->lastActivity_ = self->loading_->now();
                consequence();
            });
            goOn();
        };
        self->call([&](auto& delegate, auto& session, auto& task) { question(delegate, session, task, answered); });
    });
}

void URLLoad::reportSoon(Progress& progress, Report report) {
    if (!progress.reportIsComing.exchange(true))
        line_->tell([self = strong(this), &progress, report] { self->reportNow(progress, report); });
}

void URLLoad::reportNow(Progress& progress, Report report) {
    // Cleared before the total is read: bytes counted after that ask for a new report, where the
    // other order could lose them. If 300 were reported and the total is 800, this tells of 500;
    // if nothing is new, it tells nothing.
    progress.reportIsComing = false;
    const int64_t total = progress.total;
    const int64_t now = total - std::exchange(progress.reported, total);
    if (now > 0) call([&](auto& delegate, auto& session, auto& task) { (delegate.*report)(session, task, now, total, progress.expected); });
}

// The end

/// Gives up when no byte has moved for as long as the request allows. Time that passes for the caller's reasons, or while
/// others have all the connections, doesn't count.
void URLLoad::watchTime() {
    const Duration now = loading_->now();
    const Session session = session_.lock();
    if (over_ || !session) return;
    const bool waitsForCaller = attempt_.phase == Deciding || unheard_ > 0 || attempt_.protocol;
    const bool waitsForOthers = attempt_.exchange && attempt_.exchange->isWaiting();
    // Waiting puts off only the idle limit. `began_` stays, so the limit for the whole resource
    // runs on.
    if (waitsForCaller || waitsForOthers) lastActivity_ = now;
    const Duration longest = session->configuration->timeoutIntervalForResource;
    const Duration idle = attempt_.request->timeoutInterval > 0s ? attempt_.request->timeoutInterval : defaultTimeout;
    if (now - lastActivity_ >= idle || now - began_ >= longest)
        return finish(urlError(NSURLErrorTimedOut, attempt_.request->URL, "The request timed out."));
    // Activity moves `lastActivity_` but not the timer, which looks again when it fires. With a
    // limit of 60 seconds and the last byte at 100, a look at 130 sets the next one for 160. The
    // weak reference keeps the timer from holding the load.
    watchdog_ = loading_->queue->after(std::min(lastActivity_ + idle, began_ + longest) - now, [weak = weak(this)] {
        if (auto self = weak.lock()) self->watchTime();
    });
}

void URLLoad::finish(NSError error) {
    if (over_) return;
    if (error) error = withResumeData(error);
    // Set before `stopSource`, which stops the watchdog only when the load is over.
    over_ = true;
    stopSource();
    if (!error) {
        askAboutCaching();
        if (kind == DownloadLoad) line_->tell([self = strong(this)] { self->hearFinishedFile(); });
    }
    line_->end([self = strong(this), error] {
        // Looked up when the end is heard, as events before it may have set an error or turned the
        // task into a download.
        const NSError outcome = error ? error : self->status().error;
        if (self->becameDownload_ && !outcome) self->hearFinishedFile();
        self->complete(outcome);
    });
}

/// The delegate hears of nothing that it hasn't heard yet but this end.
void URLLoad::breakOff(const NSError& error) {
    over_ = true;
    stopSource();
    line_->endNow([self = strong(this), error] { self->complete(error); });
}

void URLLoad::complete(const NSError& error) {
    Session kept;
    {
        std::lock_guard guard(mutex_);
        status_.state = NSURLSessionTask::NSURLSessionTaskStateCompleted;
        status_.error = error;
        kept.swap(keptSession_);
    }
    // With resume data in the error, the file is what a later download goes on with, so it stays.
    if (error && !resumeDataIn(error)) file_.remove();
    call([&](auto& delegate, auto& session, auto& task) {
        delegate.didCompleteWithError(session, task, error);
        session->taskCompleted(task.get());
    });
}

void URLLoad::stopSource() {
    // Emptied before the call, so that whatever `cancel` sets off no longer finds this exchange in
    // `attempt_`.
    if (auto exchange = std::exchange(attempt_.exchange, nullptr)) exchange->cancel();
    if (auto protocol = std::exchange(attempt_.protocol, nullptr)) protocol->cancel();
    if (over_ && watchdog_) std::exchange(watchdog_, nullptr)->invalidate();
}

}  // namespace dulm

/*
 * Keeps sessions and the tasks they hand out, while the loading itself is done by the URLLoad
 * behind each task. A task is numbered and entered in tasks_ by add() and leaves in
 * taskCompleted(), both under lock_. Once a session is invalidated it takes no new tasks, and when
 * the last has left, the delegate gets its final call and is released. Delegates and completions
 * are called without the lock, so they may use the session again.
 */
#include "platform/url/session.h"

#include "platform/url/loading/load.h"

namespace dulm {

// Configurations

std::shared_ptr<NSURLSessionConfiguration> NSURLSessionConfiguration::defaultSessionConfiguration() {
    auto configuration = make<NSURLSessionConfiguration>();
    configuration->URLCache = NSURLCache::sharedURLCache();
    return configuration;
}

std::shared_ptr<NSURLSessionConfiguration> NSURLSessionConfiguration::ephemeralSessionConfiguration() {
    auto configuration = make<NSURLSessionConfiguration>();
    // A cache of its own keeps these responses out of the shared one. copy() passes the pointer
    // on, so sessions made from the same configuration share it.
    configuration->URLCache = make<NSURLCache>();
    return configuration;
}

std::shared_ptr<NSURLSessionConfiguration> NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier(
    const std::string& identifier) {
    auto configuration = defaultSessionConfiguration();
    configuration->identifier = identifier;
    return configuration;
}

// A session keeps such a copy, so assigning to the caller's fields later doesn't reach it. The
// cookie storage and the cache are shared, not duplicated. A new field needs a line here.
std::shared_ptr<NSURLSessionConfiguration> NSURLSessionConfiguration::copy() const {
    auto copy = make<NSURLSessionConfiguration>();
    copy->identifier = identifier;
    copy->HTTPCookieStorage = HTTPCookieStorage;
    copy->URLCache = URLCache;
    copy->HTTPAdditionalHeaders = HTTPAdditionalHeaders;
    copy->timeoutIntervalForResource = timeoutIntervalForResource;
    copy->protocolClasses = protocolClasses;
    return copy;
}

// Sessions

struct NSURLSession::End : NSObject {
    // Weak, because the process holds the End: a strong pointer would keep each session alive as
    // long as the process does.
    std::weak_ptr<NSURLSession> session;
    // Runs when the process lets go. If that is the doing of the session's own destructor, lock()
    // gives nothing and abandon() isn't called.
    ~End() override {
        if (auto alive = session.lock()) alive->abandon();
    }
};

static NSURLSession::Deliver deliverTo(const QueueRef& queue) {
    return [queue](Job job) { queue->async(std::move(job)); };
}

// Without a queue and without `deliver` the session gets a serial queue; with `deliver` alone,
// delegateQueue stays null. deliver_ is built from the member, since the parameter has been moved
// from by then, so delegateQueue has to be initialised first.
NSURLSession::NSURLSession(const std::shared_ptr<NSURLSessionConfiguration>& c, std::shared_ptr<NSURLSessionDelegate> delegate,
                           QueueRef queue, Deliver deliver)
    : configuration(c->copy()),
      delegateQueue(queue || deliver ? std::move(queue) : Queue::serial("URL session")),
      process_(Process::current()),
      deliver_(deliver ? std::move(deliver) : deliverTo(delegateQueue)),
      delegate_(std::move(delegate)) {}

// This can't be done in the constructor: weak(this) needs an object that a shared pointer already
// holds.
void NSURLSession::didMake() {
    auto end = make<End>();
    end->session = weak(this);
    // The plain pointer is taken before the move; it is what the destructor later names to the
    // process.
    end_ = end.get();
    process_.hold(std::move(end));
    keepTasks();
}

NSURLSession::~NSURLSession() {
    // abandon() is called from End's destructor, so after it there is nothing left to let go of.
    if (!abandoned_) process_.letGo(end_);
}

// The copy keeps the delegate alive for the caller even if the session drops it meanwhile.
std::shared_ptr<NSURLSessionDelegate> NSURLSession::delegate() const {
    std::lock_guard guard(lock_);
    return delegate_;
}

// Gives null when there is no load or when the session has been invalidated. The test, the number
// and the entry share one lock, so no task slips in after invalidation and no two get the same
// number.
template <class T>
std::shared_ptr<T> NSURLSession::add(std::shared_ptr<URLLoad> load) {
    if (!load) return nullptr;
    auto task = make<T>(load);
    load->task = task;
    std::lock_guard guard(lock_);
    if (invalidating_) return nullptr;
    load->identifier = ++tasksMade_;
    tasks_[load->identifier] = task;
    return task;
}

/// The caller may go on changing his request.
static std::shared_ptr<NSURLRequest> copyOf(const std::shared_ptr<NSURLRequest>& request) { return request->mutableCopy(); }

std::shared_ptr<NSURLSessionDataTask> NSURLSession::dataTaskWithRequest(const std::shared_ptr<NSURLRequest>& request) {
    return add<NSURLSessionDataTask>(make<URLLoad>(strong(this), URLLoad::DataLoad, copyOf(request)));
}

// The three kinds of upload differ only in the member of UploadBody that is set: bytes, the path
// of a file, or a stream.
std::shared_ptr<NSURLSessionUploadTask> NSURLSession::uploadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                            const Data& body) {
    return add<NSURLSessionUploadTask>(make<URLLoad>(strong(this), URLLoad::UploadLoad, copyOf(request), UploadBody{.data = body}));
}

std::shared_ptr<NSURLSessionUploadTask> NSURLSession::uploadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                            const NSURL& file) {
    return add<NSURLSessionUploadTask>(make<URLLoad>(strong(this), URLLoad::UploadLoad, copyOf(request), UploadBody{.file = file.path()}));
}

std::shared_ptr<NSURLSessionUploadTask> NSURLSession::uploadTaskWithStreamedRequest(const std::shared_ptr<NSURLRequest>& request) {
    return add<NSURLSessionUploadTask>(make<URLLoad>(strong(this), URLLoad::UploadLoad, copyOf(request), UploadBody{.isStreamed = true}));
}

std::shared_ptr<NSURLSessionDownloadTask> NSURLSession::downloadTaskWithRequest(const std::shared_ptr<NSURLRequest>& request) {
    return add<NSURLSessionDownloadTask>(make<URLLoad>(strong(this), URLLoad::DownloadLoad, copyOf(request)));
}

std::shared_ptr<NSURLSessionDownloadTask> NSURLSession::downloadTaskWithResumeData(const Data& resumeData) {
    // If no load can be made from the data, add() passes the null on to the caller.
    return add<NSURLSessionDownloadTask>(URLLoad::fromResumeData(strong(this), resumeData));
}

// The list is made when the delivery runs, not when it is asked for, so tasks that complete in
// between are missing from it. It is copied under the lock and handed over without it.
void NSURLSession::getTasksWithCompletionHandler(std::function<void(const Tasks&)> completion) {
    const Job answer = weakly(this, [this, completion = std::move(completion)] {
        deliver_([self = strong(this), completion] {
            Tasks tasks;
            {
                std::lock_guard guard(self->lock_);
                for (auto& [identifier, task] : self->tasks_) tasks.push_back(task);
            }
            completion(tasks);
        });
    });
    if (!tasksFile_) return answer();
    tasksFile_->whenRead(answer);  // until then, nobody knows
}

// The new task takes the place of the old under the same number.
void NSURLSession::replaceTask(const NSURLSessionTask* old, std::shared_ptr<NSURLSessionTask> by) {
    std::lock_guard guard(lock_);
    tasks_[old->taskIdentifier()] = std::move(by);
}

void NSURLSession::taskCompleted(const NSURLSessionTask* task) {
    // Declared out here so that the task's destructor, if this is the last reference, runs after
    // the lock is released.
    std::shared_ptr<NSURLSessionTask> gone;  // outside the lock
    bool isLastRestored = false, isLast = false;
    {
        std::lock_guard guard(lock_);
        if (auto node = tasks_.extract(task->taskIdentifier())) gone = std::move(node.mapped());
        // With restored_ at 2, the first completion makes it 1 and the second 0, which alone gives
        // true; after that it stays at 0.
        isLastRestored = restored_ > 0 && --restored_ == 0;
        // Decided under the lock together with the removal, so only the completion that empties
        // the map sees it.
        isLast = invalidating_ && tasks_.empty();
    }
    // Comes after the removal, so that the completed task isn't among those saved.
    saveTasks();
    if (isLastRestored)
        if (auto hearing = delegate()) hearing->URLSessionDidFinishEventsForBackgroundURLSession(strong(this));
    if (isLast) becomeInvalidWhenIdle();
}

void NSURLSession::finishTasksAndInvalidate() {
    {
        std::lock_guard guard(lock_);
        // The exchange is evaluated first, so the session is marked even while tasks are left;
        // then the last taskCompleted() goes on from here. A second call does nothing.
        if (std::exchange(invalidating_, true) || !tasks_.empty()) return;
    }
    becomeInvalidWhenIdle();
}

void NSURLSession::invalidateAndCancel() {
    // A copy, because a cancelled task may complete and leave tasks_ while the loop runs.
    Tasks tasks;
    {
        std::lock_guard guard(lock_);
        for (auto& [identifier, task] : tasks_) tasks.push_back(task);
    }
    // Before the cancelling, so that no new task gets in and the last completion finds the session
    // invalidated.
    finishTasksAndInvalidate();
    for (auto& task : tasks) task->cancel();
}

/// No task is left, and there will be none: the delegate is told, once, and let go.
void NSURLSession::becomeInvalidWhenIdle() {
    deliver_([self = strong(this)] {
        std::shared_ptr<NSURLSessionDelegate> delegate;
        {
            std::lock_guard guard(self->lock_);
            delegate = self->delegate_;
        }
        // It has been told already, or the session was abandoned.
        if (!delegate) return;
        delegate->didBecomeInvalidWithError(self, {});
        std::lock_guard guard(self->lock_);
        // The local pointer still holds the delegate and goes after the guard, so the delegate
        // isn't destroyed under the lock.
        self->delegate_ = nullptr;
    });
}

void NSURLSession::abandon() {
    tasksFile_.reset();
    abandoned_ = true;
    // The session is without its delegate before the loads are abandoned, while the local pointer
    // keeps it alive to the end of the function.
    const auto delegate = std::exchange(delegate_, nullptr);
    // The map is emptied first and the loop runs over what was in it, so changes to tasks_ can't
    // disturb it.
    for (auto& [identifier, task] : std::exchange(tasks_, {})) task->load_->abandon();
}

// Tasks

void NSURLSessionTask::resume() { load_->resume(); }
void NSURLSessionTask::cancel() { load_->cancel(); }
// Each getter asks status() anew, so two calls in a row needn't describe the same moment.
NSURLSessionTask::State NSURLSessionTask::state() const { return load_->status().state; }
uint64_t NSURLSessionTask::taskIdentifier() const { return load_->identifier; }
std::shared_ptr<NSURLRequest> NSURLSessionTask::originalRequest() const { return load_->originalRequest; }
std::shared_ptr<NSURLRequest> NSURLSessionTask::currentRequest() const { return load_->status().currentRequest; }
std::shared_ptr<NSURLResponse> NSURLSessionTask::response() const { return load_->status().response; }
NSError NSURLSessionTask::error() const { return load_->status().error; }
int64_t NSURLSessionTask::countOfBytesSent() const { return load_->bytesSent(); }
int64_t NSURLSessionTask::countOfBytesReceived() const { return load_->bytesReceived(); }
std::string NSURLSessionTask::taskDescription() const { return load_->status().description; }
float NSURLSessionTask::priority() const { return load_->status().priority; }

void NSURLSessionTask::setTaskDescription(const std::string& description) {
    load_->change([&](URLLoad::Status& status) { status.description = description; });
}

void NSURLSessionTask::setPriority(float priority) {
    // Values outside the range are moved to its edge: 1.7 becomes 1 and -0.2 becomes 0.
    load_->change([&](URLLoad::Status& status) { status.priority = std::clamp(priority, 0.0F, 1.0F); });
}

std::string NSURLSessionTask::description() const {
    return format("<%@ %p>{ taskIdentifier: %lu }", isa(), static_cast<const void*>(this), taskIdentifier());
}

// Cancels the load as cancel() does, and hands it the completion that waits for the resume data.
void NSURLSessionDownloadTask::cancelByProducingResumeData(std::function<void(const std::optional<Data>&)> completion) {
    load_->cancel(std::move(completion));
}

}  // namespace dulm

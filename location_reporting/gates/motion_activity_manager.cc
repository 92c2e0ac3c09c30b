/*
 * Guards the system's motion service with a prompt gate and turns its samples into
 * ULRMotionActivity records. A reply from the system passes through answer, which notes that the
 * prompt is over, then posts the handler and, the first time, the delegate's message to the
 * calling thread. Starts and stops share one serial queue, while lock_ keeps each manager's
 * running flag and last update in step. The waiting query has a queue of its own and a time limit.
 */
#include "location_reporting/gates/motion_activity_manager.h"

#include "location_reporting/gates/prompt_gate.h"
#include "location_reporting/runtime/errors.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

// Renaming this key would make installed applications forget that the prompt was answered.
constexpr const char* motionPromptedKey = "ULRMotionActivityPrompted";
constexpr Duration longestWaitForMotionHistory = 1s;
constexpr double secondsAnActivityIsCurrent = 3600;

namespace {

// One instance serves all managers, so they share its permission flag, its queue and the lock
// around the saved answer.
struct MotionAccess : ULRPromptGate {
    MotionAccess() : ULRPromptGate(typeid(ULRMotionActivityManager), "Motion Activity") {}
    bool isOpen() { return canProceed(ULRMotionActivityManager::isMotionActivityPromptComplete()); }

    /// True only for the first who says so.
    bool saveMotionPromptSuccessful() {
        std::lock_guard guard(saving);
        // Looked up under the lock: of two replies arriving together, the second finds the key set
        // and gets false, so the delegate isn't told twice.
        if (ULRMotionActivityManager::isMotionActivityPromptComplete()) return false;
        NSUserDefaults::standardUserDefaults().setObject(true, motionPromptedKey);
        NSUserDefaults::standardUserDefaults().synchronize();
        return true;
    }

    const bool isSupported = CMMotionActivityManager::isActivityAvailable();
    const QueueRef queue = Queue::serial("com.quemba.ULR.Motion");  // serial, so that no stop overtakes its start
    Lock saving;
};

// Owned jointly by the waiting caller and the system's reply, so a reply after the time limit
// still finds it alive. The lock guards both activities and abandoned.
struct AwaitedMotionHistory {
    Lock lock;
    Condition answered;
    std::optional<ULRMotionActivities> activities;
    bool abandoned = false;
};

// Keeps the order of the samples; currentActivity relies on it when it takes the last one.
ULRMotionActivities activitiesFromSamples(const std::vector<CMMotionActivity>& samples) {
    ULRMotionActivities activities;
    for (auto& sample : samples) activities.push_back(make<ULRMotionActivity>(sample));
    return activities;
}

}  // namespace

bool ULRMotionActivityManager::motionActivitySupported() { return shared<MotionAccess>().isSupported; }
bool ULRMotionActivityManager::isMotionActivityPromptComplete() {
    return NSUserDefaults::standardUserDefaults().boolForKey(motionPromptedKey);
}
bool ULRMotionActivityManager::isMotionActivityPromptAllowed() { return shared<MotionAccess>().promptAllowed; }
void ULRMotionActivityManager::setMotionActivityPromptAllowed(bool allowed) { shared<MotionAccess>().promptAllowed = allowed; }

ULRMotionActivityManager::ULRMotionActivityManager()
    : motionManager_(motionActivitySupported() ? make<CMMotionActivityManager>() : nullptr) {}

// The gate

/// When it says no for the prompt's sake, the delegate hears of that.
bool ULRMotionActivityManager::canProceedWithMotionActivityAccess() {
    // A phone without the service is turned away silently, since no prompt is involved. Past this
    // check motionManager_ can be used without another test.
    if (!motionManager_) return false;
    if (shared<MotionAccess>().isOpen()) return true;
    schedule(*ULRThread::currentThread(), &ULRMotionActivityManagerDelegate::deniedMotionActivityPromptFromMotionActivityManager);
    return false;
}

/// Whatever the system answers shows that the prompt is over. The handler finds that noted; the delegate hears of it after the handler.
void ULRMotionActivityManager::answer(ULRThread& caller, Job callOfHandler) {
    const bool isFirst = shared<MotionAccess>().saveMotionPromptSuccessful();
    // The job is empty when no handler waits for it, as after a stop or in the waiting query.
    if (callOfHandler) caller.performBlock(std::move(callOfHandler));
    if (isFirst) schedule(caller, &ULRMotionActivityManagerDelegate::allowedMotionActivityPromptFromMotionActivityManager);
}

void ULRMotionActivityManager::schedule(ULRThread& caller, DelegateMessage message) {
    caller.performBlock([self = strong(this), message] {
        if (const auto listener = self->delegate.get().lock()) std::invoke(message, *listener, *self);
    });
}

// Updates

void ULRMotionActivityManager::startActivityUpdatesWithHandler(UpdateHandler handler) {
    if (!canProceedWithMotionActivityAccess()) return;
    // Held weakly because the system object keeps the handler while updates run, and this manager
    // owns the system object; a strong reference would close a cycle. The caller's thread is
    // captured now, since samples arrive on the queue.
    const CMMotionActivityManager::Handler take = weakly(
        this,
        [this, caller = ULRThread::currentThread(), handler](const CMMotionActivity& sample) { takeUpdate(sample, *caller, handler); });
    // The flag and the queued job change under one lock, so when threads start and stop at once,
    // the flag agrees with the job queued last.
    std::lock_guard guard(lock_);
    updatesRunning_ = true;
    // Queue::current() is evaluated inside the job, so it means the shared motion queue and not
    // the caller's.
    shared<MotionAccess>().queue->async([system = motionManager_, take] { system->startActivityUpdatesToQueue(Queue::current(), take); });
}

void ULRMotionActivityManager::takeUpdate(const CMMotionActivity& sample, ULRThread& caller, const UpdateHandler& handler) {
    const auto activity = make<ULRMotionActivity>(sample);
    {
        std::lock_guard guard(lock_);
        // A sample may be on its way when a stop clears the flag. Without this test it would bring
        // back an activity that currentActivity would then return as the latest. The handler is
        // still called for it.
        if (updatesRunning_) lastUpdateActivity_ = activity;
    }
    answer(caller, [handler, activity] {
        if (handler) handler(activity);
    });
}

void ULRMotionActivityManager::stopActivityUpdates() {
    if (!canProceedWithMotionActivityAccess()) return;
    std::lock_guard guard(lock_);
    updatesRunning_ = false;
    lastUpdateActivity_ = nullptr;
    // The strong reference keeps the manager alive until the queued stop has run.
    shared<MotionAccess>().queue->async([self = strong(this), caller = ULRThread::currentThread()] {
        self->motionManager_->stopActivityUpdates();
        self->answer(*caller, {});
    });
}

// History

void ULRMotionActivityManager::queryActivityStartingFromDate(Date from, Date to, QueryHandler handler) {
    const auto caller = ULRThread::currentThread();
    // Borrows its surroundings because it is called before this method returns; the block it posts
    // copies handler and error, which must last longer.
    const auto refuse = [&](const NSError& error) { caller->performBlock([handler, error] { handler({}, error); }); };
    if (!motionManager_)
        return refuse(ULRErrorCreate(CMErrorDomain, CMErrorMotionActivityNotAvailable, format("%@ motion activity not available.", isa())));
    // Asks the gate directly: canProceedWithMotionActivityAccess would schedule the delegate's
    // message ahead of the handler's error.
    if (!shared<MotionAccess>().isOpen()) {
        refuse(ULRErrorCreate(CMErrorDomain, CMErrorMotionActivityNotAuthorized, format("%@ cannot proceed with motion access.", isa())));
        return schedule(*caller, &ULRMotionActivityManagerDelegate::deniedMotionActivityPromptFromMotionActivityManager);
    }
    // Holds the manager strongly, so the handler gets its reply even if the caller has let go of
    // the manager.
    const auto take = [self = strong(this), caller, handler](const std::vector<CMMotionActivity>& samples, const NSError& error) {
        self->answer(*caller, [handler, activities = activitiesFromSamples(samples), error] { handler(activities, error); });
    };
    motionManager_->queryActivityStartingFromDate(from, to, shared<MotionAccess>().queue, take);
}

std::optional<ULRMotionActivities> ULRMotionActivityManager::queryActivityStartingFromDate(Date from, Date to) {
    if (!canProceedWithMotionActivityAccess()) return std::nullopt;
    const auto history = std::make_shared<AwaitedMotionHistory>();
    const auto take = [self = strong(this), caller = ULRThread::currentThread(), history](auto& samples, const NSError& error) {
        // Comes before the test for abandonment: a late reply still proves that the prompt is
        // over.
        self->answer(*caller, {});
        std::lock_guard guard(history->lock);
        if (history->abandoned) return;
        if (error)
            ULRLogError(ULRError(ULRErrorMotionHistory, format("%@ unable to retrieve historical motion data.", self->isa()), error));
        // An error is stored as an empty list and not as none. The wait ends once there is a
        // value, and none keeps its meaning of no answer in time.
        history->activities = error ? ULRMotionActivities() : activitiesFromSamples(samples);
        history->answered.wakeAll();
    };
    // A queue of its own: the answer mustn't wait behind anybody's.
    motionManager_->queryActivityStartingFromDate(from, to, Queue::serial("com.quemba.ULR.MotionQuery"), take);

    // A reply may arrive before this lock is taken. Nothing is lost, because the wait tests for a
    // value and not just for the wake-up. On a timeout, abandoned is set under the same lock, so
    // the reply either counts in full or is dropped.
    std::lock_guard guard(history->lock);
    history->abandoned =
        !history->answered.wait(history->lock, longestWaitForMotionHistory, [&] { return history->activities.has_value(); });
    return history->activities;
}

std::shared_ptr<ULRMotionActivity> ULRMotionActivityManager::currentActivity() {
    if (!canProceedWithMotionActivityAccess()) return nullptr;
    {
        std::lock_guard guard(lock_);
        if (lastUpdateActivity_) return lastUpdateActivity_;
    }
    // At 15:00 this asks for 14:00 to 15:00. A timeout and an empty hour both end in null.
    const auto recent = queryActivityStartingFromDate(Date::now() - secondsAnActivityIsCurrent);
    return recent && !recent->empty() ? recent->back() : nullptr;
}

}  // namespace dulm

/*
 * Keeps track of the library's work and of busy run loops, and turns them into background
 * accounts, reports to the monitor and an alarm. Work comes in through started() and stopped(),
 * immediate work through its handle, and loops through observers that call runloopStart() and
 * runloopEnd(). A period opens when the first loop or immediate work gets busy and closes when the
 * last one is done; observedWorkStart() and observedWorkEnd() see to that. lock_ must let the same
 * thread in again, since methods that hold it call others that take it.
 */
#include "location_reporting/runtime/background_observer.h"

#include "location_reporting/runtime/clocks.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRBackgroundObserver> ULRBackgroundObserver::create(std::weak_ptr<ULRMonitorableDelegate> delegate) {
    ULRRequirements require(typeid(ULRBackgroundObserver));
    require(!delegate.expired(), "%@ requires a delegate.");
    if (!require.met()) return nullptr;
    const auto observer = make<ULRBackgroundObserver>(std::move(delegate));
    observer->addObservableThread(Thread::main());
    observer->addObservableThread(Thread::current());
    return observer;
}

ULRTaskHandle ULRBackgroundObserver::backgroundTaskWithPurpose(const std::string& purpose, Job expirationHandler) {
    return ULRTaskHandle(ULRBackgroundTask::create(purpose, strong(this), std::move(expirationHandler)));
}

// What is running

void ULRBackgroundObserver::started(Kind kind, const std::shared_ptr<Work>& work) {
    // Asked outside the lock: the answers take the work's own.
    ULRBackgroundObserverRepresentedWork snapshot{work->uniqueIdentifier(), work->startMachAbsoluteTime()};
    // Work that can't say who it is or when it began isn't listed.
    if (snapshot.uniqueIdentifier.empty() || snapshot.startMachAbsoluteTime == 0) return;
    std::lock_guard guard(lock_);
    // Starting again replaces the older entry. The dead go too, as a new object may lie at the
    // address of one that has ended.
    std::erase_if(running_, [&](auto& one) { return one.owner.expired() || (one.address == work.get() && one.kind == kind); });
    running_.push_back({kind, work.get(), work, std::move(snapshot)});
    updateMonitorForced(false);
}

void ULRBackgroundObserver::stopped(std::initializer_list<Kind> kinds, const Work& work) {
    std::lock_guard guard(lock_);
    for (const Kind kind : kinds) std::erase_if(running_, [&](auto& one) { return one.address == &work && one.kind == kind; });
    updateMonitorForced(false);
}

ULRBackgroundObserver::ImmediateWork ULRBackgroundObserver::startedImmediateWorkWithIdentifier(const std::string& identifier) {
    if (identifier.empty()) {
        ULRLog(ULRLogLevel::Misuse, "%@ needs a valid immediate work identifier.", isa());
        return nullptr;
    }
    std::lock_guard guard(lock_);
    const ImmediateWork work(new ULRBackgroundObserverRepresentedWork{identifier, ULRAbsoluteTime()});
    // The list holds the work weakly, so a caller that drops the handle ends it at the next
    // isAnythingBusy(). It must be listed before observedWorkStart(), which might otherwise find
    // nothing busy.
    immediateWork_.push_back(work);
    observedWorkStart();
    return work;
}

void ULRBackgroundObserver::stoppedImmediateWork(const ImmediateWork& work) {
    if (!work) return ULRLog(ULRLogLevel::Misuse, "%@ needs a valid immediate work.", isa());
    std::lock_guard guard(lock_);
    std::erase_if(immediateWork_, [&](auto& one) { return one.lock() == work; });
    observedWorkEnd();
}

bool ULRBackgroundObserver::isDeferring(const Work* manager) const {
    return std::any_of(running_.begin(), running_.end(), [&](auto& one) { return one.address == manager && one.kind == Kind::Deferring; });
}

std::vector<ULRBackgroundObserverRepresentedWork> ULRBackgroundObserver::currentRepresentedWork() {
    std::vector<ULRBackgroundObserverRepresentedWork> all;
    for (auto& one : running_) {
        // A manager's Updating entry is passed over while a Deferring one exists for the same
        // address; once stopped() has removed the latter, the former counts again.
        const bool isDeferred = one.kind == Kind::Deferring || (one.kind == Kind::Updating && isDeferring(one.address));
        if (!one.owner.expired() && !isDeferred) all.push_back(one.snapshot);
    }
    for (auto& one : immediateWork_)
        if (const auto work = one.lock()) all.push_back(*work);
    // A busy loop without an identifier keeps a period open, but isn't the library's work.
    for (auto& loop : loops_)
        if (loop.busySince && !loop.workIdentifier.empty()) all.push_back({loop.workIdentifier, loop.busySince});
    return all;
}

std::vector<std::string> ULRBackgroundObserver::currentWorkIdentifiers() {
    std::lock_guard guard(lock_);
    auto all = currentRepresentedWork();
    std::stable_sort(all.begin(), all.end(), [](auto& a, auto& b) { return a.startMachAbsoluteTime < b.startMachAbsoluteTime; });
    std::vector<std::string> identifiers;
    for (auto& work : all) identifiers.push_back(work.uniqueIdentifier);
    return identifiers;
}

// The loops

void ULRBackgroundObserver::addObservableWorkThread(Thread& thread, const std::string& identifier) {
    std::lock_guard guard(lock_);
    // A thread already listed keeps its first identifier.
    if (observedLoopOf(&thread)) return;
    loops_.push_back({strong(&thread), identifier});
    if (observationEnabled_) subscribe(loops_.back());
}

void ULRBackgroundObserver::removeObservableThread(const Thread& thread) {
    std::lock_guard guard(lock_);
    std::erase_if(loops_, [&](auto& loop) { return loop.thread.get() == &thread; });
    // The loop taken out may have been the last busy one.
    observedWorkEnd();
}

// The pointer is good only until loops_ changes, so callers hold the lock while they use it.
ULRBackgroundObserver::ObservedLoop* ULRBackgroundObserver::observedLoopOf(const Thread* thread) {
    const auto found = std::find_if(loops_.begin(), loops_.end(), [&](auto& loop) { return loop.thread.get() == thread; });
    return found == loops_.end() ? nullptr : &*found;
}

void ULRBackgroundObserver::subscribe(ObservedLoop& loop) {
    struct Subscription : NSObject {};
    // Its life is that of the observation: the observers are registered under it, and
    // setObservationEnabled(false) drops it by replacing the entry in loops_.
    loop.subscription = make<Subscription>();
    Thread* thread = loop.thread.get();
    // The bare thread pointer is only compared with those in loops_, so a thread that was removed
    // is simply not found.
    const Job start = weakly(this, [this, thread] { runloopStart(thread); });
    const Job end = weakly(this, [this, thread] { runloopEnd(thread); });
    // Only its own thread may touch a loop's observers.
    const Job observe = weakly(loop.subscription.get(), [owner = loop.subscription.get(), start, end] {
        for (const auto activity : {RunLoop::Entry, RunLoop::AfterWaiting}) RunLoop::current().observe(activity, owner, start);
        for (const auto activity : {RunLoop::BeforeWaiting, RunLoop::Exit}) RunLoop::current().observe(activity, owner, end);
    });
    if (thread == &Thread::current()) return observe();
    thread->loop().perform(observe);
}

void ULRBackgroundObserver::runloopStart(const Thread* thread) {
    std::lock_guard guard(lock_);
    ObservedLoop* loop = observedLoopOf(thread);
    // A start while busy is ignored, so busySince keeps the earlier time.
    if (!observationEnabled_ || !loop || loop->busySince) return;
    loop->busySince = ULRAbsoluteTime();
    observedWorkStart();
}

void ULRBackgroundObserver::runloopEnd(const Thread* thread) {
    std::lock_guard guard(lock_);
    ObservedLoop* loop = observedLoopOf(thread);
    // Observers added in the middle of a turn meet its end first, without a start.
    if (!loop || !loop->busySince) return;
    loop->busySince = 0;
    // Counted before observedWorkEnd() may close the period, whose start countSpin() compares
    // with.
    accounts_.countSpin(situation());
    observedWorkEnd();
}

// The accounts

bool ULRBackgroundObserver::isObservationEnabled() {
    std::lock_guard guard(lock_);
    return observationEnabled_;
}

void ULRBackgroundObserver::setObservationEnabled(bool enabled) {
    findMonitor();
    std::lock_guard guard(lock_);
    if (std::exchange(observationEnabled_, enabled) == enabled) return;
    if (enabled) {
        accounts_.load();
        for (auto& loop : loops_) subscribe(loop);
    } else {
        // Keeps thread and identifier, but clears busySince and the subscription.
        for (auto& loop : loops_) loop = {loop.thread, loop.workIdentifier};
        accounts_.save();
    }
}

void ULRBackgroundObserver::resetObservation() {
    std::lock_guard guard(lock_);
    accounts_.reset();
}

ULRBackgroundAccounts::Counters ULRBackgroundObserver::counters() {
    std::lock_guard guard(lock_);
    // Switched off, the counts read as zero, whatever accounts_ still has.
    return observationEnabled_ ? accounts_.counters() : ULRBackgroundAccounts::Counters();
}

double ULRBackgroundObserver::ulrWorkBackgroundInterval() { return ULRSecondsFromTicks(counters().ulrWorkAbsoluteTicks); }
double ULRBackgroundObserver::totalBackgroundInterval() { return ULRSecondsFromTicks(counters().totalAbsoluteTicks); }

ULRBackgroundAccounts::Situation ULRBackgroundObserver::situation() {
    return {.inBackground = isApplicationInBackground(), .hasWork = !currentRepresentedWork().empty()};
}

bool ULRBackgroundObserver::isAnythingBusy() {
    // A thread that finished without a last runloopEnd(), or a handle dropped without
    // stoppedImmediateWork(), would otherwise keep the period open for good.
    std::erase_if(loops_, [](auto& loop) { return loop.thread->isFinished(); });
    std::erase_if(immediateWork_, [](auto& work) { return work.expired(); });
    return !immediateWork_.empty() || std::any_of(loops_.begin(), loops_.end(), [](auto& loop) { return loop.busySince != 0; });
}

void ULRBackgroundObserver::observedWorkStart() {
    // The clearing out in isAnythingBusy() may leave nothing busy, and then an open period must
    // close.
    if (!isAnythingBusy()) return observedWorkEnd();
    if (accounts_.isPeriodOpen()) {
        // The period may have opened without library work. Immediate work that joins it makes the
        // whole period the library's, even if none is left at the end.
        if (!immediateWork_.empty()) accounts_.creditOpenPeriodToLibrary();
        return;
    }
    const auto now = situation();
    accounts_.openPeriod(now);
    // Only a start in the background without library work gives no reason to run.
    if (!now.inBackground || now.hasWork) reporter_.noteReasonToRun();
    updateMonitorForced(false);
}

void ULRBackgroundObserver::observedWorkEnd() {
    if (isAnythingBusy() || !accounts_.isPeriodOpen()) return;
    const auto now = situation();
    accounts_.closePeriod(now);
    if (now.inBackground && !now.hasWork)
        reporter_.noteIdleInBackground();
    else
        reporter_.noteReasonToRun();
    updateMonitorForced(false);
    reporter_.raiseAlarmIfDue();
}

// The monitor and the alarm

void ULRBackgroundObserver::updateMonitorState() {
    findMonitor();
    updateMonitorForced(true);
}

/// Without the lock: this may be the last to hold the delegate, whose end waits for threads that want the lock.
void ULRBackgroundObserver::findMonitor() {
    const auto owner = delegate.lock();
    const auto monitor = owner ? owner->monitor() : nullptr;
    // Declared last, the guard goes first: the lock is free again when owner and monitor are let
    // go.
    std::lock_guard guard(lock_);
    monitor_ = monitor;
}

void ULRBackgroundObserver::updateMonitorForced(bool forced) {
    std::lock_guard guard(lock_);
    if (!observationEnabled_) return;
    const auto monitor = monitor_.lock();
    // In the foreground, or without a monitor, nothing is told.
    if (!monitor || !isApplicationInBackground()) return reporter_.forget();
    reporter_.tell(monitor, currentWorkIdentifiers(), forced);
}

void ULRBackgroundObserver::setSuspensionFailureAlarm(Job alarm) {
    std::lock_guard guard(lock_);
    reporter_.setAlarm(std::move(alarm));
}

Job ULRBackgroundObserver::suspensionFailureAlarm() {
    std::lock_guard guard(lock_);
    return reporter_.alarm();
}

}  // namespace dulm

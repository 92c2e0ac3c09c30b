/*
 * Runs a thread that turns its loop until it is told to stop, and brings it blocks that are either
 * posted or waited for. One state under `stateLock_`, which only moves forward, joins the two
 * sides: the body reports Running and Stopped, while `stop` sets Stopping, wakes the loop and
 * waits. Waits for a block or for the end are noted first, so that one closing a circle is
 * refused.
 */
#include "location_reporting/runtime/work_thread.h"

#include "location_reporting/runtime/errors.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/serial_number.h"

namespace dulm {

std::shared_ptr<ULRWorkThread> ULRWorkThread::create(std::string name, std::shared_ptr<ULRBackgroundObserver> observer) {
    return canBeMade(typeid(ULRWorkThread), name, observer) ? make<ULRWorkThread>(std::move(name), std::move(observer)) : nullptr;
}

bool ULRWorkThread::canBeMade(Class kind, const std::string& name, const std::shared_ptr<ULRBackgroundObserver>& observer) {
    ULRRequirements require(kind);
    require(!name.empty(), "%@ requires a thread name.");
    require(observer, "%@ requires a background observer.");
    return require.met();
}

ULRWorkThread::ULRWorkThread(std::string name, std::shared_ptr<ULRBackgroundObserver> observer)
    : backgroundObserver_(std::move(observer)), name_(std::move(name)) {}

void ULRWorkThread::didMake() {
    uniqueIdentifier_ = ULRWorkIdentifier(isa(), ULRNextSerialNumber<ULRWorkThread>(), name_);
    std::lock_guard guard(stateLock_);  // the body's first step waits for it
    // The body must not use its loop before `becomeWrapperOf` has stored the thread. The job's
    // strong reference keeps this object alive until the body returns.
    becomeWrapperOf(*Thread::launch(name_, [self = strong(this)] { self->runWorkThread(); }));
}

// Its life

void ULRWorkThread::runWorkThread() {
    waitFor(State::Started);
    backgroundObserver_->addObservableWorkThread(Thread::current(), uniqueIdentifier_);
    advanceTo(State::Running);
    while (!isStopped()) runLoop().run(never, [this] { return isStopped(); });
    backgroundObserver_->removeObservableThread(Thread::current());
    // Comes last because it releases whoever waits in `stop`; by then the observer no longer has
    // the thread.
    advanceTo(State::Stopped);
}

void ULRWorkThread::stop() {
    advanceTo(State::Stopping);
    runLoop().perform([] {});  // wakes it
    waitForStopped();
}

void ULRWorkThread::waitForStopped() {
    if (!ULRProcessIsRunning() || isCurrentThread()) return;
    const Wait wait(*this);  // so that a last block's call to the waiting thread is refused
    if (wait.isAllowed) waitFor(State::Stopped);
}

bool ULRWorkThread::isStopped() {
    std::lock_guard guard(stateLock_);
    return state_ >= State::Stopping;
}

void ULRWorkThread::advanceTo(State state) {
    std::lock_guard guard(stateLock_);
    // A stop may come before the body reports Running. The larger value wins, so Stopping stays
    // and the loop isn't entered.
    state_ = std::max(state_, state);
    stateChanged_.wakeAll();
}

void ULRWorkThread::waitFor(State state) {
    std::lock_guard guard(stateLock_);
    stateChanged_.wait(stateLock_, never, [&] { return state_ >= state; });
}

// Its work

void ULRWorkThread::performBlock(Job block) {
    ULRThread::performBlock([kind = isa(), block = std::move(block)] {
        try {
            block();
        } catch (const std::exception& exception) { ULRLog(ULRLogLevel::Error, "%@ caught: %@", kind, exception.what()); }
    });
}

Result<> ULRWorkThread::performSynchronousErrorBlock(const std::function<Result<>()>& block) {
    // Here an exception goes straight on to the caller and doesn't become `ULRErrorBlockRaised`.
    if (isCurrentThread()) return block();
    if (isStopped()) return ULRError(ULRErrorThreadStopped, format("%@ <%@> performing synchronous block after stop.", isa(), name_));
    Result<> done;
    const Outcome outcome = performFromOtherThread([&] { done = runSynchronousBlock(block); });
    if (outcome == Outcome::WouldDeadlock)
        return ULRError(ULRErrorWouldDeadlock, format("%@ <%@> performing synchronous block would deadlock.", isa(), name_));
    if (outcome == Outcome::ThreadFinished)
        return ULRError(ULRErrorThreadStopped, format("%@ <%@> running synchronous block after stop.", isa(), name_));
    return done;
}

// Catches the exception before the handler in `performBlock` can. If it got that far, the block
// wouldn't be marked as having run, and the caller would be told that the thread had stopped.
Result<> ULRWorkThread::runSynchronousBlock(const std::function<Result<>()>& block) {
    try {
        return block();
    } catch (const std::exception&) {
        return ULRError(ULRErrorBlockRaised, format("%@ <%@> exception from thread block perform.", isa(), name_));
    }
}

bool ULRWorkThread::performSynchronousBlock(const Job& block) {
    return bool(performSynchronousErrorBlock([&] {
        block();
        return Result<>();
    }));
}

}  // namespace dulm

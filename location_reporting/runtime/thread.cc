#include "location_reporting/runtime/thread.h"

#include <unistd.h>

#include "location_reporting/runtime/logger.h"

namespace dulm {

namespace {

struct ThreadLocks : NSObject {
    Lock wrappers, waits;
};

/// Weak, so that the short-lived threads of queues leave nothing behind. While nobody holds a wrapper, nobody can tell it from the next.
std::weak_ptr<ULRThread>& wrapperKeptWith(Thread& thread) {
    static constexpr char key = 0;
    const auto place = thread.attachment(&key, [] { return std::make_shared<std::weak_ptr<ULRThread>>(); });
    return *static_cast<std::weak_ptr<ULRThread>*>(place.get());
}

/// A block that somebody waits for. It uses the caller's frame: it is over before the caller leaves, or never runs.
struct AwaitedBlock {
    Lock running;
    bool abandoned = false, ran = false;
    Semaphore released;
};

struct WakesCaller {  // when the posted job goes, whether it has run or was dropped with its thread
    explicit WakesCaller(std::shared_ptr<AwaitedBlock> call) : call(std::move(call)) {}
    ~WakesCaller() { call->released.signal(); }
    const std::shared_ptr<AwaitedBlock> call;
};

struct AbandonsBlock {
    AwaitedBlock& call;
    ~AbandonsBlock() {
        std::lock_guard guard(call.running);
        call.abandoned = true;
    }
};

}  // namespace

uint64_t ulr_currentThreadID() { return uint64_t(::gettid()); }

std::shared_ptr<ULRThread> ULRThread::wrapperOf(Thread& thread) {
    std::lock_guard guard(shared<ThreadLocks>().wrappers);
    if (auto known = wrapperKeptWith(thread).lock()) return known;
    const auto wrapper = make<ULRThread>();
    wrapper->becomeWrapperOf(thread);
    return wrapper;
}

void ULRThread::becomeWrapperOf(Thread& thread) {
    std::lock_guard guard(shared<ThreadLocks>().wrappers);
    thread_ = strong(&thread);
    wrapperKeptWith(thread) = weak(this);
}

std::string ULRThread::description() const { return format("<%@:%p name=%@>", isa(), this, thread_->name); }

void ULRThread::performBlock(Job block) { runLoop().perform(std::move(block)); }

bool ULRThread::performSynchronousBlock(const Job& block) {
    if (!isCurrentThread()) return performFromOtherThread(block) == Outcome::Ran;
    block();
    return true;
}

ULRThread::Outcome ULRThread::performFromOtherThread(const Job& block) {
    if (!ULRProcessIsRunning()) return Outcome::ThreadFinished;
    const Wait wait(*this);
    if (!wait.isAllowed) return Outcome::WouldDeadlock;
    const auto call = std::make_shared<AwaitedBlock>();
    {
        const AbandonsBlock abandons{*call};
        performBlock([wakes = std::make_shared<WakesCaller>(call), &block, &wait] {
            std::lock_guard guard(wakes->call->running);
            if (wakes->call->abandoned) return;
            block();
            wakes->call->ran = true;
            removeWaitingULRThread(*wait.caller);  // now: this thread's next block may call back before the caller is awake
        });
        call->released.wait();
    }
    return call->ran ? Outcome::Ran : Outcome::ThreadFinished;
}

// Who waits for whom

bool ULRThread::addWaitingULRThread(ULRThread& waiting, const std::shared_ptr<ULRThread>& target) {
    std::lock_guard guard(shared<ThreadLocks>().waits);
    if (const auto earlier = waiting.waitsFor_.lock()) {
        ULRLog(ULRLogLevel::Misuse, "%@ deadlock detected:\n\twait thread: %@\n\talready waiting for: %@\n\tnew target: %@", "ULRThread",
               waiting.thread_->name, earlier->thread_->name, target->thread_->name);
        return false;
    }
    for (auto link = target; link; link = link->waitsFor_.lock()) {
        if (link.get() != &waiting) continue;
        ULRLog(ULRLogLevel::Misuse, "%@ deadlock detected, target thread:\n\t%@\nalready waiting for:\n\t%@", "ULRThread",
               target->thread_->name, waiting.thread_->name);
        return false;
    }
    waiting.waitsFor_ = target;
    return true;
}

void ULRThread::removeWaitingULRThread(ULRThread& waiting) {
    std::lock_guard guard(shared<ThreadLocks>().waits);
    waiting.waitsFor_.reset();
}

ULRThread::Wait::~Wait() {
    if (isAllowed) removeWaitingULRThread(*caller);
}

}  // namespace dulm

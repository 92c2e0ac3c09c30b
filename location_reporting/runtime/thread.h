#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

uint64_t ulr_currentThreadID();  // the system's number for the calling thread

/// A thread as the location library sees it: something to keep, and to ask to run blocks, later or while the caller waits. A wait that
/// would close a circle of waiting threads is refused before it begins. A thread has one wrapper at a time, so pointers can be compared.
/// May be used on any thread; blocks run only while their thread turns its loop.
class ULRThread : public NSObject {
public:
    static std::shared_ptr<ULRThread> mainThread() { return wrapperOf(Thread::main()); }
    static std::shared_ptr<ULRThread> currentThread() { return wrapperOf(Thread::current()); }

    bool isMainThread() const { return thread_.get() == &Thread::main(); }
    bool isCurrentThread() const { return thread_.get() == &Thread::current(); }
    bool isFinished() const { return thread_->isFinished(); }
    RunLoop& runLoop() const { return thread_->loop(); }  // for timers
    std::string description() const override;

    /// Always later, in the order of posting; never, once the thread has finished.
    virtual void performBlock(Job block);
    /// At once on the thread itself. False when the block didn't run: waiting would have deadlocked, or the thread finished first.
    [[nodiscard]] virtual bool performSynchronousBlock(const Job& block);

    /// Notes that one thread is about to wait for the other. False, and a line in the log, when that wait would never end.
    [[nodiscard]] static bool addWaitingULRThread(ULRThread& waiting, const std::shared_ptr<ULRThread>& target);
    static void removeWaitingULRThread(ULRThread& waiting);

protected:
    ULRThread() = default;
    void becomeWrapperOf(Thread& thread);

    enum class Outcome { Ran, WouldDeadlock, ThreadFinished };
    Outcome performFromOtherThread(const Job& block);

    /// The calling thread's wait for another, noted for as long as this lives.
    struct Wait {
        explicit Wait(ULRThread& target) : isAllowed(addWaitingULRThread(*caller, strong(&target))) {}
        ~Wait();
        const std::shared_ptr<ULRThread> caller = currentThread();
        const bool isAllowed;
    };

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    static std::shared_ptr<ULRThread> wrapperOf(Thread& thread);

    std::shared_ptr<Thread> thread_;
    std::weak_ptr<ULRThread> waitsFor_;  // guarded by the one lock of all waits
};

}  // namespace dulm

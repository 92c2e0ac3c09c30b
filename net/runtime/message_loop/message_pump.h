#pragma once
#include <atomic>
#include <memory>

#include "net/runtime/time.h"
#include "platform/dispatch/run_loop.h"

namespace net {

/// Calls a message loop whenever there may be work, and sleeps in between. All but `WakeUp` belongs to one thread.
class MessagePump {
public:
    class Delegate {
    public:
        virtual ~Delegate() = default;
        virtual bool RunPendingWork() = 0;                 // at most one task; false when there was none
        virtual bool RunDelayedWork(TimeTicks& next) = 0;  // the same; and when the next is due, null for none
        virtual bool RunIdleWork() = 0;
    };

    virtual ~MessagePump() = default;
    virtual void Run(Delegate& delegate) = 0;  // until Quit
    virtual void Quit() = 0;                   // the innermost Run
    virtual void WakeUp() = 0;                 // from any thread: there is work
    virtual void WakeUpAt(TimeTicks time) = 0;
    /// Serves the delegate from now on whenever somebody else turns the thread's loop.
    virtual void AttachTo(Delegate& delegate) = 0;
};

/// On the platform's run loop of the thread that makes it. Others may use that loop, too, and turn it from inside a task:
/// between any two tasks it gives everything else on the loop a turn.
class RunLoopPump : public MessagePump {
public:
    RunLoopPump();
    ~RunLoopPump() override;
    void Run(Delegate& delegate) override;
    void Quit() override;
    void WakeUp() override;
    void WakeUpAt(TimeTicks time) override;
    void AttachTo(Delegate& delegate) override { SetDelegate(&delegate); }

private:
    /// What jobs on the run loop hold, since they can outlive the pump.
    struct Core : dulm::NSObject {
        std::atomic<bool> signalled = false;
        RunLoopPump* pump = nullptr;  // for the loop's thread
    };
    void SetDelegate(Delegate* delegate);
    void OnWork();
    void OnIdle();

    const std::shared_ptr<dulm::Thread> thread_;
    const std::shared_ptr<Core> core_;
    Delegate* delegate_ = nullptr;
    bool* quit_ = nullptr;  // of the innermost run
    std::shared_ptr<dulm::Timer> timer_;
    dulm::Duration timer_fires_at_{};
};

}  // namespace net

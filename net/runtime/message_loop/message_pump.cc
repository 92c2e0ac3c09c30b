#include "net/runtime/message_loop/message_pump.h"

#include <algorithm>
#include <utility>

#include "platform/dispatch/process.h"

namespace net {

RunLoopPump::RunLoopPump() : thread_(dulm::strong(&dulm::Thread::current())), core_(dulm::make<Core>()) {
    core_->pump = this;
    thread_->loop().observe(dulm::RunLoop::BeforeWaiting, core_.get(), [this] { OnIdle(); });
}

RunLoopPump::~RunLoopPump() {
    core_->pump = nullptr;
    if (timer_) timer_->invalidate();
}

void RunLoopPump::SetDelegate(Delegate* delegate) {
    delegate_ = delegate;
    if (delegate) WakeUp();  // for work that came while nobody was there to do it
}

void RunLoopPump::Run(Delegate& delegate) {
    bool quit = false;
    struct Restore {
        RunLoopPump& pump;
        Delegate* const delegate;
        bool* const quit;
        ~Restore() {
            pump.SetDelegate(delegate);
            pump.quit_ = quit;
        }
    } restore{*this, delegate_, std::exchange(quit_, &quit)};
    SetDelegate(&delegate);
    // Asked between the loop's jobs: so a run that somebody else has nested in this one ends first.
    thread_->loop().run(dulm::never, [&] { return quit; });
}

void RunLoopPump::Quit() {
    if (quit_) *quit_ = true;
}

void RunLoopPump::WakeUp() {
    if (core_->signalled.exchange(true)) return;
    thread_->loop().perform([core = core_] {
        core->signalled = false;
        if (core->pump) core->pump->OnWork();
    });
}

void RunLoopPump::WakeUpAt(TimeTicks time) {
    // The platform's timers stand still while the device sleeps and ticks don't: so it is the timer's own time that counts.
    const dulm::Duration delay = std::max((time - TimeTicks::Now()).ForPlatform(), dulm::Duration());
    const dulm::Duration now = dulm::Process::current().engine.now();
    const dulm::Duration fires_at = delay >= dulm::never - now ? dulm::never : now + delay;
    if (timer_ && timer_fires_at_ <= fires_at) return;  // waking too early does no harm
    if (timer_) timer_->invalidate();
    timer_fires_at_ = fires_at;
    timer_ = thread_->loop().after(
        delay,
        [core = core_] {
            if (!core->pump) return;
            core->pump->timer_ = nullptr;
            core->pump->WakeUp();
        },
        {}, dulm::LoopMode::Common);
}

void RunLoopPump::OnWork() {
    if (!delegate_) return;
    bool more = delegate_->RunPendingWork();
    TimeTicks next;
    more |= delegate_->RunDelayedWork(next);
    if (!more && !next.IsNull()) {
        if (next <= TimeTicks::Now())
            more = true;
        else
            WakeUpAt(next);
    }
    if (more) WakeUp();
}

void RunLoopPump::OnIdle() {
    if (delegate_ && delegate_->RunIdleWork()) WakeUp();  // and be idle again after that
}

}  // namespace net

/*
 * Turns the platform's events on a descriptor into calls to a watcher on the thread that started
 * the watch. An event passes from `OnEvent` through the loop to `Tell`, which sets the next watch
 * if the mode still asks for it. The lock guards the two platform watches and `events_under_way`;
 * mode and watcher belong to the loop's thread alone.
 */
#include "base/message_loop/descriptor_watch.h"

#include "base/threading/lock.h"
#include "platform/dispatch/process.h"

namespace net {

/// The platform tells of events on any thread, and again as long as they last. So each event takes its watch back, goes to the
/// loop's thread, and there the next one is set.
struct DescriptorWatch::State : std::enable_shared_from_this<State> {
    const std::shared_ptr<dulm::Thread> thread = dulm::strong(&dulm::Thread::current());
    int descriptor = -1, mode = 0;
    bool persistent = false;
    Watcher* watcher = nullptr;

    Lock lock;
    std::shared_ptr<dulm::DescriptorWatch> readable, writable;
    int events_under_way = 0;

    void Set(Mode kind) {
        auto event = [self = weak_from_this(), kind] {
            if (const auto state = self.lock()) state->OnEvent(kind);
        };
        AutoLock guard(lock);
        auto& watch = kind == kRead ? readable : writable;
        // While an event is on its way, `Tell` will set the watch itself; a second one now would
        // report the same event twice.
        if (watch || (events_under_way & kind)) return;
        const auto& queue = dulm::Process::current().global;
        watch = kind == kRead ? queue->whenReadable(descriptor, event) : queue->whenWritable(descriptor, event);
    }

    void OnEvent(Mode kind) {  // on any thread
        if (!TakeBack(kind, kind)) return;
        thread->loop().perform([self = weak_from_this(), kind] {
            if (const auto state = self.lock()) state->Tell(kind);
        });
    }

    bool TakeBack(Mode kind, int event = 0) {
        AutoLock guard(lock);
        const auto watch = std::exchange(kind == kRead ? readable : writable, nullptr);
        if (!watch) return false;
        watch->invalidate();
        // Marked under the lock that takes the watch, so that no `Set` gets in between.
        events_under_way |= event;
        return true;
    }

    void Tell(Mode kind) {
        {
            AutoLock guard(lock);
            events_under_way &= ~kind;
        }
        if (!(mode & kind)) return;  // ended meanwhile
        // Cleared before the call, so that the watcher can start again from within it.
        if (!persistent) mode &= ~kind;
        if (kind == kRead)
            watcher->OnReadable(descriptor);
        else
            watcher->OnWritable(descriptor);
        if (mode & kind) Set(kind);
    }
};

bool DescriptorWatch::Start(int descriptor, bool persistent, int mode, Watcher* watcher) {
    // A one-shot watch keeps its descriptor after its event too; only `StopWatching` frees it for
    // another.
    if (state_ && (state_->descriptor != descriptor || state_->persistent != persistent)) return false;
    if (!state_) state_ = std::make_shared<State>();
    state_->descriptor = descriptor;
    state_->persistent = persistent;
    state_->watcher = watcher;
    // Modes add up: reading (1), then writing (2), gives 3.
    state_->mode |= mode;
    for (Mode kind : {kRead, kWrite})
        if (mode & kind) state_->Set(kind);
    return true;
}

void DescriptorWatch::StopWatching() {
    if (!state_) return;
    state_->mode = 0;
    for (Mode kind : {kRead, kWrite}) state_->TakeBack(kind);
    state_ = nullptr;
}

}  // namespace net

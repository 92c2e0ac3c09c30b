#pragma once
#include <map>
#include <memory>
#include <utility>

#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/observer_list.h"
#include "net/runtime/threading/lock.h"
#include "net/runtime/threading/thread_names.h"

namespace net {

/// Observers on several threads: each is told on the thread where it was added, by a task. Threads without a message loop can't
/// observe. Kept in a shared pointer.
template <class Observer>
class ThreadSafeObserverList : public std::enable_shared_from_this<ThreadSafeObserverList<Observer>> {
public:
    using Notify = typename ObserverList<Observer>::Notify;
    explicit ThreadSafeObserverList(Notify notify = ObserverList<Observer>::kAll) : notify_(notify) {}

    void AddObserver(Observer* observer) {
        if (!MessageLoop::ForCurrentThread()) return;
        ContextRef context;
        {
            AutoLock guard(lock_);
            ContextRef& mine = contexts_[CurrentThreadId()];
            if (!mine) mine = std::make_shared<Context>(GetCurrentThreadTaskRunner(), notify_);
            context = mine;
        }
        context->observers.AddObserver(observer);
    }

    void RemoveObserver(Observer* observer) {
        const ContextRef context = Mine();
        if (!context) return;
        context->observers.RemoveObserver(observer);
        if (context->observers.empty()) Forget(context);
    }

    /// `observers->Notify(&Observer::OnChange, change);` Returns before anybody is told.
    template <class... Parameters, class... Arguments>
    void NotifyObservers(void (Observer::*method)(Parameters...), Arguments... arguments) {
        AutoLock guard(lock_);
        for (auto& [thread, context] : contexts_) {
            // Holding the context, the task can't take a later one for it.
            context->runner->PostTask([self = this->shared_from_this(), context = context, method, arguments...] {
                if (self->Mine() != context) return;  // all who were there have gone
                context->observers.ForEach([&](Observer& observer) { (observer.*method)(arguments...); });
                if (context->observers.empty()) self->Forget(context);
            });
        }
    }

private:
    struct Context {  // of one thread
        Context(std::shared_ptr<ThreadTaskRunner> r, Notify notify) : runner(std::move(r)), observers(notify) {}
        const std::shared_ptr<ThreadTaskRunner> runner;
        ObserverList<Observer> observers;  // for its thread only
    };
    using ContextRef = std::shared_ptr<Context>;

    ContextRef Mine() {
        AutoLock guard(lock_);
        const auto found = contexts_.find(CurrentThreadId());
        return found == contexts_.end() ? nullptr : found->second;
    }
    void Forget(const ContextRef& context) {
        AutoLock guard(lock_);
        const auto found = contexts_.find(CurrentThreadId());
        if (found != contexts_.end() && found->second == context) contexts_.erase(found);
    }

    const Notify notify_;
    Lock lock_;
    std::map<uint32_t, ContextRef> contexts_;  // by thread
};

}  // namespace net

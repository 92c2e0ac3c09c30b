/*
 * Turns a loop queue on its own thread. Jobs from any thread land in the queue's items_; run()
 * takes the first that the present mode allows and gives it to Queue::perform(), or else waits in
 * the kernel through loopWaiter_, which enqueue() and stop() clear and wake. Runs may nest, each
 * restoring the outer mode. A Thread owns one loop, and when a launched body is over the loop is
 * closed and its remaining jobs are released.
 */
#include "platform/dispatch/run_loop.h"

#include <pthread.h>

#include "platform/dispatch/context.h"

namespace dulm {

RunLoop& RunLoop::current() { return Thread::current().loop(); }

void RunLoop::perform(Job job, LoopMode mode) { queue_->post(std::move(job), mode); }

std::shared_ptr<Timer> RunLoop::after(Duration delay, Job job, Duration every, LoopMode mode) {
    return queue_->timer(delay, std::move(job), every, mode, nullptr);
}

void RunLoop::performAfterDelay(const std::shared_ptr<NSObject>& target, const void* selector, Duration delay, Job job) {
    auto request = std::make_shared<Request>(Request{target.get(), selector, nullptr});
    // Held until request->timer is set, since the timer's job takes the same lock and could
    // otherwise run first. The job knows its request only weakly: request, timer and block would
    // else keep each other alive.
    std::lock_guard guard(requestsLock_);
    requests_.push_back(request);
    request->timer = after(delay, [this, weak = std::weak_ptr(request), target, job = std::move(job)] {
        {
            std::lock_guard inner(requestsLock_);
            // Whoever removes the request decides its fate. After a cancel it is not in the list
            // any more, so nothing is erased and the job is not run.
            if (!std::erase(requests_, weak.lock())) return;  // taken back just now
        }
        job();
    });
}

void RunLoop::cancelPerformRequests(const NSObject* target, const void* selector) {
    std::vector<std::shared_ptr<Request>> cancelled;
    {
        std::lock_guard guard(requestsLock_);
        std::erase_if(requests_, [&](auto& one) {
            const bool theirs = one->target == target && (!selector || one->selector == selector);
            if (theirs) cancelled.push_back(one);
            return theirs;
        });
    }
    // Done without the lock, because invalidating destroys the block and with it perhaps the
    // target, whose destructor may well call in here again.
    for (auto& one : cancelled) one->timer->invalidate();
}

void RunLoop::observe(Activity activity, NSObject* owner, Job job) { observers_.push_back({activity, strong(owner), std::move(job)}); }

void RunLoop::tell(Activity activity) {
    if (observers_.empty()) return;
    std::erase_if(observers_, [](auto& one) { return one.owner.expired(); });
    // A copy, since a job may add observers or turn the loop again while this walks the list. New
    // ones are told from the next activity on.
    const auto told = observers_;
    for (auto& one : told)
        if (auto alive = one.activity == activity ? one.owner.lock() : nullptr) one.job();
}

/// The first job that may run in the present mode.
Queue::ItemRef RunLoop::take() {
    auto& items = queue_->items_;
    const LoopMode now = mode();
    // Jobs that may not run now keep their places. With a default job ahead of a common one,
    // tracking takes the common one and leaves the other at the front.
    auto first = std::find_if(items.begin(), items.end(), [&](auto& item) { return item->mode == LoopMode::Common || item->mode == now; });
    if (first == items.end()) return nullptr;
    Queue::ItemRef item = std::move(*first);
    items.erase(first);
    return item;
}

bool RunLoop::run(Duration atMost, const std::function<bool()>& until, LoopMode mode) {
    Process& process = Process::current();
    if (&current() != this) fail("a loop is turned by its own thread");
    const Duration now = process.engine.now();
    const Duration deadline = atMost >= never - now ? never : now + atMost;
    struct Mode {
        RunLoop& loop;
        const LoopMode outer;
        ~Mode() { loop.mode_ = outer; }
    } restore{*this, std::exchange(mode_, mode)};

    tell(Entry);
    bool toldWaiting = false, inTime = true;
    while (inTime) {
        if (until) {  // it reads what others change
            observesOthers(process.engine);
            if (until()) break;
            publishesToOthers(process.engine);
        }
        Queue::ItemRef item;
        {
            Kernel kernel(process.engine);
            // Reading the flag clears it, so one stop() ends one run. If no run is active, the
            // next one ends before its first job.
            if (std::exchange(stopped_, false)) break;
            item = take();
            // With observers, the first empty look only leads to BeforeWaiting, told outside the
            // kernel. The loop then looks again, as an observer may have posted a job, and only
            // then sleeps.
            if (!item && (toldWaiting || observers_.empty())) {
                Waiter waiter{.outlastsTimers = true};
                queue_->loopWaiter_ = &waiter;
                struct Gone {
                    Queue& queue;
                    ~Gone() { queue.loopWaiter_ = nullptr; }
                } gone{*queue_};
                // When time runs out, one last look catches a job that came at the deadline. After
                // a wake the item is still null, and the next round takes it.
                if (!process.wait(waiter, deadline) && !(item = take())) inTime = false;
            }
        }
        if (item) {
            if (std::exchange(toldWaiting, false)) tell(AfterWaiting);
            queue_->perform(std::move(item));
            inTime = process.engine.now() <= deadline;
        } else if (!toldWaiting && !observers_.empty()) {
            toldWaiting = true;
            tell(BeforeWaiting);
        }
    }
    tell(Exit);
    return inTime;
}

void RunLoop::stop() {
    Kernel kernel(queue_->process_.engine);
    stopped_ = true;
    if (queue_->loopWaiter_) kernel.engine.wake(*std::exchange(queue_->loopWaiter_, nullptr));
}

// Threads

Thread::Thread(std::string n, Process& process, QueueRef loop)
    : name(std::move(n)), loop_(loop ? std::move(loop) : make<Queue>(Queue::Loop, name, process)) {}

Thread& Thread::current() {
    if (!context.thread) {
        Process& process = Process::current();
        *context.made = make<Thread>("", process);
        context.thread = context.made->get();
    }
    return *context.thread;
}

Thread& Thread::main() { return *Process::current().mainThread_; }

std::shared_ptr<Thread> Thread::launch(std::string name, Job body) {
    Process& process = Process::current();
    auto thread = make<Thread>(std::move(name), process);
    publishes(thread.get());
    Kernel kernel(process.engine);
    if (process.ending_) return thread;  // nobody would wait for it any more
    process.start(thread.get(), [thread, body = std::move(body)]() mutable {
        // The thread is a pooled one, so its old name is kept and put back. Linux allows 16 bytes
        // with the final zero, hence the cut to 15 characters.
        char outer[16] = "";
        pthread_getname_np(pthread_self(), outer, sizeof outer);
        pthread_setname_np(pthread_self(), thread->name.substr(0, 15).c_str());
        struct Leave {
            const char* name;
            Queue& loop;
            ~Leave() {
                loop.dropItems();
                pthread_setname_np(pthread_self(), name);
            }
        } leave{outer, *thread->loop_.queue_};
        context.thread = thread.get();
        body();
        // What the body held dies while this thread's loop is still open; `leave` closes it
        // afterwards.
        body = nullptr;
    });
    return thread;
}

}  // namespace dulm

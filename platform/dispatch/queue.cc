/*
 * Carries a job from whoever posts it to the thread that runs it. A queue with a target only
 * forwards; the others keep items in items_ and count their threads in workers_, both changed
 * under the kernel. A serial queue has one owner at a time, either a pooled thread in drain() or a
 * caller in sync(), who passes it on or gives it up. A loop's items wait for the thread that turns
 * it. Timers and descriptor watches prepare an item beforehand, and the engine's callback merely
 * enqueues it, so their blocks run and die outside the kernel.
 */
#include "platform/dispatch/queue.h"

#include <system_error>

#include "platform/dispatch/context.h"

namespace dulm {

constexpr Duration patienceWithSystem = 100ms;  // that gives no more threads
constexpr Duration pastTheDate = 1ms;           // a date has fewer digits than the timers' clock, and nobody wants to be early
static std::atomic<uint64_t> queuesMade{0};

Queue::Queue(Kind kind, std::string l, Process& process, QueueRef target)
    : label(std::move(l)),
      kind_(kind),
      process_(process),
      target_(target && target->isConcurrent() ? nullptr : std::move(target)),  // that one gives threads, as we get them anyway
      id_(++queuesMade) {}

QueueRef Queue::serial(std::string label, QueueRef target) {
    return make<Queue>(Serial, std::move(label), Process::current(), std::move(target));
}

QueueRef Queue::current() {
    if (context.queue) return strong(context.queue);
    Process& process = Process::current();
    return process.isMainThread() ? process.main : process.global;
}

bool Queue::isCurrent() const {
    // Outside any job only the main queue can be current, and only on the main thread. Inside a
    // job the whole chain of targets counts: when A targets B, a job of A is on both, so sync()
    // refuses B from there.
    if (!context.queue) return kind_ == Loop && context.process == &process_ && this == process_.main.get() && process_.isMainThread();
    for (auto* queue = context.queue; queue; queue = queue->target_.get())
        if (queue == this) return true;
    return false;
}

std::shared_ptr<void> Queue::specific(const void* key) {
    const QueueRef running = current();
    for (auto* queue = running.get(); queue; queue = queue->target_.get())
        if (auto value = queue->attachment(key)) return value;
    return nullptr;
}

void Queue::async(Job job) { post(std::move(job), LoopMode::Common); }

void Queue::post(Job job, LoopMode mode) {
    if (target_) {
        // Inside makes this queue the current one, not the target. The job is emptied within that
        // scope, so what it holds dies here too. The mode is not passed on: the target gets a
        // common job.
        return target_->async([self = strong(this), job = std::move(job)]() mutable {
            Inside inside(&self->process_, self.get());
            job();
            job = nullptr;
        });
    }
    auto item = std::make_shared<Item>(Item{std::move(job), mode});
    publishes(item.get());
    {
        Kernel kernel(process_.engine);
        // Once the process is ending or the loop is closed, nothing more is queued. While
        // takesLastJobs_ is set, the process's own threads may still leave last jobs, though not
        // for loops other than the main one. A refused item stays in the local variable and dies
        // after the kernel is released.
        if (!process_.ending_ && !closed_)
            enqueue(std::move(item));
        else if (process_.takesLastJobs_ && (kind_ != Loop || this == process_.main.get()) && context.process == &process_)
            process_.lastJobs_.push_back([self = strong(this), item = std::move(item)]() mutable { self->perform(std::move(item), true); });
    }
    process_.engine.maySwitch();
}

void Queue::enqueue(ItemRef item) {
    if (closed_) return process_.takenBack_.push_back([item = std::move(item)] {});  // a timer's: nothing may die in the kernel
    ++process_.unfinishedJobs_;
    const void* published = item.get();
    // Below the limit each job brings its own worker. At 64 workers it falls through to items_,
    // where the next worker to finish picks it up.
    if (kind_ == Concurrent && workers_ < mostSideBySide) {
        ++workers_;
        // The lambda shares this holder, so the item can be taken back from it when no thread can
        // be started. It is then queued, and handOn() uses the worker that is counted already.
        const auto first = std::make_shared<ItemRef>(std::move(item));
        try {
            return process_.start(published, [self = strong(this), first] { self->drain(std::move(*first)); });
        } catch (const std::system_error&) {
            items_.push_back(std::move(*first));
            return handOn();
        }
    }
    items_.push_back(std::move(item));
    if (kind_ == Loop) {
        // The pointer is cleared with the wake, so a second job that arrives before the loop's
        // thread has run does not wake the same waiter again.
        if (loopWaiter_) process_.engine.wake(*std::exchange(loopWaiter_, nullptr));
    } else if (workers_ == 0) {
        ++workers_;
        handOn();
    }
}

void Queue::perform(ItemRef item, bool evenAtTheEnd) {
    observes(item.get());
    observesRun(process_.engine);
    if (kind_ == Serial) observes(this);
    process_.engine.countJob(label);
    {
        Inside inside(&process_, kind_ == Loop && this != process_.main.get() ? nullptr : this);
        try {
            // At the end the job is skipped, but the steps below still release it and count it
            // off.
            if (!process_.ending_ || evenAtTheEnd) item->job();
        } catch (const std::exception& exception) {
            complain(std::string("An exception left a job of the queue \"") + label + "\" and was dropped: " + exception.what());
        }
        Releasing releasing;
        item.reset();  // what the job held dies here: on this queue, before the next job
    }
    if (kind_ == Serial) publishes(this);
    publishesToRun(process_.engine);
    publishes(&process_.after_);
    Unseen unseen;
    --process_.unfinishedJobs_;
}

void Queue::drain(ItemRef first) {  // on a pooled thread, one of the queue's workers
    // A worker goes on until it finds the queue empty. It gives up its count under the same kernel
    // hold as that check, so a later enqueue() sees workers_ at 0 and starts another; no item is
    // left without a worker.
    for (ItemRef item = std::move(first);;) {
        if (!item) {
            Kernel kernel(process_.engine);
            if (items_.empty()) {
                --workers_;
                return;
            }
            item = std::move(items_.front());
            items_.pop_front();
            // workers_ stays as it is: the count passes to the woken thread, which hands the queue
            // on when its job is over.
            if (item->waiter) return kernel.engine.wake(*item->waiter);  // a thread in sync() owns it now
        }
        try {
            perform(std::exchange(item, nullptr));
        } catch (const Ended&) {}  // the jobs after it are released, not run
        process_.engine.maySwitch();
    }
}

/// Whoever owns the queue leaves it to the next.
void Queue::handOn() {
    // The caller must hold a worker's count. It is either given up here or passed to the new
    // thread, which starts without an item and takes the front one itself.
    if (items_.empty()) {
        --workers_;
        return;
    }
    const Item& next = *items_.front();
    try {
        process_.start(next.waiter ? static_cast<const void*>(this) : &next, [self = strong(this)] { self->drain(); });
    } catch (const std::system_error&) {
        if (process_.ending_) return;
        // The worker stays counted until the retry, so enqueue() starts no second one in the
        // meantime and the jobs keep their order.
        process_.engine.setAlarm(
            process_.engine.now() + patienceWithSystem, &process_, [self = strong(this)] { self->handOn(); }, nullptr);
    }
}

/// Releases the jobs of a loop that nobody will turn again, and from now on those that are posted to it.
void Queue::dropItems() {
    Releasing releasing;
    std::deque<ItemRef> dropped;
    {
        Kernel kernel(process_.engine);
        closed_ = true;
        // Swapping under the kernel and letting go after it keeps the jobs' destructors out of the
        // kernel. They die before `releasing` does, as it was declared first.
        dropped.swap(items_);
        process_.unfinishedJobs_ -= int64_t(dropped.size());
    }
    for (auto& item : dropped) observes(item.get());
}

/// One direction of waiting between two queues, for ever: the reverse is a deadlock that has not happened yet.
void Queue::rememberWait() {
    Queue* from = context.queue ? context.queue : process_.isMainThread() ? process_.main.get() : nullptr;
    if (!from || from->kind_ == Concurrent || kind_ == Concurrent) return;
    Kernel kernel(process_.engine);
    // When a job of A syncs onto B, B notes A's id. If a job of B later syncs onto A, A's id is
    // found in B's set and the program ends, whether or not the two waits would ever have met. Ids
    // are compared, not addresses, since a new queue may get the address of a dead one.
    if (from->waitedFor_.count(id_)) fail(from->label + " waits for " + label + ", and " + label + " has waited for " + from->label);
    waitedFor_.insert(from->id_);
}

void Queue::waitForTurn() {
    Waiter waiter;
    const auto item = std::make_shared<Item>(Item{.waiter = &waiter});
    items_.push_back(item);
    if (!mayThrowEnded()) {  // at the end, too, whoever has the queue hands it on
        process_.engine.wait(waiter, never);
        return;
    }
    try {
        Process::current().wait(waiter, never);
    } catch (const Ended&) {
        // If the item is gone, drain() has already given this thread the queue. It must hand it on
        // before it leaves, or workers_ would stay at 1 and no later job would run.
        if (!std::erase(items_, item)) handOn();  // it was this thread's turn already
        throw;
    }
}

void Queue::sync(const Job& job) {
    if (isCurrent()) fail("sync onto the queue it runs on: " + label);
    rememberWait();
    if (target_) {
        return target_->sync([&] {
            Inside inside(&process_, this);
            job();
        });
    }
    if (kind_ == Loop) return syncOnLoop(job);
    if (kind_ == Serial) {
        Kernel kernel(process_.engine);
        while (process_.runLastJob()) {}
        // An idle serial queue is taken over by the caller, who runs the job on its own thread
        // without a pooled one. Otherwise the caller queues up behind the jobs already there.
        if (workers_ == 0)
            ++workers_;
        else
            waitForTurn();
    }
    struct Release {
        Queue* queue;
        // As a destructor this also runs when the job throws, and only after Inside has ended. A
        // concurrent queue has nothing to hand on, since sync() took no worker for it.
        ~Release() {
            if (queue->kind_ != Serial) return;
            publishes(queue);
            Kernel kernel(queue->process_.engine);
            queue->handOn();
        }
    } release{this};
    Inside inside(&process_, this);
    if (kind_ == Serial) observes(this);
    job();
}

void Queue::syncOnLoop(const Job& job) {
    struct Call {
        Lock running;
        bool abandoned = false;
        Semaphore done;
        std::exception_ptr thrown;
    };
    auto call = std::make_shared<Call>();
    async([call, &job] {
        struct Done {
            Semaphore& done;
            ~Done() { done.signal(); }
        } signal{call->done};
        // Held for the whole job, so a caller that stops waiting early is kept in ~Abandon until
        // the job is over. It is released before `signal` fires, because it was declared later.
        std::lock_guard guard(call->running);
        if (call->abandoned) return;
        try {
            job();
        } catch (const std::exception&) { call->thrown = std::current_exception(); }
    });
    {
        struct Abandon {  // the job uses the caller's frame: it is over before this returns, or never runs
            Call& call;
            ~Abandon() {
                std::lock_guard guard(call.running);
                call.abandoned = true;
            }
        } abandon{*call};
        call->done.wait();
    }
    // The exception is moved out of the shared call, so the loop's reference to that call no
    // longer holds it.
    if (auto thrown = std::exchange(call->thrown, nullptr)) std::rethrow_exception(thrown);
}

// Timers

std::shared_ptr<Timer> Queue::after(Duration delay, Job job, Duration every) {
    return timer(delay, std::move(job), every, LoopMode::Common, nullptr);
}

std::shared_ptr<Timer> Queue::afterInOrder(Duration delay, Job job) { return timer(delay, std::move(job), {}, LoopMode::Common, this); }

std::shared_ptr<Timer> Queue::at(Date date, Job job) {
    const Duration delay = durationFromSeconds(date - process_.engine.wallClock());
    // The delay is capped first so that the added millisecond can't pass `never`. A date 5 s ahead
    // gives 5.001 s; one beyond the range gives exactly `never`.
    return timer(std::min(delay, never - pastTheDate) + pastTheDate, std::move(job), {}, LoopMode::Common, &Engine::forDates);
}

std::shared_ptr<Timer> Queue::timer(Duration delay, Job job, Duration every, LoopMode mode, const void* line) {
    auto timer = make<Timer>();
    timer->queue_ = strong(this);
    timer->mode_ = mode;
    timer->every_ = every;
    // Without a line of its own, a timer whose delay is zero or negative gets the queue as its
    // line, which keeps such timers in order. A delay of 50 ms leaves the line null.
    timer->line_ = line || delay > Duration(0) ? line : this;
    timer->block_ = std::make_shared<Job>(std::move(job));
    const Duration now = process_.engine.now();
    // Compared by subtraction because now + delay could overflow. A timer at `never` gets no
    // alarm, yet stays valid until it is invalidated.
    timer->arm(delay >= never - now ? never : now + std::max(delay, Duration(0)));
    return timer;
}

void Timer::arm(Duration at) {
    next_ = at;
    if (at == never) return;
    // The alarm may only enqueue, so a queue with a target takes the job over on its own turn.
    Queue& posts = queue_->target_ ? *queue_->process_.global : *queue_;
    auto item = std::make_shared<Queue::Item>();
    item->mode = mode_;
    item->job = queue_->target_ ? Job([self = strong(this)] { self->queue_->async([self] { self->fire(); }); })
                                : [self = strong(this)] { self->fire(); };
    publishes(item.get());
    publishes(this);
    Kernel kernel(queue_->process_.engine);
    // Checked under the same kernel that invalidate() takes, so a repeating timer that its own
    // block invalidates is not armed again. The item's job holds the timer, which is why `ring`
    // can do with a bare `this`.
    if (queue_->process_.ending_ || !block_) return;
    auto ring = [this, &posts, item = std::move(item)]() mutable {
        alarm_.reset();
        posts.enqueue(std::move(item));
    };
    alarm_ = kernel.engine.setAlarm(at, &queue_->process_, std::move(ring), line_);
}

void Timer::fire() {
    std::shared_ptr<Job> block;
    {
        Kernel kernel(queue_->process_.engine);
        // A single timer gives its block away and is invalid from here on, even while the block
        // runs. A repeating one shares it, so invalidate() from within can't destroy the running
        // block.
        block = every_.count() ? block_ : std::move(block_);
    }
    if (!block) return;
    try {
        (*block)();
    } catch (const std::exception&) {
        repeat();
        throw;
    }
    repeat();
}

void Timer::repeat() {
    if (!every_.count()) return;
    const Duration now = queue_->process_.engine.now();
    next_ += every_;
    // Keeps to the original grid and always lands after now. With every = 10, next_ = 100 and now
    // = 137, next_ becomes 110, then 110 + 10 * (27 / 10 + 1) = 140.
    if (next_ <= now) next_ += every_ * ((now - next_) / every_ + 1);  // what was missed is not made up for
    arm(next_);
}

void Timer::invalidate() {
    std::shared_ptr<Job> block;
    Job alarm;  // both die outside the kernel
    {
        Kernel kernel(queue_->process_.engine);
        block.swap(block_);
        // An alarm that has rung already is no longer here to cancel. Its item still runs, but
        // fire() then finds no block.
        if (alarm_) alarm = kernel.engine.cancelAlarm(*std::exchange(alarm_, std::nullopt));
    }
    if (alarm) observes(this);  // whoever armed it has made what dies here
}

bool Timer::isValid() const {
    Kernel kernel(queue_->process_.engine);
    return block_ != nullptr;
}

// Descriptors

std::shared_ptr<DescriptorWatch> Queue::watch(int descriptor, bool forWriting, Job job) {
    if (target_) fail("a descriptor is watched on a queue without target: " + label);
    auto watch = make<DescriptorWatch>();
    watch->queue_ = strong(this);
    watch->descriptor_ = descriptor;
    watch->forWriting_ = forWriting;
    watch->block_ = std::make_shared<Job>(std::move(job));
    watch->arm();
    return watch;
}

void DescriptorWatch::arm() {
    auto item = std::make_shared<Queue::Item>();
    item->job = [self = strong(this)] { self->fire(); };
    publishes(item.get());
    publishes(this);
    {
        Kernel kernel(queue_->process_.engine);
        if (queue_->process_.ending_ || !block_) return;
        watch_ = kernel.engine.watch(descriptor_, forWriting_, &queue_->process_, [this, item = std::move(item)]() mutable {
            // Each watch reports once, and fire() arms the next only after the block has run. A
            // descriptor that stays ready therefore never has two runs queued.
            watch_ = 0;
            queue_->enqueue(std::move(item));
        });
        if (watch_) return;
        error_ = errno;
    }
    complain("The descriptor " + std::to_string(descriptor_) + " can't be watched: " + std::generic_category().message(error_));
    invalidate();
}

void DescriptorWatch::fire() {
    std::shared_ptr<Job> block;
    {
        Kernel kernel(queue_->process_.engine);
        block = block_;
    }
    if (!block) return;
    try {
        (*block)();
    } catch (const std::exception&) {
        arm();
        throw;
    }
    arm();
}

void DescriptorWatch::invalidate() {
    std::shared_ptr<Job> block;
    Job watch;  // both die outside the kernel
    {
        Kernel kernel(queue_->process_.engine);
        block.swap(block_);
        if (watch_) watch = kernel.engine.unwatch(std::exchange(watch_, 0));
    }
    if (watch) observes(this);  // whoever armed it has made what dies here
}

// Groups

void Group::enter() {
    std::lock_guard guard(lock_);
    ++inside_;
}

void Group::leave() {
    std::vector<std::pair<QueueRef, Job>> notified;
    {
        std::lock_guard guard(lock_);
        if (inside_ == 0) fail("a group is left more often than entered");
        if (--inside_) return;
        notified.swap(notified_);
        empty_.wakeAll();
    }
    // Posted after the lock is released, and from a list already swapped out, so each notification
    // goes out once.
    for (auto& [queue, job] : notified) queue->async(std::move(job));
}

void Group::async(const QueueRef& queue, Job job) {
    // Entered before posting, so a wait() right after this call already counts the job. The group
    // is left when the job returns or throws, which is before the job's captures are released.
    enter();
    queue->async([self = strong(this), job = std::move(job)] {
        struct Leave {
            Group& group;
            ~Leave() { group.leave(); }
        } leave{*self};
        job();
    });
}

bool Group::wait(Duration atMost) {
    std::lock_guard guard(lock_);
    return empty_.wait(lock_, atMost, [&] { return inside_ == 0; });
}

void Group::notify(const QueueRef& queue, Job job) {
    {
        std::lock_guard guard(lock_);
        if (inside_) return void(notified_.emplace_back(queue, std::move(job)));
    }
    queue->async(std::move(job));
}

}  // namespace dulm

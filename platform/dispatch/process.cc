/*
 * Carries a process from its first thread to the release of what it owns. The thread-local context
 * tells which process a thread works for; start() sets it on a pooled thread and counts that
 * thread in running_. A wait made through wait() is listed, so that stop() can wake it and Ended
 * can unwind the thread. The destructor stops the process, waits until running_ is 0, then
 * releases timers, held objects and single instances on its own thread.
 */
#include "platform/dispatch/process.h"

#include "platform/dispatch/context.h"

namespace dulm {

constexpr Duration longestWaitAtTheEnd = 1s;
constexpr Duration lookForQuietEvery = 1ms;

thread_local Context context;

const void* Process::threadIdentity() {
    static thread_local char here;
    return &here;
}

Process* Process::currentOrNull() { return context.process; }

Process& Process::current() {
    if (!context.process) fail("a thread that belongs to no process: nobody starts bare threads");
    return *context.process;
}

bool Process::isMainThread() const { return context.thread == mainThread_.get(); }

Date Date::now() {
    if (context.process) return context.process->engine.wallClock();
    return since1970(std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count());
}

Process::Process(Engine& e, std::string n, Launched) : engine(e), name(std::move(n)) {
    main = make<Queue>(Queue::Loop, "main", *this);
    global = make<Queue>(Queue::Concurrent, "global", *this);
    background = make<Queue>(Queue::Concurrent, "background", *this);
    mainThread_ = make<Thread>("main", *this, main);
}

Process::Process(Engine& e, std::string n) : Process(e, std::move(n), Launched()) {
    if (context.process) fail("this thread is already the main thread of " + context.process->name);
    context = {this, nullptr, mainThread_.get(), nullptr};
}

std::unique_ptr<Process> Process::launch(Engine& engine, std::string name, Job onMainThread) {
    std::unique_ptr<Process> process(new Process(engine, std::move(name), Launched()));
    process->main->async(std::move(onMainThread));
    publishes(process.get());
    Kernel kernel(engine);
    process->start(process.get(), [p = process.get()] {
        context.thread = p->mainThread_.get();
        p->run(never);
    });
    return process;
}

void Process::start(const void* publishedAs, Job body) {
    engine.start([this, publishedAs, body = std::move(body)]() mutable {
        observes(publishedAs);
        std::shared_ptr<Thread> thread;
        const Context outer = std::exchange(context, {this, nullptr, nullptr, &thread});
        try {
            body();
        } catch (const Ended&) {}
        context.releases = true;
        body = nullptr;
        if (thread) thread->loop().queue()->dropItems();
        thread = nullptr;
        context = outer;
        publishesToRun(engine);
        publishes(&after_);
        Unseen unseen;
        Kernel kernel(engine);
        // The count drops last: once it is 0 and the kernel is free, the destructor may go on, and
        // nothing of the process may be touched from here.
        if (--running_ == 0 && ender_) engine.wake(*ender_);
    });
    ++running_;  // only now: the system may have refused the thread, and the end would wait for it for ever
}

// Ending can come before the wait or during it. A thread that may throw leaves with Ended in both
// cases; one that may not gets false when it comes during the wait, and goes to waitAtTheEnd when
// it came before.
bool Process::wait(Waiter& waiter, Duration deadline) {
    if (!ending_) {
        auto place = waits_.insert(waits_.end(), &waiter);
        const bool woken = engine.wait(waiter, deadline);
        waits_.erase(place);
        if (!ending_) return woken;
        if (!mayThrowEnded()) return false;
    }
    if (mayThrowEnded()) throw Ended();
    return waitAtTheEnd(waiter, deadline);
}

// Runs the jobs that destructors have posted until one wakes the waiter or none is left. A wait
// without deadline then gives up; one with 5s left is cut to 1s, while 200ms stay 200ms.
bool Process::waitAtTheEnd(Waiter& waiter, Duration deadline) {
    while (!waiter.woken && runLastJob()) {}
    if (waiter.woken || deadline == never) return waiter.woken;
    return engine.wait(waiter, std::min(deadline, engine.now() + longestWaitAtTheEnd));
}

bool Process::runLastJob() {
    if (lastJobs_.empty() || context.process != this || context.queue) return false;
    Job job = std::move(lastJobs_.front());
    lastJobs_.pop_front();
    engine.unlock();
    std::exchange(job, nullptr)();
    engine.lock();
    return true;
}

void Process::pause(Duration duration) {
    Waiter nobody{.outlastsTimers = true};
    Kernel kernel(engine);
    engine.wait(nobody, engine.now() + duration);
}

bool Process::run(Duration atMost, const std::function<bool()>& until) {
    publishesToOthers(engine);
    struct Settled {
        const Engine& engine;
        ~Settled() { observesOthers(engine); }
    } settled{engine};
    const Duration began = engine.now();
    try {
        return mainThread_->loop().run(atMost, until);
    } catch (const Ended&) {
        if (atMost == never || context.queue) throw;
    }
    // When Ended comes 2s into run(5s), the remaining 3s still pass here. Without a limit there is
    // no remainder to wait for, hence the rethrow above.
    pause(atMost - (engine.now() - began));
    return until && until();
}

size_t Process::nextSlotNumber() {
    // Shared by every process, so a type has the same index in each one's slots_. The numbers 0 to
    // 2047 fit.
    static std::atomic<size_t> numbers{0};
    const size_t number = numbers++;
    if (number >= mostSharedTypes) fail("too many types of single instances");
    return number;
}

Process::Slot& Process::slot(size_t number) {
    auto& place = slots_[number];
    if (Slot* made = place.load(std::memory_order_acquire)) return *made;
    Kernel kernel(engine);
    if (!place) place.store(new Slot, std::memory_order_release);
    return *place.load();
}

void Process::addInstance(Slot& slot) {
    // Called once the constructor has returned. If A's constructor is the first to ask for B, B is
    // listed before A, so A is released while B still exists.
    Kernel kernel(engine);
    made_.push_back(&slot);
}

void Process::hold(std::shared_ptr<NSObject> object) {
    Kernel kernel(engine);
    // A second hold of the same object changes nothing: it keeps its first number, and one letGo
    // is enough.
    if (!ending_) held_.emplace(object.get(), std::pair(++holds_, object));
}

void Process::letGo(const NSObject* object) {
    decltype(held_)::node_type last;  // dies outside the kernel
    Kernel kernel(engine);
    last = held_.extract(object);
}

// The end

void Process::whenEnding(Job job) {
    Kernel kernel(engine);
    whenEnding_.push_back(std::move(job));
}

void Process::end() {
    if (context.process == this && (context.queue || !isMainThread())) fail("a process is ended from outside its jobs");
    std::vector<Job> told;
    {
        Kernel kernel(engine);
        told.swap(whenEnding_);
    }
    for (Job& job : told) main->async(std::move(job));
    const Duration deadline = engine.now() + timeToEnd;
    const auto isQuiet = [&] { return unfinishedJobs_ == 0 || ending_; };
    while (!isQuiet() && engine.now() < deadline) {
        // The main thread has to turn its own loop, or the jobs on the main queue that end() waits
        // for would not run.
        if (context.process == this)
            run(lookForQuietEvery, isQuiet);
        else
            pause(lookForQuietEvery);
    }
    observes(&after_);
    if (!isQuiet()) complain("The process \"" + name + "\" ends with jobs that didn't finish in time.");
    stop();
}

void Process::kill() {
    killed_ = true;
    stop();
}

bool Process::currentIsKilled() { return context.process && context.process->killed_; }

/// No job begins and no timer fires from here on, and every thread leaves its wait.
void Process::stop() {
    Kernel kernel(engine);
    if (ending_.exchange(true)) return;
    // The jobs are kept in takenBack_ and not destroyed here, for the destructors of their
    // captures could need the kernel, which is held.
    while (engine.takeBack(this, takenBack_.emplace_back())) {}
    for (auto* waiter : waits_) engine.wake(*waiter);
}

Process::~Process() {
    stop();
    {
        Kernel kernel(engine);
        Waiter waiter;
        ender_ = &waiter;
        while (running_ > 0) {
            engine.wait(waiter, never);
            waiter.woken = false;
        }
        ender_ = nullptr;
        takesLastJobs_ = !killed_;
    }
    observes(&after_);
    const Context outer = std::exchange(context, {this, nullptr, mainThread_.get(), nullptr, true});
    releaseEverything();
    context = outer.process == this ? Context() : outer;
}

void Process::releaseEverything() {
    const auto dropLastJobs = [&] {  // nobody has waited for them
        while (!lastJobs_.empty()) std::exchange(lastJobs_, {});
    };
    main->dropItems();
    takenBack_.clear();
    whenEnding_.clear();
    dropLastJobs();
    std::map<uint64_t, std::shared_ptr<NSObject>> held;
    // Sorted by number, so what was held first is released first. held_ itself is already empty,
    // so a destructor that calls letGo finds nothing to extract.
    for (auto& [object, entry] : std::exchange(held_, {})) held.insert(std::move(entry));
    while (!held.empty()) {
        held.erase(held.begin());
        dropLastJobs();
    }
    while (!made_.empty()) {  // the last made goes first
        Slot* slot = made_.back();
        made_.pop_back();
        // From here on shared() fails for this type instead of making a second instance while the
        // first is being destroyed.
        slot->gone = true;
        slot->ready = nullptr;
        slot->instance.reset();
        dropLastJobs();
    }
    for (auto& slot : slots_) delete slot.load();
}

}  // namespace dulm

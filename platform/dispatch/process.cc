#include "platform/dispatch/process.h"

#include "platform/dispatch/context.h"

namespace dulm {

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
    ++running_;
    engine.start([this, publishedAs, body = std::move(body)]() mutable {
        observes(publishedAs);
        std::shared_ptr<Thread> thread;
        const Context outer = std::exchange(context, {this, nullptr, nullptr, &thread});
        try {
            body();
        } catch (const Ended&) {}
        body = nullptr;
        thread = nullptr;
        context = outer;
        publishes(&after_);
        Unseen unseen;
        Kernel kernel(engine);
        if (--running_ == 0 && ender_) engine.wake(*ender_);
    });
}

bool Process::wait(Waiter& waiter, Duration deadline) {
    if (ending_) throw Ended();
    auto place = waits_.insert(waits_.end(), &waiter);
    const bool woken = engine.wait(waiter, deadline);
    waits_.erase(place);
    if (ending_) throw Ended();
    return woken;
}

bool Process::run(Duration atMost, const std::function<bool()>& until) {
    publishes(&before_);
    // In the simulation everybody waits when time moves on, so a test may read everything after run().
    struct Settled {
        Process* process;
        ~Settled() {
            if (process->engine.simulated()) observes(&process->after_);
        }
    } settled{this};
    return mainThread_->loop().run(atMost, until);
}

size_t Process::nextSlotNumber() {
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
    Kernel kernel(engine);
    made_.push_back(&slot);
}

void Process::hold(std::shared_ptr<NSObject> object) {
    Kernel kernel(engine);
    if (!ending_) held_.emplace(object.get(), std::pair(++holds_, object));
}

void Process::letGo(const NSObject* object) {
    decltype(held_)::node_type last;  // dies outside the kernel
    Kernel kernel(engine);
    last = held_.extract(object);
}

Process::~Process() {
    std::list<Job> timers;
    {
        Kernel kernel(engine);
        ending_ = true;
        while (engine.takeBack(this, timers.emplace_back())) {}  // none may fire from now on
        for (auto* waiter : waits_) engine.wake(*waiter);
        Waiter waiter;
        ender_ = &waiter;
        while (running_ > 0) {
            engine.wait(waiter, never);
            waiter.woken = false;
        }
        ender_ = nullptr;
    }
    observes(&after_);
    const Context outer = std::exchange(context, {this, nullptr, mainThread_.get(), nullptr});
    main->dropItems();
    timers.clear();
    std::map<uint64_t, std::shared_ptr<NSObject>> held;
    for (auto& [object, entry] : std::exchange(held_, {})) held.insert(std::move(entry));
    while (!held.empty()) held.erase(held.begin());
    while (!made_.empty()) {  // the last made goes first
        Slot* slot = made_.back();
        made_.pop_back();
        slot->gone = true;
        slot->ready = nullptr;
        slot->instance.reset();
    }
    for (auto& slot : slots_) delete slot.load();
    context = outer.process == this ? Context() : outer;
}

}  // namespace dulm

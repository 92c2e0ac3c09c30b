#include <linux/futex.h>
#include <poll.h>
#include <sched.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "platform/dispatch/engine.h"

namespace dulm {

constexpr size_t mostAlarmsInARace = 16;  // of ten thousand that are due together, choosing among all would be slow
static const char afterAllTimers = 0;     // the line of the waiters that outlast them

// Real threads that hand on a baton: one runs, the others wait for it. They are kept between worlds.
struct Simulation::Thread {
    std::atomic<int> baton{0};
    Job body;
    Simulation* world = nullptr;
    static thread_local Thread* self;
    static inline std::vector<Thread*> pool;  // only touched by whoever runs

    void start() {
        std::thread([this] {
            self = this;
            take();
            live();
        }).detach();
    }
    void take() {
        while (!baton.exchange(0)) syscall(SYS_futex, &baton, FUTEX_WAIT_PRIVATE, 0, nullptr, nullptr, 0);
    }
    static void give(Thread* next) {
        Thread* me = self;
        next->baton.store(1);
        syscall(SYS_futex, &next->baton, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
        me->take();
    }
    static Thread* borrow(Simulation* world) {
        if (pool.empty()) {
            pool.push_back(new Thread);
            pool.back()->start();
        }
        Thread* thread = pool.back();
        pool.pop_back();
        thread->world = world;
        return thread;
    }
    [[noreturn]] void live() {
        for (;;) {
            while (body) {
                std::exchange(body, nullptr)();
                Unseen unseen;
                body = world->yield(true);
            }
            Unseen unseen;
            pool.push_back(this);
            give(world->outer_);  // its world has ended; it comes back in another
        }
    }
};
thread_local Simulation::Thread* Simulation::Thread::self = nullptr;

/// DULM_SEED_OFFSET=1000 shows every test orders that it has never seen.
static uint64_t seedOffset() {
    const char* offset = std::getenv("DULM_SEED_OFFSET");
    return offset ? std::strtoull(offset, nullptr, 10) : 0;
}

Simulation::Simulation(uint64_t seed) : seed_(seed + seedOffset()) {
    if (!Thread::self) Thread::self = new Thread;
    outer_ = Thread::self;
}

Simulation::~Simulation() {
    Unseen unseen;
    for (auto* thread : idle_) {
        thread->body = nullptr;
        Thread::give(thread);
    }
}

uint64_t Simulation::random() {  // splitmix64
    Unseen unseen;
    uint64_t z = (seed_ += 0x9e3779b97f4a7c15);
    z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9;
    z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
    return z ^ (z >> 31);
}

void Simulation::maySwitch() {
    Unseen unseen;
    if (ready_.empty() || random() % 4) return;
    ready_.push_back({Thread::self, {}});
    yield(false);
}

bool Simulation::wait(Waiter& waiter, Duration deadline) {
    waiter.thread = Thread::self;
    std::optional<Alarm> alarm;
    const auto timeOut = [&] {
        if (auto* thread = static_cast<Thread*>(std::exchange(waiter.thread, nullptr))) ready_.push_back({thread, {}});
    };
    if (deadline != never) alarm = setAlarm(deadline, nullptr, timeOut, waiter.outlastsTimers ? &afterAllTimers : nullptr);
    if (!waiter.woken) yield(false);
    if (alarm) cancelAlarm(*alarm);
    return waiter.woken;
}

void Simulation::wake(Waiter& waiter) {
    waiter.woken = true;
    if (auto* thread = static_cast<Thread*>(std::exchange(waiter.thread, nullptr))) ready_.push_back({thread, {}});
}

void Simulation::countJob(const std::string& queue) {
    Unseen unseen;
    if (++jobsAtThisInstant_ > mostJobsAtOneInstant)
        fail("time can't move on: jobs post each other for ever, the last on the queue " + queue);
}

/// The end when only waiters that outlast the timers are due.
std::map<Engine::Alarm, Engine::Ringing>::iterator Simulation::chooseDueAlarm() {
    std::vector<decltype(alarms_)::iterator> racing;
    size_t seen = 0;
    for (auto alarm = alarms_.begin(); alarm != alarms_.end() && alarm->first.first <= now_ && seen < mostAlarmsInARace; ++alarm) {
        const void* line = alarm->second.line;
        if (line == &afterAllTimers) continue;
        ++seen;
        const bool mustWait = line && std::any_of(racing.begin(), racing.end(), [&](auto& one) { return one->second.line == line; });
        if (!mustWait) racing.push_back(alarm);
    }
    if (racing.empty()) return alarms_.end();
    return racing.size() == 1 ? racing.front() : racing[random() % racing.size()];
}

/// Only what tells of files, which is there as soon as they change: what comes from other programs would come in real time.
uint64_t Simulation::watch(int descriptor, bool, Process* owner, Job locked) {
    struct stat about {};
    if (fstat(descriptor, &about) == 0 && (about.st_mode & S_IFMT)) fail("a simulated world has no sockets: use an in-memory pair");
    watches_[++watchesSet_] = {descriptor, POLLIN, owner, std::move(locked)};
    return watchesSet_;
}

bool Simulation::hearOfFiles() {
    for (const auto& [id, watch] : watches_)
        if (pollfd news{watch.descriptor, POLLIN, 0}; poll(&news, 1, 0) > 0) {
            unwatch(id)();
            return true;
        }
    return false;
}

void Simulation::advance() {
    if (hearOfFiles()) return;
    if (alarms_.empty()) fail("everybody waits for somebody, and no timer is set");
    if (const Duration next = alarms_.begin()->first.first; next > now_) {
        now_ = next;
        jobsAtThisInstant_ = 0;
    }
    auto alarm = chooseDueAlarm();
    if (alarm == alarms_.end()) return cancelAlarm(alarms_.begin()->first)();
    do {  // the next may ring before anybody has heard this one
        const bool isInLine = alarm->second.line;
        cancelAlarm(alarm->first)();
        alarm = isInLine ? alarms_.end() : chooseDueAlarm();
    } while (alarm != alarms_.end() && random() % 2);
}

void Simulation::give(Thread* next) {
    if (next == Thread::self) return;
    ++handOvers;
    Thread::give(next);
}

/// Lets the seed choose who goes on. An idle pooled thread comes back with its next body, or with none: then its world has
/// ended.
Job Simulation::yield(bool idle) {
    while (ready_.empty()) advance();
    const size_t pick = random() % ready_.size();
    trace = (trace ^ (pick + ready_.size() * 1009 + uint64_t(now_.count()))) * 0x100000001b3;
    Choice choice = std::move(ready_[pick]);
    ready_.erase(ready_.begin() + long(pick));
    if (choice.thread) {
        if (idle) idle_.push_back(Thread::self);
        give(choice.thread);
        return idle ? std::exchange(Thread::self->body, nullptr) : Job();
    }
    if (idle) return std::move(choice.body);
    Thread* worker = idle_.empty() ? Thread::borrow(this) : idle_.back();
    if (!idle_.empty()) idle_.pop_back();
    worker->body = std::move(choice.body);
    give(worker);
    return {};
}

}  // namespace dulm

#include "platform/dispatch/engine.h"

#include <linux/futex.h>
#include <malloc.h>
#include <sys/epoll.h>
#include <sys/random.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <limits>

#include "platform/dispatch/process.h"
#include "platform/dispatch/signal_stack.h"

namespace dulm {

Engine::Alarm Engine::setAlarm(Duration at, Process* owner, Job locked, const void* line) {
    return alarms_.emplace(Alarm(at, ++alarmsSet_), Ringing{owner, std::move(locked), line}).first->first;
}

Job Engine::cancelAlarm(Alarm alarm) {
    auto node = alarms_.extract(alarm);
    return node ? std::move(node.mapped().locked) : Job();
}

Job Engine::unwatch(uint64_t watch) {
    auto node = watches_.extract(watch);
    return node ? std::move(node.mapped().locked) : Job();
}

bool Engine::takeBack(Process* owner, Job& into) {
    const auto isMine = [&](auto& one) { return one.second.owner == owner; };
    if (const auto alarm = std::find_if(alarms_.begin(), alarms_.end(), isMine); alarm != alarms_.end())
        into = cancelAlarm(alarm->first);
    else if (const auto watch = std::find_if(watches_.begin(), watches_.end(), isMine); watch != watches_.end())
        into = unwatch(watch->first);
    else
        return false;
    return true;
}

const char Engine::forDates = 0;

void Engine::wallClockHasJumped() {
    Unseen unseen;
    std::vector<Alarm> ringing;
    for (const auto& [alarm, one] : alarms_)
        if (one.line == &forDates) ringing.push_back(alarm);
    for (const Alarm& alarm : ringing) cancelAlarm(alarm)();
}

RealEngine::RealEngine(Duration idleThreadsRetireAfter)
    : retireAfter_(idleThreadsRetireAfter),
      clock_(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)),
      wallClock_(timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK)),
      events_(epoll_create1(EPOLL_CLOEXEC)) {
    for (const int timer : {clock_, wallClock_}) {
        epoll_event ring{EPOLLIN | EPOLLET, {.u64 = uint32_t(timer)}};
        if (timer < 0 || events_ < 0 || epoll_ctl(events_, EPOLL_CTL_ADD, timer, &ring)) fail("the system gives no timer");
    }
    // It never rings, but tells when its clock is set or the device has slept.
    const itimerspec atTheEndOfTime{.it_interval = {}, .it_value = {.tv_sec = std::numeric_limits<time_t>::max(), .tv_nsec = 0}};
    timerfd_settime(wallClock_, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &atTheEndOfTime, nullptr);
    threads_.emplace_back([this] { watchClockAndDescriptors(); });
}

RealEngine::~RealEngine() {
    {
        Kernel kernel(*this);
        ended_ = true;
        for (auto* waiter : idle_) wake(*waiter);
        ringAt({});
    }
    for (auto& thread : threads_) thread.join();
    if (retired_.joinable()) retired_.join();
    for (const int descriptor : {events_, wallClock_, clock_}) close(descriptor);
}

static Duration clockNow(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// One reading of one clock: a sum of several goes backwards when the thread is held up between them.
Duration RealEngine::nowWithSleep() { return clockNow(CLOCK_BOOTTIME) - began_.time_since_epoch(); }
Date RealEngine::wallClock() { return Date::since1970(seconds(clockNow(CLOCK_REALTIME))); }

uint64_t RealEngine::random() {
    uint64_t bits = 0;
    if (getrandom(&bits, sizeof bits, 0) != sizeof bits) fail("the system gives no random numbers");
    return bits;
}

/// The job goes to whoever is free first: the thread that is woken for it, or one that has just finished another.
void RealEngine::start(Job body) {
    if (idle_.empty()) {
        threads_.emplace_back([this] { work(); });
    } else {
        wake(*idle_.back());  // the last to have worked: what it needs is still near
        idle_.pop_back();
    }
    bodies_.push_back(std::move(body));
}

/// The C library keeps what was freed, which may be more than the whole program needs. It gives that back to one thread at a time: where a
/// checker has taken its place, the first call is also the one that sets it up, and a second one wouldn't wait for that.
static void giveFreedMemoryBack() {
    static std::mutex turn;
    std::lock_guard guard(turn);
    malloc_trim(0);
}

void RealEngine::work() {
    giveSignalStackToThisThread();
    std::thread retiredBefore;
    while (Job body = nextBody(retiredBefore)) body();
    if (retiredBefore.joinable()) retiredBefore.join();
    giveFreedMemoryBack();  // after work comes rest
}

/// None when the thread has waited long enough, or the engine ends.
Job RealEngine::nextBody(std::thread& retiredBefore) {
    Kernel kernel(*this);
    while (bodies_.empty()) {
        if (ended_) return {};
        Waiter waiter;
        idle_.push_back(&waiter);
        if (wait(waiter, now() + retireAfter_)) continue;
        std::erase(idle_, &waiter);
        retiredBefore = retire();
        return {};
    }
    Job body = std::move(bodies_.front());
    bodies_.pop_front();
    return body;
}

/// A thread can't join itself: the caller takes the place of the one that retired before it, and gets that one to join.
std::thread RealEngine::retire() {
    const auto me = std::find_if(threads_.begin(), threads_.end(), [](auto& one) { return one.get_id() == std::this_thread::get_id(); });
    std::thread before = std::exchange(retired_, std::move(*me));
    threads_.erase(me);
    return before;
}

// Clock and descriptors

/// What the system hands back with its news: the descriptor, and which watch on it was the newest when we asked.
static uint64_t tagOfDescriptor(int descriptor, const auto& watches) {
    const auto newest = std::find_if(watches.rbegin(), watches.rend(), [&](auto& one) { return one.second.descriptor == descriptor; });
    return (newest == watches.rend() ? 0 : newest->first << 32) | uint32_t(descriptor);
}

void RealEngine::watchClockAndDescriptors() {
    giveSignalStackToThisThread();
    Unseen unseen;
    std::array<epoll_event, 32> events;
    for (;;) {
        const int count = epoll_wait(events_, events.data(), int(events.size()), -1);
        Kernel kernel(*this);
        if (ended_) return;
        for (const epoll_event& event : std::span(events.data(), size_t(std::max(count, 0)))) {
            // While we waited for the lock, the descriptor may have been closed and its number given to a socket that is still
            // connecting. So where the watches have changed, we ask again.
            const int descriptor = int(uint32_t(event.data.u64));
            if (descriptor == clock_)
                fireAlarms();
            else if (descriptor == wallClock_)
                wallClockHasJumped();
            else if (event.data.u64 == tagOfDescriptor(descriptor, watches_))
                fireWatches(descriptor, event.events);
            else
                listen(descriptor);
        }
    }
}

void RealEngine::fireAlarms() {
    ringsAt_ = never;
    while (!alarms_.empty() && alarms_.begin()->first.first <= now()) cancelAlarm(alarms_.begin()->first)();
    if (!alarms_.empty()) ringAt(alarms_.begin()->first.first);
}

void RealEngine::ringAt(Duration at) {
    if (at >= ringsAt_) return;  // it rings earlier, which does no harm
    ringsAt_ = at;
    const Duration time = began_.time_since_epoch() + at;
    itimerspec ring{};
    ring.it_value.tv_sec = std::chrono::duration_cast<std::chrono::seconds>(time).count();
    ring.it_value.tv_nsec = (time % std::chrono::seconds(1)).count();
    timerfd_settime(clock_, TFD_TIMER_ABSTIME, &ring, nullptr);
}

Engine::Alarm RealEngine::setAlarm(Duration at, Process* owner, Job locked, const void* line) {
    ringAt(at);
    return Engine::setAlarm(at, owner, std::move(locked), line);
}

/// Has the system tell, once, when something can be done with the descriptor that anybody waits for.
bool RealEngine::listen(int descriptor) {
    epoll_event wanted{EPOLLONESHOT, {.u64 = tagOfDescriptor(descriptor, watches_)}};
    for (auto& [id, watch] : watches_)
        if (watch.descriptor == descriptor) wanted.events |= watch.events;
    if (wanted.events == EPOLLONESHOT) return true;
    return epoll_ctl(events_, EPOLL_CTL_MOD, descriptor, &wanted) == 0 || epoll_ctl(events_, EPOLL_CTL_ADD, descriptor, &wanted) == 0;
}

void RealEngine::fireWatches(int descriptor, uint32_t events) {
    for (const uint32_t kind : {EPOLLOUT, EPOLLIN}) {  // a connection is told to stand before its first bytes are
        if (!(events & (kind | EPOLLERR | EPOLLHUP))) continue;
        for (auto next = watches_.begin(); next != watches_.end();) {
            auto watch = next++;
            if (watch->second.descriptor != descriptor || watch->second.events != kind) continue;
            const Job ready = std::move(watch->second.locked);
            watches_.erase(watch);
            ready();
        }
    }
    listen(descriptor);
}

uint64_t RealEngine::watch(int descriptor, bool forWriting, Process* owner, Job locked) {
    const uint64_t id = ++watchesSet_;
    watches_[id] = {descriptor, forWriting ? EPOLLOUT : EPOLLIN, owner, std::move(locked)};
    if (listen(descriptor)) return id;
    if (errno != EPERM) {
        watches_.erase(id);
        return 0;
    }
    const auto fire = [this, id] {
        if (Job ready = unwatch(id)) ready();
    };
    setAlarm(now(), owner, fire, nullptr);  // a plain file never lets anybody wait
    return id;
}

Job RealEngine::unwatch(uint64_t watch) {
    auto node = watches_.extract(watch);
    if (!node) return {};
    const int descriptor = node.mapped().descriptor;
    if (std::none_of(watches_.begin(), watches_.end(), [&](auto& w) { return w.second.descriptor == descriptor; }))
        epoll_ctl(events_, EPOLL_CTL_DEL, descriptor, nullptr);
    return std::move(node.mapped().locked);
}

// Threads sleep on their Waiter's number. Whoever wakes one does so after he has let go of the lock, which the other needs at
// once. By then the other may have seen the number and be gone: the system only compares addresses, and whoever sleeps at that
// address now looks at his own number again.

static void wakeSleeper(std::atomic<int>* number) { syscall(SYS_futex, number, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0); }

void RealEngine::unlock() {
    auto* sleeper = std::exchange(toWake_, nullptr);
    mutex_.unlock();
    if (sleeper) wakeSleeper(sleeper);
}

void RealEngine::wake(Waiter& waiter) {
    if (waiter.woken.exchange(1)) return;
    if (auto* other = std::exchange(toWake_, &waiter.woken)) wakeSleeper(other);
}

bool RealEngine::wait(Waiter& waiter, Duration deadline) {
    const Duration until = deadline == never ? Duration(0) : began_.time_since_epoch() + std::max(deadline, Duration(0));
    const timespec time{std::chrono::duration_cast<std::chrono::seconds>(until).count(), (until % std::chrono::seconds(1)).count()};
    for (bool inTime = true; !waiter.woken && inTime;) {
        unlock();
        const long slept = syscall(SYS_futex, &waiter.woken, FUTEX_WAIT_BITSET_PRIVATE, 0, deadline == never ? nullptr : &time, nullptr,
                                   FUTEX_BITSET_MATCH_ANY);
        inTime = slept == 0 || errno != ETIMEDOUT;
        lock();
    }
    return waiter.woken;
}

uint64_t randomBits() { return Process::current().engine.random(); }

uint32_t randomBelow(uint32_t bound) {
    if (bound == 0) return 0;
    const uint32_t tooFew = -bound % bound;  // numbers below this one would come up more often
    for (;;) {
        const auto bits = uint32_t(randomBits());
        if (bits >= tooFew) return bits % bound;
    }
}

std::string randomBytes(size_t count) {
    std::string bytes(count, '\0');
    for (char& byte : bytes) byte = char(randomBits());
    return bytes;
}

}  // namespace dulm

#include "platform/dispatch/engine.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "platform/dispatch/process.h"

namespace dulm {

Engine::Alarm Engine::setAlarm(Duration at, Process* owner, Job locked) {
    return alarms_.emplace(Alarm(at, ++alarmsSet_), std::pair(owner, std::move(locked))).first->first;
}

Job Engine::cancelAlarm(Alarm alarm) {
    auto node = alarms_.extract(alarm);
    return node ? std::move(node.mapped().second) : Job();
}

bool Engine::takeBack(Process* owner, Job& into) {
    auto mine = std::find_if(alarms_.begin(), alarms_.end(), [&](auto& a) { return a.second.first == owner; });
    if (mine == alarms_.end()) return false;
    into = cancelAlarm(mine->first);
    return true;
}

RealEngine::RealEngine() : waker_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    threads_.emplace_back([this] { watchClockAndDescriptors(); });
}

RealEngine::~RealEngine() {
    {
        Kernel kernel(*this);
        ended_ = true;
        work_.notify_all();
        wakeWatcher();
    }
    for (auto& thread : threads_) thread.join();
    close(waker_);
}

static Duration clockNow(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

Duration RealEngine::nowWithSleep() { return now() + clockNow(CLOCK_BOOTTIME) - clockNow(CLOCK_MONOTONIC); }
Date RealEngine::wallClock() { return Date::since1970(seconds(clockNow(CLOCK_REALTIME))); }

uint64_t RealEngine::random() {
    uint64_t bits = 0;
    if (getrandom(&bits, sizeof bits, 0) != sizeof bits) fail("the system gives no random numbers");
    return bits;
}

void RealEngine::start(Job body) {
    bodies_.push_back(std::move(body));
    if (idle_ >= bodies_.size())
        work_.notify_one();
    else
        threads_.emplace_back([this] { work(); });
}

void RealEngine::work() {
    for (;;) {
        Job body;
        {
            Unseen unseen;
            std::unique_lock lock(mutex_);
            ++idle_;
            work_.wait(lock, [&] { return ended_ || !bodies_.empty(); });
            --idle_;
            if (bodies_.empty()) return;
            body = std::move(bodies_.front());
            bodies_.pop_front();
        }
        body();
    }
}

void RealEngine::wakeWatcher() {
    const uint64_t one = 1;
    [[maybe_unused]] auto written = ::write(waker_, &one, sizeof one);
}

void RealEngine::watchClockAndDescriptors() {
    Unseen unseen;
    std::vector<pollfd> polled;
    std::vector<uint64_t> watches;
    std::unique_lock lock(mutex_);
    while (!ended_) {
        if (!alarms_.empty() && alarms_.begin()->first.first <= now()) {
            cancelAlarm(alarms_.begin()->first)();
            continue;
        }
        polled.assign(1, {waker_, POLLIN, 0});
        watches.clear();
        for (auto& [id, watch] : watches_) {
            polled.push_back({watch.descriptor, watch.events, 0});
            watches.push_back(id);
        }
        timespec wait{};
        if (!alarms_.empty()) {
            const Duration left = std::max(alarms_.begin()->first.first - now(), Duration(0));
            wait.tv_sec = std::chrono::duration_cast<std::chrono::seconds>(left).count();
            wait.tv_nsec = (left % std::chrono::seconds(1)).count();
        }
        const bool forEver = alarms_.empty();
        lock.unlock();
        ppoll(polled.data(), polled.size(), forEver ? nullptr : &wait, nullptr);
        lock.lock();
        if (polled[0].revents) {
            uint64_t count;
            [[maybe_unused]] auto read = ::read(waker_, &count, sizeof count);
        }
        for (size_t i = 0; i < watches.size(); ++i)
            if (polled[i + 1].revents)
                if (Job ready = unwatch(watches[i])) ready();
    }
}

Engine::Alarm RealEngine::setAlarm(Duration at, Process* owner, Job locked) {
    const Alarm alarm = Engine::setAlarm(at, owner, std::move(locked));
    if (alarms_.begin()->first == alarm) wakeWatcher();
    return alarm;
}

uint64_t RealEngine::watch(int descriptor, bool forWriting, Process* owner, Job locked) {
    watches_[++watchesSet_] = {descriptor, short(forWriting ? POLLOUT : POLLIN), owner, std::move(locked)};
    wakeWatcher();
    return watchesSet_;
}

Job RealEngine::unwatch(uint64_t watch) {
    auto node = watches_.extract(watch);
    return node ? std::move(node.mapped().locked) : Job();
}

bool RealEngine::takeBack(Process* owner, Job& into) {
    if (Engine::takeBack(owner, into)) return true;
    auto mine = std::find_if(watches_.begin(), watches_.end(), [&](auto& w) { return w.second.owner == owner; });
    if (mine == watches_.end()) return false;
    into = unwatch(mine->first);
    return true;
}

bool RealEngine::wait(Waiter& waiter, Duration deadline) {
    std::unique_lock lock(mutex_, std::adopt_lock);
    auto woken = [&] { return waiter.woken; };
    if (deadline == never)
        waiter.condition.wait(lock, woken);
    else
        waiter.condition.wait_until(lock, began_ + deadline, woken);
    lock.release();
    return waiter.woken;
}

void RealEngine::wake(Waiter& waiter) {
    waiter.woken = true;
    waiter.condition.notify_one();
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

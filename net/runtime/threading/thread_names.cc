/*
 * Gives threads their numbers and names. Each thread keeps both in an identity of its own, which
 * it reads without a lock; a shared registry counts the numbers and holds the names for questions
 * from other threads. A name enters the registry when it is set and leaves it when the thread's
 * identity is destroyed.
 */
#include "net/runtime/threading/thread_names.h"

#include <map>

#include "net/runtime/threading/lock.h"
#include "net/runtime/tracing/thread_tally.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

// Needs no registry: destructors of older single instances still ask on which thread they are.
constexpr uint32_t kMainThreadId = 1;

class ThreadNameRegistry : public dulm::NSObject {
public:
    // Counts on from the main thread's 1, so the first call gives 2.
    uint32_t NewId() { return ++last_id_; }
    void SetName(uint32_t id, const std::string& name) {
        AutoLock guard(lock_);
        names_[id] = name;
    }
    void RemoveName(uint32_t id) {
        AutoLock guard(lock_);
        names_.erase(id);
    }
    std::string GetName(uint32_t id) {
        AutoLock guard(lock_);
        const auto found = names_.find(id);
        // Returns a copy, since another thread may erase the entry as soon as the lock is free.
        return found == names_.end() ? "" : found->second;
    }

private:
    std::atomic<uint32_t> last_id_ = kMainThreadId;
    Lock lock_;
    std::map<uint32_t, std::string> names_;
};

/// What each thread keeps.
struct Identity {
    std::shared_ptr<ThreadNameRegistry> registry;  // once it has a name
    uint32_t id = 0;
    std::string name;
    ~Identity() {
        if (registry) registry->RemoveName(id);
    }
};

}  // namespace

static Identity& Mine() { return dulm::Thread::current().local<Identity>(); }

uint32_t NewThreadId() { return dulm::shared<ThreadNameRegistry>().NewId(); }

uint32_t CurrentThreadId() {
    Identity& mine = Mine();
    // Here 0 means that the thread has no number yet.
    if (!mine.id) mine.id = dulm::isMainThread() ? kMainThreadId : NewThreadId();
    return mine.id;
}

void AdoptThreadId(uint32_t id, const std::string& name) {
    // The number comes first: SetCurrentThreadName files the name under it, and would draw a new
    // one if there were none.
    Mine().id = id;
    SetCurrentThreadName(name);
}

void SetCurrentThreadName(const std::string& name) {
    Identity& mine = Mine();
    if (!mine.registry) mine.registry = dulm::strong(&dulm::shared<ThreadNameRegistry>());
    mine.registry->SetName(CurrentThreadId(), mine.name = name);
    ThreadTally::InitializeThreadContext(name);
}

const std::string& CurrentThreadName() { return Mine().name; }

std::string GetThreadName(uint32_t id) { return dulm::shared<ThreadNameRegistry>().GetName(id); }

}  // namespace net

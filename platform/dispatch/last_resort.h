#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// A member for an object that, while it works, owns some of those who own it. When its process ends or is killed in the middle of the
/// work, nobody would ever part them; this does, after the last job has run:
///
///     void didMake() override { lastResort_.set(weakly(this, [this] { write(retryTimer_, nullptr); })); }
class LastResort {
public:
    LastResort() = default;
    LastResort(const LastResort&) = delete;
    ~LastResort() {
        if (const auto waiting = waiting_.lock()) process_->letGo(waiting.get());
    }

    void set(Job release) {  // once; it must not own the object
        const auto waiting = make<Waiting>(std::move(release));
        waiting_ = waiting;
        process_ = &Process::current();
        process_->hold(waiting);
    }

private:
    struct Waiting : NSObject {
        explicit Waiting(Job release) : release(std::move(release)) {}
        ~Waiting() override { release(); }
        const Job release;
    };
    std::weak_ptr<Waiting> waiting_;  // is gone before the process is
    Process* process_ = nullptr;
};

}  // namespace dulm

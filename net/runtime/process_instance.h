#pragma once
#include <atomic>

#include "net/runtime/logging.h"
#include "platform/dispatch/process.h"

namespace net {

/// A member of a class of which a process has one or none: while its object lives, anybody can find it. (What is always there is
/// `dulm::shared<T>()`.)
template <class T>
class ProcessInstance {
public:
    explicit ProcessInstance(T* instance) { Check(slot_->instance.exchange(instance) == nullptr, "a process has one at a time"); }
    ~ProcessInstance() { slot_->instance = nullptr; }
    ProcessInstance(const ProcessInstance&) = delete;

    /// Null without one, and while the process ends.
    static T* Get() { return dulm::Process::current().isEnding() ? nullptr : dulm::shared<Slot>().instance.load(); }

private:
    struct Slot : dulm::NSObject {
        std::atomic<T*> instance = nullptr;
    };
    const std::shared_ptr<Slot> slot_ = dulm::strong(&dulm::shared<Slot>());
};

}  // namespace net

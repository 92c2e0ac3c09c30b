/*
 * Puts calls on the calling thread's loop, each under the address of a shared record. Weak
 * references to these records stand in a list of that thread. A cancel searches the list by
 * selector and object, then names target and address to the loop.
 */
#include "platform_utils/time/clock.h"

namespace dulm {

namespace {
/// Lives as long as the loop waits to call it, and its address is its name there.
struct DelayedCall {
    std::string selector;
    Value object;
    Job call;
};
using DelayedCalls = std::vector<std::weak_ptr<DelayedCall>>;
}  // namespace

void VRNDelayedInvoker::performSelectorOnTarget(std::shared_ptr<NSObject> target, std::string selector, Value object, double delay,
                                                Job call) {
    const auto delayed = std::make_shared<DelayedCall>(DelayedCall{std::move(selector), std::move(object), std::move(call)});
    auto& waiting = Thread::current().local<DelayedCalls>();
    // Records whose jobs are gone are swept here, so the list does not grow with past calls.
    std::erase_if(waiting, [](auto& one) { return one.expired(); });
    waiting.push_back(delayed);
    // The closure holds the record, so its address cannot be reused while the request waits.
    RunLoop::current().performAfterDelay(target, delayed.get(), durationFromSeconds(delay), [delayed] { delayed->call(); });
}

void VRNDelayedInvoker::cancelSelectorOnTarget(const NSObject* target, std::string_view selector, const Value& object) {
    // A copy is walked because destroying a cancelled job may run destructors that schedule again
    // and change the list.
    for (auto& one : DelayedCalls(Thread::current().local<DelayedCalls>())) {
        const auto delayed = one.lock();
        if (delayed && delayed->selector == selector && delayed->object == object)
            RunLoop::current().cancelPerformRequests(target, delayed.get());
    }
}

}  // namespace dulm

#pragma once
#include "foundation/categories/operation.h"

namespace dulm {

// Once, later, on the calling thread: only while its run loop turns, as the main thread's does.
inline void PerformBlockAfterDelay(Job block, Duration delay) { RunLoop::current().after(delay, std::move(block)); }
/// Also while the user drags or scrolls.
inline void PerformBlockAfterDelayInCommonModes(Job block, Duration delay) {
    RunLoop::current().after(delay, std::move(block), {}, LoopMode::Common);
}

inline void DispatchAfterDelay(const QueueRef& queue, Job block, Duration delay) { queue->after(delay, std::move(block)); }

/// The object as a T; null when it isn't one.
template <class T>
std::shared_ptr<T> ObjectIfKindOfClass(const std::shared_ptr<NSObject>& object) {
    return std::dynamic_pointer_cast<T>(object);
}

/// Work in several blocks, which run one after the other on the thread that runs the operation.
class JEUSerialBlockOperation : public NSOperation {
public:
    explicit JEUSerialBlockOperation(Job block) { addExecutionBlock(std::move(block)); }
    void addExecutionBlock(Job block) { executionBlocks_.push_back(std::move(block)); }
    void main() override {
        for (auto& block : executionBlocks_) block();
    }

private:
    std::vector<Job> executionBlocks_;
};

}  // namespace dulm

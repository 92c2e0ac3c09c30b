/*
 * Hands out a shared handle for a dispatch queue and runs blocks through it, in place or queued.
 * The queue carries a holder that points weakly to the handle, while the handle owns the queue, so
 * the two form no cycle. Before a block runs this way, bind calls the bind blocks on the same
 * queue.
 */
#include "foundation/async/queue_object.h"

namespace dulm {

static const char holderKey = 0;

struct MZRQueueWeakHolder {  // attached to the queue
    Lock lock;
    std::weak_ptr<MZRQueue> queue;
};

static std::shared_ptr<MZRQueueWeakHolder> holderOf(const QueueRef& queue) {
    return std::static_pointer_cast<MZRQueueWeakHolder>(
        queue->attachment(&holderKey, [] { return std::make_shared<MZRQueueWeakHolder>(); }));
}

MZRQueue::Ref MZRQueue::queueWithDispatchQueue(const QueueRef& queue) {
    const auto holder = holderOf(queue);
    // Held over both lookup and creation, or two threads asking at once could each make a handle.
    std::lock_guard guard(holder->lock);
    if (auto living = holder->queue.lock()) return living;
    auto made = make<MZRQueue>(queue);
    holder->queue = made;
    return made;
}

MZRQueue::Ref MZRQueue::queue() {
    auto made = make<MZRQueue>(nullptr);
    // The name contains the handle's address, so the handle has to exist before its queue.
    made->queue_ = Queue::serial(format("com.quemba.MZR.%p", made.get()));
    holderOf(made->queue_)->queue = made;
    return made;
}

MZRQueue::Ref MZRQueue::queueWithName(std::string name) { return queueWithDispatchQueue(Queue::serial(std::move(name))); }
MZRQueue::Ref MZRQueue::queueOnMainThread() { return queueWithDispatchQueue(mainQueue()); }

MZRQueue::Ref MZRQueue::queueOnCurrentDispatchQueue() {
    const QueueRef current = Queue::current();
    return current->isConcurrent() ? queue() : queueWithDispatchQueue(current);
}

bool MZRQueue::inQueue() const { return queue_ == mainQueue() ? isMainThread() : queue_->isCurrent(); }

void MZRQueue::runSyncInQueue(const Job& block) {
    if (!block) return;
    auto run = [&] {
        bind();
        block();
    };
    // Waiting in sync for the serial queue one is already on would never end, so the block then
    // runs in place.
    if (inQueue())
        run();
    else
        queue_->sync(run);
}

void MZRQueue::runAsyncInQueue(Job block) {
    if (!block) return;
    if (!inQueue()) return queueAsync(std::move(block));
    bind();
    block();
}

void MZRQueue::queueAsync(Job block) {
    queue_->async([self = strong(this), block = std::move(block)] {
        self->bind();
        block();
    });
}

std::shared_ptr<MZRQueue::BindBlock> MZRQueue::addBindBlock(BindBlock block) {
    auto added = std::make_shared<BindBlock>(std::move(block));
    runAsyncInQueue(weakly(this, [this, added] { bindBlocks_.push_back(added); }));
    return added;
}

void MZRQueue::removeBindBlock(const std::shared_ptr<BindBlock>& block) {
    // Removal goes through the handle too, so bind runs first and may call the block one last
    // time.
    runAsyncInQueue(weakly(this, [this, block] { std::erase(bindBlocks_, block); }));
}

void MZRQueue::bind() {
    if (bindBlocks_.empty()) return;
    // Walks a copy, because the loop erases from bindBlocks_.
    const auto snapshot = bindBlocks_;
    for (auto& block : snapshot)
        if (!(*block)()) std::erase(bindBlocks_, block);
}

}  // namespace dulm

#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// The promise library's handle on one queue: runs a block at once when the caller is there already, else later. Whoever
/// asks for the handle of the same queue gets the same one, as long as somebody holds it. The main queue's handle stands
/// for the main *thread*, whatever queue's job that thread runs at the moment.
class MZRQueue : public NSObject {
public:
    using Ref = std::shared_ptr<MZRQueue>;
    using BindBlock = std::function<bool()>;

    static Ref queue();  // over a serial queue of its own, "com.quemba.MZR.0x…"
    static Ref queueWithName(std::string name);
    static Ref queueOnMainThread();
    /// Of the running queue. A thread that belongs to no serial queue gets one of its own: promises need the order.
    static Ref queueOnCurrentDispatchQueue();
    static Ref queueWithDispatchQueue(const QueueRef& queue);

    explicit MZRQueue(QueueRef queue) : queue_(std::move(queue)) {}
    bool inQueue() const;
    void runSyncInQueue(const Job& block);  // waits for it
    void runAsyncInQueue(Job block);
    void queueAsync(Job block);  // always later
    const QueueRef& dispatchQueue() const { return queue_; }

    /// Runs before every block that goes through this handle, until it answers false.
    std::shared_ptr<BindBlock> addBindBlock(BindBlock block);
    void removeBindBlock(const std::shared_ptr<BindBlock>& block);

private:
    void bind();
    QueueRef queue_;
    std::vector<std::shared_ptr<BindBlock>> bindBlocks_;  // only touched on the queue
};

}  // namespace dulm

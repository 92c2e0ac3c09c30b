/*
 * Keeps observers in one list under a lock and hands each posted notification to those whose name
 * and sender filters match. Removing and posting both go through forget, which sweeps out entries
 * whose owner or sender has died. Blocks run after the lock is released, on copies of the entries,
 * so they may add, remove or post themselves.
 */
#include "platform/system/notification_center.h"

namespace dulm {

void NSNotificationCenter::addObserver(NSObject* observer, std::optional<std::string> name, const std::shared_ptr<NSObject>& sender,
                                       Block block) {
    std::lock_guard guard(lock_);
    // The sender's address is kept beside the weak pointer because a null address means any
    // sender, which an expired pointer alone couldn't be told from.
    observers_.push_back(
        {strong(observer), observer, std::move(name), sender, sender.get(), nullptr, std::make_shared<Block>(std::move(block)), ++added_});
}

NSNotificationCenter::Token NSNotificationCenter::addObserver(std::optional<std::string> name, const std::shared_ptr<NSObject>& sender,
                                                              QueueRef queue, Block block) {
    struct Holder : NSObject {};
    Token token = make<Holder>();
    // Held over both steps, so that back() is the entry just added. The inner call locks again, so
    // the lock must let its owner re-enter.
    std::lock_guard guard(lock_);
    addObserver(token.get(), std::move(name), sender, std::move(block));
    observers_.back().queue = std::move(queue);
    // The entry holds its owner only weakly; this reference keeps it alive when the caller drops
    // the token.
    tokens_.push_back(token);
    return token;
}

void NSNotificationCenter::removeObserver(const NSObject* observer, std::optional<std::string> name, const NSObject* sender) {
    forget([&](const Observer& one) {
        return one.ownerAddress == observer && (!name || one.name == name) && (!sender || one.senderAddress == sender);
    });
    std::lock_guard guard(lock_);
    std::erase_if(tokens_, [&](auto& one) { return one.get() == observer; });
}

/// Forgets those who leave or are gone already. What their blocks hold dies outside the lock: it may come back here.
void NSNotificationCenter::forget(const std::function<bool(const Observer&)>& leaves) {
    // Declared before the guard, and so destroyed after it has unlocked.
    std::vector<Observer> forgotten;
    std::lock_guard guard(lock_);
    const auto rest = std::stable_partition(observers_.begin(), observers_.end(), [&](const Observer& one) {
        return !one.owner.expired() && !(one.senderAddress && one.sender.expired()) && !leaves(one);
    });
    forgotten.assign(std::make_move_iterator(rest), std::make_move_iterator(observers_.end()));
    observers_.erase(rest, observers_.end());
}

bool NSNotificationCenter::isStillThere(uint64_t number) {
    std::lock_guard guard(lock_);
    return std::any_of(observers_.begin(), observers_.end(), [&](auto& one) { return one.number == number; });
}

void NSNotificationCenter::post(const std::string& name, std::shared_ptr<NSObject> sender, Dictionary userInfo) {
    const NSNotification notification{name, std::move(sender), std::move(userInfo)};
    // Sweeping first keeps a sender that got a dead one's address from matching the dead one's
    // observers.
    forget([](auto&) { return false; });
    std::vector<Observer> told;
    {
        std::lock_guard guard(lock_);
        for (auto& one : observers_)
            if ((!one.name || *one.name == name) && (!one.senderAddress || one.senderAddress == notification.object.get()))
                told.push_back(one);
    }
    for (auto& one : told) {
        auto owner = one.owner.lock();
        if (!owner || !isStillThere(one.number)) continue;  // an earlier observer may have removed it
        if (one.queue)
            one.queue->async([owner, block = one.block, notification] { (*block)(notification); });
        else
            (*one.block)(notification);
    }
}

}  // namespace dulm

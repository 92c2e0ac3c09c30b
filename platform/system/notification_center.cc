#include "platform/system/notification_center.h"

namespace dulm {

void NSNotificationCenter::addObserver(NSObject* observer, std::optional<std::string> name, const std::shared_ptr<NSObject>& sender,
                                       Block block) {
    std::lock_guard guard(lock_);
    observers_.push_back(
        {strong(observer), std::move(name), sender, sender.get(), nullptr, std::make_shared<Block>(std::move(block)), ++added_});
}

NSNotificationCenter::Token NSNotificationCenter::addObserver(std::optional<std::string> name, const std::shared_ptr<NSObject>& sender,
                                                              QueueRef queue, Block block) {
    struct Holder : NSObject {};
    Token token = make<Holder>();
    std::lock_guard guard(lock_);
    addObserver(token.get(), std::move(name), sender, std::move(block));
    observers_.back().queue = std::move(queue);
    tokens_.push_back(token);
    return token;
}

void NSNotificationCenter::removeObserver(const NSObject* observer, std::optional<std::string> name, const NSObject* sender) {
    std::vector<Observer> dropped;  // dies outside the lock
    std::vector<Token> tokens;
    std::lock_guard guard(lock_);
    auto stays = [&](const Observer& one) {
        auto owner = one.owner.lock();
        return owner && (owner.get() != observer || (name && one.name != name) || (sender && one.senderAddress != sender));
    };
    auto rest = std::stable_partition(observers_.begin(), observers_.end(), stays);
    dropped.assign(std::make_move_iterator(rest), std::make_move_iterator(observers_.end()));
    observers_.erase(rest, observers_.end());
    auto token = std::find_if(tokens_.begin(), tokens_.end(), [&](auto& one) { return one.get() == observer; });
    if (token != tokens_.end()) {
        tokens.push_back(std::move(*token));
        tokens_.erase(token);
    }
}

bool NSNotificationCenter::isStillThere(uint64_t number) {
    std::lock_guard guard(lock_);
    return std::any_of(observers_.begin(), observers_.end(), [&](auto& one) { return one.number == number; });
}

void NSNotificationCenter::post(const std::string& name, std::shared_ptr<NSObject> sender, Dictionary userInfo) {
    const NSNotification notification{name, std::move(sender), std::move(userInfo)};
    std::vector<Observer> told;
    {
        std::lock_guard guard(lock_);
        std::erase_if(observers_, [](auto& one) { return one.owner.expired() || (one.senderAddress && one.sender.expired()); });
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

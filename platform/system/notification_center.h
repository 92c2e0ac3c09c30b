#pragma once
#include <functional>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

struct NSNotification {
    std::string name;
    std::shared_ptr<NSObject> object;  // the sender; may be null
    Dictionary userInfo;
};

/// Tells everybody who asked: at once, on the posting thread, before the post returns, in the order of their asking. A post
/// inside a post works; so does leaving inside one. Observers that are gone are forgotten.
class NSNotificationCenter : public NSObject {
public:
    using Block = std::function<void(const NSNotification&)>;
    using Token = std::shared_ptr<NSObject>;
    static NSNotificationCenter& defaultCenter() { return shared<NSNotificationCenter>(); }

    /// No name: every notification. A sender: only that object's.
    void addObserver(NSObject* observer, std::optional<std::string> name, const std::shared_ptr<NSObject>& sender, Block block);
    void removeObserver(const NSObject* observer, std::optional<std::string> name = {}, const NSObject* sender = nullptr);
    /// Without an observer object: lasts until the token is removed. With a queue, the block runs there, later.
    Token addObserver(std::optional<std::string> name, const std::shared_ptr<NSObject>& sender, QueueRef queue, Block block);

    void post(const std::string& name, std::shared_ptr<NSObject> sender = nullptr, Dictionary userInfo = {});

private:
    struct Observer {
        std::weak_ptr<NSObject> owner;
        const NSObject* ownerAddress;
        std::optional<std::string> name;
        std::weak_ptr<NSObject> sender;
        const NSObject* senderAddress;  // null: any sender
        QueueRef queue;
        std::shared_ptr<Block> block;
        uint64_t number;
    };
    bool isStillThere(uint64_t number);
    void forget(const std::function<bool(const Observer&)>& leaves);

    Lock lock_;
    std::vector<Observer> observers_;
    std::vector<Token> tokens_;
    uint64_t added_ = 0;
};

}  // namespace dulm

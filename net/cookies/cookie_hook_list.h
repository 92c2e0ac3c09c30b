#pragma once
#include <algorithm>
#include <memory>
#include <vector>

#include "net/cookies/cookie_store.h"
#include "net/runtime/task_runner.h"

namespace net {

/// Those who watch one cookie, told in the order in which they came. A watch ends with its subscription, also while others are being
/// told; that may happen on another thread than the list's.
class CookieHookList {
public:
    /// Called where Notify is, or later by the given runner.
    std::unique_ptr<CookieHookSubscription> Add(CookieStore::ChangeCallback callback, std::shared_ptr<TaskRunner> runner = nullptr) {
        std::erase_if(hooks_, [](const Hook& hook) { return hook.callback.expired(); });
        auto subscription = std::make_unique<Subscription>(std::move(callback));
        hooks_.push_back({subscription->callback, std::move(runner)});
        return subscription;
    }

    void Notify(const CanonicalCookie& cookie, bool removed) {
        const std::vector<Hook> hooks = hooks_;  // one of them may add another
        for (const Hook& hook : hooks) {
            const auto tell = [callback = hook.callback, cookie, removed] {
                if (const auto alive = callback.lock()) (*alive)(cookie, removed);
            };
            if (hook.runner)
                hook.runner->PostTask(tell);
            else
                tell();
        }
    }

private:
    struct Subscription : CookieHookSubscription {
        explicit Subscription(CookieStore::ChangeCallback call)
            : callback(std::make_shared<CookieStore::ChangeCallback>(std::move(call))) {}
        const std::shared_ptr<const CookieStore::ChangeCallback> callback;
    };
    struct Hook {
        std::weak_ptr<const CookieStore::ChangeCallback> callback;
        std::shared_ptr<TaskRunner> runner;
    };
    std::vector<Hook> hooks_;
};

}  // namespace net

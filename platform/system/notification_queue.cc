#include "platform/system/notification_queue.h"

namespace dulm {

namespace {
struct WaitingNotification : NSObject {
    std::optional<NSNotification> notification;  // none once it is posted

    void postIfIdle() {
        if (!notification || RunLoop::current().mode() == LoopMode::Tracking) return;
        const NSNotification due = *std::exchange(notification, std::nullopt);
        Process::current().letGo(this);
        NSNotificationCenter::defaultCenter().post(due.name, due.object, due.userInfo);
    }
};
}  // namespace

void postNotificationWhenIdle(NSNotification notification) {
    const auto waiting = make<WaitingNotification>();
    waiting->notification = std::move(notification);
    Process::current().hold(waiting);
    RunLoop::current().observe(RunLoop::BeforeWaiting, waiting.get(), [one = waiting.get()] { one->postIfIdle(); });
    RunLoop::current().perform([] {}, LoopMode::Default);  // a loop that is idle already must become so again
}

}  // namespace dulm

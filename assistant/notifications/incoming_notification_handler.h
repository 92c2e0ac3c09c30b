#pragma once
#include "phone_sources/notifications_controller.h"

namespace dulm {

/// Would bring new mail to the watch when a push tells of it. This phone fetches no mail.
class BXEZirpoNotificationsController : public NSObject {};

/// Takes the notifications that reach the application. A local one opens what it stands for; pushes are about cards and mail, which this
/// phone doesn't fetch. Lives on the main thread.
class JEUIncomingNotificationHandler : public NSObject {
public:
    void applicationDidFinishLaunchingWithOptions(const Dictionary&) { mailController_ = make<BXEZirpoNotificationsController>(); }
    void applicationDidReceiveLocalNotification(const LocalNotification& notification) {
        BXEQuembaNotificationsController::sharedController().handleNotification(notification);
    }
    void applicationDidReceiveRemoteNotification(const Dictionary&, const UIBackgroundFetchCompletion& done) {
        done(UIBackgroundFetchResultNoData);
    }

private:
    std::shared_ptr<BXEZirpoNotificationsController> mailController_;
};

}  // namespace dulm

#include "sign_in_approval/app_info.h"

#include "platform/system/bundle.h"
#include "platform/system/user_notifications.h"

namespace dulm {

std::string VOBAppInfo::currentBundleIdentifier() { return NSBundle::mainBundle().bundleIdentifier; }

bool VOBAppInfo::canDisplayNotifications() {
    return UserNotifications::current().currentUserNotificationSettings() & UIUserNotificationTypeAlert;
}

std::shared_ptr<VOBAppBackgroundTask> VOBAppInfo::beginBestEffortBackgroundTask() {
    const auto task = make<VOBAppBackgroundTask>();
    task->taskIdentifier = UIApplication::sharedApplication().beginBackgroundTask("Sign-in approval", [task] { endBackgroundTask(*task); });
    return task;
}

void VOBAppInfo::endBackgroundTask(VOBAppBackgroundTask& task) {
    const auto identifier = std::exchange(task.taskIdentifier, UIApplication::UIBackgroundTaskInvalid);
    if (identifier != UIApplication::UIBackgroundTaskInvalid) UIApplication::sharedApplication().endBackgroundTask(identifier);
}

}  // namespace dulm

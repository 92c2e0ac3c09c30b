#pragma once
#include "platform/system/application.h"
#include "platform/system/local_authentication.h"

namespace dulm {

struct VOBAppBackgroundTask : NSObject {
    UIApplication::BackgroundTask taskIdentifier = UIApplication::UIBackgroundTaskInvalid;
};

/// What the library needs of the application. Main thread.
struct VOBAppInfo {
    static std::string currentBundleIdentifier();
    static bool canOpenURL(const std::string& url) { return UIApplication::sharedApplication().canOpenURL(url); }
    static bool canDisplayNotifications();
    /// Ends by itself when the system's time runs out; to end it again does no harm.
    static std::shared_ptr<VOBAppBackgroundTask> beginBestEffortBackgroundTask();
    static void endBackgroundTask(VOBAppBackgroundTask& task);
    static std::shared_ptr<LAContext> authenticationContext() { return LAContext::isAvailable() ? make<LAContext>() : nullptr; }
};

}  // namespace dulm

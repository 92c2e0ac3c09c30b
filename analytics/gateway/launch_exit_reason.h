#pragma once
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

enum class BXEAppLaunchReason { UserInitiated, URL, RemoteNotification, LocalNotification, Location, BLECentral, BLEPeripheral };
enum class BXEAppExitReason {
    SystemTerminated,  // taken for granted when the system has started this run
    Unknown,           // the last run left no mark
    UserTerminated,
};
std::optional<std::string> AppLaunchReasonName(BXEAppLaunchReason reason);
std::optional<std::string> AppExitReasonName(BXEAppExitReason reason);
BXEAppLaunchReason AppLaunchReasonFromLaunchOptions(const Dictionary& options);

/// From any thread, however early or late: the callback is called once, on the main queue, when launching has finished.
using BXEAppLaunchExitReasonCallback = std::function<void(BXEAppLaunchReason, BXEAppExitReason)>;
void AddAppLaunchExitReasonCallback(BXEAppLaunchExitReasonCallback callback);

/// Finds out why this run began and how the last one ended. Lives on the main thread.
class BXEAppLaunchExitReasonObserver : public NSObject {
public:
    static void load() { shared<BXEAppLaunchExitReasonObserver>(); }  // before launching finishes

private:
    friend void AddAppLaunchExitReasonCallback(BXEAppLaunchExitReasonCallback);
    void didMake() override;
    void record(const Dictionary& launchOptions);
    void flush();

    std::vector<BXEAppLaunchExitReasonCallback> callbacks_;
    std::optional<std::pair<BXEAppLaunchReason, BXEAppExitReason>> reasons_;
};

}  // namespace dulm

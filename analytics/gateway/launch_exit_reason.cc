/*
 * Derives why this run began from the launch options, and how the last one ended from a mark in
 * the user defaults, written when a run is told that it will terminate. Once launching has
 * finished, `record()` works out both reasons and `flush()` hands them to the callbacks waiting by
 * then. A callback added later takes the same way through `flush()`, on the main queue, where the
 * list and the reasons are used without a lock.
 */
#include "analytics/gateway/launch_exit_reason.h"

#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* terminationMarkKey = "kBXEApplicationDidReceiveTerminateNotification";

/// By their numbers; of several options the first counts.
constexpr struct {
    const char *name, *option;
} launchReasons[] = {
    {"User initiated", nullptr},
    {"URL", UIApplicationLaunchOptionsURLKey},
    {"Remote notification", UIApplicationLaunchOptionsRemoteNotificationKey},
    {"Local notification", UIApplicationLaunchOptionsLocalNotificationKey},
    {"Location event", UIApplicationLaunchOptionsLocationKey},
    {"BLE central event", UIApplicationLaunchOptionsBluetoothCentralsKey},
    {"BLE peripheral event", UIApplicationLaunchOptionsBluetoothPeripheralsKey},
};
constexpr const char* exitReasonNames[] = {"System terminated", "Unknown (system or user terminated)", "User terminated"};

std::optional<std::string> AppLaunchReasonName(BXEAppLaunchReason reason) {
    // The cast turns a negative value into a huge one, so a single comparison guards both ends of
    // the table.
    if (size_t(reason) >= std::size(launchReasons)) return std::nullopt;
    return launchReasons[size_t(reason)].name;
}

std::optional<std::string> AppExitReasonName(BXEAppExitReason reason) {
    if (size_t(reason) >= std::size(exitReasonNames)) return std::nullopt;
    return exitReasonNames[size_t(reason)];
}

BXEAppLaunchReason AppLaunchReasonFromLaunchOptions(const Dictionary& options) {
    // Starts at 1 because the first entry has no option to look for. With both the URL and the
    // location option present, the URL at index 1 wins over the location at 4.
    for (size_t reason = 1; reason < std::size(launchReasons); ++reason)
        if (options.contains(launchReasons[reason].option)) return BXEAppLaunchReason(reason);
    return BXEAppLaunchReason::UserInitiated;
}

void AddAppLaunchExitReasonCallback(BXEAppLaunchExitReasonCallback callback) {
    mainQueue()->async([callback = std::move(callback)] {
        auto& observer = shared<BXEAppLaunchExitReasonObserver>();
        observer.callbacks_.push_back(callback);
        observer.flush();
    });
}

void BXEAppLaunchExitReasonObserver::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidFinishLaunchingNotification, nullptr, [this](const NSNotification& notification) {
        mainQueue()->async(weakly(this, [this, options = notification.userInfo] { record(options); }));
    });
    center.addObserver(this, UIApplicationWillTerminateNotification, nullptr, [](auto&) {
        NSUserDefaults::standardUserDefaults().setObject(true, terminationMarkKey);
        NSUserDefaults::standardUserDefaults().synchronize();
    });
}

void BXEAppLaunchExitReasonObserver::record(const Dictionary& launchOptions) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const auto launch = AppLaunchReasonFromLaunchOptions(launchOptions);
    const auto byMark = defaults.boolForKey(terminationMarkKey) ? BXEAppExitReason::UserTerminated : BXEAppExitReason::Unknown;
    // A start by the system outweighs the mark: a run opened by a URL reports SystemTerminated
    // even if the last one left a mark.
    reasons_ = {launch, launch == BXEAppLaunchReason::UserInitiated ? byMark : BXEAppExitReason::SystemTerminated};
    // Must come after the mark has been read. If it stayed, the next run begun by the user would
    // report UserTerminated even without a new notice.
    defaults.removeObject(terminationMarkKey);
    flush();
}

void BXEAppLaunchExitReasonObserver::flush() {
    if (!reasons_) return;
    // The list is emptied before the calls, so a later flush can't call the same callback again.
    for (const auto& callback : std::exchange(callbacks_, {})) callback(reasons_->first, reasons_->second);
}

}  // namespace dulm

#pragma once
#include "location_reporting/records/motion_activity.h"
#include "location_reporting/runtime/thread.h"
#include "platform/base/property.h"

namespace dulm {

class ULRMotionActivityManager;

class ULRMotionActivityManagerDelegate {
public:
    virtual ~ULRMotionActivityManagerDelegate() = default;
    /// The user has evidently answered the question, one way or the other. Once in the application's life.
    virtual void allowedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager& manager) = 0;
    /// A call was refused, because the user mustn't be asked yet.
    virtual void deniedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager& manager) = 0;
};

/// The location library's only door to the motion service. Nothing that could make the phone ask for permission gets through before the
/// host application allows that. May be used on any thread; handlers and the delegate are called later, on the thread that asked.
class ULRMotionActivityManager : public NSObject {
public:
    using UpdateHandler = std::function<void(const std::shared_ptr<ULRMotionActivity>&)>;
    using QueryHandler = std::function<void(const ULRMotionActivities&, const NSError&)>;

    static bool motionActivitySupported();
    static bool isMotionActivityPromptComplete();  // remembered from launch to launch: the system doesn't tell
    static bool isMotionActivityPromptAllowed();
    static void setMotionActivityPromptAllowed(bool allowed);

    ULRMotionActivityManager();
    Property<std::weak_ptr<ULRMotionActivityManagerDelegate>> delegate;

    void startActivityUpdatesWithHandler(UpdateHandler handler);
    void stopActivityUpdates();

    void queryActivityStartingFromDate(Date from, Date to, QueryHandler handler);
    /// Waits for a second at most. None when there was no answer by then, or nobody may be asked; empty after an error, which is logged.
    std::optional<ULRMotionActivities> queryActivityStartingFromDate(Date from, Date to = Date::now());
    /// The last update while those run; else the last of the past hour, for which it may wait as above. Null when there is none.
    std::shared_ptr<ULRMotionActivity> currentActivity();

private:
    using DelegateMessage = void (ULRMotionActivityManagerDelegate::*)(ULRMotionActivityManager&);
    bool canProceedWithMotionActivityAccess();
    void takeUpdate(const CMMotionActivity& sample, ULRThread& caller, const UpdateHandler& handler);
    void answer(ULRThread& caller, Job callOfHandler);
    void schedule(ULRThread& caller, DelegateMessage message);

    const std::shared_ptr<CMMotionActivityManager> motionManager_;  // null on a phone without the service
    Lock lock_;
    bool updatesRunning_ = false;
    std::shared_ptr<ULRMotionActivity> lastUpdateActivity_;  // only while updates run
};

}  // namespace dulm

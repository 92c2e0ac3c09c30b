#pragma once
#include "location_reporting/gates/motion_activity_manager.h"
#include "location_reporting/runtime/errors.h"
#include "location_reporting/runtime/work_thread.h"

namespace dulm {

/// Where the library's manager gets the motion that it attaches to locations. It answers only while it is started and allowed, and is
/// allowed only for debugging. Starting it starts nothing in the system. May be used on any thread; a question may wait for a second.
class ULRMotionCollector : public NSObject, public ULRMonitorable {
public:
    static bool motionCollectionSupported() { return ULRMotionActivityManager::motionActivitySupported(); }
    static std::shared_ptr<ULRMotionCollector> create(const std::shared_ptr<ULRWorkThread>& workThread,
                                                      const std::shared_ptr<ULRErrorTracker>& analyticsManager);

    std::atomic<bool> motionCollectorAllowed = false;
    bool shouldUseMotionCollector() const { return motionCollectorAllowed && motionCollectionSupported(); }

    void startCollecting();
    void stopCollecting();
    bool isCollecting() const { return started_ && motionCollectorAllowed; }

    std::shared_ptr<ULRMotionActivity> currentActivity();
    std::optional<ULRMotionActivities> activitiesFromDate(Date from, Date to);

    void updateMonitorState() override {}  // it has none that a monitor cares about

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRMotionCollector(std::shared_ptr<ULRMotionActivityManager> manager) : motionActivityManager_(std::move(manager)) {}
    bool answers() const { return started_ && shouldUseMotionCollector(); }

    const std::shared_ptr<ULRMotionActivityManager> motionActivityManager_;
    std::atomic<bool> started_ = false;
};

}  // namespace dulm

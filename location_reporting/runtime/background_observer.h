#pragma once
#include "location_reporting/runtime/background_accounts.h"
#include "location_reporting/runtime/background_reporter.h"
#include "location_reporting/runtime/background_task.h"

namespace dulm {

/// Knows what the location library is doing while the application is in the background. Every component is handed the one observer, gets
/// its background tasks from it, and tells it when its managers start and stop. For debugging it can also watch the threads' loops: then it
/// keeps accounts of the time spent, tells the monitor, and raises an alarm when the application isn't suspended although it could be.
///
/// May be used on any thread. Its lock comes after those of tasks and managers, and before the delegate's.
class ULRBackgroundObserver : public NSObject, public ULRMonitorable {
public:
    static std::shared_ptr<ULRBackgroundObserver> create(std::weak_ptr<ULRMonitorableDelegate> delegate);

    UIApplication::State applicationState() const { return application_->applicationState(); }
    bool isApplicationActive() const { return applicationState() == UIApplication::Active; }
    bool isApplicationInForeground() const { return !isApplicationInBackground(); }
    bool isApplicationInBackground() const { return applicationState() == UIApplication::Background; }
    double backgroundTimeRemaining() const { return application_->backgroundTimeRemaining(); }  // seconds; huge for "unlimited"

    ULRTaskHandle backgroundTaskWithPurpose(const std::string& purpose, Job expirationHandler = {});

    // What is running. Work is held weakly: what goes away without a word no longer counts.

    using Work = ULRBackgroundObserverWork;
    void startedBackgroundTask(const std::shared_ptr<Work>& task) { started(Kind::Task, task); }
    void stoppedBackgroundTask(const Work& task) { stopped({Kind::Task}, task); }
    void startedLocationManager(const std::shared_ptr<Work>& manager) { started(Kind::Updating, manager); }
    void stoppedLocationManager(const Work& manager) { stopped({Kind::Updating, Kind::Deferring}, manager); }
    void startedDeferringLocationManager(const std::shared_ptr<Work>& manager) { started(Kind::Deferring, manager); }
    void stoppedDeferringLocationManager(const Work& manager) { stopped({Kind::Deferring}, manager); }
    void startedRangingBeaconsLocationManager(const std::shared_ptr<Work>& manager) { started(Kind::Ranging, manager); }
    void stoppedRangingBeaconsLocationManager(const Work& manager) { stopped({Kind::Ranging}, manager); }
    void startedBluetoothManager(const std::shared_ptr<Work>& manager) { started(Kind::Scanning, manager); }
    void stoppedBluetoothManager(const Work& manager) { stopped({Kind::Scanning}, manager); }

    /// Around the handling of a message from the system. Null for an empty identifier.
    using ImmediateWork = std::shared_ptr<const ULRBackgroundObserverRepresentedWork>;
    ImmediateWork startedImmediateWorkWithIdentifier(const std::string& identifier);
    void stoppedImmediateWork(const ImmediateWork& work);

    std::vector<std::string> currentWorkIdentifiers();  // the oldest first; updates that are deferred keep nothing running

    // The loops

    void addObservableThread(Thread& thread) { addObservableWorkThread(thread, ""); }
    /// While such a thread is busy, it is work of the library under that identifier.
    void addObservableWorkThread(Thread& thread, const std::string& identifier);
    void removeObservableThread(const Thread& thread);

    bool isObservationEnabled();
    void setObservationEnabled(bool enabled);  // turning it on takes up the counters of earlier launches
    void resetObservation();
    // All 0 while observation is off; intervals are seconds.
    uint64_t ulrWorkBackgroundRunloopSpins() { return counters().ulrWorkRunloopSpins; }
    uint64_t totalBackgroundRunloopSpins() { return counters().totalRunloopSpins; }
    double ulrWorkBackgroundInterval();
    double totalBackgroundInterval();

    /// Called once, on the main thread, when the application has run in the background for 20 seconds without work of the library. While
    /// the loops are observed it takes a monitor to keep that time.
    void setSuspensionFailureAlarm(Job alarm);
    Job suspensionFailureAlarm();

    void updateMonitorState() override;

    const std::weak_ptr<ULRMonitorableDelegate> delegate;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRBackgroundObserver(std::weak_ptr<ULRMonitorableDelegate> delegate) : delegate(std::move(delegate)) {}

    enum class Kind { Task, Updating, Deferring, Ranging, Scanning };
    struct RunningWork {
        Kind kind;
        const Work* address;
        std::weak_ptr<Work> owner;
        ULRBackgroundObserverRepresentedWork snapshot;
    };
    struct ObservedLoop {
        std::shared_ptr<Thread> thread;
        std::string workIdentifier;
        std::shared_ptr<NSObject> subscription = {};  // the loop reports as long as this lives
        uint64_t busySince = 0;
    };

    void started(Kind kind, const std::shared_ptr<Work>& work);
    void stopped(std::initializer_list<Kind> kinds, const Work& work);
    std::vector<ULRBackgroundObserverRepresentedWork> currentRepresentedWork();
    bool isDeferring(const Work* manager) const;

    void subscribe(ObservedLoop& loop);
    ObservedLoop* observedLoopOf(const Thread* thread);
    void runloopStart(const Thread* thread);
    void runloopEnd(const Thread* thread);

    ULRBackgroundAccounts::Counters counters();
    ULRBackgroundAccounts::Situation situation();
    bool isAnythingBusy();
    void observedWorkStart();
    void observedWorkEnd();
    void findMonitor();
    void updateMonitorForced(bool forced);

    const std::shared_ptr<UIApplication> application_ = strong(&UIApplication::sharedApplication());
    Lock lock_;
    bool observationEnabled_ = false;
    std::vector<RunningWork> running_;
    std::vector<ImmediateWork::weak_type> immediateWork_;
    std::vector<ObservedLoop> loops_;
    ULRBackgroundAccounts accounts_;
    ULRBackgroundReporter reporter_;
    std::weak_ptr<ULRMonitor> monitor_;
};

}  // namespace dulm

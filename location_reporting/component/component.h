#pragma once
#include "location_reporting/component/collection_tracker.h"
#include "location_reporting/component/holders.h"
#include "location_reporting/gates/location_manager.h"
#include "location_reporting/gates/power_observer.h"
#include "location_reporting/runtime/work_thread.h"
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// The base of the triggers and the collectors: something with a location manager of its own, that works on the work thread and tells its
/// delegate on the delegate's.
///
/// Public calls may come on any thread. They set a flag and post a block that reads the flag again, so that of a quick stop and start the
/// last wins. Private functions run on the work thread, unless they say otherwise.
class ULRComponent : public NSObject, public ULRMonitorable, public ULRLocationManagerDelegate {
public:
    struct Setup {
        std::shared_ptr<ULRThread> delegateThread;
        std::shared_ptr<ULRWorkThread> workThread;
        std::shared_ptr<ULRBackgroundObserver> backgroundObserver;
        std::shared_ptr<ULRCollectionTracker> analyticsManager;
        std::shared_ptr<ULRPowerObserver> powerObserver = {};  // only for those that make locations
    };

    /// `ULRComponent::create<ULRTriggerManager>(delegate, setup)`. Waits for the work thread; null when that has stopped, or something is
    /// missing. The delegate is held weakly.
    template <class Component>
    static std::shared_ptr<Component> create(const std::shared_ptr<typename Component::Delegate>& delegate, const Setup& setup) {
        if (!canBeMade(typeid(Component), delegate != nullptr, setup, Component::makesLocations)) return nullptr;
        const auto component = make<Component>(delegate, setup);
        return static_cast<ULRComponent&>(*component).setUpOnWorkThread() ? component : nullptr;
    }
    static constexpr bool makesLocations = false;

    void updateMonitorState() override {}
    void deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) override {}

protected:
    ULRComponent(std::weak_ptr<ULRMonitorableDelegate> delegate, const Setup& setup);
    virtual void setUp() = 0;  // once, when the location manager is there

    // These serve on any thread. The first "%@" of each text is the name of the class.

    template <class... A>
    void trace(std::string_view text, const A&... arguments) const {
        ULRLog(ULRLogLevel::Trace, text, isa(), arguments...);
    }
    NSError report(const NSError& error, const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const {
        return ULRLogAndTrackError(analyticsManager_.get(), error, function, line);
    }
    /// For the location manager's messages; logs when it says no.
    bool arrivedOnWorkThread(const char* message, const char* protocol = "CLLocationManagerDelegate") const;
    void post(Job work);  // to the work thread; the component lives until then

    std::string purpose(const char* suffix) const { return format("%@-%@", isa(), suffix); }
    ULRTaskHandle backgroundTask(const char* suffix, Job expirationHandler = {});

    /// What becomes of a call when the system grants no background time for it, or that runs out before its turn.
    enum class WithoutTime { Drop, Call };
    void tellDelegate(const char* suffix, std::string lineAtExpiry, WithoutTime rule, Job call);
    std::shared_ptr<ULRMonitor> monitor() const;
    void tellMonitor(const char* suffix, WithoutTime rule, std::function<void(ULRMonitor&)> call);  // nothing without a monitor

    template <class Cache>
    std::shared_ptr<Cache> makeCache() const {
        return ULRPersistentCache::create<Cache>({ULRAllIdentitiesCacheIdentifier, backgroundObserver_, analyticsManager_});
    }
    void clearCacheOrReport(ULRPersistentCache& cache) const;

    const std::shared_ptr<ULRThread> delegateThread_;
    const std::shared_ptr<ULRWorkThread> workThread_;
    const std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;
    const std::shared_ptr<ULRCollectionTracker> analyticsManager_;
    std::shared_ptr<ULRLocationManager> locationManager_;

private:
    static bool canBeMade(Class kind, bool hasDelegate, const Setup& setup, bool needsPowerObserver);
    bool setUpOnWorkThread();
    void callWithTime(ULRThread& thread, const ULRTaskHandle& task, WithoutTime rule, Job call);

    const std::weak_ptr<ULRMonitorableDelegate> monitorSource_;
};

/// What an error of the location manager means to a component.
enum class ULRLocationFailure { NotKnownYet, PromptNotAllowed, Denied, Other };
ULRLocationFailure ULRLocationFailureOf(const NSError& error);

inline bool ULRIsKnownVisitDate(Date date) { return date != Date::distantPast() && date != Date::distantFuture(); }
inline std::shared_ptr<CLLocation> ULRFixOfVisit(const CLVisit& visit, Date date) {
    return make<CLLocation>(visit.coordinate, -1, visit.horizontalAccuracy, -1, date);
}

}  // namespace dulm

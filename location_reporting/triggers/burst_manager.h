#pragma once
#include "location_reporting/component/component.h"
#include "location_reporting/stores/burst_request_cache.h"
#include "platform/system/device.h"

namespace dulm {

class ULRBurstManager;

// Posted on the main thread, with the request as the sender. A weak battery cancels, too.
inline constexpr const char* ULRManagerBurstRequestExpirationNotification = "ULRManagerBurstRequestExpirationNotification";
inline constexpr const char* ULRManagerBurstRequestCancellationNotification = "ULRManagerBurstRequestCancellationNotification";

class ULRBurstManagerDelegate : public virtual ULRMonitorableDelegate {
public:
    virtual void burstReportTriggerFromBurstManager(ULRBurstManager& manager) = 0;  // on the delegate thread
};

/// For a host application that wants the location reported often for a while. As long as a request is active, it keeps the application
/// running with coarse updates that nobody reads, and triggers at once and then at the shortest interval that is asked for. Requests
/// outlast the program. A burst that has lost its background time or its permission goes on only at the next request, cancellation or
/// start. May be used on any thread.
class ULRBurstManager : public ULRComponent {
public:
    using Delegate = ULRBurstManagerDelegate;

    void startBursts() { setBurstsStarted(true); }
    void stopBursts() { setBurstsStarted(false); }  // the requests stay

    /// For 120 to 7,200 seconds, every 60 to 600.
    Result<std::shared_ptr<ULRBurstRequest>> reportingBurstWithDuration(double duration, double reportInterval);
    void cancelReportingBurst(const std::shared_ptr<ULRBurstRequest>& request);
    void cancelAllReportingBursts();
    ULRBurstRequests burstRequests();

    void updateMonitorState() override;
    void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) override;
    void deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) override;

    const std::weak_ptr<Delegate> delegate;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBurstManager(const std::shared_ptr<Delegate>& delegate, const Setup& setup) : ULRComponent(delegate, setup), delegate(delegate) {}
    void setUp() override;

    // On any thread.
    void setBurstsStarted(bool started);
    NSError refusalOfRequest(double duration, double reportInterval);
    bool powerAllowsBurst();
    void cancelAll(const char* line);
    void announce(const char* notification, const ULRBurstRequests& requests);
    void updateBurstSoon() {
        post([this] { updateBurst(); });
    }

    ULRBurstRequests unexpiredBurstRequests();
    void updateBurst();
    void burstBeat();
    void endBurst();
    void clearBurstTaskAndTimer();

    std::shared_ptr<ULRBurstRequestCache> requestCache_;
    std::atomic<bool> burstsStarted_ = false;
    ULRHeldTask burstTask_;
    ULRHeldTimer burstBeatTimer_;
    std::optional<Duration> lastReport_;  // on the clock that nobody sets
    ULRBurstRequests lastLoggedBurstRequests_;

    Lock lock_;  // guards what follows, and changes of the requests; before the cache's
    bool cachePastFirstLoad_ = false;
    ULRBurstRequests lastMonitorBurstRequests_;
    UIDeviceBatteryState lastLoggedBatteryState_ = UIDeviceBatteryStateUnknown;
    float lastLoggedBatteryLevel_ = -1;
};

}  // namespace dulm

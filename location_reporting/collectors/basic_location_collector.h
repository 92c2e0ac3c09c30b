#pragma once
#include "location_reporting/collectors/location_collector.h"
#include "platform/system/telephony.h"

namespace dulm {

/// The usual collector. A run reports at most one location, the newest usable fix. It ends when that is accurate enough, when nothing
/// better has come for 15 seconds, or after 45 seconds. May be used on any thread.
class ULRBasicLocationCollector : public ULRLocationCollector {
public:
    void startCollecting() override {
        post([this] { startRun(false); });
    }
    void startCollectingForBurst() {
        post([this] { startRun(true); });
    }  // however recently the last run began

    // For debugging.
    bool gpsAllowed() const { return gpsAllowed_; }
    void setGPSAllowed(bool allowed);

    void locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBasicLocationCollector(const std::shared_ptr<Delegate>& delegate, const Setup& setup) : ULRLocationCollector(delegate, setup) {}
    void setUp() override;

    bool shouldUseGPS();
    void updateLocationAccuracy();
    void startRun(bool ignoringLastCollectionStart);
    void finishAfter(ULRHeldTimer& timer, Duration delay);
    bool canRunGoOn() const override { return collectionBackgroundTask_.isRunning(); }
    void finishCollecting() override;
    void clearCollectionState() override;

    std::atomic<bool> gpsAllowed_ = true;
    const std::shared_ptr<CTTelephonyNetworkInfo> telephonyNetworkInfo_ = make<CTTelephonyNetworkInfo>();
    ULRHeldTimer collectionMaxTimer_, collectionQualityStepTimer_;
    ULRHeldTask collectionBackgroundTask_;
    std::shared_ptr<ULRLocation> toReportLocation_;
};

}  // namespace dulm

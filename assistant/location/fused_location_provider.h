#pragma once
#include "assistant/location/current_location_service.h"
#include "platform/system/phone_user.h"
#include "watch_link/rpc/rpc_dispatcher.h"

namespace dulm {

/// Tells the watch where the phone is, for as long as the watch has requests for that: at most one fix for every 20 seconds, and the last
/// known one whenever it asks anew, or a new one within five seconds if that is old. Only what may be reported goes there. The watch's wish
/// outlives the program, but not its pairing. The link makes and owns it. Lives on the main thread.
class BXRFusedLocationProvider : public NSObject, public BXRLocationRequestListener {
public:
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;
    void maybeSendLocationToWatch(const std::shared_ptr<CLLocation>& fix);

    static std::shared_ptr<BFZDataBundle> buildDataBundleForLocation(const CLLocation& fix);

private:
    void didMake() override;
    void handleCapabilityQueryWithAppKey(const BFZAppKeyProto& appKey);
    void handleLocationRequests(const Data& data);
    bool lastKnownLocationIsStale() const;
    bool lastLocationTimeReportedTooCloseToNewLocationTime(Date time) const;
    void sendLocationIfConnected(const CLLocation& fix);

    Personal<std::shared_ptr<CLLocation>> lastKnownLocation_;
    std::optional<Date> lastLocationTimeReported_;
    const std::shared_ptr<BXRCurrentLocationService> locationService_ = make<BXRCurrentLocationService>();
};

/// Hands the fix to the link's provider; nothing happens before the link is brought up.
void offerLocationToWatch(const std::shared_ptr<CLLocation>& fix);

}  // namespace dulm

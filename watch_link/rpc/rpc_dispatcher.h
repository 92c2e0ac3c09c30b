#pragma once
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

/// Posted on the main thread when the watch polls, which wakes the application: the moment for what is due now and then.
inline constexpr const char* kJEUTessalineDidReceivePollingRequest = "kJEUTessalineDidReceivePollingRequest";

/// Tells the watch where the phone is. Who does binds it in the service locator; the link asks for one whenever it is brought up.
class BXRLocationRequestListener : public BXRRPCServiceListener {};

/// Takes each call of the watch to whoever answers it, by its action.
class BXRRpcDispatcher : public NSObject, public BXRRPCServiceListener {
public:
    BXRRpcDispatcher();
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;
    const Data& dataReceived() const { return dataReceived_; }  // with the last call

private:
    void handleWristGestureHelp(const BFZDataBundle& request, const BFZAppKeyProto& appKey);
    void handleWifiManualEntryQuery(const BFZDataBundle& request);
    void handleWifiSettingResult(const BFZDataBundle& request);
    void handleRemoteIntentAction(const BFZDataBundle& request, const BFZAppKeyProto& appKey);

    const std::shared_ptr<BXRRPCServiceListener> proxyListener_, settingsListener_;
    Data dataReceived_;
};

}  // namespace dulm

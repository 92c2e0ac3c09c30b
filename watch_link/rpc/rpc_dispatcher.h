#pragma once
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

// Who serves these calls binds it in the service locator.
class BXRProxyRequestListener : public BXRRPCServiceListener {};     // the watch's way to the internet
class BXRLocationRequestListener : public BXRRPCServiceListener {};  // where the phone is

/// Takes each call of the watch to whoever answers it, by its action.
class BXRRpcDispatcher : public NSObject, public BXRRPCServiceListener {
public:
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;
    const Data& dataReceived() const { return dataReceived_; }  // with the last call

private:
    void handleWristGestureHelp(const BFZDataBundle& request, const BFZAppKeyProto& appKey);
    void handleWifiManualEntryQuery(const BFZDataBundle& request);
    void handleWifiSettingResult(const BFZDataBundle& request);
    void handleRemoteIntentAction(const BFZDataBundle& request, const BFZAppKeyProto& appKey);

    const std::shared_ptr<BXRRPCServiceListener> settingsListener_ = newSettingsListener();
    static std::shared_ptr<BXRRPCServiceListener> newSettingsListener();
    Data dataReceived_;
};

}  // namespace dulm

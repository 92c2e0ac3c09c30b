#pragma once
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

/// Answers what the watch's settings application asks of the phone.
class BXRSettingsRpcListener : public NSObject, public BXRRPCServiceListener {
public:
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;
};

}  // namespace dulm

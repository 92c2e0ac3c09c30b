#include "voice/relay/rpc_dispatcher.h"

#include "foundation/logging/log.h"

namespace dulm {

// Some watches put the first part of an action before it once more.
BXRRPCServiceListener* BXEQuembaRPCDispatcher::listenerFor(const std::string& action) const {
    using voice_protocol::voiceAction;
    if (action == voiceAction || action == format("/w6%@", voiceAction) || action == voice_protocol::latencyAction)
        return voiceListener_.get();
    if (action == textSearchAction || action == format("/w6textsearch%@", textSearchAction)) return textListener_.get();
    return nullptr;
}

void BXEQuembaRPCDispatcher::handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey,
                                                        const std::string& action, const Data& data) {
    if (auto* listener = listenerFor(action)) return listener->handleMessageWithRequestId(requestId, appKey, action, data);
    logError("Nobody answers the watch's call of %@", action);
}

}  // namespace dulm

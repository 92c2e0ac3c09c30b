#pragma once
#include "messages/link/data_bundle.proto.h"
#include "messages/usage_log/session.proto.h"

namespace dulm {

/// The phone's notes on where the time of a voice query goes, which the watch asks for afterwards. Lives on the main thread.
class BXEVoiceLatencySession {
public:
    using Type = messages::Event_Type;
    explicit BXEVoiceLatencySession(int64_t sessionId);

    void addEventOfType(Type type, int32_t requestId = notGiven, int32_t requestCommand = notGiven, int32_t error = notGiven);
    void addErrorEventOfType(Type type, int32_t error) { addEventOfType(type, notGiven, notGiven, error); }
    void addRpcEventOfType(Type type, int32_t requestId, int32_t requestCommand) { addEventOfType(type, requestId, requestCommand); }
    std::shared_ptr<BFZDataBundle> rpcBundleForSession(const std::string& invocationId) const;

private:
    static constexpr int32_t notGiven = -1;
    const std::shared_ptr<messages::Session> session_ = make<messages::Session>();
};

}  // namespace dulm

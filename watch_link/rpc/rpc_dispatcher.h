#pragma once
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

/// Posted on the main thread when the watch polls, which wakes the application: the moment for what is due now and then.
inline constexpr const char* kJEUTessalineDidReceivePollingRequest = "kJEUTessalineDidReceivePollingRequest";

/// Tells the watch where the phone is. Who does binds it in the service locator; the link asks for one whenever it is brought up.
class BXRLocationRequestListener : public BXRRPCServiceListener {};

struct BXRRpcCall {
    int32_t requestId;
    std::shared_ptr<BFZAppKeyProto> appKey;  // the caller's
    std::string action;
    Data data;

    void passTo(const std::shared_ptr<BXRRPCServiceListener>& listener) const;  // which may be null
};

/// Knows who answers which of the watch's calls. The link's own stand in a table (rpc_dispatcher.cc); a feature adds a row for each of its
/// own when the application is set up:
///
///     BXRRpcDispatcher::sharedInstance().answer("/reminders/open", [](const BXRRpcCall& call) { … });
///
/// Some watches put the first part of an action before it once more, as in "/reminders/reminders/open".
class BXRRpcDispatcher : public NSObject, public BXRRPCServiceListener {
public:
    using Answer = std::function<void(const BXRRpcCall&)>;

    static BXRRpcDispatcher& sharedInstance() { return shared<BXRRpcDispatcher>(); }
    BXRRpcDispatcher();
    void answer(const std::string& action, Answer answer) { answers_[action] = std::move(answer); }
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;

private:
    std::map<std::string, Answer> answers_;  // by action
};

}  // namespace dulm

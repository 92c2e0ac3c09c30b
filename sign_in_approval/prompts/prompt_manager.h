#pragma once
#include "sign_in_approval/prompts/prompt.h"
#include "sso/authorization.h"
#include "sso/oauth2/errors.h"

namespace dulm {

/// Talks to the service about prompts, sealed with the keys of one enrolment. An enrolment that the service doesn't know (404) is
/// deleted, so that the next check makes a new one. Main thread; each call calls back once, if there is anybody to call.
struct VOBPromptManager {
    using Auth = std::shared_ptr<SSOAuthorization>;
    using PromptsCallback = std::function<void(const Result<VOBPrompts>&)>;

    /// Those that haven't expired.
    static void fetchPromptsWithAuth(const Auth& auth, const Data& keyHandle, std::optional<uint64_t> sessionId, PromptsCallback callback);
    static void sendSyncRequest(const std::shared_ptr<VOBTxSyncRequest>& request, const Auth& auth, const Data& keyHandle,
                                ErrorCallback callback);
    static void respondToTransactionRequest(const std::shared_ptr<VOBTxRequest>& request, const std::shared_ptr<VOBTxResponse>& response,
                                            const Auth& auth, const Data& keyHandle, ErrorCallback callback);

    /// Their expiry moves by what the phone's clock is ahead of the server's, where that is known.
    static VOBPrompts promptsFromTransactionRequests(const std::vector<std::shared_ptr<VOBTxRequest>>& requests,
                                                     std::optional<Date> serverTime, const std::string& userID);
};

}  // namespace dulm

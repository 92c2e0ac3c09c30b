/*
 * Asks the service for the prompts of one enrolment, reports to it and sends it the user's
 * answers. Both sync calls go through exchangeSyncRequest(): a token is fetched and written into
 * the message, which is then sealed and sent. A reply holds no token, so it is sealed at once. An
 * answer with prompts is unsealed, parsed and fitted to the phone's clock. Nothing is remembered
 * here between calls; the keys live in the credential store, which changes with how the service
 * answered.
 */
#include "sign_in_approval/prompts/prompt_manager.h"

#include "sign_in_approval/app_info.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/device_info.h"
#include "sign_in_approval/enrollment/credential_store.h"
#include "sign_in_approval/errors.h"
#include "sign_in_approval/secure_message/parsing.h"
#include "sign_in_approval/sendolium.h"

namespace dulm {

constexpr int64_t unknownEnrollmentStatus = 404;

// Needs both the device's key pair and the master key of this enrolment; if either is absent, the
// result is MissingKeys and nothing is sealed. The type is sealed along with the bytes, so it has
// to fit the message: TxSyncRequest for a sync, TxReply for a ledger.
static Result<std::string> secureMessageForServerFromProtobuf(const PBGeneratedMessage& message, THZVType type, const Data& keyHandle) {
    const auto deviceKeys = VOBCredentialStore::userKeyPairForDevice();
    const auto masterKey = VOBCredentialStore::masterKeyForKeyHandle(keyHandle);
    if (!deviceKeys || !masterKey) return errorOf(VOBError::MissingKeys);
    const auto sealed = VOBTransportCrypto::secureMessageForServerFromPayload({message.data(), type}, *deviceKeys, masterKey);
    if (!sealed) return errorOf(VOBError::Crypto);
    return sendoliumTextFromBytes(*sealed);
}

// Only 404 costs the enrolment its keys. Other errors, such as a 500 or a lost connection, say
// nothing about the enrolment and leave the store alone.
static void updateCredentialStoreForKeyHandle(const Data& keyHandle, const std::string& userID, const NSError& error) {
    if (!error)
        VOBCredentialStore::deleteKeysForUserID(userID, keyHandle);
    else if (error.code() == unknownEnrollmentStatus)
        VOBCredentialStore::deleteEnrollmentForKeyHandle(keyHandle);
}

/// The token goes into the sealed message, so it must be fresh before the request is made.
static void prefetchTokenForAuthorization(const VOBPromptManager::Auth& auth, const ErrorCallback& callback) {
    // Ends after the callback, so that sealing and handing over the request still happen within
    // the background task.
    const auto task = VOBAppInfo::beginBestEffortBackgroundTask();
    auth->authorizeRequest(nullptr, [task, callback](const NSError& error) {
        mainQueue()->perform([=] {
            callback(error);
            VOBAppInfo::endBackgroundTask(*task);
        });
    });
}

/// `failed` is for what goes wrong before the service is asked.
static void exchangeSyncRequest(const std::shared_ptr<VOBTxSyncRequest>& request, const std::shared_ptr<VOBHzvDeviceInfoUpdate>& update,
                                const VOBPromptManager::Auth& auth, const Data& keyHandle, const ErrorCallback& failed,
                                const PWXDService::Completion& answered) {
    prefetchTokenForAuthorization(auth, [=](const NSError& error) {
        // Goes to `failed`, not `answered`: the credential store is touched only in `answered`, so
        // a token error whose code happens to be 404 can't delete an enrolment.
        if (error) return failed(error);
        update->setOauthToken(auth->accessToken());
        // Written into the caller's own objects, and before sealing, since later changes wouldn't
        // be in the sealed text.
        request->setHzvDeviceInfoUpdate(update);
        request->setDeviceTimeMillis(Number(VOBDateProvider::currentDate().since1970() * 1000).int64());
        const auto sealed = secureMessageForServerFromProtobuf(*request, THZVType::TxSyncRequest, keyHandle);
        if (!sealed) return failed(sealed.error());

        const auto body = make<PWXDSendolium_SyncTxRequest>();
        body->setSecureSyncRequest(*sealed);
        const auto query = PWXDSendoliumQuery_KibronaSynctx::queryWithObject(body);
        query->setAdditionalHTTPHeaders({{"Authorization", "Bearer " + auth->accessToken()}});
        VOBServiceSendoliumFactory::serviceFactory().serviceWithAuthorization(auth)->run(query, answered);
    });
}

static Result<VOBPrompts> parseSyncTransactionResponse(const std::shared_ptr<PWXDObject>& object, const std::string& userID) {
    // An object of another class gives null here and goes on as empty bytes.
    const auto answer = std::dynamic_pointer_cast<PWXDSendolium_SyncTxResponse>(object);
    const auto payload =
        VOBProtocolManager::payloadFromServerMessage(answer ? bytesFromSendoliumText(answer->secureSyncResponse()) : Data());
    if (!payload) return payload.error();
    const auto response = parsedOrNull<VOBTxSyncResponse>(payload->message);
    if (!response) return errorOf(VOBError::UnexpectedResponse);
    std::optional<Date> serverTime;
    // Set only if the field is there. A missing time read as 0 would mean 1970, and the phone
    // would seem to be decades ahead.
    if (response->hasCurrentTimeMillis()) serverTime = Date::since1970(double(response->currentTimeMillis()) / 1000);
    return VOBPromptManager::promptsFromTransactionRequests(response->pendingTxRequestsArray().vector(), serverTime, userID);
}

/// For calls whose answer says nothing but how they went.
static PWXDService::Completion bookkeepingBefore(const ErrorCallback& callback, const Data& keyHandle, const std::string& userID) {
    return [=](const auto&, const auto&, const NSError& error) {
        // Comes before the callback, so a caller that tries again straight after a 404 finds the
        // enrolment already gone. Key handle and user are captured as copies, because the caller's
        // references may be dead by the time of the answer.
        updateCredentialStoreForKeyHandle(keyHandle, userID, error);
        callback(error);
    };
}

void VOBPromptManager::fetchPromptsWithAuth(const Auth& auth, const Data& keyHandle, std::optional<uint64_t> sessionId,
                                            PromptsCallback callback) {
    // Without a callback nobody would get the prompts, so no request is made. The other two calls
    // still send theirs, because it matters to the service.
    if (!callback) return;
    const auto request = make<VOBTxSyncRequest>();
    request->setListPendingTxRequests(true);
    request->setNewState(VOBTxSyncRequest_TxSyncState::Seen);
    if (sessionId) request->setSessionHash(*sessionId);
    const auto update = VOBDeviceInfo::defaultDeviceInfoUpdate();
    update->setNotificationEnabled(VOBAppInfo::canDisplayNotifications());

    // Read before the request leaves, so the prompts are filed under the account that asked.
    const std::string userID = auth->identity()->userID();
    exchangeSyncRequest(request, update, auth, keyHandle, callback, [=](const auto&, const auto& answer, const NSError& error) {
        if (!error) return callback(parseSyncTransactionResponse(answer, userID));
        updateCredentialStoreForKeyHandle(keyHandle, userID, error);
        callback(error);
    });
}

void VOBPromptManager::sendSyncRequest(const std::shared_ptr<VOBTxSyncRequest>& request, const Auth& auth, const Data& keyHandle,
                                       ErrorCallback callback) {
    // Calling an empty std::function throws, and the code below calls it unchecked.
    if (!callback) callback = [](const NSError&) {};
    exchangeSyncRequest(request, VOBDeviceInfo::defaultDeviceInfoUpdate(), auth, keyHandle, callback,
                        bookkeepingBefore(callback, keyHandle, auth->identity()->userID()));
}

void VOBPromptManager::respondToTransactionRequest(const std::shared_ptr<VOBTxRequest>& request,
                                                   const std::shared_ptr<VOBTxResponse>& response, const Auth& auth, const Data& keyHandle,
                                                   ErrorCallback callback) {
    if (!callback) callback = [](const NSError&) {};
    // Request and answer travel in one sealed message, so the service sees which request was
    // answered.
    const auto ledger = make<VOBTxLedger>();
    ledger->setTxRequest(request);
    ledger->setTxResponse(response);
    const auto sealed = secureMessageForServerFromProtobuf(*ledger, THZVType::TxReply, keyHandle);
    if (!sealed) return callback(sealed.error());

    const auto body = make<PWXDSendolium_ReplyTxRequest>();
    body->setSecureTxLedger(*sealed);
    const auto service = VOBServiceSendoliumFactory::serviceFactory().serviceWithAuthorization(auth);
    service->run(PWXDSendoliumQuery_KibronaReplytx::queryWithObject(body),
                 bookkeepingBefore(callback, keyHandle, auth->identity()->userID()));
}

VOBPrompts VOBPromptManager::promptsFromTransactionRequests(const std::vector<std::shared_ptr<VOBTxRequest>>& requests,
                                                            std::optional<Date> serverTime, const std::string& userID) {
    const Date now = VOBDateProvider::currentDate();
    // Negative if the phone is behind, and 0 if the server's time isn't known. Say the phone shows
    // 12:05 and the server 12:00, which makes 300 seconds: a prompt that expires at 12:01 for the
    // server gets 12:06 here and is kept, where the uncorrected time would have dropped it.
    const double secondsAhead = now - serverTime.value_or(now);
    VOBPrompts prompts;
    for (const auto& request : requests) {
        const auto prompt = make<VOBPrompt>();
        prompt->transactionRequest = request;
        prompt->userID = userID;
        prompt->receivedDate = now;
        const Date expiry = Date::since1970(double(request->txParams()->expiryTimeMillis()) / 1000) + secondsAhead;
        prompt->expiryDate = std::min(expiry, Date::distantFuture());  // no later one could be stored
        // A prompt that expires exactly now is left out, as it is in the prompt store and the
        // state machine.
        if (prompt->expiryDate > now) prompts.push_back(prompt);
    }
    return prompts;
}

}  // namespace dulm

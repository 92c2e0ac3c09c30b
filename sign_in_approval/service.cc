/*
 * Keeps the accounts of this device enrolled, fetches and answers their sign-in prompts, and makes
 * offline codes. Calls that need the network wait in a queue for each user: queueAuthorizedAction
 * adds one, startWaitingActions begins it, authorizeUserID gets the authorization, and the
 * action's finish callback lets the next one start. An action that doesn't call finish holds up
 * its user's queue, while other users go on. Prompts and keys live in the shared stores; this
 * class remembers which enrolments and answers are still under way.
 */
#include "sign_in_approval/service.h"

#include "platform/storage/user_defaults.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/device_info.h"
#include "sign_in_approval/errors.h"
#include "sign_in_approval/one_time_codes.h"
#include "sign_in_approval/prompts/prompt_manager.h"
#include "sign_in_approval/prompts/prompt_store.h"
#include "sign_in_approval/prompts/state_machine.h"
#include "sign_in_approval/secure_message/parsing.h"

namespace dulm {

constexpr const char* screenlockDateKey = "kVOBServiceScreenlockDate";

// An error made by default stands for success.
static void reportTo(const ErrorCallback& callback, const NSError& error = {}) {
    if (callback) callback(error);
}

static Data currentKeyHandleOf(const std::string& userID) {
    return VOBCredentialStore::enrollmentForUserID(userID).value_or(VOBEnrollment()).keyHandle;
}

void VOBService::didMake() { VOBPromptStore::promptStore(); }  // from now on it drops what has expired since the last launch, too

// One action at a time

void VOBService::queueAuthorizedAction(const std::string& userID, ErrorCallback callback, AuthorizedAction action) {
    // Failure and success both end through finish. An action must call it once: a second call
    // would mark the queue free while the next action is still running.
    const ErrorCallback finish = markFinishedCallbackFromUserID(userID, std::move(callback));
    const auto authorized = weakly(this, [finish, action = std::move(action)](const Result<Auth>& auth) {
        if (!auth) return finish(auth.error());
        action(*auth, finish);
    });
    // Authorization is asked for when the action's turn comes, not when it is queued, so it counts
    // as part of the action.
    queueAction([=, this] { authorizeUserID(userID, authorized); }, userID);
}

// If nothing else is running for the user, the action begins before this returns.
void VOBService::queueAction(Job action, const std::string& userID) {
    actionQueues_[userID].waiting.push_back(std::move(action));
    startWaitingActions(userID);
}

void VOBService::markActionFinishedForUserID(const std::string& userID) {
    actionQueues_[userID].isBusy = false;
    startWaitingActions(userID);
}

/// A loop, not a recursion: one answer of the service may queue any number of replies, and without a key each ends at once.
void VOBService::startWaitingActions(std::string userID) {
    // A job may drop the last other reference to this service. The user id is a copy for a like
    // reason: the caller's string may belong to a callback that goes away meanwhile.
    const auto alive = strong(this);
    ActionQueue& queue = actionQueues_[userID];
    // A job that ends at once comes back here through markActionFinishedForUserID. That inner call
    // returns, and the loop outside sees the free queue and takes the next job. It also can't
    // reach the erase below, which would pull the queue from under the outer loop.
    if (std::exchange(queue.isStarting, true)) return;
    while (!queue.isBusy && !queue.waiting.empty()) {
        const Job next = std::move(queue.waiting.front());
        queue.waiting.pop_front();
        // This must come before the call: a job that ends at once clears the flag, and setting it
        // afterwards would block the queue for good.
        queue.isBusy = true;
        next();
    }
    queue.isStarting = false;
    // A busy queue stays, as its running job must still find it. An idle one is empty by now and
    // is made anew when needed.
    if (!queue.isBusy) actionQueues_.erase(userID);
}

ErrorCallback VOBService::markFinishedCallbackFromUserID(const std::string& userID, ErrorCallback callback) {
    return weakly(this, [this, userID, callback = std::move(callback)](const NSError& error) {
        // The caller hears first, so what its callback changes is in place before the next action
        // starts.
        reportTo(callback, error);
        markActionFinishedForUserID(userID);
    });
}

void VOBService::authorizeUserID(const std::string& userID, const ResultCallback<Auth>& callback) {
    const auto identity = ssoService->identityForUserID(userID);
    const auto authorize = [service = ssoService, identity, callback] {
        service->requestAuthenticationWithIdentity(identity, {PWXDSendoliumService::scope()}, callback);
    };
    // An account that is already signed in skips the main queue. A missing identity takes the
    // sign-in path too.
    if (identity && identity->isSignedIn()) return authorize();
    mainQueue()->async([service = ssoService, identity, callback, authorize] {
        service->signInIdentity(identity, [callback, authorize](const Result<SSOIdentity::Ref>& signedIn) {
            // A failed sign-in must also reach the callback, or the user's queue would stay busy.
            if (!signedIn) return callback(signedIn.error());
            authorize();
        });
    });
}

// Enrolment

void VOBService::ensureEnrollmentsOnlyForUserIDs(const std::vector<std::string>& userIDs) {
    for (const auto& userID : userIDs) ensureEnrollmentForUserID(userID, false);
}

void VOBService::ensureEnrollmentForUserID(const std::string& userID, bool isNewUser) {
    // An account that is no longer valid loses its keys and prompts here instead of being
    // enrolled.
    if (!ssoService->isValidUserID(userID)) return removeEnrollmentsForUserID(userID);
    auto reason = isNewUser ? THZVInvocationReason::ReasonNewAccount : THZVInvocationReason::ReasonInitialization;
    const auto enrollment = VOBCredentialStore::enrollmentForUserID(userID);
    if (!enrollment || !enrollmentManager_->isValidEnrollment(enrollment, reason)) startEnrollmentForUserID(userID, reason);
}

void VOBService::startEnrollmentForUserID(const std::string& userID, THZVInvocationReason reason) {
    // While an enrolment is waiting or running for this user, a second request is dropped.
    if (!enrollmentsInProgress_.insert(userID).second) return;
    // The error isn't looked at: a failed enrolment is no longer in progress either, and those who
    // wait for it must go on.
    const auto finished = [this, userID](const NSError&) { finishedEnrollmentForUserID(userID); };
    queueAuthorizedAction(userID, finished, [this, reason](const Auth& auth, const ErrorCallback& finish) {
        enrollmentManager_->enrollWithAuth(auth, reason, [finish](const auto&, const NSError& error) { finish(error); });
    });
}

void VOBService::finishedEnrollmentForUserID(const std::string& userID) {
    // The account may have become invalid while the enrolment was running, and then what it stored
    // has to go again.
    if (!ssoService->isValidUserID(userID)) return removeEnrollmentsForUserID(userID);
    removeFromEnrollmentsInProgress(userID);
}

void VOBService::removeEnrollmentsForUserID(const std::string& userID) {
    VOBCredentialStore::removeAllEnrollmentsForUserID(userID);
    VOBPromptStore::promptStore().clearPromptsOfUser(userID);
    // This comes last because it may run completion blocks, which should find keys and prompts
    // already gone.
    removeFromEnrollmentsInProgress(userID);
}

void VOBService::removeFromEnrollmentsInProgress(const std::string& userID) {
    enrollmentsInProgress_.erase(userID);
    if (!enrollmentsInProgress_.empty()) return;
    // The blocks wait for all users: with two enrolments under way, the end of the first runs
    // none. The list is emptied before they run, so a block that adds another doesn't change the
    // list being walked.
    for (const Job& block : std::exchange(enrollmentCompletionBlocks_, {})) block();
}

void VOBService::addEnrollmentCompletionBlock(Job block) {
    if (!block) return;
    // With no enrolment under way the block runs at once, inside this call.
    if (enrollmentsInProgress_.empty()) return block();
    enrollmentCompletionBlocks_.push_back(std::move(block));
}

// Prompts

void VOBService::syncTransactionRequestsForUserID(const std::string& userID, ErrorCallback callback) {
    const Data keyHandle = currentKeyHandleOf(userID);
    // A user without an enrolment has nothing to fetch, and that is reported as success. An
    // unknown key handle given directly to the method below is an error.
    if (keyHandle.empty()) return reportTo(callback);
    syncTransactionRequestsForKeyHandle(keyHandle, std::nullopt, false, std::move(callback));
}

void VOBService::syncTransactionRequestsForKeyHandle(const Data& keyHandle, std::optional<uint64_t> sessionId, bool hadAPNAlert,
                                                     ErrorCallback callback) {
    const auto enrollment = VOBCredentialStore::enrollmentForKeyHandle(keyHandle);
    if (!enrollment) return reportTo(callback, errorOf(VOBError::MissingKeys));
    queueAuthorizedAction(enrollment->userID, std::move(callback), [=, this](const Auth& auth, const ErrorCallback& finish) {
        // The prompts are stored before finish is called, so the user's next action already finds
        // them.
        const auto fetched = [this, hadAPNAlert, finish](const Result<VOBPrompts>& prompts) {
            if (prompts) takeNewPrompts(*prompts, hadAPNAlert);
            finish(prompts.error());
        };
        VOBPromptManager::fetchPromptsWithAuth(auth, keyHandle, sessionId, weakly(this, fetched));
    });
}

void VOBService::takeNewPrompts(const VOBPrompts& prompts, bool hadAPNAlert) {
    const VOBPrompts kept = promptsAfterRespondingToNewPrompts(prompts);
    auto& store = VOBPromptStore::promptStore();
    store.clearExpiredPrompts();
    // The list must be taken before the new prompts are added. Otherwise two new ones with the
    // same notification would each count as replaced by the other, and both would be dismissed.
    const VOBPrompts current = store.sortedPrompts();
    store.addPrompts(kept, hadAPNAlert);
    dismissDuplicatedPromptsFromCurrentPrompts(current, kept);
}

VOBPrompts VOBService::promptsAfterRespondingToNewPrompts(const VOBPrompts& prompts) {
    VOBPrompts kept;
    for (const auto& prompt : prompts) {
        // Suppose the user answers a prompt while a fetch is running: the answer waits behind the
        // fetch, which may still bring that prompt. Without this test it would be shown again.
        if (idsBeingAnswered_.contains(prompt->txId())) continue;  // the service hasn't heard yet
        const auto machine = VOBPromptStateMachine::stateMachineWithPrompt(prompt, strong(this));
        if (machine->willRespondImmediately())
            machine->start();
        else
            kept.push_back(prompt);
    }
    return kept;
}

// Same user, same use case and same notification, yet another prompt. One that was merely fetched
// again equals its stored copy and replaces nothing.
static bool takesThePlaceOf(const VOBPrompt& newer, const VOBPrompt& older) {
    const auto a = newer.request()->txParams();
    const auto b = older.request()->txParams();
    return !newer.isEqual(older) && newer.userID == older.userID && a->prompt()->useCaseHint() == b->prompt()->useCaseHint() &&
           a->notification()->notificationId() == b->notification()->notificationId();
}

void VOBService::dismissDuplicatedPromptsFromCurrentPrompts(const VOBPrompts& currentPrompts, const VOBPrompts& newPrompts) {
    for (const auto& current : currentPrompts)  // each once, however many take its place: a second machine would answer a second time
        if (std::any_of(newPrompts.begin(), newPrompts.end(), [&](const auto& newer) { return takesThePlaceOf(*newer, *current); }))
            VOBPromptStateMachine::stateMachineWithPrompt(current, strong(this))
                ->dismissWithAction(VOBUiEvent_UiAction::DismissByReplacement);
}

// The first match in the store's order wins. If a prompt for user intent comes before an immediate
// one, a call that the user began gets the former, and any other call the latter.
VOBPrompt::Ref VOBService::pendingPromptWithIsUserInitiated(bool isUserInitiated) {
    auto& store = VOBPromptStore::promptStore();
    store.clearExpiredPrompts();
    for (const auto& prompt : store.sortedPrompts())
        if (prompt->isDisplayedImmediately() || (isUserInitiated && prompt->isDisplayedOnAuthIntent())) return prompt;
    return nullptr;
}

void VOBService::logDisplayOfUserInitiatedPrompt(const VOBPrompt::Ref& prompt, ErrorCallback callback) {
    // For a prompt that is displayed immediately nothing is sent, and the callback hears of
    // success.
    if (prompt->isDisplayedImmediately()) return reportTo(callback);
    if (prompt->userID.empty()) return reportTo(callback, errorOf(VOBError::MissingKeys));
    const auto request = make<VOBTxSyncRequest>();
    request->setTxId(prompt->txId());
    request->setTrigger(VOBTriggerType::AuthIntentTrigger);
    request->setNewState(VOBTxSyncRequest_TxSyncState::Seen);
    const Data keyHandle = currentKeyHandleOf(prompt->userID);
    queueAuthorizedAction(prompt->userID, std::move(callback), [request, keyHandle](const Auth& auth, const ErrorCallback& finish) {
        VOBPromptManager::sendSyncRequest(request, auth, keyHandle, finish);
    });
}

void VOBService::respondToPrompt(const VOBPrompt::Ref& prompt, const std::shared_ptr<VOBTxResponse>& response, ErrorCallback callback) {
    VOBPromptStore::promptStore().removePrompt(*prompt);
    // Marked before the answer is queued, as the action may end inside that call; marking it later
    // would leave the id in the set.
    idsBeingAnswered_.insert(prompt->txId());
    const auto answered = [this, id = prompt->txId(), callback = std::move(callback)](const NSError& error) {
        // The id is released after a failure as well, so a later fetch can bring the prompt back.
        idsBeingAnswered_.erase(id);
        reportTo(callback, error);
    };
    // The key handle is looked up when the turn comes, so an enrolment that finished earlier in
    // the queue counts.
    queueAuthorizedAction(prompt->userID, answered, [prompt, response](const Auth& auth, const ErrorCallback& finish) {
        VOBPromptManager::respondToTransactionRequest(prompt->request(), response, auth, currentKeyHandleOf(prompt->userID), finish);
    });
}

void VOBService::handleServerSecureMessage(const Data& bytes, const ErrorCallback& callback) {
    const auto payload = VOBProtocolManager::payloadFromServerMessage(bytes);
    if (!payload) return reportTo(callback, payload.error());
    // A cancellation is the one kind of message that is taken here.
    if (payload->type != THZVType::TxCancelRequest) return reportTo(callback, errorOf(VOBError::UnexpectedResponse));
    handleCancelRequestMessage(payload->message);
    reportTo(callback);
}

void VOBService::handleCancelRequestMessage(const Data& bytes) {
    const auto request = parsedOrNull<VOBTxCancelRequest>(bytes);
    if (!request) return;
    auto& store = VOBPromptStore::promptStore();
    for (const auto& prompt : store.sortedPrompts()) {
        if (!prompt->isCancelledBy(request->txId())) continue;
        store.removePrompt(*prompt);
        // One cancellation removes at most one prompt, and the walk ends once the store has
        // changed.
        break;
    }
    // Posted even when the store held no such prompt, for instance because it was already removed
    // to be answered.
    NSNotificationCenter::defaultCenter().post(VOBServiceDidReceiveCancelNotification, strong(this),
                                               {{VOBCancelledTxIdKey, request->txId()}});
}

// Codes, the screen lock and the device's key

std::optional<std::string> VOBService::offlineOTPForUserID(const std::string& userID, const Data& extraChallenge) {
    auto enrollment = VOBCredentialStore::enrollmentForUserID(userID);
    if (!enrollment) return std::nullopt;
    const auto masterKey = VOBCredentialStore::masterKeyForKeyHandle(enrollment->keyHandle);
    const Date now = VOBDateProvider::currentDate();
    const auto code = VOBOfflineOTPCryptoOps::generatedOTPFromSecretKey(masterKey, enrollment->counter, now, extraChallenge);
    // The counter moves on when a code was made, so the next code differs, and a failed attempt
    // uses up no value.
    if (code) VOBCredentialStore::incrementEnrollmentCounter(*enrollment);
    return code;
}

void VOBService::updateScreenlockStatus() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Forgetting the date makes the time start anew when a screen lock is set again.
    if (!VOBDeviceInfo::hasSecureScreenLock()) return defaults.removeObject(screenlockDateKey);
    // Not seen before, or only by a clock that was ahead.
    if (timeSinceScreenlockEnable() <= 0) defaults.setObject(VOBDateProvider::currentDate(), screenlockDateKey);
}

// Zero when no date is stored, and negative after the clock was set back: a date of 1000 read at
// 900 gives -100, and updateScreenlockStatus then stores 900.
double VOBService::timeSinceScreenlockEnable() const {
    const auto since = NSUserDefaults::standardUserDefaults().dateForKey(screenlockDateKey);
    return since ? VOBDateProvider::currentDate() - *since : 0;
}

// Without a stored pair both keys are null, and the callers below pass that null on.
static SMKeyPair deviceKeysOrNulls() { return VOBCredentialStore::userKeyPairForDevice().value_or(SMKeyPair()); }

SMPublicKey::Ref VOBService::publicKey() const { return deviceKeysOrNulls().publicKey; }

// The peer reaches the same secret from its own private key and this device's public key.
SMSecretKey::Ref VOBService::symmetricKeyFromPublicKey(const SMPublicKey::Ref& peerKey) const {
    return SMCryptoOps::secretKeyAgreementSha256FromPrivateKey(deviceKeysOrNulls().privateKey, peerKey);
}

// The device signs with a private key, so the scheme must be one for key pairs; an HMAC takes a
// secret key.
SMBuilder::Message VOBService::signedCleartextMessageFromBuilder(const SMBuilder& builder, SMSGSigScheme scheme, const Data& body) const {
    return builder.cleartextMessageFromSigningKey(deviceKeysOrNulls().privateKey, scheme, body);
}

}  // namespace dulm

#pragma once
#include <deque>

#include "sign_in_approval/enrollment/enrollment_manager.h"
#include "sign_in_approval/prompts/prompt.h"
#include "sign_in_approval/secure_message/builder.h"
#include "sso/service.h"

namespace dulm {

/// Posted by a VOBService; the key holds the bytes that the cancelled transaction's id begins with.
inline constexpr const char* VOBServiceDidReceiveCancelNotification = "VOBServiceDidReceiveCancelNotification";
inline constexpr const char* VOBCancelledTxIdKey = "txId";

/// Keeps accounts enrolled, fetches their prompts and sends the answers. What it does on the network for one account, it does one thing
/// after the other. Main thread. Callbacks may be empty; none comes once the service is gone.
class VOBService : public NSObject {
public:
    explicit VOBService(std::shared_ptr<SSOService> service) : ssoService(std::move(service)) {}
    const std::shared_ptr<SSOService> ssoService;

    // Enrolment

    const std::optional<Data>& deviceToken() const { return enrollmentManager_->deviceToken; }
    void setDeviceToken(std::optional<Data> token) { enrollmentManager_->deviceToken = std::move(token); }
    const std::optional<std::string>& appURLScheme() const { return enrollmentManager_->appURLScheme; }
    void setAppURLScheme(std::optional<std::string> scheme) { enrollmentManager_->appURLScheme = std::move(scheme); }

    void ensureEnrollmentsOnlyForUserIDs(const std::vector<std::string>& userIDs);  // leaves other accounts as they are
    void ensureEnrollmentForUserID(const std::string& userID, bool isNewUser);
    void startEnrollmentForUserID(const std::string& userID, THZVInvocationReason reason);
    void removeEnrollmentsForUserID(const std::string& userID);
    void addEnrollmentCompletionBlock(Job block);  // runs when no account is enrolling, which may be at once

    // Prompts

    void syncTransactionRequestsForKeyHandle(const Data& keyHandle, std::optional<uint64_t> sessionId, bool hadAPNAlert,
                                             ErrorCallback callback);
    void syncTransactionRequestsForUserID(const std::string& userID, ErrorCallback callback);
    VOBPrompt::Ref pendingPromptWithIsUserInitiated(bool isUserInitiated);
    void logDisplayOfUserInitiatedPrompt(const VOBPrompt::Ref& prompt, ErrorCallback callback);
    /// The prompt leaves the store at once, whether or not the answer gets through.
    void respondToPrompt(const VOBPrompt::Ref& prompt, const std::shared_ptr<VOBTxResponse>& response, ErrorCallback callback);
    void handleServerSecureMessage(const Data& bytes, const ErrorCallback& callback);
    void handleCancelRequestMessage(const Data& bytes);

    // Codes, the screen lock and the device's key

    std::optional<std::string> offlineOTPForUserID(const std::string& userID, const Data& extraChallenge);
    void updateScreenlockStatus();
    double timeSinceScreenlockEnable() const;  // seconds since a fingerprint was first seen; 0 without one
    SMPublicKey::Ref publicKey() const;
    SMSecretKey::Ref symmetricKeyFromPublicKey(const SMPublicKey::Ref& peerKey) const;
    SMBuilder::Message signedCleartextMessageFromBuilder(const SMBuilder& builder, SMSGSigScheme scheme, const Data& body) const;

private:
    void didMake() override;

    using Auth = std::shared_ptr<SSOAuthorization>;
    using AuthorizedAction = std::function<void(const Auth&, const ErrorCallback& finish)>;
    struct ActionQueue {
        std::deque<Job> waiting;
        bool isBusy = false;      // an action has begun and not finished
        bool isStarting = false;  // `startWaitingActions` is on the stack
    };

    /// When its turn has come and the account is authorised. The action calls `finish` once: that calls back, and lets the next begin.
    void queueAuthorizedAction(const std::string& userID, ErrorCallback callback, AuthorizedAction action);
    void queueAction(Job action, const std::string& userID);
    void markActionFinishedForUserID(const std::string& userID);
    void startWaitingActions(std::string userID);
    ErrorCallback markFinishedCallbackFromUserID(const std::string& userID, ErrorCallback callback);
    void authorizeUserID(const std::string& userID, const ResultCallback<Auth>& callback);

    void finishedEnrollmentForUserID(const std::string& userID);
    void removeFromEnrollmentsInProgress(const std::string& userID);

    void takeNewPrompts(const VOBPrompts& prompts, bool hadAPNAlert);
    VOBPrompts promptsAfterRespondingToNewPrompts(const VOBPrompts& prompts);
    void dismissDuplicatedPromptsFromCurrentPrompts(const VOBPrompts& currentPrompts, const VOBPrompts& newPrompts);

    const std::shared_ptr<VOBEnrollmentManager> enrollmentManager_ = make<VOBEnrollmentManager>();
    std::set<std::string> enrollmentsInProgress_;
    std::vector<Job> enrollmentCompletionBlocks_;
    std::set<Data> idsBeingAnswered_;  // of transactions: until their answers have gone out, the service goes on to list them
    std::map<std::string, ActionQueue> actionQueues_;  // has an entry for an account as long as one of its actions runs
};

}  // namespace dulm

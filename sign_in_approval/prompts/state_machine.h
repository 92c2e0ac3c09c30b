#pragma once
#include "platform/system/notification_center.h"
#include "sign_in_approval/prompts/prompt.h"

namespace dulm {

class VOBPromptStateMachine;
class VOBService;

/// Whoever shows a prompt. It tells the machine what the user does.
class VOBPromptStateMachineTarget {
public:
    virtual ~VOBPromptStateMachineTarget() = default;
    virtual void initialPageForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void firstApproveActionForStateMachine(VOBPromptStateMachine&) = 0;
    /// To be answered with `passBiometricAuthentication`, `cancelBiometricAuthenticaion` or `biometricsUnavailable`.
    virtual void requireBiometricsActionForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void approveCompletedActionForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void mismatchedPinActionForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void abortApprovalActionForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void denyCompletedActionForStateMachine(VOBPromptStateMachine&) = 0;
    virtual void dismissActionForStateMachine(VOBPromptStateMachine&) = 0;
};

/// Turns what the user does with a prompt, or leaves undone, into the one answer that the service gets. It ends by itself when the prompt
/// expires or is cancelled, or the application leaves the front; an event that doesn't fit ends it too. Main thread.
///
///     Created → Shown → (BiometricsRequested →) (ApprovalStarted →) Finished,   and from each straight to Finished
class VOBPromptStateMachine : public NSObject {
public:
    using Ref = std::shared_ptr<VOBPromptStateMachine>;
    /// The same one for a transaction until it has finished. That of an expired prompt is finished from the start, and answers nobody.
    /// A prompt without an id gets a new one each time, which only the caller holds.
    static Ref stateMachineWithPrompt(const VOBPrompt::Ref& prompt, const std::shared_ptr<VOBService>& kibronaService);
    static size_t countOfCachedStateMachines();
    VOBPromptStateMachine(VOBPrompt::Ref prompt, std::shared_ptr<VOBService> kibronaService);

    const VOBPrompt::Ref prompt;
    const std::shared_ptr<VOBTxResponse> transactionResponse = make<VOBTxResponse>();
    std::weak_ptr<VOBPromptStateMachineTarget> target;

    bool isFinished() const { return state_ == State::Finished; }
    bool willRespondImmediately();  // to a ping, or to what isn't supported, which becomes the selection

    void start();
    void approve();
    void passBiometricAuthentication();
    void cancelBiometricAuthenticaion();
    void biometricsUnavailable();
    void enterPin(int64_t pin);
    void deny();
    void dismiss() { dismissWithAction(VOBUiEvent_UiAction::Dismiss); }
    void dismissWithAction(VOBUiEvent_UiAction action);
    void expire();
    void notSupported();

private:
    enum class State { Created, Shown, ApprovalStarted, BiometricsRequested, Finished };
    using Tell = void (VOBPromptStateMachineTarget::*)(VOBPromptStateMachine&);

    void didMake() override;
    void serviceDidReceiveCancel(const NSNotification& notification);
    std::shared_ptr<VOBSelectorDescriptor> approveSelectionDescription() const;
    void addUIEventAction(VOBUiEvent_UiAction action, bool causesReply);
    void finishWith(VOBSelection selection, std::optional<VOBUiEvent_UiAction> action, Tell thenTell);
    void invalidTransition();
    void complete(Tell thenTell = nullptr);
    void tell(Tell what);

    const std::shared_ptr<VOBService> service_;
    std::shared_ptr<Timer> expirationTimer_;
    State state_ = State::Created;
};

}  // namespace dulm

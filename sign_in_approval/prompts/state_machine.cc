/*
 * Follows one prompt from its display to its answer. The target passes the user's actions in as
 * events; each checks the state, fills in transactionResponse and either asks the target for the
 * next step or ends in complete(), which sends the response. Timer, cancel notification and the
 * move to the background come in as events too. Unfinished machines are shared through a map by
 * transaction id, which also keeps them alive until complete() takes them out.
 */
#include "sign_in_approval/prompts/state_machine.h"

#include <cmath>

#include "messages/sign_in_approval/device_risk_signals_full.proto.h"
#include "sign_in_approval/app_info.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/service.h"

namespace dulm {

namespace {

using PromptTarget = VOBPromptStateMachineTarget;
using UiAction = VOBUiEvent_UiAction;

struct UnfinishedStateMachines : NSObject {
    std::map<Data, VOBPromptStateMachine::Ref> byTxId;
};

// Rounds instead of cutting off: 1.2346 seconds become 1235 milliseconds, not 1234.
int64_t roundedMillis(double seconds) { return Number(std::round(seconds * 1000)).int64(); }
uint64_t millisSince1970ForDate(Date date) { return uint64_t(roundedMillis(date.since1970())); }

}  // namespace

VOBPromptStateMachine::Ref VOBPromptStateMachine::stateMachineWithPrompt(const VOBPrompt::Ref& prompt,
                                                                         const std::shared_ptr<VOBService>& kibronaService) {
    auto& cache = shared<UnfinishedStateMachines>().byTxId;
    // A cached machine keeps the prompt and service it was made with; those passed in now are
    // ignored.
    if (const auto found = cache.find(prompt->txId()); found != cache.end()) return found->second;
    const auto machine = make<VOBPromptStateMachine>(prompt, kibronaService);
    if (!machine->isFinished() && !prompt->txId().empty()) cache.emplace(prompt->txId(), machine);
    return machine;
}

size_t VOBPromptStateMachine::countOfCachedStateMachines() { return shared<UnfinishedStateMachines>().byTxId.size(); }

VOBPromptStateMachine::VOBPromptStateMachine(VOBPrompt::Ref prompt, std::shared_ptr<VOBService> kibronaService)
    : prompt(std::move(prompt)), service_(std::move(kibronaService)) {}

void VOBPromptStateMachine::didMake() {
    transactionResponse->setDeviceReceivedTimeMillis(millisSince1970ForDate(prompt->receivedDate));
    const double secondsLeft = VOBDateProvider::timeIntervalSinceNowForDate(prompt->expiryDate);
    // An expired prompt gets neither observers nor a timer. complete() touches the timer only if
    // the state wasn't Finished yet, so the null pointer does no harm.
    if (!(secondsLeft > 0)) {
        state_ = State::Finished;
        return;
    }
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](const NSNotification&) { dismiss(); });
    center.addObserver(this, VOBServiceDidReceiveCancelNotification, service_, [this](const auto& one) { serviceDidReceiveCancel(one); });
    expirationTimer_ = VOBDateProvider::singleRunTimerWithTimeInterval(secondsLeft, weakly(this, [this] { expire(); }));
}

bool VOBPromptStateMachine::willRespondImmediately() {
    if (prompt->isSupported()) return prompt->isPing();
    // Left alone once finished, because the response has already been handed to the service.
    if (!isFinished()) transactionResponse->setSelection(VOBSelection::UnsupportedRequest);
    return true;
}

// Events

void VOBPromptStateMachine::start() {
    // Ends without telling the target, as no page has been shown yet.
    if (willRespondImmediately()) return complete();
    if (state_ != State::Created) return invalidTransition();
    state_ = State::Shown;
    transactionResponse->setDeviceShownTimeMillis(millisSince1970ForDate(VOBDateProvider::currentDate()));
    tell(&PromptTarget::initialPageForStateMachine);
}

// Called once or several times, depending on the prompt. A plain Button finishes from Shown.
// DoubleConfirm goes to ApprovalStarted first and finishes with the second call. PairingPin also
// goes to ApprovalStarted, but from there only enterPin() can approve; another approve() is an
// invalid transition. If biometrics are required, they come before all this, and their result
// calls approve() again from BiometricsRequested, which still counts as the first step.
void VOBPromptStateMachine::approve() {
    const VOBSelectorType type = approveSelectionDescription()->type();
    const bool isFirstStep = state_ == State::Shown || state_ == State::BiometricsRequested;
    const bool isSecondStep = state_ == State::ApprovalStarted && type == VOBSelectorType::DoubleConfirm;
    if (!isFirstStep && !isSecondStep) return invalidTransition();

    const bool requiresBiometrics = prompt->request()->txParams()->hasForceUnlockMillis();
    // The presence of the screenlock state shows that biometrics have been dealt with, so whoever
    // resumes the approval has to fill it in first, or the question is put again.
    if (isFirstStep && requiresBiometrics && !transactionResponse->hasScreenlockState()) {
        state_ = State::BiometricsRequested;
        return tell(&PromptTarget::requireBiometricsActionForStateMachine);
    }
    if (isFirstStep && type != VOBSelectorType::Button) {
        state_ = State::ApprovalStarted;
        addUIEventAction(UiAction::Positive, false);
        return tell(&PromptTarget::firstApproveActionForStateMachine);
    }
    finishWith(VOBSelection::ApproveSelected, UiAction::Positive, &PromptTarget::approveCompletedActionForStateMachine);
}

void VOBPromptStateMachine::passBiometricAuthentication() {
    if (state_ != State::BiometricsRequested) return invalidTransition();
    const auto lock = transactionResponse->screenlockState();
    lock->setSecureScreenlock(true);
    lock->setForcedScreenlock(true);
    lock->setScreenlockSettingsAgeMillis(roundedMillis(service_->timeSinceScreenlockEnable()));
    approve();
}

void VOBPromptStateMachine::biometricsUnavailable() {
    if (state_ != State::BiometricsRequested) return invalidTransition();
    // False is recorded, yet the field is now present, so approve() goes on and the service can
    // see that there was no secure screenlock.
    transactionResponse->screenlockState()->setSecureScreenlock(false);
    approve();
}

void VOBPromptStateMachine::cancelBiometricAuthenticaion() {
    if (state_ != State::BiometricsRequested) return invalidTransition();
    dismiss();
}

void VOBPromptStateMachine::enterPin(int64_t pin) {
    const auto selector = approveSelectionDescription();
    const auto pins = selector->pairingPinNumbersArray();
    if (state_ != State::ApprovalStarted || selector->type() != VOBSelectorType::PairingPin || pins.empty()) return invalidTransition();
    // Only the first number is right, and there is one try. With 42, 17 and 88 in the list, 42
    // approves, while 17 ends the prompt as mismatched.
    if (pin != pins[0])
        return finishWith(VOBSelection::ApproveMismatched, UiAction::Mismatch, &PromptTarget::mismatchedPinActionForStateMachine);
    finishWith(VOBSelection::ApproveSelected, UiAction::Positive, &PromptTarget::approveCompletedActionForStateMachine);
}

void VOBPromptStateMachine::deny() {
    if (state_ == State::Shown)
        finishWith(VOBSelection::RejectSelected, UiAction::Negative, &PromptTarget::denyCompletedActionForStateMachine);
    else if (state_ == State::ApprovalStarted)
        finishWith(VOBSelection::ApproveAborted, UiAction::Negative, &PromptTarget::abortApprovalActionForStateMachine);
    else
        invalidTransition();
}

void VOBPromptStateMachine::dismissWithAction(VOBUiEvent_UiAction action) {
    if (willRespondImmediately()) return complete();
    switch (state_) {
        case State::Created:
            // No page has been shown yet, so there is no target to tell. The states below do have
            // one.
            return finishWith(VOBSelection::Dismissed, action, nullptr);
        case State::Shown:
        case State::BiometricsRequested:
            return finishWith(VOBSelection::Dismissed, action, &PromptTarget::dismissActionForStateMachine);
        case State::ApprovalStarted:
            return finishWith(VOBSelection::ApproveAborted, action, &PromptTarget::abortApprovalActionForStateMachine);
        case State::Finished:
            return;
    }
}

void VOBPromptStateMachine::expire() {
    // A ping was never a question to the user, so its lapse is reported as no response instead of
    // as expired.
    if (prompt->isPing()) return finishWith(VOBSelection::NoResponseSelected, {}, nullptr);
    if (isFinished()) return;
    finishWith(VOBSelection::Expired, {}, state_ == State::Created ? nullptr : &PromptTarget::dismissActionForStateMachine);
}

void VOBPromptStateMachine::notSupported() {
    if (isFinished()) return;
    if (state_ == State::BiometricsRequested) return invalidTransition();
    finishWith(VOBSelection::UnsupportedRequest, {}, state_ == State::Created ? nullptr : &PromptTarget::dismissActionForStateMachine);
}

void VOBPromptStateMachine::serviceDidReceiveCancel(const NSNotification& notification) {
    const Value userInfo = notification.userInfo;
    const auto* cancelledId = userInfo[VOBCancelledTxIdKey].getIf<Data>();
    // The observer for this outlives the answer, but a cancel that arrives later finds the machine
    // finished and changes nothing.
    if (cancelledId && prompt->isCancelledBy(*cancelledId)) dismissWithAction(UiAction::DismissByRemote);
}

// Steps

std::shared_ptr<VOBSelectorDescriptor> VOBPromptStateMachine::approveSelectionDescription() const {
    const auto selectors = prompt->request()->txParams()->prompt()->selectorsArray().vector();
    return selectors.empty() ? make<VOBSelectorDescriptor>() : selectors.front();
}

void VOBPromptStateMachine::addUIEventAction(VOBUiEvent_UiAction action, bool causesReply) {
    const auto event = make<VOBUiEvent>();
    event->setAction(action);
    event->setReplySent(causesReply);
    const uint64_t now = millisSince1970ForDate(VOBDateProvider::currentDate());
    // Without a shown time there is nothing to measure from. Shown at 1,000,000 and tapped at
    // 1,002,500 gives 2500; if the clock was set back in between, the cast makes the difference
    // negative.
    if (transactionResponse->hasDeviceShownTimeMillis())
        event->setDelaySinceShownMillis(int64_t(now - transactionResponse->deviceShownTimeMillis()));
    transactionResponse->uiEventsArray().add(event);
}

void VOBPromptStateMachine::finishWith(VOBSelection selection, std::optional<VOBUiEvent_UiAction> action, Tell thenTell) {
    // Selection and event have to be in the response before complete() sends it.
    transactionResponse->setSelection(selection);
    if (action) addUIEventAction(*action, true);
    complete(thenTell);
}

// Sets no selection. If the machine has already finished, nothing more is sent, but the target is
// still told to dismiss.
void VOBPromptStateMachine::invalidTransition() { complete(&PromptTarget::dismissActionForStateMachine); }

void VOBPromptStateMachine::complete(Tell thenTell) {
    const auto alive = strong(this);  // the cache may be its last owner
    // The state changes before anything is called, so an event that comes in meanwhile can't send
    // a second answer.
    if (std::exchange(state_, State::Finished) != State::Finished) {
        expirationTimer_->invalidate();
        transactionResponse->setDeviceClickedTimeMillis(millisSince1970ForDate(VOBDateProvider::currentDate()));
        NSNotificationCenter::defaultCenter().removeObserver(this, UIApplicationDidEnterBackgroundNotification);
        // The answer often leaves just as the application goes to the background; the task asks
        // for time until the service has called back.
        const auto task = VOBAppInfo::beginBestEffortBackgroundTask();
        service_->respondToPrompt(prompt, transactionResponse, [task](const NSError&) { VOBAppInfo::endBackgroundTask(*task); });
        shared<UnfinishedStateMachines>().byTxId.erase(prompt->txId());
    }
    if (thenTell) tell(thenTell);
}

void VOBPromptStateMachine::tell(Tell what) {
    // The target may let go of the machine during the call.
    const auto alive = strong(this);
    if (const auto shown = target.lock()) (*shown.*what)(*this);
}

}  // namespace dulm

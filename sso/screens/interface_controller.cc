/*
 * Runs the flows that sign in, switch or select accounts and brings their outcome to the caller.
 * Flows with a selector keep the wrapped callback in a block member until finishFlow takes it out.
 * Where an account has to be added, the service is asked for a sign-in and calls back here to show
 * a page or a browser. signInContext_ stands for the sign-in under way; without it, late calls
 * from the service show nothing. Cancelling takes the screens away first and reports afterwards,
 * since a callback may start the next flow.
 */
#include "sso/screens/interface_controller.h"

#include "sso/error.h"
#include "sso/screens/sign_in_view_controller.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

// Wraps a callback so that the service has marked the identity before the caller hears of it. A
// failure marks nothing and is passed on; an empty callback is allowed.
static SSOInterfaceController::SignInCallback markingAsSelected(const std::shared_ptr<SSOService>& service,
                                                                SSOInterfaceController::SignInCallback callback) {
    return [service, callback = std::move(callback)](const Result<SSOIdentity::Ref>& identity) {
        if (identity) service->markIdentityAsSelected(**identity);
        if (callback) callback(identity);
    };
}

static SSOIdentities asList(const SSOIdentity::Ref& identity) { return identity ? SSOIdentities{identity} : SSOIdentities(); }

// ---- Flows

void SSOInterfaceController::startSignInWithOptions(unsigned options, SignInCallback callback) {
    auto finish = markingAsSelected(service_, std::move(callback));
    // With nothing to choose from, the sign-in starts at once. No block is stored on this path, so
    // the outcome comes through the callback handed on here.
    if (service_->identities().empty()) return startAddAccountShowingCancelButton(true, std::move(finish));
    signInFinishBlock_ = std::move(finish);
    showSelector(nullptr, options);
}

void SSOInterfaceController::startSwitchAccount(const SSOIdentity::Ref& current, SwitchCallback callback) {
    // Without a current account there is nothing to unmark, so a plain sign-in does, reported as a
    // switch from null.
    if (!current) {
        return startSignIn(
            [callback](const Result<SSOIdentity::Ref>& identity) { callback(nullptr, identity ? *identity : nullptr, identity.error()); });
    }
    switchAccountBlock_ = [service = service_, callback](const SSOIdentity::Ref& from, const SSOIdentity::Ref& to, const NSError& error) {
        // From A to B unmarks A, then marks B. From A to null only unmarks A, and from A to A
        // leaves the marks alone; the callback hears in each case.
        if (!error && !equal(from, to)) {
            if (from) service->markIdentityAsUnselected(*from);
            if (to) service->markIdentityAsSelected(*to);
        }
        callback(from, to, error);
    };
    showSelector(current, 0);
}

void SSOInterfaceController::startMultipleSignIn(SignInMultipleCallback callback) {
    if (service_->identities().empty()) {
        // The one added account is reported as a list of one. markingAsSelected has marked it by
        // then, so the inner callback only converts the result.
        return startAddAccountShowingCancelButton(
            true, markingAsSelected(service_, [callback = std::move(callback)](const Result<SSOIdentity::Ref>& identity) {
                if (!identity) return callback(identity.error());
                callback(SSOIdentities{*identity});
            }));
    }
    signInMultipleFinishBlock_ = [service = service_, callback = std::move(callback)](const Result<SSOIdentities>& identities) {
        if (identities)
            for (const auto& identity : *identities) service->markIdentityAsSelected(*identity);
        callback(identities);
    };
    showMultipleSelector({});
}

// Calls mark for the identities of the first list that have no equal in the second.
static void markMissing(const SSOIdentities& among, const SSOIdentities& in, const std::function<void(const SSOIdentity&)>& mark) {
    for (const auto& identity : among)
        if (std::none_of(in.begin(), in.end(), [&](auto& other) { return equal(other, identity); })) mark(*identity);
}

void SSOInterfaceController::startSelectAccounts(const SSOIdentities& selected, SelectCallback callback) {
    // This way round, giving up does reach the callback, with an empty new list and the error,
    // because startMultipleSignIn reports it.
    if (selected.empty()) {
        return startMultipleSignIn([selected, callback](const Result<SSOIdentities>& identities) {
            callback(selected, identities ? *identities : SSOIdentities(), identities.error());
        });
    }
    selectAccountsBlock_ = [service = service_, callback](const SSOIdentities& from, const SSOIdentities& to, const NSError& error) {
        if (!error) {
            // From {A, B} to {B, C}, the first call unmarks A and the second marks C; B is in both
            // lists and keeps its mark.
            markMissing(from, to, [&](auto& identity) { service->markIdentityAsUnselected(identity); });
            markMissing(to, from, [&](auto& identity) { service->markIdentityAsSelected(identity); });
        }
        callback(from, to, error);
    };
    showMultipleSelector(selected);
}

SSOAccountSelectorViewController::Setup SSOInterfaceController::selectorSetup() {
    // The delegate is asked anew for each selector, and standard answers stand in when there is
    // none. Its word on requiring a sign-in wins over the configuration, which counts only when it
    // gives no value.
    const auto asked = answers();
    return {.service = service_,
            .delegate = weak(this),
            .appearance = SSOAccountSelectorAppearanceList,
            .requiresSignIn = asked->interfaceControllerShouldRequireSignIn(*this).value_or(service_->configuration->requiresSignIn),
            .showsCancelButton = asked->interfaceControllerShouldDisplayCancelButton(*this),
            .shouldAutorotate = asked->interfaceControllerShouldAllowRotation(*this),
            .supportedOrientations = asked->supportedOrientationsForInterfaceController(*this),
            .accountsHeaderTitle = asked->interfaceControllerTitleForAccountsList(*this)};
}

void SSOInterfaceController::showSelector(const SSOIdentity::Ref& signedIn, unsigned options) {
    // Keeps the driver alive while the selector is open, even if its owner drops it; finishFlow
    // lets go again.
    Process::current().hold(strong(this));
    auto setup = selectorSetup();
    // Only the selector for a single account takes the delegate's appearance; the one for several
    // stays a list.
    setup.appearance = answers()->interfaceControllerAccountSelectorAppearance(*this);
    accountSelector_ = make<SSOAccountSelectorViewController>(setup, signedIn);
    accountSelector_->disableAccountManagement = options & DisableAccountManagement;
    if (!accountSelector_->isInBottomSheet()) return pushViewController(accountSelector_);

    bottomSheetController_ = make<FUEBottomSheetController>(accountSelector_);
    bottomSheetController_->setUsePreferredHeight(true);
    bottomSheetController_->delegate = weak(this);
    if (const auto presenting = presentingViewController()) presenting->presentViewController(bottomSheetController_, true);
}

void SSOInterfaceController::showMultipleSelector(const SSOIdentities& selected) {
    Process::current().hold(strong(this));
    accountSelector_ = SSOAccountSelectorViewController::forMultipleSelection(selectorSetup(), selected);
    pushViewController(accountSelector_);
}

void SSOInterfaceController::beginSignInContext(bool showsCancelButton) {
    signInContext_ = std::make_shared<SSOSignInContext>(SSOSignInContext{.showsCancelButton = showsCancelButton});
}

void SSOInterfaceController::startAddAccountShowingCancelButton(bool showsCancelButton, SignInCallback callback) {
    // Has to come before the call to the service, as willBeginSignInWithCallback refuses a sign-in
    // that has no context.
    beginSignInContext(showsCancelButton);
    service_->signInWithUIDelegate(strong(this), [=, self = strong(this)](const Result<SSOIdentity::Ref>& identity) {
        self->removeLoadingShield();
        self->addedIdentity(identity, showsCancelButton, callback);
    });
}

// Ends an attempt to add an account. An error goes to the caller; a new identity must first pass
// the filter. If it is refused, the screens go, a dialog says why and the sign-in starts over with
// the same callback, so the caller hears nothing of the refused one.
void SSOInterfaceController::addedIdentity(const Result<SSOIdentity::Ref>& identity, bool showsCancelButton,
                                           const SignInCallback& callback) {
    if (!identity) return dismissingUnlessClosed(callback)(identity);
    const auto filtered = [=, self = strong(this)](const SSOIdentity::Ref& filteredIdentity, int64_t verdict, const std::string& title,
                                                   const std::string& message) {
        const bool isAllowed = verdict == SSOFilterVerdictAllowed;
        // The screens go without animation after a refusal, because the next attempt begins right
        // below.
        self->dismissPushedViewControllers(isAllowed, {filteredIdentity});
        if (isAllowed) return callback(filteredIdentity);
        self->showRefusal(title, message);
        self->startAddAccountShowingCancelButton(showsCancelButton, callback);
    };
    accountSelectorFilterIdentity(nullptr, *identity, nullptr, filtered);
}

/// Takes the screens away first, unless the user has closed them.
SSOInterfaceController::SignInCallback SSOInterfaceController::dismissingUnlessClosed(SignInCallback callback) {
    // The strong reference keeps the driver alive until the service answers, since
    // reauthentication doesn't go through the hold that the selectors take.
    return [self = strong(this), callback = std::move(callback)](const Result<SSOIdentity::Ref>& identity) {
        self->removeLoadingShield();
        // After a cancellation by the user only the context is left to clear. Any other outcome,
        // failures included, still has screens to dismiss.
        if (SSOService::isSignInCancelledError(identity.error()))
            self->signInContext_ = nullptr;
        else
            self->dismissPushedViewControllers(true, asList(identity ? *identity : nullptr));
        if (callback) callback(identity);
    };
}

void SSOInterfaceController::reauthenticateIdentity(const SSOIdentity::Ref& identity, SignInCallback callback) {
    beginSignInContext(true);
    service_->reauthenticateIdentity(*identity, strong(this), dismissingUnlessClosed(std::move(callback)));
}

void SSOInterfaceController::reauthenticateUser(const std::string& email, SignInCallback callback) {
    beginSignInContext(true);
    service_->reauthenticateUser(email, strong(this), dismissingUnlessClosed(std::move(callback)));
}

// ---- Giving up

void SSOInterfaceController::cancelAndDismissAnimated(bool animated) {
    // finishFlow and letGo may give up the last other reference; this one lasts until the method
    // returns.
    const auto self = strong(this);
    cancel(animated);
    Process::current().letGo(this);
}

void SSOInterfaceController::cancel(bool animated) {
    const auto self = strong(this);
    // Read first, because the end of the flow empties accountSelector_, and a switch needs the
    // account to tell whether it still exists.
    const SSOIdentity::Ref signedIn = accountSelector_ ? accountSelector_->signedInIdentity() : nullptr;
    removeLoadingShield();
    cancelPendingSignIn();
    dismissAlertView();
    // A copy of its own, so that the callback can still be reached below if the dismissal clears
    // the member.
    const auto context = signInContext_;
    // Set just around the dismissal, so that whatever runs during it can tell giving up from a
    // normal end.
    isCanceling_ = true;
    dismissSelector(animated, {});
    isCanceling_ = false;
    if (context && context->signInCallback)  // a page that another screen covers doesn't hear that it goes
        context->signInCallback({}, nullptr, SSOService::errorForCancelWithDismissal(true));
    finishCanceledFlow(signedIn);  // a selector that lay under the page hasn't told
}

/// A page that shows tells of its own end.
void SSOInterfaceController::cancelPendingSignIn() {
    const NSError error = SSOService::errorForCancelWithDismissal(true);
    // Nothing is left to do if the service could end an external sign-in itself, if no sign-in is
    // under way, or if its page exists already.
    if (service_->finishExternalSignInWithError(error) || !signInContext_ || signInContext_->signInViewController) return;
    // What remains is a sign-in still waiting for advice. Taking the callback out of the context
    // keeps cancel() from calling it a second time.
    if (const auto finish = std::exchange(signInContext_->signInCallback, nullptr)) finish({}, nullptr, error);
}

void SSOInterfaceController::finishCanceledFlow(const SSOIdentity::Ref& signedIn) {
    const auto self = strong(this);
    const NSError error = SSOService::errorForCancelWithDismissal(true);
    if (signInFinishBlock_) return finishFlow(signInFinishBlock_, Result<SSOIdentity::Ref>(error));
    if (signInMultipleFinishBlock_) return finishFlow(signInMultipleFinishBlock_, Result<SSOIdentities>(error));
    if (switchAccountBlock_) {
        // Its account may have been removed while the selector was open.
        const bool isStillThere = service_->isValidIdentity(signedIn);
        // If the account is still valid, the caller gets the error and no accounts. If it was
        // removed, the outcome is a switch from it to null without error, so the block unmarks it
        // and the caller goes on without an account.
        return finishFlow(switchAccountBlock_, isStillThere ? nullptr : signedIn, SSOIdentity::Ref(), isStillThere ? error : NSError());
    }
    selectAccountsBlock_ = nullptr;  // hears only of a selection
    // Even with an empty block this drops the selector and lets go of the driver.
    finishFlow(selectAccountsBlock_, SSOIdentities(), SSOIdentities(), error);
}

// ---- For the service

void SSOInterfaceController::willBeginSignInWithCallback(SSOService&, ResultHandler handler) {
    if (!signInContext_) return handler({}, nullptr, SSOService::errorForCancelWithDismissal(true));  // given up meanwhile
    // Kept in the context so that the page can answer the service, or cancelPendingSignIn if the
    // user gives up before there is one.
    signInContext_->signInCallback = std::move(handler);
    showLoadingShield();
}

void SSOInterfaceController::startSignInWithAuthAdvice(SSOService&, const SSOAuthAdvice& advice) {
    // The user may have given up while the advice was on its way; then no page opens.
    if (!signInContext_) return;
    if (advice.adviceCode == SSOAuthAdvice::Embedded) startEmbeddedSignIn(advice.URI);
    if (advice.adviceCode == SSOAuthAdvice::External) startSignInInBrowser(advice.URI);
}

void SSOInterfaceController::startEmbeddedSignIn(const NSURL& page) {
    const auto screen = SSOSignInViewController::forConfiguration(service_->configuration, signInContext_->signInCallback);
    const auto asked = answers();
    screen->disableAutorotation = !asked->interfaceControllerShouldAllowRotation(*this);
    screen->supportedOrientations = asked->supportedOrientationsForInterfaceController(*this);
    // Both must agree: the flow that began the sign-in and the delegate.
    if (signInContext_->showsCancelButton && asked->interfaceControllerShouldDisplayCancelButton(*this))
        screen->closeItem = BWLIcon::templateBarButtonItemWithType(BWLIconClose, UIAction(this, [this] { cancel(true); }));
    // From here on cancelPendingSignIn leaves the ending to the page, so this is set before the
    // page is pushed.
    signInContext_->signInViewController = screen;
    pushViewController(screen, weakly(this, [this] { removeLoadingShield(); }));
    screen->beginSignInAt(page);
}

void SSOInterfaceController::startSignInInBrowser(const NSURL& page) {
    // The browser reports its end to the service, not to the context's callback as the embedded
    // page does.
    const auto cancelled = [service = service_](const NSError& error) { service->finishExternalSignInWithError(error); };
    const auto browser = signInContext_->safariSignInDelegate = SSOSafariSignInDelegate::makeRegistered();
    // Without a registered browser the external sign-in ends at once as cancelled, instead of
    // leaving the service waiting.
    if (!browser) return cancelled(SSOService::errorForCancelWithDismissal(false));
    signInContext_->signInViewController = browser->signInViewControllerWithAuthURL(page, cancelled);
    presentViewController(signInContext_->signInViewController, weakly(this, [this] { removeLoadingShield(); }));
}

void SSOInterfaceController::serviceWillInvokeSignInCallback(SSOService&) {
    // Lets the browser's delegate know before the outcome is handled, as that may take its screen
    // away. An embedded sign-in has no such delegate.
    if (signInContext_ && signInContext_->safariSignInDelegate) signInContext_->safariSignInDelegate->signInViewControllerWillBeDismissed();
}

void SSOInterfaceController::showDialogWithTitle(SSOService&, const std::string& title, const NSError& error, Job acknowledged) {
    const auto alert = FUEAlertView::errorDialog(false);
    alert->addTitle(dialogAcknowledgeString());
    alert->setTitle(title);
    alert->setSubtitle(error.localizedDescription());
    showAlertView(alert);
    // Only stored here; showing the dialog doesn't run the service's job.
    alertAcknowledged_ = std::move(acknowledged);
}

// Stores no job, unlike the service's dialog: addedIdentity starts the next sign-in without
// waiting for an answer.
void SSOInterfaceController::showRefusal(const std::string& title, const std::string& message) {
    const auto alert = FUEAlertView::errorDialog();
    alert->setTitle(title);
    alert->setSubtitle(message);
    showAlertView(alert);
}

// ---- The external browser

namespace {
struct RegisteredBrowserSignIn : NSObject {
    SSOSafariSignInDelegate::Maker maker;
};
}  // namespace

// There is one place for a maker, so a later registration replaces an earlier one.
void SSOSafariSignInDelegate::registerMaker(Maker maker) { shared<RegisteredBrowserSignIn>().maker = std::move(maker); }

std::shared_ptr<SSOSafariSignInDelegate> SSOSafariSignInDelegate::makeRegistered() {
    const Maker& maker = shared<RegisteredBrowserSignIn>().maker;
    // Null when no maker is registered, which startSignInInBrowser takes as a cancelled sign-in.
    return maker ? maker() : nullptr;
}

}  // namespace dulm

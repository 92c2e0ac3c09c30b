// What the sign-in flow does for its account selector.

#include "sso/profile_source.h"
#include "sso/screens/account_errors.h"
#include "sso/screens/interface_controller.h"
#include "ui/kit/core/leaving.h"

namespace dulm {

// Adding an account

void SSOInterfaceController::accountSelectorAddAccountButtonDidTap(Selector& selector, const NSIndexPath&) {
    // signInContext_ marks a sign-in under way; it is cleared when the page is dismissed or the
    // attempt fails, and the button works again.
    if (signInContext_) return;                      // a second tap
    beginSignInContext(selector.isInBottomSheet());  // over a list, one goes back
    // The strong captures keep the controller and the selector alive until the service answers,
    // however long the user stays on the page.
    service_->signInWithUIDelegate(strong(this), [self = strong(this),
                                                  selector = strong(&selector)](const Result<SSOIdentity::Ref>& identity) {
        self->removeLoadingShield();
        if (!identity) return self->signInFromSelectorFailed(*selector, identity.error());
        // A fresh identity must pass the host's filter before it counts as added. The null profile
        // lets the filter fetch one if the host wants it.
        self->accountSelectorFilterIdentity(selector.get(), *identity, nullptr,
                                            [self, selector](const SSOIdentity::Ref& filteredIdentity, int64_t verdict,
                                                             const std::string& title, const std::string& message) {
                                                if (verdict == SSOFilterVerdictAllowed)
                                                    return self->finishAddAccount(*selector, filteredIdentity);
                                                // Any verdict but allowed ends the attempt like a
                                                // failed sign-in, and then the user sees the title
                                                // and message that came with the verdict.
                                                self->signInFromSelectorFailed(*selector, SSOService::errorForCancelWithDismissal(false));
                                                self->showRefusal(title, message);
                                            });
    });
}

void SSOInterfaceController::signInFromSelectorFailed(Selector& selector, const NSError& error) {
    // The selector may stay open after this, and if the user then closes it,
    // accountSelectorWillDismissWithSelectedIdentity must take that for a cancel.
    selector.externallyTriggeredDismissal = false;
    // When the page is gone already, only the context needs clearing. Otherwise dismissSignInPage
    // clears it and takes the page away.
    if (SSOService::isSignInCancelledError(error))
        signInContext_ = nullptr;  // the page has gone
    else
        dismissSignInPage();
    if (!SSOError::isCanceledError(error)) showAlertView(alertViewForError(error, SSOStringID::ErrorUnableToAddAccount));
    // A selector that remains on screen lets the user choose again, so the flow goes on. One in a
    // bottom sheet, or one that is leaving, ends the flow as canceled with the identity that was
    // signed in before.
    const bool nothingIsLeftToChooseFrom = selector.isInBottomSheet() || isLeavingForGood(selector);
    if (nothingIsLeftToChooseFrom) finishCanceledFlow(selector.signedInIdentity());
}

void SSOInterfaceController::finishAddAccount(Selector& selector, const SSOIdentity::Ref& identity) {
    // With multiple selection the new identity just joins the list, and the flow stays open until
    // the user confirms the choice.
    if (selector.supportsMultipleSelection()) {
        selector.externallyTriggeredDismissal = false;
        selector.addAndSelectIdentity(identity);
        return dismissSignInPage();
    }
    // Read before updateSignedInIdentity overwrites it, since it decides which block is called
    // below.
    const SSOIdentity::Ref previous = selector.signedInIdentity();
    selector.updateSignedInIdentity(identity);
    // Must precede the dismissal, or the selector's own report of leaving would finish the flow as
    // canceled.
    selector.externallyTriggeredDismissal = true;
    dismissPushedViewControllers(true, {identity});
    // With A signed in, adding B calls the switch block with A and B; with nobody signed in, the
    // sign-in block gets B.
    if (previous)
        finishFlow(switchAccountBlock_, previous, identity, NSError());
    else
        finishFlow(signInFinishBlock_, Result<SSOIdentity::Ref>(identity));
}

// Choosing

void SSOInterfaceController::accountSelectorDidSwitchFromIdentity(Selector& selector, const SSOIdentity::Ref& from,
                                                                  const SSOIdentity::Ref& to, std::function<void(bool)> completion) {
    selector.externallyTriggeredDismissal = true;
    // A null identity means nobody was chosen, and the host then gets an empty list rather than a
    // list holding null.
    dismissSelector(true, to ? SSOIdentities{to} : SSOIdentities());
    // Here the block that was set decides, not whether there was an identity before, as in
    // finishAddAccount.
    if (switchAccountBlock_)
        finishFlow(switchAccountBlock_, from, to, NSError());
    else
        finishFlow(signInFinishBlock_, Result<SSOIdentity::Ref>(to));
    // Comes last, after the flow has been finished, and says false when no identity was chosen.
    if (completion) completion(to != nullptr);
}

void SSOInterfaceController::accountSelectorDidSwitchFromIdentities(Selector& selector, const SSOIdentities& from,
                                                                    const SSOIdentities& to) {
    // Set before dismissSelector, so that this dismissal is not taken for a cancel by the user.
    selector.externallyTriggeredDismissal = true;
    dismissSelector(true, to);
    if (signInMultipleFinishBlock_)
        finishFlow(signInMultipleFinishBlock_, Result<SSOIdentities>(to));
    else
        finishFlow(selectAccountsBlock_, from, to, NSError());
}

void SSOInterfaceController::accountSelectorDidCancelWithIdentity(Selector& selector, const SSOIdentity::Ref& signedIn) {
    // Dismissing and finishing call out to the host, which may let go of this controller before
    // the method ends.
    const auto self = strong(this);
    selector.externallyTriggeredDismissal = true;
    cancelPendingSignIn();
    removeLoadingShield();
    // True just while dismissSelector runs, so code called from within it can tell a cancel from a
    // choice. What happens after the animation sees false again.
    isCanceling_ = true;
    dismissSelector(true, {});
    isCanceling_ = false;
    finishCanceledFlow(signedIn);
}

void SSOInterfaceController::accountSelectorWillDismissWithSelectedIdentity(Selector& selector, const SSOIdentity::Ref& signedIn) {
    // Only a dismissal that this flow did not start counts as a cancel: the other endings set the
    // flag beforehand. A selector that is no longer the current one is ignored too.
    if (selector.externallyTriggeredDismissal || accountSelector_.get() != &selector) return;
    cancelPendingSignIn();
    finishCanceledFlow(signedIn);
}

void SSOInterfaceController::bottomSheetControllerDidCancel(FUEBottomSheetController& sheet) {
    // The sheet stays in the field until its dismissal is complete.
    sheet.dismissViewControllerAnimated(true, weakly(this, [this] { bottomSheetController_ = nullptr; }));
}

// Removing and managing

void SSOInterfaceController::accountSelectorRemoveIdentity(Selector&, const SSOIdentity::Ref& identity, ErrorCallback callback) {
    // On failure the user is told first, but the callback runs either way and gets the error as it
    // came.
    service_->forgetIdentity(identity, [callback = std::move(callback)](const NSError& error) {
        if (error) tellOfRefusedWish(RefusedWish::ComesLater);
        callback(error);
    });
}

void SSOInterfaceController::accountSelectorManageAccountButtonDidTap(Selector& selector) {
    const auto self = strong(this);
    // Fetched before finishCanceledFlow, so the question below still goes to the host that was
    // there when the user tapped.
    const auto asked = answers();
    if (selector.isInBottomSheet()) finishCanceledFlow(selector.signedInIdentity());  // the sheet has gone, and won't come back
    // The host either supplies a manager, which is pushed like any other screen, or is asked to
    // show its own.
    if (const auto manager = asked->accountManagerForInterfaceController(*this)) return pushViewController(manager);
    asked->interfaceControllerShowAccountManager(*this);
}

// Filtering

void SSOInterfaceController::accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                                           SSOFilterCallback callback) {
    const auto ask = [self = strong(this), identity, callback = std::move(callback)](const SSOProfile& known) {
        // Asks from the main queue in a later turn, even when the profile is known, so the
        // callback does not run before the caller has returned.
        mainQueue()->async([=] { self->answers()->interfaceControllerShouldFilterIdentity(self.get(), identity, known, callback); });
    };
    // The profile is fetched only if it is missing and the host really filters; otherwise the
    // question goes out at once with what there is.
    if (!profile.isNull() || !answers()->interfaceControllerFiltersIdentities()) return ask(profile);
    // A failed fetch does not block the identity: the host is asked all the same, with an empty
    // profile.
    service_->profileSource().fetchProfileForIdentity(identity,
                                                      [ask](const Result<SSOProfile>& fetched) { ask(fetched ? *fetched : SSOProfile()); });
}

}  // namespace dulm

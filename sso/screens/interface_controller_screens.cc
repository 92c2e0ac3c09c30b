// What the sign-in flow shows, and how that goes again.

#include "platform/ui/transaction.h"
#include "sso/screens/interface_controller.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

/// On whatever it shows already: a controller presents only one.
SSOInterfaceController::Screen SSOInterfaceController::presentingViewController() {
    // The host's choice comes first, and the root controller of the application's window stands in
    // when it names none. Without a window the result is null, so callers test it before
    // presenting.
    Screen screen = answers()->presentingViewControllerForInterfaceController(*this);
    if (!screen)
        if (const auto window = fue_applicationWindow()) screen = window->rootViewController();
    // Climbs to the topmost presented controller, but stops below one that is on its way out,
    // since anything presented on that would go with it. If the root shows A and A shows B, the
    // result is B, or A once B is being dismissed.
    while (screen && screen->presentedViewController() && !screen->presentedViewController()->isBeingDismissed())
        screen = screen->presentedViewController();
    return screen;
}

FUENavigationStyleRef SSOInterfaceController::navigationStyle() {
    // A style from the host is taken whole; the defaults below are not merged into it.
    if (const auto style = answers()->navigationStyleForInterfaceController(*this)) return style;
    const auto style = std::make_shared<FUENavigationStyle>();
    style->headerScrollBehavior = FUENavigationStyle::ScrollFixed;
    style->statusBarBackgroundColor = style->headerBackgroundColor = BWLColorGroup::quembaBlueColors()->regularColor();
    style->headerBevelColor = std::nullopt;
    return style;
}

/// The completion comes when what the changes animate has come to rest, unless they answer false.
static bool inTransaction(const std::function<bool()>& changes, const Job& completion) {
    // The flag lives on the heap because the completion block can run after this function has
    // returned. It is filled in before the commit, so the block reads the final answer.
    const auto succeeded = std::make_shared<bool>(false);
    CATransaction::begin();
    // Set before the changes run, so that the animations they start belong to the transaction this
    // block waits for.
    CATransaction::setCompletionBlock([succeeded, completion] {
        if (*succeeded && completion) completion();
    });
    *succeeded = changes();
    CATransaction::commit();
    return *succeeded;
}

// Tries the host first, then the navigation controller that is already up, and only when both are
// out builds and presents a new one.
void SSOInterfaceController::pushViewController(const Screen& screen, const Job& completion) {
    const auto push = [&] {
        if (answers()->interfaceControllerPushViewController(*this, screen)) return true;
        if (!navigationController_) return false;
        navigationController_->pushViewController(screen, true);
        return true;
    };
    // When push answers false the transaction drops the completion, so it can be handed on below
    // without running twice.
    if (inTransaction(push, completion)) return;

    // Kept in the field so that the next push lands on this stack and dismissPushedViewControllers
    // can find it.
    navigationController_ = make<SSONavigationController>(screen, navigationStyle());
    if (FUEIsPad()) {
        navigationController_->setEdgesForExtendedLayout(UIRectEdgeNone);
        navigationController_->setModalPresentationStyle(UIModalPresentationFormSheet);
    }
    navigationController_->wantsFullScreenLayout = !FUEIsPad();
    if (const auto presenting = presentingViewController()) presenting->presentViewController(navigationController_, true, completion);
}

void SSOInterfaceController::presentViewController(const Screen& screen, Job completion) {
    // The host sees the completion before it is moved from; the move below happens only once the
    // host has declined.
    if (answers()->interfaceControllerPresentViewController(*this, screen, completion)) return;
    if (const auto presenting = presentingViewController()) presenting->presentViewController(screen, true, std::move(completion));
}

void SSOInterfaceController::dismissPushedViewControllers(bool animated, const SSOIdentities& selected) {
    // Taken out of the field first, so whatever runs during the dismissal finds no sign-in under
    // way, and a new one can begin.
    const auto context = std::exchange(signInContext_, nullptr);
    if (context && context->signInViewController)  // it awaits nothing more, also where its host lets it stay for a while
        context->signInViewController->navigationItem()->setRightBarButtonItem(nullptr);
    // The same host that is asked to dismiss is also told of the end, even if answers() would give
    // another by then. The strong hold keeps this controller alive until the animation is over.
    const auto told = answers();
    const Job done = [self = strong(this), told] { told->interfaceControllerDidDismissPushedViewControllers(*self); };
    // A host that dismisses by itself ends the matter here, and navigationController_ is left as
    // it was.
    if (told->interfaceControllerDismissPushedViewControllers(*this, selected, animated)) return done();
    // Clearing the field makes the next push start a fresh stack. A stack that nobody presents
    // falls through to the cases below.
    if (const auto navigation = std::exchange(navigationController_, nullptr); navigation && navigation->presentingViewController())
        return navigation->presentingViewController()->dismissViewControllerAnimated(animated, done);
    // A page with a Safari delegate is dismissed by itself, and animated whatever the caller asked
    // for.
    if (context && context->safariSignInDelegate && context->signInViewController)
        return context->signInViewController->dismissViewControllerAnimated(true, done);
    // With nothing to dismiss the host is still told, so each path either calls done or hands it
    // over once.
    done();
}

void SSOInterfaceController::dismissSelector(bool animated, const SSOIdentities& selected) {
    // A presented sheet goes without the host being asked or told, and the selection is not passed
    // on. Otherwise the selector counts as one of the pushed screens.
    if (const auto sheet = std::exchange(bottomSheetController_, nullptr); sheet && sheet->presentingViewController())
        sheet->dismissViewControllerAnimated(animated);
    else
        dismissPushedViewControllers(animated, selected);
}

/// The page alone: the selector under it stays.
void SSOInterfaceController::dismissSignInPage() {
    // How the page goes depends on how it came. In a stack of two, selector and page, it is popped
    // and the selector stays; alone in our own stack, the whole stack goes; presented by itself,
    // it is dismissed.
    const auto context = std::exchange(signInContext_, nullptr);
    const Screen page = context ? context->signInViewController : nullptr;
    if (!page) return;
    const auto navigation = page->navigationController();
    if (navigation && navigation->viewControllers().size() > 1)
        navigation->popViewControllerAnimated(true);
    else if (navigation && navigation == navigationController_)
        dismissPushedViewControllers(true);
    else if (page->presentingViewController())
        page->dismissViewControllerAnimated(true);
}

void SSOInterfaceController::showLoadingShield() {
    // The field holds one shield at a time, so an earlier one is stopped before it is replaced.
    removeLoadingShield();
    loadingShieldView_ = make<SSOActivityShieldView>();
    loadingShieldView_->whenTakenAway = weakly(this, [this] { cancelPendingSignIn(); });  // or the page would come when nobody waits for it
    // Asks isViewLoaded first, because calling view() on a controller that has not loaded would
    // make it load.
    const bool selectorShows = accountSelector_ && accountSelector_->isViewLoaded() && accountSelector_->view()->window();
    loadingShieldView_->displayAndAnimateInView(selectorShows ? accountSelector_->view() : nullptr);
}

void SSOInterfaceController::removeLoadingShield() {
    // The field is emptied before the shield is stopped, so a call that comes back here meanwhile
    // finds nothing to remove.
    if (const auto shield = std::exchange(loadingShieldView_, nullptr)) shield->stopAndRemove();
}

void SSOInterfaceController::showAlertView(const FUEAlertView::Ref& alert) {
    if (visibleAlertView_ == alert) return;
    removeLoadingShield();  // nobody waits any more, and the screen is dimmed already
    // The old alert has to go while visibleAlertView_ still points at it, since dismissAlertView
    // works on that field.
    dismissAlertView();
    visibleAlertView_ = alert;
    alert->delegate = weak(this);
    alert->show();
}

void SSOInterfaceController::dismissAlertView() {
    // The field is not cleared here: alertViewDidDisappear does that, and needs it to recognise
    // the alert. The local copy keeps the alert alive during the call.
    if (const auto alert = visibleAlertView_) alert->dismiss();
}

/// By whatever way it goes, it counts as acknowledged.
void SSOInterfaceController::alertViewDidDisappear(FUEAlertView& alert) {
    // A late report from an alert that has been replaced must not clear the new one.
    if (visibleAlertView_.get() != &alert) return;
    visibleAlertView_ = nullptr;
    // Both fields are empty before the callback runs, so it is called once and may itself show
    // another alert.
    if (const auto acknowledged = std::exchange(alertAcknowledged_, nullptr)) acknowledged();
}

}  // namespace dulm

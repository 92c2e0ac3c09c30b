/*
 * Shows a list of actions in a popover or a bottom sheet and reports the choice once that has
 * closed. didMake picks the container, addAction fills the list, and presentFromViewController
 * hands the container to the presenter and ties this object's life to it. Taps, cancels and
 * dismissals by the program meet in dismissWithAction, which leads to didClose. There the handler
 * runs, the delegate hears of it, and the tie is cut.
 */
#include "ui/kit/dialogs/action_sheet_controller.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

// Only its address serves as the key. It is local to these functions, so other code has to ask
// fue_presentingSheetController.
constexpr char presentingSheetControllerKey = 0;

FUEActionSheetController::FUEActionSheetController(const std::string& message)
    : actionsController_(make<FUEActionSheetDialogViewController>(message)) {}

void FUEActionSheetController::didMake() {
    // This waits for didMake because weak(this) needs an object that already has an owner. A
    // tablet whose screen is not of regular width gets the bottom sheet as well.
    if (FUEIsPad() && UIScreen::mainScreen().traitCollection().horizontalSizeClass == UIUserInterfaceSizeClassRegular) {
        const auto popover = make<FUEPopoverViewController>(actionsController_);
        popover->delegate = weak(this);
        unpresentedContainer_ = popover;
    } else {
        const auto sheet = make<FUEBottomSheetController>(actionsController_);
        sheet->delegate = weak(this);
        unpresentedContainer_ = sheet;
    }
    // Still finds the container after the presentation has emptied unpresentedContainer_.
    container_ = unpresentedContainer_;
}

std::shared_ptr<FUEPopoverViewController> FUEActionSheetController::popoverViewController() const {
    return std::dynamic_pointer_cast<FUEPopoverViewController>(containerViewController());
}

static FUEDialogActionStyle dialogStyleOfAction(FUEActionStyle style) {
    if (style == FUEActionStyleCancel) return FUEDialogActionStyleCancel;
    return style == FUEActionStyleDestructive ? FUEDialogActionStyleDestructive : FUEDialogActionStyleSheet;
}

void FUEActionSheetController::addAction(FUEAction action) {
    // The block keeps the index the action is about to get, 0 for the first, and looks it up when
    // tapped, because actions_ may move its contents as it grows. It holds this object weakly, as
    // this object owns the view that owns the block.
    actionsController_->actionSheetView()->addAction(
        {.title = action.title,
         .iconImage = action.iconImage,
         .style = dialogStyleOfAction(action.style),
         .automationIdentifier = action.automationIdentifier,
         .showHorizontalDivider = false,
         .block = weakly(this, [this, index = actions_.size()] { dismissWithAction(actions_[index], true); })});
    actions_.push_back(std::move(action));
}

void FUEActionSheetController::presentFromViewController(UIViewController& presenter, bool animated, Job completion) {
    // Taking the container out makes a second call do nothing; its completion doesn't run either.
    const auto container = std::exchange(unpresentedContainer_, nullptr);
    if (!container) return;
    const auto* below = dynamic_cast<FUEBottomSheetController*>(&presenter);
    // A sheet above another one shares its dimming view, so the screen behind is not darkened
    // twice.
    if (auto* sheet = dynamic_cast<FUEBottomSheetController*>(container.get()); sheet && below) sheet->setDimmingView(below->dimmingView());
    // The popover's settings are read only here, so they have to be set before presenting. The
    // offset shifts the source view's bounds: {0, 10} points 10 lower.
    if (const auto popover = popoverViewController()) {
        popover->permittedArrowDirections = permittedArrowDirections;
        popover->menuAnchor = anchorCorner;
        popover->sourceView = sourceView;
        if (sourceView && offset != CGSize()) popover->sourceRect = sourceView->bounds().movedBy(offset.width, offset.height);
    }
    // From here the container keeps this object alive, while this object holds it only weakly, so
    // they form no cycle.
    container->attach(&presentingSheetControllerKey, strong(this));
    presenter.presentViewController(container, animated, weakly(this, [this, completion = std::move(completion)] {
                                        if (completion) completion();
                                        // The list is emptied before its jobs run, since each
                                        // calls dismissWithAction, which may add to it.
                                        for (const Job& dismissal : std::exchange(earlyDismissals_, {})) dismissal();
                                    }));
}

std::shared_ptr<FUEActionSheetController> fue_presentingSheetController(const UIViewController& container) {
    // presentFromViewController is the only place that stores an object under this key, so the
    // type is known and a static cast will do.
    return std::static_pointer_cast<FUEActionSheetController>(container.attachment(&presentingSheetControllerKey));
}

void FUEActionSheetController::present() {
    const auto window = fue_applicationWindow();
    auto top = window ? fue_topPresentedViewController(*window) : nullptr;
    // A screen that is already leaving would take the sheet with it, so the one beneath presents
    // instead.
    if (top && top->isBeingDismissed()) top = top->presentingViewController();
    if (top) presentFromViewController(*top, true);
}

void FUEActionSheetController::dismissWithAction(std::optional<FUEAction> action, bool animated, Job completion) {
    const auto container = containerViewController();
    const auto presenter = container ? container->presentingViewController() : nullptr;
    // No presenter yet, but this object is already attached: the presentation is still waiting, so
    // the dismissal is kept until it is done. Before any presentation, or after the close, only
    // the completion runs and an action passed in is dropped.
    if (!presenter && container && !isClosing_ && fue_presentingSheetController(*container))
        return earlyDismissals_.push_back([=, this] { dismissWithAction(action, animated, completion); });
    if (!presenter) {
        if (completion) completion();
        return;
    }
    // If a tap on an action is followed by a cancel, both reach this line, but only the first
    // reports its action. The second just gets its completion called.
    const bool isFirst = !std::exchange(isClosing_, true);
    // The job holds this object strongly, because didClose removes the container's hold on it
    // while still running.
    presenter->dismissViewControllerAnimated(
        animated, [alive = strong(this), isFirst, action = std::move(action), completion = std::move(completion)] {
            if (isFirst) alive->didClose(action);
            if (completion) completion();
        });
}

void FUEActionSheetController::didClose(const std::optional<FUEAction>& action) {
    if (action && action->handler) action->handler(*action);
    if (const auto told = delegate.lock()) {
        told->actionSheetDidDisappear(*this);
        // Closing without an action counts as a cancel, just like choosing one of the cancel
        // style.
        told->actionSheetDidDisappear(*this, !action || action->style == FUEActionStyleCancel);
    }
    // Comes last. Afterwards fue_presentingSheetController gives null for this container, so a
    // late dismissal is not queued for a presentation that is over.
    if (const auto container = containerViewController()) container->attach(&presentingSheetControllerKey, nullptr);
}

}  // namespace dulm

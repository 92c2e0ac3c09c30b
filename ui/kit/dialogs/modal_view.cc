#include "ui/kit/dialogs/modal_view.h"

#include "platform/system/notification_center.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

constexpr double dialogElevation = 24;

FUEModalView::FUEModalView() : UIView({{}, FUEDialogsApplicationFrame().size()}), dialogView_(make<FUEDialogView>(bounds())) {
    autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    accessibilityViewIsModal = true;
    dialogView_->layer()->setShadowRadius(8);
    dialogView_->layer()->setShadowOffset({0, 2});
    dialogView_->layer()->setShadowOpacity(0.1);
    addSubview(dialogView_);
}

void FUEModalView::didMake() {
    UIView::didMake();
    const auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({this, [this] {
                        if (shouldDismissOnBackgroundTap) dismissWithCancelAction(true);
                    }});
    tap->delegate = weak(this);
    addGestureRecognizer(tap);
}

// Buttons

Job FUEModalView::unlessDismissed(Job action, Job closing) {
    return weakly(this, [this, action = std::move(action), closing = std::move(closing)] {
        if (stage_ == Stage::Dismissed) return;
        try {
            if (action) action();
        } catch (...) {
            closing();  // the button is spent, and may have been the only way out
            throw;
        }
        closing();
    });
}

void FUEModalView::addAction(FUEModalViewAction action) {
    const bool cancels = action.automationIdentifier == FUEDialogViewCancelButtonAutomationIdentifier;
    action.block = unlessDismissed(std::move(action.block), [this, cancels] { dismissWithCancelAction(cancels); });
    dialogView_->addAction(action);
}

void FUEModalView::addButton(const std::shared_ptr<UIButton>& button, Job action) {
    dialogView_->addButton(button, FUEDialogActionStyleCustomButton, unlessDismissed(std::move(action), [this] { dismiss(); }));
}

void FUEModalView::addTitle(const std::string& title, const std::string& identifier, Job action) {
    addAction({.title = title, .automationIdentifier = identifier, .block = std::move(action)});
}

void FUEModalView::addTitleWithCancelAction(const std::string& title, Job action) {
    addTitleWithCancelAction(title, FUEDialogViewCancelButtonAutomationIdentifier, std::move(action));
}

void FUEModalView::addTitleWithCancelAction(const std::string& title, const std::string& identifier, Job action) {
    const auto style = FUEDialogActionStyleCancel;
    addAction(
        {.title = title, .iconImage = iconForStyle(style), .style = style, .automationIdentifier = identifier, .block = std::move(action)});
}

void FUEModalView::addTitleWithDestructiveAction(const std::string& title, Job action) {
    addTitleWithDestructiveAction(title, "", std::move(action));
}

void FUEModalView::addTitleWithDestructiveAction(const std::string& title, const std::string& identifier, Job action) {
    const auto style = FUEDialogActionStyleDestructive;
    addAction(
        {.title = title, .iconImage = iconForStyle(style), .style = style, .automationIdentifier = identifier, .block = std::move(action)});
}

// Coming and going

double FUEModalView::showAnimationDuration() const { return FUEAlternativeDialogAnimationsEnabled() ? 0.2 : 0.3; }
double FUEModalView::hideAnimationDuration() const { return FUEAlternativeDialogAnimationsEnabled() ? 0.15 : 0.3; }

bool FUEModalView::prepareToShow() {
    if (stage_ != Stage::New) return false;
    stage_ = Stage::Shown;
    FUEModalWindowController::sharedController().presentModal(strong(this));
    return true;
}

bool FUEModalView::beginDismissal() {
    if (stage_ != Stage::Shown) return false;
    stage_ = Stage::Dismissed;
    return true;
}

void FUEModalView::dismissWithAnimations(const Changes& animations, Job completion) {
    const auto finish = weakly(this, [this, completion = std::move(completion)](bool) {
        removeFromSuperview();
        dialogView_->removeFromSuperview();
        dialogView_->dropBlocks();
        if (completion) completion();
    });
    FUEModalWindowController::sharedController().dismissModal(strong(this), animations, finish);
}

void FUEModalView::setShouldDismissOnApplicationBackground(bool should) {
    auto& center = NSNotificationCenter::defaultCenter();
    center.removeObserver(this, UIApplicationDidEnterBackgroundNotification);
    if (should)
        center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { dismissWithCancelAction(true); });
}

bool FUEModalView::accessibilityPerformEscape() {
    dismissWithCancelAction(true);
    return true;
}

bool FUEModalView::gestureRecognizerShouldReceiveTouch(UIGestureRecognizer&, const UITouch& touch) {
    return !dialogView_->bounds().contains(touch.locationInView(dialogView_.get()));
}

// The card

void FUEModalView::sizeToFit() {
    UIView::sizeToFit();
    dialogView_->sizeToFit();
}

void FUEModalView::layoutSubviews() {
    UIView::layoutSubviews();
    const CGRect card = dialogView_->bounds();
    dialogView_->layer()->setShadowPath(card.isEmpty() ? std::nullopt : std::optional(UIBezierPath::bezierPathWithRect(card)));
}

void FUEModalView::applyContainerShadowToLayer(CALayer& layer) {
    if (auto* raised = dynamic_cast<NRVShadowLayer*>(&layer)) raised->setElevation(dialogElevation);
}

void FUEModalView::willRotateToInterfaceOrientation(UIInterfaceOrientation, double) {
    if (!cachedDialogShadowOpacity_) cachedDialogShadowOpacity_ = dialogView_->layer()->shadowOpacity();
    dialogView_->layer()->setShadowOpacity(0);
}

void FUEModalView::didRotateFromInterfaceOrientation(UIInterfaceOrientation) {
    if (const auto opacity = std::exchange(cachedDialogShadowOpacity_, std::nullopt)) dialogView_->layer()->setShadowOpacity(*opacity);
    dialogView_->flashScrollIndicators();
}

}  // namespace dulm

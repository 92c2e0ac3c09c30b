#pragma once
#include "platform/ui/window.h"
#include "ui/kit/dialogs/dialog_view.h"

namespace dulm {

/// A transparent view as large as the screen, with a dialog's card on it; the modal window shows it over everything else. Subclasses say
/// where the card lies and how it comes and goes. Main thread.
///
///     made and filled → shown → dismissed
///
/// Each step happens once: whatever the user touches while it fades does nothing. The window keeps it while it shows, so nobody else
/// has to. A button runs its action and then closes it; an action that calls an object takes `weakly(object, …)`.
class FUEModalView : public UIView, public UIGestureRecognizerDelegate {
public:
    FUEModalView();
    const std::shared_ptr<FUEDialogView>& dialogView() const { return dialogView_; }
    Value userObject;  // for its owner

    // The card's colours
    std::optional<UIColor> dialogBackgroundColor() const { return dialogView_->backgroundColor(); }
    void setDialogBackgroundColor(const std::optional<UIColor>& color) { dialogView_->setBackgroundColor(color); }
    bool colorizeActionButtons() const { return dialogView_->colorizeActionButtons; }
    void setColorizeActionButtons(bool colorize) { dialogView_->colorizeActionButtons = colorize; }
    const BWLColorGroupRef& actionButtonColorGroup() const { return dialogView_->actionButtonColorGroup(); }
    void setActionButtonColorGroup(BWLColorGroupRef group) { dialogView_->setActionButtonColorGroup(std::move(group)); }
    const std::optional<UIColor>& actionButtonTitleColor() const { return dialogView_->actionButtonTitleColor(); }
    void setActionButtonTitleColor(std::optional<UIColor> color) { dialogView_->setActionButtonTitleColor(std::move(color)); }
    const std::optional<UIColor>& actionButtonIconColor() const { return dialogView_->actionButtonIconColor(); }
    void setActionButtonIconColor(std::optional<UIColor> color) { dialogView_->setActionButtonIconColor(std::move(color)); }
    double actionButtonOpacity() const { return dialogView_->actionButtonOpacity(); }
    void setActionButtonOpacity(double opacity) { dialogView_->setActionButtonOpacity(opacity); }

    // Buttons; every action may be empty
    virtual void addAction(FUEModalViewAction action);
    void addTitle(const std::string& title, Job action = {}) { addTitle(title, "", std::move(action)); }
    void addTitle(const std::string& title, const std::string& automationIdentifier, Job action);
    void addTitleWithCancelAction(const std::string& title, Job action = {});
    void addTitleWithCancelAction(const std::string& title, const std::string& automationIdentifier, Job action);
    void addTitleWithDestructiveAction(const std::string& title, Job action = {});
    void addTitleWithDestructiveAction(const std::string& title, const std::string& automationIdentifier, Job action);
    void addButton(const std::shared_ptr<UIButton>& button, Job action = {});

    virtual void show() {}
    virtual void dismiss() { dismissWithCancelAction(false); }
    virtual void dismissWithCancelAction(bool /*cancel*/) {}
    bool isShown() const { return stage_ == Stage::Shown; }

    // More ways to cancel it
    bool shouldDismissOnBackgroundTap = false;
    void setShouldDismissOnApplicationBackground(bool should);
    bool accessibilityPerformEscape() override;

    // When the last modal view has gone, a screen reader may be told so, and where to go on
    bool shouldPostScreenChangeNotificationOnDismiss = false;
    std::weak_ptr<UIView> viewToReceiveVoiceOverFocusAfterDismissal;

    // What the modal window asks and tells
    virtual bool shouldDimBackground() const { return true; }
    virtual double showAnimationDuration() const;
    virtual double hideAnimationDuration() const;
    virtual void reposition() {}                      // the window has another size
    virtual void dismissDialog(bool /*animated*/) {}  // another one comes over it
    virtual void revealDialog() {}                    // and has gone
    virtual void willRotateToInterfaceOrientation(UIInterfaceOrientation, double duration);
    virtual void didRotateFromInterfaceOrientation(UIInterfaceOrientation);
    void sizeToFit() override;
    virtual void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double /*duration*/) {
    }  // the modal window leaves it out

    void layoutSubviews() override;
    bool gestureRecognizerShouldReceiveTouch(UIGestureRecognizer&, const UITouch& touch) override;
    static void applyContainerShadowToLayer(CALayer& layer);

protected:
    void didMake() override;
    virtual std::shared_ptr<UIImage> iconForStyle(FUEDialogActionStyle) const { return nullptr; }  // of cancel and destructive buttons

    bool isNew() const { return stage_ == Stage::New; }
    /// Into the modal window. False when it has been there already.
    [[nodiscard]] bool prepareToShow();
    /// False when it isn't shown, or is on its way out. After true, `dismissWithAnimations` must follow.
    [[nodiscard]] bool beginDismissal();
    /// The animations add keyframes; they don't run when another modal view remains. Before the completion, the card leaves the view
    /// and lets go of its actions.
    void dismissWithAnimations(const Changes& animations, Job completion = {});

private:
    enum class Stage { New, Shown, Dismissed };
    Job unlessDismissed(Job action, Job closing);

    const std::shared_ptr<FUEDialogView> dialogView_;
    Stage stage_ = Stage::New;
    std::optional<double> cachedDialogShadowOpacity_;  // while the screen turns
};

}  // namespace dulm

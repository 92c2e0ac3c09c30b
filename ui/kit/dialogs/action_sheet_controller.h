#pragma once
#include "ui/kit/dialogs/popovers/popover_view_controller.h"
#include "ui/kit/dialogs/sheets/action_sheet_dialog_view_controller.h"
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

namespace dulm {

enum FUEActionStyle : int64_t { FUEActionStyleDefault, FUEActionStyleCancel, FUEActionStyleDestructive };

struct FUEAction {
    std::string title;
    std::shared_ptr<UIImage> iconImage;
    FUEActionStyle style = FUEActionStyleDefault;
    std::string automationIdentifier;
    std::function<void(const FUEAction&)> handler;  // runs when the sheet has gone
};

class FUEActionSheetController;

/// Hears both, in this order, after the action's handler.
class FUEActionSheetControllerDelegate {
public:
    virtual ~FUEActionSheetControllerDelegate() = default;
    virtual void actionSheetDidDisappear(FUEActionSheetController&) {}
    virtual void actionSheetDidDisappear(FUEActionSheetController&, bool /*cancelAction*/) {}
};

/// A list of choices that a screen presents: in a popover on a wide tablet, else in a bottom sheet. Closing it without a choice is a
/// cancel. It is presented once and closes once; meanwhile it stays alive by itself. Main thread.
class FUEActionSheetController : public NSObject, public FUEBottomSheetControllerDelegate, public FUEPopoverViewControllerDelegate {
public:
    explicit FUEActionSheetController(const std::string& message = "");

    std::weak_ptr<FUEActionSheetControllerDelegate> delegate;
    void addAction(FUEAction action);
    const std::vector<FUEAction>& actions() const { return actions_; }

    // Where a popover points
    std::shared_ptr<UIView> sourceView;
    CGSize offset;
    unsigned permittedArrowDirections = UIPopoverArrowDirectionAny;
    FUEPopoverAnchorCorner anchorCorner = FUEPopoverAnchorCornerNone;

    void presentFromViewController(UIViewController& presenter, bool animated, Job completion = {});
    void present();  // from the application's foremost screen
    void dismiss() { dismissViewControllerAnimated(true); }
    void dismissViewControllerAnimated(bool animated, Job completion = {}) { dismissWithAction({}, animated, std::move(completion)); }
    void dismissWithAction(std::optional<FUEAction> action, bool animated, Job completion = {});

    std::shared_ptr<UIViewController> containerViewController() const { return container_.lock(); }  // null when it has gone
    std::shared_ptr<FUEPopoverViewController> popoverViewController() const;                         // null for a bottom sheet
    const std::shared_ptr<FUEActionSheetDialogViewController>& actionsController() const { return actionsController_; }

    void bottomSheetControllerDidCancel(FUEBottomSheetController&) override { dismiss(); }
    void popoverViewControllerDidCancel(FUEPopoverViewController&) override { dismiss(); }

protected:
    void didMake() override;

private:
    void didClose(const std::optional<FUEAction>& action);

    const std::shared_ptr<FUEActionSheetDialogViewController> actionsController_;
    std::vector<FUEAction> actions_;
    // Until the presentation this object owns the container, and from then on the container owns this object.
    std::shared_ptr<UIViewController> unpresentedContainer_;
    std::weak_ptr<UIViewController> container_;
    std::vector<Job> earlyDismissals_;  // asked for while the presentation waits for another transition
    bool isClosing_ = false;
};

/// The one that the container keeps alive; null before the presentation, and when it has closed.
std::shared_ptr<FUEActionSheetController> fue_presentingSheetController(const UIViewController& container);

}  // namespace dulm

/*
 * Shows an action sheet's dialog view inside a scroll view that takes both its fitting size and
 * its content size from it. The dialog view is set up on construction and wrapped when the view
 * loads. Its size is worked out and passed on as the preferred one when a parent arrives.
 */
#include "ui/kit/dialogs/sheets/action_sheet_dialog_view_controller.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/dialogs/action_sheet.h"

namespace dulm {

namespace {

class FUEDialogContainerScrollView : public UIScrollView {
public:
    explicit FUEDialogContainerScrollView(std::shared_ptr<FUEDialogView> dialogView) : dialogView_(std::move(dialogView)) {
        setBackgroundColor(UIColor::whiteColor());
        // `layoutSubviews` sizes the dialog view itself, and autoresizing would interfere with
        // that.
        dialogView_->autoresizingMask = UIViewAutoresizingNone;
        addSubview(dialogView_);
    }
    CGSize sizeThatFits(CGSize size) const override { return dialogView_->sizeThatFits(size); }
    void layoutSubviews() override {
        dialogView_->sizeToFit();
        setContentSize(dialogView_->frame().size());
        UIScrollView::layoutSubviews();
    }

private:
    const std::shared_ptr<FUEDialogView> dialogView_;
};

}  // namespace

FUEActionSheetDialogViewController::FUEActionSheetDialogViewController(const std::string& message) {
    fue_configureAsActionSheet(*actionSheetView_);
    actionSheetView_->titleLabel()->setText(message);
}

void FUEActionSheetDialogViewController::loadView() { setView(make<FUEDialogContainerScrollView>(actionSheetView_)); }

void FUEActionSheetDialogViewController::didMoveToParentViewController(UIViewController* parent) {
    UIViewController::didMoveToParentViewController(parent);
    // Null means that it has been taken out of its parent, and there is nothing to fit to.
    if (!parent) return;
    actionSheetView_->fitDialogToContents = FUEIsPad() && traitCollection().horizontalSizeClass == UIUserInterfaceSizeClassRegular;
    actionSheetView_->sizeToFit();
    // Must follow `sizeToFit`, whose result it reads.
    setPreferredContentSize(actionSheetView_->bounds().size());
}

}  // namespace dulm

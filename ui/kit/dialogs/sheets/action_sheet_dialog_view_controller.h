#pragma once
#include "platform/ui/view_controller.h"
#include "ui/kit/core/navigation_dependency.h"
#include "ui/kit/dialogs/dialog_view.h"

namespace dulm {

/// The list of an action sheet as a controller, for a bottom sheet or a popover. The whole card scrolls, its title too. It knows its
/// preferred size once it has a parent. Main thread.
class FUEActionSheetDialogViewController : public UIViewController, public FUENavigationDependency {
public:
    explicit FUEActionSheetDialogViewController(const std::string& message);
    const std::shared_ptr<FUEDialogView>& actionSheetView() const { return actionSheetView_; }

    void loadView() override;
    void didMoveToParentViewController(UIViewController* parent) override;
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override { return std::static_pointer_cast<UIScrollView>(view()); }

private:
    const std::shared_ptr<FUEDialogView> actionSheetView_ = make<FUEDialogView>();
};

}  // namespace dulm

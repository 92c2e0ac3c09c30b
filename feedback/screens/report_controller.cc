/*
 * Sets up the list and footer shared by the report screens, and pushes further screens with a
 * header where the current one has it.
 */
#include "feedback/screens/report_controller.h"

#include "platform/ui/navigation/navigation_controller.h"

namespace dulm {

void FBKReportViewController::show(std::shared_ptr<BWLCollectionViewModel> rows, std::shared_ptr<FBKDoubleButtonFooterView> footer) {
    setModel(std::move(rows));
    styleController().setCellStyle(BWLCollectionViewCellStyleDefault);
    // The leading inset is added to the flags already set, so the others stay.
    styleController().setCellDividerStyleInsets(styleController().cellDividerStyleInsets() | BWLCollectionViewCellDividerInsetLeading);
    fue_headerConfig(*this).trackingScrollView = collectionView();
    // viewDidLayoutSubviews uses footer_ without a check, so show must have run before the first
    // layout.
    footer_ = std::move(footer);
    view()->addSubview(footer_);
}

void FBKPushViewController(UIViewController& from, const std::shared_ptr<UIViewController>& controller) {
    const auto navigation = from.navigationController();
    if (!navigation) return;
    // A header controller as parent means the screen was wrapped, so the new one gets the header
    // settings and a wrapper too.
    if (!std::dynamic_pointer_cast<FUEHeaderViewController>(from.parentViewController()))
        return navigation->pushViewController(controller, true);
    FUECopyHeaderConfiguration(from, *controller);
    navigation->pushViewController(FUEHeaderViewControllerForContent(controller), true);
}

}  // namespace dulm

#pragma once
#include "ui/kit/dialogs/action_sheet.h"
#include "ui/kit/dialogs/popovers/popover_view.h"

namespace dulm {

/// An action sheet as a menu beside what it belongs to, for large screens. It doesn't dim the screen, and follows its view when the
/// screen turns. Shown without a view, it lies in the middle. Main thread.
class FUEPopoverActionSheet : public FUEActionSheet, public FUEPopoverViewDelegate {
public:
    bool shouldDismissOnRotate = false;

    using FUEActionSheet::showPointingAtView;
    void showPointingAtView(const std::shared_ptr<UIView>& view, CGSize withOffset, unsigned arrowDirections) override;
    void showPointingAtView(const std::shared_ptr<UIView>& view, const CGRect& withRect, unsigned arrowDirections) override;
    void showAnchoredAtView(const std::shared_ptr<UIView>& view, CGSize withOffset, FUEPopoverAnchorCorner anchorCorner);
    const std::shared_ptr<FUEPopoverMenuView>& popoverView() const { return popoverView_; }

    void dismissWithCancelAction(bool cancel) override;
    bool shouldDimBackground() const override { return false; }
    void reposition() override;
    void revealDialog() override;
    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;
    void popoverViewDidAppear(FUEPopoverView&) override;
    void popoverViewDidDisappear(FUEPopoverView&) override { pointingAtView_ = nullptr; }

protected:
    void configureView() override;

private:
    void openViewBasedPopover(const std::shared_ptr<UIView>& view, unsigned arrowDirections);
    void placePopover();

    std::shared_ptr<FUEPopoverMenuView> popoverView_;
    std::shared_ptr<UIView> pointingAtView_;
    std::optional<CGRect> viewInnerRect_;  // none: the whole view, moved by the offset
    CGSize offset_;
    unsigned allowedDirections_ = 0;
    bool isTurning_ = false;
};

}  // namespace dulm

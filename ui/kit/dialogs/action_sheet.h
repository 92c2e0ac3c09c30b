#pragma once
#include "ui/kit/dialogs/modal_view.h"
#include "ui/kit/table_model/snapshot_rotation.h"

namespace dulm {

class FUEActionSheet;

/// Hears of a sheet when it has gone.
class FUEActionSheetDelegate {
public:
    virtual ~FUEActionSheetDelegate() = default;
    // Both, in this order
    virtual void actionSheetDidDisappear(FUEActionSheet&) {}
    virtual void actionSheetDidDisappear(FUEActionSheet&, bool /*cancelAction*/) {}

    /// Of a sheet in a popover. Who doesn't override it hears the two above, in the other order.
    virtual void popoverActionSheetDidDisappear(FUEActionSheet& sheet, bool cancelAction) {
        actionSheetDidDisappear(sheet, cancelAction);
        actionSheetDidDisappear(sheet);
    }
};

/// A short list of choices that slides up from the bottom of the screen. A tap beside it cancels. Main thread.
///
///     const auto sheet = FUEActionSheet::actionSheet();
///     sheet->addAction({.title = "Print", .iconImage = dialogPrintImage(), .block = print});
///     sheet->show();
class FUEActionSheet : public FUEModalView, public SnapshotRotationDelegate {
public:
    static std::shared_ptr<FUEActionSheet> actionSheet() { return make<FUEActionSheet>(); }

    std::weak_ptr<FUEActionSheetDelegate> delegate;
    /// Room above the first of several actions. Unless it is 0, each action reaches the card only when it is known whether it is the last.
    double actionButtonsVerticalMargin = 8;
    void addMessage(const std::string& message) { dialogView()->subtitleLabel()->setText(message); }
    void addAction(FUEModalViewAction action) override;

    void show() override { showWithCancelButton(true); }
    void showWithCancelButton(bool withCancelButton, Job cancelAction = {});
    // This class points at nothing: it comes from the bottom, without a cancel button. The rectangle is in the view.
    void showPointingAtView(const std::shared_ptr<UIView>& view, unsigned arrowDirections) {
        showPointingAtView(view, CGSize(), arrowDirections);
    }
    virtual void showPointingAtView(const std::shared_ptr<UIView>& view, CGSize withOffset, unsigned arrowDirections);
    virtual void showPointingAtView(const std::shared_ptr<UIView>& view, const CGRect& withRect, unsigned arrowDirections);

    void dismissWithCancelAction(bool cancel) override;
    void reposition() override;
    void revealDialog() override;
    bool canBecomeFirstResponder() const override { return true; }
    std::shared_ptr<UIImage> cancelButtonIconImage() const;
    CGRect boundsForContainer() const;
    CGRect frameForOnscreenDialog() const;
    CGRect frameForOffscreenDialog() const;

    std::shared_ptr<UIView> containerViewForSnapshotRotation(SnapshotRotation&) override { return strong(this); }
    std::shared_ptr<UIView> rotatingViewForSnapshotRotation(SnapshotRotation&) override { return dialogView(); }

protected:
    void didMake() override;
    virtual void configureView();
    std::shared_ptr<UIImage> iconForStyle(FUEDialogActionStyle style) const override;
    std::optional<FUEModalViewAction> takeLastAddedAction() { return std::exchange(lastAddedAction_, std::nullopt); }

private:
    std::optional<FUEModalViewAction> lastAddedAction_;
    bool hasPassedAnActionOn_ = false;
};

/// Makes a card the full-width list that sheets show.
void fue_configureAsActionSheet(FUEDialogView& card);

}  // namespace dulm

#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "ui/kit/tables/table_view.h"

namespace dulm {

class FUETableViewDismissDelegate {
public:
    virtual ~FUETableViewDismissDelegate() = default;
    virtual bool tableViewCanSwipeToDismissAtSection(UITableView& table, size_t section) = 0;
    virtual void tableViewWillBeginSwipeToDismissAtSection(UITableView&, size_t /*section*/) {}
    /// Its picture is about to fly out: take the section from model and table.
    virtual void tableViewDidEndSwipeToDismissAtSection(UITableView&, size_t /*section*/) {}
    virtual void tableViewDidCancelSwipeToDismissAtSection(UITableView&, size_t /*section*/) {}  // it is back in its place
};

/// Lets the user throw a section's card off the screen. A picture of the card takes its place, swings like a pendulum under the finger,
/// and flies out or comes back. Main thread.
///
///     Idle → Following → Idle (thrown out)
///                      → Returning → Idle
class FUETableViewAnimations : public NSObject {
public:
    /// Fingers are followed in the controller's view, which holds the table.
    FUETableViewAnimations(std::weak_ptr<FUETableViewDismissDelegate> delegate, std::weak_ptr<FUETableView> tableView,
                           std::shared_ptr<UIView> controllerView);

    std::weak_ptr<FUETableViewDismissDelegate> delegate;
    std::weak_ptr<FUETableView> tableView;
    bool enableSwipeToDismissSection() const { return panGesture_->isEnabled(); }  // off at first
    void setEnableSwipeToDismissSection(bool enable) { panGesture_->setEnabled(enable); }

    const std::shared_ptr<UIImageView>& dismissSnapshotView() const { return dismissSnapshotView_; }  // of the latest swipe
    double distanceThresholdForDismissal() const { return controllerView_->bounds().width / 2; }
    double dismissalAlphaForTranslationX(double x) const;

protected:
    void didMake() override;

private:
    enum State { Idle, Following, Returning };
    bool swipeToDismissAllowed(FUETableView& table) const;
    bool cardIsInItsPlace(FUETableView& table) const;
    void handlePan();
    void beginSwipe(FUETableView& table);
    void followFinger(FUETableView& table, double x);
    void letGo(FUETableView& table, double x, double velocity);
    void animateFinalCardDismissalToTranslationX(FUETableView& table, double x);
    void restorePanningCardIfNecessaryWithMomentumX(double momentum);
    void restorePanningCard();

    const std::shared_ptr<UIView> controllerView_;
    const std::shared_ptr<UIPanGestureRecognizer> panGesture_ = make<UIPanGestureRecognizer>();
    State state_ = Idle;
    size_t dismissSection_ = 0;
    std::shared_ptr<UIImageView> dismissSnapshotView_;
    std::vector<std::shared_ptr<UIView>> hiddenViews_;  // the cells and the header that the picture stands for
};

}  // namespace dulm

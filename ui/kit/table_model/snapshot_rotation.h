#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/window.h"

namespace dulm {

class SnapshotRotation;

class SnapshotRotationDelegate {
public:
    virtual ~SnapshotRotationDelegate() = default;
    virtual std::shared_ptr<UIView> containerViewForSnapshotRotation(SnapshotRotation&) = 0;  // where the pictures go
    virtual std::shared_ptr<UIView> rotatingViewForSnapshotRotation(SnapshotRotation&) = 0;
    virtual UIEdgeInsets fixedInsetsForSnapshotRotation(SnapshotRotation&) { return {}; }  // what of the pictures doesn't stretch
};

/// While the phone turns, a view's picture from before fades into its picture from afterwards, and the view itself doesn't show. Its
/// controller hands on the three calls. Main thread.
class SnapshotRotation : public NSObject {
public:
    explicit SnapshotRotation(std::weak_ptr<SnapshotRotationDelegate> delegate) : delegate_(std::move(delegate)) {}

    void willRotateToInterfaceOrientation(UIInterfaceOrientation, double duration);
    void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double duration);
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation) { tidyUp(); }
    const CGRect& frameBeforeRotation() const { return before_; }  // in the container
    const CGRect& frameAfterRotation() const { return after_; }

private:
    void tidyUp();
    const std::weak_ptr<SnapshotRotationDelegate> delegate_;
    CGRect before_, after_;
    std::shared_ptr<UIImage> pictureBefore_;
    std::shared_ptr<UIView> hidden_;
    std::vector<std::shared_ptr<UIView>> pictures_;
};

}  // namespace dulm

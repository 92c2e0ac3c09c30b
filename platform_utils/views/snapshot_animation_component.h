#pragma once
#include "platform/ui/image_view.h"
#include "platform_utils/views/animation_components.h"

namespace dulm {

/// A layer whose shadow, a rounded rectangle, follows every animation of its bounds.
class VRNAnimationComponentSnapshotLayer : public CALayer {
public:
    void addAnimation(const CAAnimation& animation, const std::string& key = "") override;
    void setBounds(const CGRect& bounds) override;
    void throwShadowOfOutline(double cornerRadius);  // whatever size it gets from now on

private:
    void letShadowFollow(const CAAnimation& ofBounds);

    std::optional<double> radiusOfOutline_;
};

/// Holds a snapshot, or nothing.
class VRNAnimationComponentSnapshotView : public UIView {
public:
    explicit VRNAnimationComponentSnapshotView(std::shared_ptr<UIView> snapshot = nullptr);
    std::shared_ptr<UIView> contentView;
};

/// Hides a view and animates a picture of it instead, with its shadow, in another view: what is costly to draw is drawn once.
class VRNViewSnapshotAnimationComponent : public NSObject, public VRNComponentAnimating {
public:
    enum Strategy : uint64_t {
        Resizable = 0,
        ResizableAfterScreenUpdates = 1,  // not while the application is in the background
        Rendered = 2,                     // without cap insets
    };

    VRNViewSnapshotAnimationComponent(std::shared_ptr<UIView> view, std::shared_ptr<UIView> containerView)
        : view(std::move(view)), containerView(std::move(containerView)) {}

    const std::shared_ptr<UIView> view, containerView;
    std::function<void(VRNAnimationComponentSnapshotView& snapshot, double progress)> animator;
    uint64_t snapshotStrategy = Resizable;  // any other number gives an empty snapshot
    CGRect snapshotBounds;                  // the part of the view; empty: all of it
    UIEdgeInsets capInsets;
    const std::shared_ptr<VRNAnimationComponentSnapshotView>& snapshot() const { return snapshot_; }

    // Where the view is, in the container.
    CGPoint viewCenter() const { return containerView->convertPointFromView(view->center(), view->superviewOrNull()); }
    CGRect viewFrame() const { return containerView->convertRectFromView(view->frame(), view->superviewOrNull()); }
    CGPoint viewOrigin() const { return containerView->convertPointFromView(view->frame().origin(), view->superviewOrNull()); }

    static void performWithoutAnimation(const Job& changes);  // of views and layers alike
    static std::shared_ptr<UIImageView> renderSnapshotForView(UIView& view, const CGRect& bounds);

    void prepareForAnimation() override;
    void updateProgress(double progress) override;
    void animationComplete() override;

private:
    std::shared_ptr<UIView> takeSnapshot(const CGRect& bounds) const;

    std::shared_ptr<VRNAnimationComponentSnapshotView> snapshot_;
    bool wasHidden_ = false;
};

}  // namespace dulm

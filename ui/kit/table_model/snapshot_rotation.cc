/*
 * Crossfades two pictures of a view while the interface turns. The first call takes the view's
 * frame and picture in the old layout; the second takes them in the new one, lays both pictures
 * over the container and animates them from the old frame to the new. The first picture reaches
 * the second call through pictureBefore_, so without it, or without a view or container, the turn
 * goes on with no pictures.
 */
#include "ui/kit/table_model/snapshot_rotation.h"

namespace dulm {

void SnapshotRotation::willRotateToInterfaceOrientation(UIInterfaceOrientation, double) {
    // Ends a turn that got no closing call, so that the view shows again before its picture is
    // taken.
    tidyUp();
    const auto delegate = delegate_.lock();
    const auto view = delegate ? delegate->rotatingViewForSnapshotRotation(*this) : nullptr;
    const auto container = view ? delegate->containerViewForSnapshotRotation(*this) : nullptr;
    if (!container) return;
    before_ = view->convertRectToView(view->bounds(), container.get());
    pictureBefore_ = view->layer()->picture();
}

/// The layout has been animated already, and a picture would show its beginning.
static void finishLayoutAnimations(CALayer& layer) {
    for (const char* key : {"bounds", "position"}) layer.removeAnimationForKey(key);
    for (auto& sublayer : std::vector(layer.sublayers())) finishLayoutAnimations(*sublayer);
}

void SnapshotRotation::willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double duration) {
    const auto delegate = delegate_.lock();
    const auto pictureBefore = std::exchange(pictureBefore_, nullptr);
    if (!delegate || !pictureBefore) return;
    const auto view = delegate->rotatingViewForSnapshotRotation(*this), container = delegate->containerViewForSnapshotRotation(*this);
    if (!view || !container) return;
    // The new layout has to be in place before the frame and the picture are taken.
    container->layoutIfNeeded();
    finishLayoutAnimations(*view->layer());
    after_ = view->convertRectToView(view->bounds(), container.get());
    const auto pictureAfter = view->layer()->picture();
    if (!pictureAfter) return;

    const UIEdgeInsets fixed = delegate->fixedInsetsForSnapshotRotation(*this);
    UIView::performWithoutAnimation([&] {
        // The old picture goes in last and so lies on top: fading it alone uncovers the new one,
        // which stays opaque.
        for (auto& picture : {pictureAfter, pictureBefore}) {
            pictures_.push_back(make<UIImageView>(picture->resizableImageWithCapInsets(fixed)));
            pictures_.back()->setFrame(before_);
            container->addSubview(pictures_.back());
        }
    });
    hidden_ = view;
    view->setHidden(true);
    UIView::animateWithDuration(duration, [&] {
        for (auto& picture : pictures_) picture->setFrame(after_);
        pictures_.back()->setAlpha(0);
    });
}

void SnapshotRotation::tidyUp() {
    for (auto& picture : std::exchange(pictures_, {})) picture->removeFromSuperview();
    if (const auto view = std::exchange(hidden_, nullptr)) view->setHidden(false);
}

}  // namespace dulm

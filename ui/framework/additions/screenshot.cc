/*
 * Draws views into pictures, either through a bitmap context whose scale is worked out here or
 * through the snapshot component, which returns an image view. The clones for the window start
 * from the latter and get a new frame. No state is kept between calls.
 */
#include "ui/framework/additions/screenshot.h"

#include "platform_utils/views/snapshot_animation_component.h"

namespace dulm {

constexpr double coarsestScreenshotScale = 0.1;

std::shared_ptr<UIImage> screenshotWithSize(UIView& view, CGSize size) {
    const CGRect bounds = view.bounds();
    if (bounds.isEmpty()) return nullptr;
    // The larger ratio wins: a view of 100 by 50 asked for 200 by 50 is drawn at scale 2. The
    // empty view has left above, since its sides are divisors here.
    CGContext context(bounds.size(), std::max({size.width / bounds.width, size.height / bounds.height, coarsestScreenshotScale}));
    // Bounds need not start at 0, as in a scrolled view; this brings their corner to the context's
    // origin.
    context.translate(-bounds.x, -bounds.y);
    view.layer()->renderInContext(context);
    return context.image();
}

std::shared_ptr<UIImageView> screenshotViewWithBounds(UIView& view, const CGRect& bounds) {
    return VRNViewSnapshotAnimationComponent::renderSnapshotForView(view, bounds);
}

std::vector<std::shared_ptr<UIImageView>> worldSpaceClones(const std::vector<std::shared_ptr<UIView>>& views) {
    std::vector<std::shared_ptr<UIImageView>> clones;
    for (auto& view : views) {
        clones.push_back(screenshotView(*view));
        clones.back()->setFrame(view->convertRectToView(view->bounds(), nullptr));
    }
    return clones;
}

}  // namespace dulm

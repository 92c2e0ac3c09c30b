/*
 * Gives the thumb a rasterised shadow layer, whose shadow path is rebuilt at each layout to fit
 * the bounds and corner radius, and a touch area wider than itself.
 */
#include "ui/kit/core/thumb_view.h"

#include "platform/system/device.h"

namespace dulm {

constexpr double smallestTouchRadius = 24;

BWLThumbView::BWLThumbView(const CGRect& frame) : UIView(frame, make<NRVShadowLayer>()) {
    layer()->setShouldRasterize(true);
    layer()->rasterizationScale = UIDevice::current().screenScale;
}

void BWLThumbView::setCornerRadius(double radius) {
    layer()->setCornerRadius(radius);
    setNeedsLayout();
}

void BWLThumbView::layoutSubviews() { layer()->setShadowPath(UIBezierPath::bezierPathWithRoundedRect(bounds(), cornerRadius())); }

bool BWLThumbView::pointInside(CGPoint point, const UIEvent*) const {
    if (layer()->isAnimating()) point = layer()->convertPointToLayer(point, layer()->presentationLayer().get());  // where it is seen
    // Negative insets widen: radius 6 gives -18. From radius 24 on it is 0, so the bounds are not
    // narrowed.
    const double margin = -std::max(smallestTouchRadius - cornerRadius(), 0.0);
    return bounds().insetBy({margin, margin, margin, margin}).contains(point);
}

}  // namespace dulm

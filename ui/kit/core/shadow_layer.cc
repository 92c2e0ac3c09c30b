/*
 * Gives a surface its shadows through two sublayers, one for the soft shadow and one for the
 * sharp. An elevation becomes metrics, which are animated onto the sublayers; bounds, path and
 * colour are passed down to them as well. A mask with a hole in the shape of the surface keeps the
 * shadows outside it. When the size changes, the sublayers lose their paths and the next layout
 * fills them in again from this layer.
 */
#include "ui/kit/core/shadow_layer.h"

#include "ui/kit/core/animation_curve.h"

namespace dulm {

constexpr float topShadowOpacity = 0.08F, bottomShadowOpacity = 0.26F;
constexpr double highestElevation = 24;  // that the kit uses: one mask is large enough for all

// An elevation of 8 gives a soft blur of about 7.11, a sharp one of about 5.33 and a fall of about
// 9.81. The opacities are written with their namespace because the fields of the same name would
// hide them.
NRVShadowMetrics NRVShadowMetrics::metricsWithElevation(double elevation) {
    if (!(elevation > 0)) return {};
    return {.topShadowRadius = ambientShadowBlur(elevation),
            .topShadowOpacity = dulm::topShadowOpacity,
            .bottomShadowRadius = keyShadowBlur(elevation),
            .bottomShadowOffset = {0, keyShadowYOff(elevation)},
            .bottomShadowOpacity = dulm::bottomShadowOpacity};
}

NRVShadowLayer::NRVShadowLayer() {
    // The sharp shadow is added first and so lies beneath the soft one.
    for (auto& shadow : {bottomShadow_, topShadow_}) {
        shadow->setBackgroundColor(UIColor::clearColor());
        shadow->setShadowColor(UIColor::blackColor());
        addSublayer(shadow);
    }
}

void NRVShadowLayer::setElevation(double elevation, double animationDuration) {
    elevation_ = elevation;
    setMetrics(shadowMetricsWithElevation(elevation), animationDuration);
}

void NRVShadowLayer::setMetrics(const NRVShadowMetrics& metrics, double animationDuration) {
    auto throwShadow = [&](CAShapeLayer& shadow, CGSize offset, double radius, double opacity) {
        CAAnimationGroup group;
        group.duration = animationDuration;
        auto animate = [&](const char* key, const CAValue& to) {
            CABasicAnimation animation(key);
            // Starts from the value now on screen, so a change in the middle of an animation
            // doesn't jump. It must be read before removeAllAnimations below.
            animation.fromValue = shadow.presentedValueForKeyPath(key);
            animation.toValue = to;
            group.add(animation);
        };
        animate("shadowOffset", offset);
        animate("shadowRadius", radius);
        animate("shadowOpacity", opacity);
        shadow.removeAllAnimations();
        fue_addAndCommitAnimation(shadow, group, "");
    };
    throwShadow(*topShadow_, metrics.topShadowOffset, metrics.topShadowRadius, metrics.topShadowOpacity);
    throwShadow(*bottomShadow_, metrics.bottomShadowOffset, metrics.bottomShadowRadius, metrics.bottomShadowOpacity);
}

void NRVShadowLayer::setApplyShadowMask(bool apply) {
    shadowMaskEnabled_ = apply;
    updateMasks();
}

void NRVShadowLayer::updateMasks() {
    for (auto& shadow : {bottomShadow_, topShadow_}) shadow->setMask(shadowMaskEnabled_ ? shadowLayerMaskForLayer(*shadow) : nullptr);
}

// Adds the larger blur to the larger offset. With the standard metrics, 24 gives about 21.3 across
// and 50.9 down.
CGSize NRVShadowLayer::shadowSpreadForElevation(double elevation) const {
    const auto metrics = shadowMetricsWithElevation(elevation);
    const double radius = std::max(metrics.topShadowRadius, metrics.bottomShadowRadius);
    return {radius + std::max(metrics.topShadowOffset.width, metrics.bottomShadowOffset.width),
            radius + std::max(metrics.topShadowOffset.height, metrics.bottomShadowOffset.height)};
}

static UIBezierPath outlineOf(const CALayer& layer) {
    return UIBezierPath::bezierPathWithRoundedRect(layer.bounds(), std::max(layer.cornerRadius(), 0.0));
}

std::shared_ptr<CAShapeLayer> NRVShadowLayer::shadowLayerMaskForLayer(const CALayer& layer) const {
    const CGSize spread = shadowSpreadForElevation(highestElevation);
    // Twice the spread on all sides, and the same on opposite sides, which keeps the centre where
    // it is; the mask's position relies on that.
    const CGRect around = layer.bounds().insetBy({-2 * spread.height, -2 * spread.width, -2 * spread.height, -2 * spread.width});
    UIBezierPath path = UIBezierPath::bezierPathWithRect(around);
    path.append(layer.shadowPath() ? *layer.shadowPath() : outlineOf(layer));
    // A point in the outer rectangle alone is crossed once and filled; one inside the surface's
    // outline is crossed twice and left open. So the mask shows what lies outside the surface.
    path.setUsesEvenOddFillRule(true);

    auto mask = make<CAShapeLayer>();
    // Shares its coordinates with the path, so the hole falls on the surface once the centres
    // meet.
    mask->setBounds(around);
    mask->setPosition(layer.bounds().center());
    mask->setPath(std::move(path));
    mask->setUsesEvenOddFillRule(true);
    mask->setFillColor(UIColor::blackColor());
    return mask;
}

UIBezierPath NRVShadowLayer::defaultShadowPath() const { return outlineOf(*this); }

void NRVShadowLayer::layoutSublayers() {
    CALayer::layoutSublayers();
    commonLayoutSublayers();
}

void NRVShadowLayer::commonLayoutSublayers() {
    for (auto& shadow : {bottomShadow_, topShadow_}) {
        shadow->setBounds(bounds());
        shadow->setPosition(bounds().center());
    }
    if (shadowMaskEnabled_) updateMasks();
    for (auto& shadow : {bottomShadow_, topShadow_})
        if (!shadow->shadowPath()) shadow->setShadowPath(shadowPath() ? *shadowPath() : defaultShadowPath());
}

void NRVShadowLayer::setBounds(const CGRect& bounds) {
    const CGSize old = this->bounds().size();
    CALayer::setBounds(bounds);
    // A mere shift of the origin keeps the paths, as they depend on the size.
    if (old == bounds.size()) return;
    for (auto& shadow : {bottomShadow_, topShadow_}) shadow->setShadowPath(std::nullopt);
    setNeedsLayout();
}

void NRVShadowLayer::renderInContext(CGContext& context) {
    // Drawing into a context may come before any layout, and the sublayers would then lack their
    // bounds and paths.
    commonLayoutSublayers();
    CALayer::renderInContext(context);
}

void NRVShadowLayer::setShadowPath(std::optional<UIBezierPath> path) {
    CALayer::setShadowPath(path);
    for (auto& shadow : {bottomShadow_, topShadow_}) shadow->setShadowPath(path);
    // The hole follows the path, so the masks are rebuilt after the sublayers have the new one.
    if (shadowMaskEnabled_) updateMasks();
}

void NRVShadowLayer::setShadowColor(std::optional<UIColor> color) {
    CALayer::setShadowColor(color);
    for (auto& shadow : {bottomShadow_, topShadow_}) shadow->setShadowColor(color);
}

void NRVShadowLayer::setShouldRasterize(bool should) {
    CALayer::setShouldRasterize(should);
    for (auto& shadow : {bottomShadow_, topShadow_}) shadow->setShouldRasterize(should);
}

}  // namespace dulm

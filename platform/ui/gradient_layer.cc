/*
 * Paints the colours from top to bottom over what the base layer draws, clipped to its rounded
 * corners.
 */
#include "platform/ui/gradient_layer.h"

namespace dulm {

std::shared_ptr<CALayer> CAGradientLayer::emptyCopy() const {
    auto copy = make<CAGradientLayer>();
    copy->look_ = look_;
    return copy;
}

void CAGradientLayer::drawContents(CGContext& context, double scale) {
    CALayer::drawContents(context, scale);
    const size_t count = colors().size();
    if (!count || bounds().isEmpty()) return;
    CGGradient gradient;
    // Unless each colour has a location, three colours go to 0, 0.5 and 1; a single one is divided
    // by 1 instead of 0.
    for (size_t i = 0; i < count; ++i)
        gradient.stops.push_back(
            {locations().size() == count ? locations()[i] : double(i) / std::max(double(count - 1), 1.0), colors()[i]});
    context.saveState();
    context.clip(UIBezierPath::bezierPathWithRoundedRect(bounds(), cornerRadius()));
    context.translate(bounds().x, bounds().y);
    // Makes the bounds a unit square for the gradient. The clip comes before, since its corner
    // radius is in points.
    context.scale(bounds().width, bounds().height);
    context.drawLinearGradient(gradient, {0.5, 0}, {0.5, 1}, true);
    context.restoreState();
}

}  // namespace dulm

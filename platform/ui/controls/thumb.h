/*
 * Builds the round white knob, with its shadow, and sets the sizes shared by the controls that use
 * it.
 */
#pragma once
#include "platform/ui/view.h"

namespace dulm {

// Centred, the thumb leaves 2 points free above and below.
constexpr double controlThumbSide = 27, thumbControlHeight = 31;

/// The knob of sliders and switches.
inline std::shared_ptr<UIView> makeControlThumb() {
    const auto thumb = make<UIView>(CGRect(0, 0, controlThumbSide, controlThumbSide));
    thumb->setUserInteractionEnabled(false);
    thumb->setBackgroundColor(UIColor::whiteColor());
    thumb->layer()->setCornerRadius(controlThumbSide / 2);
    thumb->layer()->setShadowOpacity(0.35);
    thumb->layer()->setShadowRadius(1.5);
    thumb->layer()->setShadowOffset({0, 1});
    return thumb;
}

}  // namespace dulm

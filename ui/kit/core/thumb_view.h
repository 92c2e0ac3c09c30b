#pragma once
#include "platform/ui/view.h"
#include "ui/kit/core/shadow_layer.h"

namespace dulm {

/// The round thing that a finger moves. However small it is, it can be touched in a square of 48 points.
class BWLThumbView : public UIView {
public:
    explicit BWLThumbView(const CGRect& frame = {});

    double borderWidth() const { return layer()->borderWidth(); }
    void setBorderWidth(double width) { layer()->setBorderWidth(width); }
    double cornerRadius() const { return layer()->cornerRadius(); }
    void setCornerRadius(double radius);
    bool hasShadow() const { return shadowLayer().elevation() > 0; }
    void setHasShadow(bool has) { shadowLayer().setElevation(has ? 2 : 0); }
    NRVShadowLayer& shadowLayer() const { return static_cast<NRVShadowLayer&>(*layer()); }

    void layoutSubviews() override;
    bool pointInside(CGPoint point, const UIEvent* event) const override;
};

}  // namespace dulm

#pragma once
#include "platform/ui/layer.h"

namespace dulm {

/// Draws layers on a sheet, as they show at this moment: only what meets the given part of it.
class LayerPainter {
public:
    LayerPainter(CGContext& context, double scale, const CGRect& part) : context_(context), scale_(scale), part_(part) {}
    void paint(CALayer& layer, const CGAffineTransform& toSheet);  // of the layer's surroundings
    void paintInside(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);

private:
    void paintGroup(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);
    void paintShadow(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);
    void paintOwn(CALayer& layer, const CALayer& shown);
    CGContext& context_;
    const double scale_;
    const CGRect part_;
};

}  // namespace dulm

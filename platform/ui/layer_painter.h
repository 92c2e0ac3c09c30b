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
    bool paintStill(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);
    void paintGroup(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);
    void paintShadow(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet);
    void paintSublayers(CALayer& layer, const CGAffineTransform& toSheet);
    void paintOwn(CALayer& layer, const CALayer& shown);
    CGContext& context_;
    const double scale_;
    const CGRect part_;
};

/// Finds out what must be drawn again: where layers have changed, come or gone since they were last asked.
class LayerDamage {
public:
    explicit LayerDamage(const CGRect& screen) : screen_(screen) {}
    const std::vector<CGRect>& look(CALayer& outermost) {
        visit(outermost, {}, screen_, false);
        return rects_;
    }

private:
    CGRect visit(CALayer& layer, const CGAffineTransform& outer, const CGRect& clip, bool aroundChanged);
    void add(CGRect rect);
    const CGRect screen_;
    std::vector<CGRect> rects_;  // that don't meet
};

}  // namespace dulm

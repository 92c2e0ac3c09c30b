#pragma once
#include "platform/ui/layer.h"

namespace dulm {

/// Fills its bounds with colours that run into each other, from top to bottom unless it is told otherwise.
class CAGradientLayer : public CALayer {
public:
    const std::vector<UIColor>& colors() const { return look_.colors; }
    void setColors(std::vector<UIColor> colors) { set(look_.colors, std::move(colors)); }
    const std::vector<double>& locations() const { return look_.locations; }  // 0 to 1, one for each colour; else evenly spread
    void setLocations(std::vector<double> locations) { set(look_.locations, std::move(locations)); }
    CGPoint startPoint() const { return look_.start; }  // 0 to 1 across the bounds
    void setStartPoint(CGPoint point) { set(look_.start, point); }
    CGPoint endPoint() const { return look_.end; }
    void setEndPoint(CGPoint point) { set(look_.end, point); }

protected:
    std::shared_ptr<CALayer> emptyCopy() const override;
    void drawContents(CGContext& context, double scale) override;
    CGRect drawnRect() const override { return bounds(); }

private:
    struct Look {
        std::vector<UIColor> colors;
        std::vector<double> locations;
        CGPoint start{0.5, 0}, end{0.5, 1};
    };
    template <class T>
    void set(T& place, T value) {
        place = std::move(value);
        redraw();
    }
    Look look_;
};

}  // namespace dulm

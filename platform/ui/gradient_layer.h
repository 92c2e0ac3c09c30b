#pragma once
#include "platform/ui/layer.h"

namespace dulm {

/// Fills its bounds with colours that run into each other, from top to bottom.
class CAGradientLayer : public CALayer {
public:
    const std::vector<UIColor>& colors() const { return look_.colors; }
    void setColors(std::vector<UIColor> colors) { set(look_.colors, std::move(colors)); }
    const std::vector<double>& locations() const { return look_.locations; }  // 0 to 1, one for each colour; else evenly spread
    void setLocations(std::vector<double> locations) { set(look_.locations, std::move(locations)); }

protected:
    std::shared_ptr<CALayer> emptyCopy() const override;
    void drawContents(CGContext& context, double scale) override;
    CGRect drawnRect() const override { return bounds(); }

private:
    struct Look {
        std::vector<UIColor> colors;
        std::vector<double> locations;
    };
    template <class T>
    void set(T& place, T value) {
        place = std::move(value);
        redraw();
    }
    Look look_;
};

}  // namespace dulm

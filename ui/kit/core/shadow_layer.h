#pragma once
#include "platform/ui/layer.h"

namespace dulm {

/// The two shadows of something that lies so many points above the ground: a soft one all around it, and a sharper one that
/// falls down.
struct NRVShadowMetrics {
    double topShadowRadius = 0;
    CGSize topShadowOffset;
    float topShadowOpacity = 0;
    double bottomShadowRadius = 0;
    CGSize bottomShadowOffset;
    float bottomShadowOpacity = 0;

    static NRVShadowMetrics metricsWithElevation(double elevation);  // all 0 on the ground and below
    static NRVShadowMetrics emptyShadowMetrics() { return {}; }
    static double ambientShadowBlur(double elevation) { return 0.889544F * elevation - 0.003701F; }
    static double keyShadowBlur(double elevation) { return 0.66692F * elevation - 0.001648F; }
    static double keyShadowYOff(double elevation) { return 1.23118F * elevation - 0.03933F; }
    friend bool operator==(const NRVShadowMetrics&, const NRVShadowMetrics&) = default;
};
using BWLShadowMetrics = NRVShadowMetrics;

/// The layer of a raised surface: a button, a thumb, a dialog. Its owner sets the elevation, and a corner radius or a shadow path
/// where the surface isn't a rectangle. A translucent surface doesn't show its own shadow through itself.
class NRVShadowLayer : public CALayer {
public:
    NRVShadowLayer();

    double elevation() const { return elevation_; }
    void setElevation(double elevation) { setElevation(elevation, 0); }
    void setElevation(double elevation, double animationDuration);  // 0: as the transaction says
    /// For layers that throw a shadow of their own design.
    virtual NRVShadowMetrics shadowMetricsWithElevation(double elevation) const {
        return NRVShadowMetrics::metricsWithElevation(elevation);
    }
    void setMetrics(const NRVShadowMetrics& metrics, double animationDuration = 0);

    /// Whether the shadows stay outside the surface; `set` works from the next layout on and never takes a mask away, `apply` works
    /// at once.
    bool shadowMaskEnabled() const { return shadowMaskEnabled_; }
    void setShadowMaskEnabled(bool enabled) { shadowMaskEnabled_ = enabled; }
    void setApplyShadowMask(bool apply);

    CGSize shadowSpreadForElevation(double elevation) const;  // how far the shadows reach beyond the surface
    std::shared_ptr<CAShapeLayer> shadowLayerMaskForLayer(const CALayer& layer) const;
    UIBezierPath defaultShadowPath() const;
    const std::shared_ptr<CAShapeLayer>& topShadow() const { return topShadow_; }
    const std::shared_ptr<CAShapeLayer>& bottomShadow() const { return bottomShadow_; }

    void layoutSublayers() override;
    void setBounds(const CGRect& bounds) override;
    void renderInContext(CGContext& context) override;
    void setShadowPath(std::optional<UIBezierPath> path) override;
    void setShadowColor(std::optional<UIColor> color) override;
    void setShouldRasterize(bool should) override;

private:
    void commonLayoutSublayers();
    void updateMasks();

    double elevation_ = 0;
    bool shadowMaskEnabled_ = true;
    const std::shared_ptr<CAShapeLayer> bottomShadow_ = make<CAShapeLayer>(), topShadow_ = make<CAShapeLayer>();
};
using BWLShadow = NRVShadowLayer;

}  // namespace dulm

#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "platform/graphics/attributed_string.h"
#include "platform/graphics/image.h"
#include "platform/graphics/path.h"

namespace dulm {

enum CGBlendMode {
    kCGBlendModeNormal = 0,
    kCGBlendModeMultiply = 1,
    kCGBlendModeHue = 12,  // the new one's hue, with the old one's saturation and luminosity
    kCGBlendModeCopy = 17,
    kCGBlendModeSourceIn = 18,       // the new, where there is something already
    kCGBlendModeDestinationIn = 22,  // the old, where the new is
};

struct CGGradient {
    struct Stop {
        double location;  // 0 to 1
        UIColor color;
    };
    std::vector<Stop> stops;
};

/// A sheet to draw on, clear at first, that becomes an image. Points are counted from the top left. Lives on whatever
/// thread made it.
class CGContext {
public:
    enum Kind { Color, Grey };  // a grey sheet is black at first, and makes a mask

    /// An empty or too large size gives a sheet on which nothing shows and that makes no image.
    explicit CGContext(CGSize size, double scale = 1, Kind kind = Color);
    ~CGContext();
    CGContext(const CGContext&) = delete;

    void saveState();
    void restoreState();                              // transform, clip, blend mode, alpha and shadow
    void concat(const CGAffineTransform& transform);  // done before what is set already
    void translate(double x, double y) { concat(CGAffineTransform::translation(x, y)); }
    void scale(double x, double y) { concat(CGAffineTransform::scaling(x, y)); }
    void rotate(double radians) { concat(CGAffineTransform::rotation(radians)); }
    void clip(const UIBezierPath& path);
    void clip(const CGRect& rect) { clip(UIBezierPath::bezierPathWithRect(rect)); }
    void setBlendMode(CGBlendMode mode) { state_.mode = mode; }
    void setAlpha(double alpha) { state_.alpha = alpha; }
    /// Everything drawn from now on throws a shadow, offset in points whatever the transform is. A clear colour: none.
    void setShadow(CGSize offset, double blur, const UIColor& color = UIColor::colorWithWhite(0, 1.0 / 3));

    void fill(const UIBezierPath& path, const UIColor& color);
    void fill(const CGRect& rect, const UIColor& color) { fill(UIBezierPath::bezierPathWithRect(rect), color); }
    void stroke(const UIBezierPath& path, const UIColor& color, double lineWidth = 1);
    /// From one point to the other, and on in the outermost colours when it extends.
    void drawLinearGradient(const CGGradient& gradient, CGPoint start, CGPoint end, bool extends = false);
    void drawImage(const UIImage& image, const CGRect& rect);
    void drawImage(const UIImage& image, CGPoint at) { drawImage(image, CGRect(at, image.size())); }
    void drawText(const NSAttributedString& text, const CGRect& rect, size_t maximumNumberOfLines = 0);
    /// What `draw` draws shows only where the mask does, stretched over the rectangle.
    void drawThroughMask(const UIImage& mask, const CGRect& rect, const std::function<void()>& draw);

    /// What `draw` draws inside the rectangle is put together first, and then fades as one.
    void drawAsOne(const CGRect& rect, double alpha, const std::function<void()>& draw);

    std::shared_ptr<UIImage> image() const;  // a copy of the sheet as it is now; null for an empty one
    /// The sheet itself, laid out like a `Bitmap`. It shows what is drawn later, too, and goes with the context.
    struct Pixels {
        const uint32_t* first;
        int width, height;
    };
    Pixels pixels() const;

private:
    struct Sheet;
    struct State {
        CGBlendMode mode = kCGBlendModeNormal;
        double alpha = 1;
        CGSize shadowOffset;
        double shadowBlur = 0;
        UIColor shadowColor = UIColor::clearColor();
    };
    void compose(bool mindsModeAndAlpha, const std::function<void()>& draw);
    void drawOnLayer(Sheet& layer, const State& state, const std::function<void()>& draw);
    void paintShadow(const Sheet& layer);
    void drawPicture(const Bitmap& bitmap, const CGRect& part, const CGRect& rect, CGSize tile);

    const double scale_;
    const Kind kind_;
    std::unique_ptr<Sheet> sheet_;
    State state_;
    std::vector<State> saved_;
};

}  // namespace dulm

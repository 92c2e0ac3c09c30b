#pragma once
#include <memory>
#include <optional>
#include <string>

namespace dulm {

class UIImage;

/// A colour that keeps the space it was made in: two colours are equal when their space and components are, so a grey
/// white isn't equal to a red-green-blue one. A value; where there may be none, std::optional.
class UIColor {
public:
    // What it is read as. Components and alpha go from 0 to 1, and are cut to that when a colour is made.
    struct Grey {
        double white, alpha;
    };
    struct RGB {
        double red, green, blue, alpha;
    };
    struct HSB {
        double hue, saturation, brightness, alpha;
    };

    static UIColor colorWithWhite(double white, double alpha = 1);
    static UIColor colorWithRed(double red, double green, double blue, double alpha = 1);
    static UIColor colorWithHue(double hue, double saturation, double brightness, double alpha = 1);
    static UIColor colorWithPatternImage(std::shared_ptr<UIImage> image);  // the image as tiles; reads as nothing else
    static UIColor whiteColor() { return colorWithWhite(1); }
    static UIColor blackColor() { return colorWithWhite(0); }
    static UIColor clearColor() { return colorWithWhite(0, 0); }

    std::optional<Grey> getWhite() const;  // only of a grey
    std::optional<RGB> getRed() const;     // of a grey too
    std::optional<HSB> getHue() const;
    const std::shared_ptr<UIImage>& patternImage() const { return pattern_; }
    double alpha() const { return alpha_; }
    UIColor colorWithAlphaComponent(double alpha) const;
    std::string description() const;
    friend bool operator==(const UIColor&, const UIColor&) = default;

private:
    enum Space { GreySpace, RGBSpace, PatternSpace };
    UIColor(Space space, double first, double second, double third, double alpha);
    Space space_;
    double first_, second_, third_, alpha_;
    std::shared_ptr<UIImage> pattern_;
};

}  // namespace dulm

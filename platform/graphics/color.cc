/*
 * Makes colours in one of three spaces and reads them back as grey, as red, green and blue, or as
 * hue. Components are cut to 0 to 1 on the way in, so the readers need no checks of their own. A
 * hue isn't kept: it becomes red, green and blue at once, and getHue works it out again from what
 * getRed gives.
 */
#include "platform/graphics/color.h"

#include <algorithm>
#include <cmath>

#include "platform/base/format.h"

namespace dulm {

static double cut(double component) { return component > 0 ? std::min(component, 1.0) : 0; }  // what isn't a number counts as 0

UIColor::UIColor(Space space, double first, double second, double third, double alpha)
    : space_(space), first_(cut(first)), second_(cut(second)), third_(cut(third)), alpha_(cut(alpha)) {}

// The unused components stay 0, so that equality depends on white and alpha alone.
UIColor UIColor::colorWithWhite(double white, double alpha) { return {GreySpace, white, 0, 0, alpha}; }
UIColor UIColor::colorWithRed(double red, double green, double blue, double alpha) { return {RGBSpace, red, green, blue, alpha}; }

UIColor UIColor::colorWithHue(double hue, double saturation, double brightness, double alpha) {
    saturation = cut(saturation);
    brightness = cut(brightness);
    // Each component falls and rises again along the wheel, a third of it apart.
    auto component = [&](double offset) {
        // For a hue of 1/3 the places of red, green and blue are 1, 5 and 3. At full saturation
        // and brightness that takes away 1, 0 and 1, which leaves pure green. A hue of 1 gives the
        // same as 0.
        const double place = std::fmod(offset + cut(hue) * 6, 6);
        return brightness * (1 - saturation * std::clamp(std::min(place, 4 - place), 0.0, 1.0));
    };
    return colorWithRed(component(5), component(3), component(1), alpha);
}

UIColor UIColor::colorWithPatternImage(std::shared_ptr<UIImage> image) {
    UIColor color(PatternSpace, 0, 0, 0, 1);
    color.pattern_ = std::move(image);
    return color;
}

std::optional<UIColor::Grey> UIColor::getWhite() const {
    if (space_ != GreySpace) return std::nullopt;
    return Grey{first_, alpha_};
}

std::optional<UIColor::RGB> UIColor::getRed() const {
    if (space_ == PatternSpace) return std::nullopt;
    if (space_ == GreySpace) return RGB{first_, first_, first_, alpha_};
    return RGB{first_, second_, third_, alpha_};
}

std::optional<UIColor::HSB> UIColor::getHue() const {
    const auto rgb = getRed();
    if (!rgb) return std::nullopt;
    const auto [red, green, blue, alpha] = *rgb;
    const double most = std::max({red, green, blue}), spread = most - std::min({red, green, blue});
    // Greys would divide by 0 below; so would black, whose `most` is 0.
    if (spread == 0) return HSB{0, 0, most, alpha};
    // Red lies at 0, green at 2, blue at 4. The 6 keeps reds with more blue than green from going
    // negative: (1, 0, 0.5) gives 5.5 instead of -0.5.
    const double sixths = most == red     ? (green - blue) / spread + (green < blue ? 6 : 0)
                          : most == green ? (blue - red) / spread + 2
                                          : (red - green) / spread + 4;
    return HSB{sixths / 6, spread / most, most, alpha};
}

UIColor UIColor::colorWithAlphaComponent(double alpha) const {
    UIColor color = *this;
    color.alpha_ = cut(alpha);
    return color;
}

std::string UIColor::description() const {
    if (space_ == PatternSpace) return "a pattern";
    if (space_ == GreySpace) return format("grey %g alpha %g", first_, alpha_);
    return format("red %g green %g blue %g alpha %g", first_, second_, third_, alpha_);
}

}  // namespace dulm

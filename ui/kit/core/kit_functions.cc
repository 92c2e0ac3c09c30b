/*
 * Holds small helpers for device checks, mirroring, colours, pictures, text sizes, descriptions
 * and an age rule for addresses. Apart from the system version, the screen scale and the
 * right-to-left switch, results depend on the arguments alone. The picture functions draw into a
 * new context at the screen's scale and return a new image, so the one passed in stays as it was.
 */
#include "ui/kit/core/kit_functions.h"

#include "net/url/qurl.h"
#include "platform/base/text.h"
#include "platform/graphics/context.h"
#include "platform/graphics/text_layout.h"
#include "platform/system/device.h"

namespace dulm {

double FUEStatusBarUnderlapHeight() { return UIDevice::current().systemVersionIsAtLeast("7.0") ? 20 : 0; }
bool FUEIsRunningiOS9OrLater() { return UIDevice::current().systemVersionIsAtLeast("9.0"); }

bool FUEIsRTLLayout() { return KitSwitches::shared().supportsRightToLeft && InterfaceIsRightToLeft(); }

// The frame's x is its gap from the left edge and becomes the gap from the right: in bounds from 0
// to 100, x 10 with width 30 moves to 60.
CGRect FUERectFlippedForRTL(const CGRect& bounds, const CGRect& frame) {
    return {bounds.maxX() - frame.x - frame.width, frame.y, frame.width, frame.height};
}

double fue_perceivedLuminance(const UIColor& color) {
    const auto rgb = color.getRed();
    // A colour without RGB parts, such as a pattern, counts as white and so gets dark content.
    return rgb ? 0.299 * rgb->red + 0.587 * rgb->green + 0.114 * rgb->blue : 1;
}

// Pure red has 0.299 and takes light content; pure green has 0.587 and takes dark.
bool fue_requiresLightContent(const UIColor& color) { return fue_perceivedLuminance(color) < 0.55; }

// The percent is a fraction and isn't clamped, so values outside 0 to 1 go past the two colours.
// Alpha is mixed separately from the other parts.
UIColor fue_interpolateFromColor(const UIColor& from, const UIColor& toColor, double percent) {
    const auto a = from.getRed().value_or(UIColor::RGB()), b = toColor.getRed().value_or(UIColor::RGB());
    auto between = [&](double first, double second) { return (1 - percent) * first + percent * second; };
    return UIColor::colorWithRed(between(a.red, b.red), between(a.green, b.green), between(a.blue, b.blue), between(a.alpha, b.alpha));
}

std::shared_ptr<UIImage> fue_imageWithBlendMode(const UIImage& image, int32_t blendMode, const UIColor& color) {
    const CGRect all({}, image.size());
    // Multiplying by a translucent colour would leave the picture opaque. It is therefore
    // multiplied by the opaque colour first, and destination-in then scales the alpha of the
    // result: 1 becomes 0.5 for a colour at 0.5.
    const bool scalesAlpha = blendMode == kCGBlendModeMultiply && color.alpha() < 1;
    CGContext context(all.size(), UIDevice::current().screenScale);
    // The mask keeps the fill inside the picture's shape; otherwise it would colour the whole
    // rectangle.
    context.drawThroughMask(image, all, [&] {
        context.drawImage(image, all);
        context.setBlendMode(CGBlendMode(blendMode));
        context.fill(all, scalesAlpha ? color.colorWithAlphaComponent(1) : color);
        if (!scalesAlpha) return;
        context.setBlendMode(kCGBlendModeDestinationIn);
        context.fill(all, UIColor::colorWithWhite(1, color.alpha()));
    });
    const auto blended = context.image();
    // The context yields a plain image, so cap insets and resizing mode have to be put back.
    return blended ? blended->resizableImageWithCapInsets(image.capInsets(), image.resizingMode()) : nullptr;
}

std::shared_ptr<UIImage> imageByApplyingAlpha(double alpha, const UIImage& toImage) {
    CGContext context(toImage.size(), UIDevice::current().screenScale);
    context.setAlpha(alpha);
    context.drawImage(toImage, CGPoint());
    const auto fainter = context.image();
    // Makes the copy turn round for right to left just as its source does.
    return fainter && FUEImageFlipsForRTL(toImage) ? FUEImageFlippedForRTL(*fainter) : fainter;
}

CGSize FUETextSizeWithFont(const std::string& text, const UIFont& font, NSLineBreakMode lineBreakMode, CGSize maximumSize) {
    const TextAttributes look{.font = font, .paragraphStyle = NSParagraphStyle{.lineBreakMode = lineBreakMode}};
    const CGSize size = TextLayout(NSAttributedString(text, look), maximumSize.width).size();
    // The layout is given only the width, so the height is cut to the maximum here.
    return {std::min(size.width, maximumSize.width), std::min(size.height, maximumSize.height)};
}

std::string FUEMultilineDescription(const Value& value) {
    std::string lines;
    // Each level indents all lines of the level below by two spaces, so an element three lists
    // deep ends up with six.
    auto add = [&](const Value& element) { lines += "  " + replaceAll(FUEMultilineDescription(element), "\n", "\n  ") + ",\n"; };
    if (const auto* list = value.getIf<Array>()) {
        for (auto& element : *list) add(element);
    } else if (const auto* dictionary = value.getIf<Dictionary>()) {
        for (auto& [key, element] : *dictionary) add(key);
    } else {
        return value.description();
    }
    return "[\n" + lines + "]";
}

/// "www.quemba.com" and its kin in other countries; somebody who leaves out the last letter gets there, too.
static bool isSearchSite(std::string_view host) {
    if (host.starts_with("www.")) host.remove_prefix(4);
    // The dot after the name keeps out longer names that merely begin the same way. Subdomains
    // other than www don't match either.
    return host.starts_with("quemba.") || host.starts_with("quemb.");
}

bool FUEURLAllowedForMinimumAge(std::string_view url, int64_t minimumAge) {
    const auto parsed = net::QURL::FromText(url);
    // The limit is inclusive: at 16 the rule still holds, at 17 everything is allowed.
    if (minimumAge > 16 || !parsed.IsHTTPOrHTTPS() || !isSearchSite(parsed.Part(net::kHost))) return true;
    std::vector<std::string> path = split(parsed.Part(net::kPath), "/");
    // Empty parts come from leading, trailing and double slashes. With them gone, an empty path
    // means the home page, which is refused with or without a query.
    std::erase(path, "");
    if (path.empty()) return false;
    const size_t parameters = path.back().find(';');
    const bool asksForSomething = parsed.Has(net::kQuery) || parsed.Has(net::kRef) || parameters != std::string::npos;
    // Without a semicolon the position is npos and substr keeps the whole part.
    const std::string page = path.back().substr(0, parameters);
    // Deeper paths pass, and so does a single page that is asked for nothing. With a query, a
    // fragment or parameters, only the two named pages pass.
    return path.size() > 1 || !asksForSomething || page == "continue" || page == "url";
}

}  // namespace dulm

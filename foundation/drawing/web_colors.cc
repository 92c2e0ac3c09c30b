/*
 * Turns colours written as hexadecimal digits, rgb or hsl into UIColor, and unpacks colours held
 * in an integer. For rgb and hsl, colorAfter checks the opening word and hands its scanner to a
 * function that lets scanColor read the parts and then converts them. All the steps advance that
 * one scanner and a failed one doesn't rewind it, so each notation is tried with a scanner of its
 * own.
 */
#include "foundation/drawing/web_colors.h"

#include <cmath>

namespace dulm {

// A NaN fails the comparison and becomes 0, like a negative number.
static double limited(double component) { return component > 0 ? std::min(component, 1.0) : 0; }

std::optional<double> bxr_scanCGFloat(NSScanner& scanner) { return scanner.scanDouble(); }

std::optional<double> bxr_scanCSSNum(NSScanner& scanner) {
    const auto number = scanner.scanInt();
    if (!number) return std::nullopt;
    return limited(*number / 255.0);
}

std::optional<double> bxr_scanCSSPercent(NSScanner& scanner) {
    const auto number = scanner.scanDouble();
    if (!number || !scanner.scanString("%")) return std::nullopt;
    return limited(*number / 100);
}

std::optional<double> bxr_scanCSSAlphaNum(NSScanner& scanner) {
    const auto number = scanner.scanDouble();
    if (!number) return std::nullopt;
    return limited(*number);
}

std::optional<double> bxr_scanCSSAngle(NSScanner& scanner) {
    const auto degrees = scanner.scanDouble();
    if (!degrees) return std::nullopt;
    const double turned = std::fmod(*degrees, 360);
    // fmod keeps the sign of the degrees: -90 stays -90, becomes 270 and gives 0.75. 360 gives 0,
    // so the result stays below a whole circle.
    return (turned < 0 ? turned + 360 : turned) / 360;
}

using Scan = std::optional<double> (*)(NSScanner&);

/// Three components and perhaps an alpha, with commas between them and the end of the text after them.
static std::optional<std::array<double, 4>> scanColor(NSScanner& scanner, Scan first, Scan others, double alpha, bool scanAlpha) {
    // The given alpha already sits in the last place and is overwritten only when a fourth part is
    // scanned.
    std::array<double, 4> parts{0, 0, 0, alpha};
    const Scan scans[] = {first, others, others, bxr_scanCSSAlphaNum};
    for (size_t i = 0; i < (scanAlpha ? 4 : 3); ++i) {
        if (i && !scanner.scanString(",")) return std::nullopt;
        const auto part = scans[i](scanner);
        if (!part) return std::nullopt;
        parts[i] = *part;
    }
    if (!scanner.scanString(")") || !scanner.isAtEnd()) return std::nullopt;
    return parts;
}

std::optional<UIColor> bxr_scanCSSRGBColorWithAlpha(NSScanner& scanner, double alpha, bool scanAlpha) {
    // One percent sign anywhere in the text, even in the alpha, makes all three components
    // percentages; a mix such as "rgb(50%, 0, 0)" gives no colour.
    const bool inPercent = scanner.string().find('%') != std::string::npos;
    const Scan component = inPercent ? bxr_scanCSSPercent : bxr_scanCSSNum;
    const auto parts = scanColor(scanner, component, component, alpha, scanAlpha);
    if (!parts) return std::nullopt;
    const auto [red, green, blue, opacity] = *parts;
    return UIColor::colorWithRed(red, green, blue, opacity);
}

std::optional<UIColor> bxr_scanCSSHSLColorWithAlpha(NSScanner& scanner, double alpha, bool scanAlpha) {
    const auto parts = scanColor(scanner, bxr_scanCSSAngle, bxr_scanCSSPercent, alpha, scanAlpha);
    if (!parts) return std::nullopt;
    const auto [hue, saturation, lightness, opacity] = *parts;
    // UIColor takes brightness, not lightness, so both values are converted. With saturation 1 and
    // lightness 0.75, twice is 1.5 and spread 0.5, which gives brightness 1 and saturation 0.5.
    // Black has brightness 0 and would otherwise divide by it.
    const double twice = 2 * lightness, spread = saturation * (twice <= 1 ? twice : 2 - twice);
    const double brightness = (twice + spread) / 2;
    return UIColor::colorWithHue(hue, brightness > 0 ? spread / brightness : 0, brightness, opacity);
}

/// A number of two hexadecimal digits, as a part of 255.
static std::optional<double> partOf255(char first, char second) {
    // Setting bit 32 turns an ASCII capital into its small letter, so both cases pass; -1 marks
    // anything that isn't a digit.
    auto digit = [](char c) { return c >= '0' && c <= '9' ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1; };
    if (digit(first) < 0 || digit(second) < 0) return std::nullopt;
    return (digit(first) * 16 + digit(second)) / 255.0;
}

std::optional<UIColor> bxr_colorFromHexString(std::string_view text, double alpha) {
    if (text.size() != 3 && text.size() != 6) return std::nullopt;
    const size_t digits = text.size() / 3;
    // With three digits both indexes meet on the same character, which doubles it: "f80" reads as
    // "ff8800".
    auto part = [&](size_t index) { return partOf255(text[index * digits], text[index * digits + digits - 1]); };
    const auto red = part(0), green = part(1), blue = part(2);
    if (!red || !green || !blue) return std::nullopt;
    return UIColor::colorWithRed(*red, *green, *blue, alpha);
}

std::optional<UIColor> bxr_briskenColorFromHexString(std::string_view text) {
    if (text.size() < 3 || text[0] != '#') return std::nullopt;
    // The alpha takes the two digits after "#", and the remaining three or six are the colour:
    // "#80ff8800" has alpha 128/255.
    const auto alpha = partOf255(text[1], text[2]);
    if (!alpha) return std::nullopt;
    return bxr_colorFromHexString(text.substr(3), *alpha);
}

using ScanColor = std::optional<UIColor> (*)(NSScanner&, double alpha, bool scanAlpha);

static std::optional<UIColor> colorAfter(std::string_view name, std::string_view text, ScanColor scan, double alpha, bool scanAlpha) {
    NSScanner scanner{std::string(text)};
    if (!scanner.scanString(name)) return std::nullopt;
    return scan(scanner, alpha, scanAlpha);
}

std::optional<UIColor> bxr_colorFromRGBString(std::string_view text, double alpha) {
    return colorAfter("rgb(", text, bxr_scanCSSRGBColorWithAlpha, alpha, false);
}
std::optional<UIColor> bxr_colorFromRGBAString(std::string_view text) {
    return colorAfter("rgba(", text, bxr_scanCSSRGBColorWithAlpha, 1, true);
}
std::optional<UIColor> bxr_colorFromHSLString(std::string_view text, double alpha) {
    return colorAfter("hsl(", text, bxr_scanCSSHSLColorWithAlpha, alpha, false);
}
std::optional<UIColor> bxr_colorFromHSLAString(std::string_view text) {
    return colorAfter("hsla(", text, bxr_scanCSSHSLColorWithAlpha, 1, true);
}

std::optional<UIColor> bxr_colorFromCSSString(std::string_view text) {
    if (text.starts_with('#')) return bxr_colorFromHexString(text.substr(1));
    // The opening words include the parenthesis, so "rgb(" can't match the start of "rgba(" and
    // the order of these attempts doesn't matter.
    if (auto color = bxr_colorFromRGBString(text)) return color;
    if (auto color = bxr_colorFromRGBAString(text)) return color;
    if (auto color = bxr_colorFromHSLString(text)) return color;
    return bxr_colorFromHSLAString(text);
}

UIColor bxr_colorFromARGB(uint32_t argb) {
    auto part = [&](int shift) { return (argb >> shift & 255) / 255.0; };
    return UIColor::colorWithRed(part(16), part(8), part(0), part(24));
}

UIColor bxr_colorFromRGB(uint32_t rgb, double alpha) {
    // An alpha of 0.5 becomes 127.5, is rounded to 128 and so comes out as 128/255. Limiting it
    // first keeps it within the top byte, and the mask drops whatever rgb holds there.
    return bxr_colorFromARGB(uint32_t(std::round(limited(alpha) * 255)) << 24 | (rgb & 0xffffff));
}

}  // namespace dulm

#pragma once
#include <optional>
#include <string_view>

#include "platform/graphics/color.h"
#include "platform/text/scanner.h"

namespace dulm {

// Colours as web pages, servers and the watch write them. None for text that isn't a colour; there are no colour names.

std::optional<UIColor> bxr_colorFromCSSString(std::string_view text);                    // any of the forms below but the alpha-first one
std::optional<UIColor> bxr_colorFromHexString(std::string_view text, double alpha = 1);  // "f80" or "ff8800", without "#"
std::optional<UIColor> bxr_briskenColorFromHexString(std::string_view text);             // "#80ff8800": the alpha comes first
std::optional<UIColor> bxr_colorFromRGBString(std::string_view text, double alpha = 1);  // "rgb(255, 128, 0)"
std::optional<UIColor> bxr_colorFromRGBAString(std::string_view text);
std::optional<UIColor> bxr_colorFromHSLString(std::string_view text, double alpha = 1);  // "hsl(30, 100%, 50%)"
std::optional<UIColor> bxr_colorFromHSLAString(std::string_view text);
UIColor bxr_colorFromARGB(uint32_t argb);
UIColor bxr_colorFromRGB(uint32_t rgb, double alpha);

// What follows "rgb(" and its kin, up to the closing parenthesis, which must end the text. Components are cut to 0 to 1.
std::optional<double> bxr_scanCGFloat(NSScanner& scanner);
std::optional<double> bxr_scanCSSNum(NSScanner& scanner);       // 0 to 255
std::optional<double> bxr_scanCSSPercent(NSScanner& scanner);   // "50%"
std::optional<double> bxr_scanCSSAlphaNum(NSScanner& scanner);  // 0 to 1
std::optional<double> bxr_scanCSSAngle(NSScanner& scanner);     // degrees, as a part of the whole circle
/// The alpha is the given one, unless it is to be scanned too.
std::optional<UIColor> bxr_scanCSSRGBColorWithAlpha(NSScanner& scanner, double alpha, bool scanAlpha = false);
std::optional<UIColor> bxr_scanCSSHSLColorWithAlpha(NSScanner& scanner, double alpha, bool scanAlpha = false);
inline std::optional<UIColor> bxr_scanCSSRGBColor(NSScanner& scanner) { return bxr_scanCSSRGBColorWithAlpha(scanner, 1); }
inline std::optional<UIColor> bxr_scanCSSRGBAColor(NSScanner& scanner) { return bxr_scanCSSRGBColorWithAlpha(scanner, 1, true); }
inline std::optional<UIColor> bxr_scanCSSHSLColor(NSScanner& scanner) { return bxr_scanCSSHSLColorWithAlpha(scanner, 1); }
inline std::optional<UIColor> bxr_scanCSSHSLAColor(NSScanner& scanner) { return bxr_scanCSSHSLColorWithAlpha(scanner, 1, true); }

}  // namespace dulm

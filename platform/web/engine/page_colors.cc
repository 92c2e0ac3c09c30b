#include "platform/web/engine/page_colors.h"

#include <litehtml/litehtml.h>

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

/// "#rgb", "#rgba", "#rrggbb" or "#rrggbbaa", without the "#".
static std::optional<UIColor> colorFromHex(std::string_view digits) {
    const bool isShort = digits.size() == 3 || digits.size() == 4;
    if ((!isShort && digits.size() != 6 && digits.size() != 8) || digits.find_first_not_of("0123456789abcdef") != digits.npos) return {};
    double parts[] = {0, 0, 0, 1};
    const size_t length = isShort ? 1 : 2;
    for (size_t i = 0; i * length < digits.size(); ++i)
        parts[i] = double(std::strtol(std::string(digits.substr(i * length, length)).c_str(), nullptr, 16)) / (isShort ? 15 : 255);
    return UIColor::colorWithRed(parts[0], parts[1], parts[2], parts[3]);
}

static UIColor colorFromHSL(double hue, double saturation, double lightness, double alpha) {
    const double brightness = lightness + saturation * std::min(lightness, 1 - lightness);
    return UIColor::colorWithHue(hue - std::floor(hue), brightness > 0 ? 2 * (1 - lightness / brightness) : 0, brightness, alpha);
}

/// From the space in which equal steps look equal.
static UIColor colorFromOklab(double lightness, double a, double b, double alpha) {
    const double l = std::pow(lightness + 0.3963377774 * a + 0.2158037573 * b, 3);
    const double m = std::pow(lightness - 0.1055613458 * a - 0.0638541728 * b, 3);
    const double s = std::pow(lightness - 0.0894841775 * a - 1.2914855480 * b, 3);
    const auto shown = [](double light) { return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055; };
    return UIColor::colorWithRed(shown(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
                                 shown(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
                                 shown(-0.0041960863 * l - 0.7034186147 * m + 1.7076147010 * s), alpha);
}

/// The words of a list, each with all that stands in its parentheses.
static std::vector<std::string> wordsOf(std::string_view list) {
    std::vector<std::string> words(1);
    int open = 0;
    for (const char letter : list) {
        open += letter == '(' ? 1 : letter == ')' ? -1 : 0;
        if (open > 0 || std::string_view(" ,/\t\r\n").find(letter) == std::string_view::npos)
            words.back() += letter;
        else if (!words.back().empty())
            words.emplace_back();
    }
    if (words.back().empty()) words.pop_back();
    return words;
}

/// Also of "calc(40% + 5%)".
static double shareOf(const std::string& word, double whole) {
    constexpr std::string_view sum = "calc(";
    if (!word.starts_with(sum)) return realFromText(word) / (word.ends_with('%') ? 100 : whole);
    double share = 0, sign = 1;
    for (const std::string& part : wordsOf(std::string_view(word).substr(sum.size(), word.rfind(')') - sum.size()))) {
        share += sign * shareOf(part, whole);
        sign = part == "-" ? -1 : 1;
    }
    return share;
}

/// Of two colours, whose shares may stand behind them. Which space they are mixed in makes no difference to whoever reads.
static std::optional<UIColor> mixtureOf(const std::vector<std::string>& words) {
    std::vector<UIColor::RGB> parts;
    double second = 0.5;  // its share
    for (size_t i = 0; i < words.size(); ++i) {
        if (const auto color = colorOfSheet(words[i])) parts.push_back(*color->getRed());
        if (words[i].ends_with('%')) second = std::abs(realFromText(words[i]) / 100 - (parts.size() == 2 ? 0 : 1));
    }
    if (parts.size() != 2) return {};
    const double a = parts[0].alpha * (1 - second), b = parts[1].alpha * second, alpha = std::max(a + b, 0.001);
    const auto mixed = [&](double UIColor::RGB::*part) { return (parts[0].*part * a + parts[1].*part * b) / alpha; };
    return UIColor::colorWithRed(mixed(&UIColor::RGB::red), mixed(&UIColor::RGB::green), mixed(&UIColor::RGB::blue), a + b);
}

std::optional<UIColor> colorOfSheet(std::string_view text) {
    constexpr size_t longest = 1000;  // gradients may hold others
    const std::string all = lowercaseAscii(trim(text.substr(0, longest)));
    if (all.starts_with('#')) return colorFromHex(std::string_view(all).substr(1));
    const size_t open = all.find('(');
    if (open == all.npos) {
        const std::string named = litehtml::web_color::resolve_name(all.c_str(), nullptr);
        if (!named.empty()) return colorOfSheet(named);
        return all.size() == 6 ? colorFromHex(all) : std::nullopt;  // as older pages write it in attributes
    }
    const std::string kind = all.substr(0, open);
    const std::vector<std::string> words = wordsOf(std::string_view(all).substr(open + 1, all.rfind(')') - open - 1));
    const auto part = [&](size_t index, double whole) {
        return index < words.size() ? shareOf(words[index], whole) : 1.0;  // the alpha may be left out
    };
    const bool isOfNumbers = kind.starts_with("rgb") || kind.starts_with("hsl") || kind.starts_with("ok");
    if (isOfNumbers && all.find('?') != all.npos) return {};  // nobody has set a variable in it
    if (kind.starts_with("rgb")) return UIColor::colorWithRed(part(0, 255), part(1, 255), part(2, 255), part(3, 1));
    if (kind.starts_with("hsl")) return colorFromHSL(part(0, 360), part(1, 100), part(2, 100), part(3, 1));
    if (kind == "oklab") return colorFromOklab(part(0, 1), part(1, 1), part(2, 1), part(3, 1));
    if (kind == "oklch") {
        const double hue = part(2, 360) * 2 * std::numbers::pi;
        return colorFromOklab(part(0, 1), part(1, 1) * std::cos(hue), part(1, 1) * std::sin(hue), part(3, 1));
    }
    if (kind == "color-mix") return mixtureOf(words);
    std::optional<UIColor> most;
    for (const std::string& word : words)
        if (const auto color = colorOfSheet(word); color && (!most || color->getRed()->alpha > most->getRed()->alpha)) most = color;
    return most;
}

std::string colorForEngine(std::string_view text) {
    const auto color = colorOfSheet(text);
    if (!color) return "";
    const auto [red, green, blue, alpha] = *color->getRed();
    return format("rgba(%.0f,%.0f,%.0f,%.3f)", red * 255, green * 255, blue * 255, alpha);
}

}  // namespace dulm

#include "platform/web/engine/page_colors.h"

#include <cmath>
#include <cstdlib>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/web/engine/element_style.h"
#include "platform/web/engine/sheets_for_engine.h"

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
    const bool isRGB = kind.starts_with("rgb"), isHSL = kind.starts_with("hsl");
    if ((isRGB || isHSL) && all.find('?') != all.npos) return {};  // nobody has set a variable in it
    if (isRGB) return UIColor::colorWithRed(part(0, 255), part(1, 255), part(2, 255), part(3, 1));
    if (isHSL) return colorFromHSL(part(0, 360), part(1, 100), part(2, 100), part(3, 1));
    if (kind == "url" || (kind == "color-mix" && all.find("transparent") != all.npos)) return {};  // a tint is light
    std::optional<UIColor> most;
    for (const std::string& word : words)
        if (const auto color = colorOfSheet(word); color && (!most || color->getRed()->alpha > most->getRed()->alpha)) most = color;
    return most;
}

/// Each "var(--name, other)" gives way to what it stands for, or to "?".
static std::string withVariables(std::string text, const litehtml::element& element) {
    constexpr std::string_view begin = "var(";
    constexpr size_t most = 20, longest = 1000;  // they may name each other
    for (size_t i = 0, at; i < most && (at = text.rfind(begin)) != text.npos; ++i) {
        size_t end = at + begin.size();
        for (int open = 1; end < text.size() && (open += text[end] == '(' ? 1 : text[end] == ')' ? -1 : 0) > 0;) ++end;
        const size_t comma = std::min(text.find(',', at), end);
        const std::string name = lowercaseAscii(trim(std::string_view(text).substr(at + begin.size(), comma - at - begin.size())));
        const char* known = element.get_style_property(name.c_str(), true);  // kept in small letters
        const std::string value = known ? std::string(known, strnlen(known, longest)) : "initial";
        const std::string other = comma < end ? text.substr(comma + 1, end - comma - 1) : "?";
        text.replace(at, end + 1 - at, value == "initial" ? other : value);  // which is to say that nobody has set it
    }
    return text;
}

static std::optional<litehtml::web_color> colorOf(const litehtml::element& element, const char* property) {
    const char* text = element.get_style_property(property, false);
    const auto color = text ? colorOfSheet(withVariables(replaceAll(text, variableOfColor, "var("), element)) : std::nullopt;
    if (!color) return {};
    const auto part = [](double share) { return litehtml::byte(std::lround(share * 255)); };
    const auto [red, green, blue, alpha] = *color->getRed();
    return litehtml::web_color(part(red), part(green), part(blue), part(alpha));
}

static std::string textOf(const litehtml::web_color& color) {
    return format("rgba(%d,%d,%d,%.3f)", color.red, color.green, color.blue, color.alpha / 255.0);
}

void readColors(const ElementStyle& style) {
    const litehtml::web_color none(0, 0, 0, 0);
    const auto known = [&](const char* property) { return colorOf(style.element, property); };
    style.background = known("background-color").value_or(none);
    if (style.background.alpha < 255) style.background = known("background-image").value_or(style.background);
    if (style.says("background-clip", "text") || style.says("-webkit-background-clip", "text")) style.background = none;
    if (style.sheet.get_property("color")) {
        const auto own = known("color");
        const std::string text = own && own->alpha > 0 ? textOf(*own) : "inherit";
        style.sheet.add_property("color", text.c_str(), nullptr, true, nullptr);
        const bool isDrawn = style.says("background-color", "gradient") || style.says("background-image", "gradient");
        if (isDrawn && text == textOf(style.background)) style.background = none;  // a line along the text
    }
}

}  // namespace dulm

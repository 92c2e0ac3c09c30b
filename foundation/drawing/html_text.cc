#include "foundation/drawing/html_text.h"

#include "foundation/categories/html_entities.h"
#include "foundation/drawing/web_colors.h"
#include "platform/base/counted_set.h"
#include "platform/base/text.h"
#include "platform/text/regular_expression.h"

namespace dulm {

namespace {

enum StyleFlag { NoStyle = 0, Bold = 1, Italic = 2, Underline = 4, LineBreak = 8, Small = 16 };
constexpr double smallTextScale = 0.8;

struct JEUMarkupAttributeValuePair {
    enum Kind { Color = 1, Link = 2 } attribute;
    std::string attributeValue;
};
using AttributeList = std::vector<JEUMarkupAttributeValuePair>;

StyleFlag styleOf(std::string_view tag) {
    constexpr std::pair<std::string_view, StyleFlag> styles[] = {{"b", Bold},        {"strong", Bold},  {"i", Italic},    {"u", Underline},
                                                                 {"br/", LineBreak}, {"br", LineBreak}, {"p", LineBreak}, {"small", Small}};
    for (auto& [name, style] : styles)
        if (name == tag) return style;
    return NoStyle;
}

/// Whether the text can be opened as an address: nothing but the characters that addresses are made of.
bool isAddress(std::string_view text) {
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (c <= ' ' || c >= 127 || std::string_view("\"<>\\^`{|}").find(c) != std::string_view::npos) return false;
        if (c == '%' && !(at + 2 < text.size() && isxdigit(uint8_t(text[at + 1])) && isxdigit(uint8_t(text[at + 2])))) return false;
    }
    return !text.empty();
}

/// `color="ff0000"` and `href="…"` of an opening tag. Whatever stands around a value is taken for its quotes.
AttributeList readAttributes(std::string_view tag, std::string_view text) {
    const bool isFont = tag == "font";
    AttributeList list;
    for (auto& piece : split(text, " ")) {
        const auto parts = split(piece, "=");
        if (parts.size() != 2 || parts[0] != (isFont ? "color" : "href") || utf16Length(parts[1]) < 2) continue;
        list.push_back({isFont ? JEUMarkupAttributeValuePair::Color : JEUMarkupAttributeValuePair::Link,
                        utf16Substring(parts[1], 1, utf16Length(parts[1]) - 2)});
    }
    return list;
}

/// One conversion, from the first character to the last.
class HTMLConverter {
public:
    HTMLConverter(const std::optional<UIFont>& font, const std::optional<UIFont>& boldFont, const std::optional<UIFont>& italicFont,
                  const std::optional<UIColor>& defaultColor)
        : font_(font.value_or(UIFont::systemFontOfSize(12))), boldFont_(boldFont), italicFont_(italicFont), defaultColor_(defaultColor) {}

    NSAttributedString convert(std::string_view html) {
        NSScanner scanner(replaceAll(std::string(html), "\n", ""));
        scanner.setCharactersToBeSkipped(NSCharacterSet());
        static const NSCharacterSet endOfTagName(" >");
        while (!scanner.isAtEnd()) {
            if (const auto text = scanner.scanUpToString("<")) addText(*text);
            const auto tag = scanner.scanUpToCharactersFromSet(endOfTagName);
            if (!tag) continue;
            const auto attributes = scanner.scanUpToString(">");
            readTag(*tag, attributes.value_or(""));
            scanner.scanString(">");
        }
        if (output_.string().ends_with('\n')) output_.replaceCharacters({output_.string().size() - 1, 1}, "");
        return std::move(output_);
    }

private:
    void addText(std::string_view html) {
        static const NSRegularExpression whitespace("\\s+", NSRegularExpressionDotMatchesLineSeparators);
        std::string text = whitespace.stringByReplacingMatchesInString(bvk_stringByUnescapingFromHTML(html), " ");
        if (endsWithBlank_ && text.starts_with(' ')) text.erase(0, 1);
        if (text.empty()) return;
        endsWithBlank_ = text.ends_with(' ');
        output_.append(NSAttributedString(std::move(text), look()));
    }

    TextAttributes look() const {
        TextAttributes look{.foregroundColor = defaultColor_, .underline = styles_.contains(Underline)};
        for (auto& [tag, looks] : openTags_) {
            if (looks.empty()) continue;
            const TextAttributes& inner = looks.back();
            if (inner.foregroundColor) look.foregroundColor = inner.foregroundColor;
            if (inner.link.empty()) continue;
            look.link = inner.link;
            look.underline = true;
        }

        const UIFont font = styles_.contains(Small) ? font_.fontWithSize(font_.pointSize() * smallTextScale) : font_;
        const unsigned traits =
            (styles_.contains(Bold) ? UIFontDescriptorTraitBold : 0u) | (styles_.contains(Italic) ? UIFontDescriptorTraitItalic : 0u);
        if (!traits)
            look.font = font;
        else if (traits == UIFontDescriptorTraitBold && boldFont_)
            look.font = boldFont_;
        else if (traits == UIFontDescriptorTraitItalic && italicFont_)
            look.font = italicFont_;
        else
            look.font = UIFont::fontWithFamily(font.familyName(), traits, font.pointSize());
        if (!look.font) look.font = UIFont::systemFontOfSize(font.pointSize());
        return look;
    }

    static void apply(const JEUMarkupAttributeValuePair& pair, TextAttributes& look) {
        if (pair.attribute == JEUMarkupAttributeValuePair::Color) {
            if (auto color = bxr_colorFromHexString(pair.attributeValue)) look.foregroundColor = color;
        } else if (isAddress(pair.attributeValue)) {
            look.link = pair.attributeValue;
        }
    }

    void readTag(std::string_view tag, std::string_view attributes) {
        const bool closes = tag.starts_with("</");
        const std::string name = lowercaseAscii(tag.substr(closes ? 2 : 1));
        const StyleFlag style = name == "p" && output_.empty() ? NoStyle : styleOf(name);
        if (style == LineBreak) {
            output_.append(NSAttributedString("\n"));
            endsWithBlank_ = true;
        } else if (style) {
            closes ? styles_.remove(style) : styles_.add(style);
        }
        if (name != "font" && name != "a") return;
        auto& looks = openTags_[name];
        if (closes) {
            if (!looks.empty()) looks.pop_back();
            return;
        }
        TextAttributes inner = looks.empty() ? TextAttributes() : looks.back();
        for (auto& pair : readAttributes(name, attributes)) apply(pair, inner);
        looks.push_back(std::move(inner));
    }

    const UIFont font_;
    const std::optional<UIFont> boldFont_, italicFont_;
    const std::optional<UIColor> defaultColor_;
    NSCountedSet<StyleFlag> styles_;
    std::map<std::string, std::vector<TextAttributes>> openTags_;  // colour and link inside each open "font" and "a"
    bool endsWithBlank_ = true;
    NSAttributedString output_;
};

}  // namespace

NSAttributedString attributedStringFromHTMLString(std::string_view html, const std::optional<UIFont>& font,
                                                  const std::optional<UIFont>& boldFont, const std::optional<UIFont>& italicFont,
                                                  const std::optional<UIColor>& defaultColor) {
    return HTMLConverter(font, boldFont, italicFont, defaultColor).convert(html);
}

NSAttributedString attributedStringWithBoldAttributedText(std::string_view html, const std::optional<UIColor>& attributedColor,
                                                          const std::optional<UIFont>& attributedFont,
                                                          const std::optional<UIColor>& normalColor,
                                                          const std::optional<UIFont>& normalFont) {
    NSAttributedString text = attributedStringFromHTMLString(html, normalFont, attributedFont, {}, normalColor);
    if (!attributedColor) return text;
    text.changeAttributes({0, text.string().size()}, [&](TextAttributes& look) {
        if (look.font && look.font == attributedFont) look.foregroundColor = attributedColor;
    });
    return text;
}

static NSRange tagFrom(std::string_view text, size_t from) {
    const size_t start = text.find('<', from);
    const size_t end = start == std::string_view::npos ? start : text.find('>', start);
    return end == std::string_view::npos ? NSRange() : NSRange{start, end + 1 - start};
}

NSRange rangeOfFirstHTMLTag(std::string_view text) { return tagFrom(text, 0); }

std::string stringByStrippingHTMLTags(std::string_view text) {
    std::string result;
    size_t done = 0;
    for (NSRange tag = tagFrom(text, 0); tag.found(); tag = tagFrom(text, done)) {
        result += text.substr(done, tag.location - done);
        done = tag.end();
    }
    return result += text.substr(done);
}

std::string stringByStrippingAndUnescapingSimpleHTML(std::string_view text) {
    return bvk_stringByUnescapingFromHTML(stringByStrippingHTMLTags(text));
}

}  // namespace dulm

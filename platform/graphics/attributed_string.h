#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/index.h"
#include "platform/graphics/color.h"
#include "platform/graphics/font.h"

namespace dulm {

enum NSTextAlignment { NSTextAlignmentLeft, NSTextAlignmentCenter, NSTextAlignmentRight, NSTextAlignmentJustified, NSTextAlignmentNatural };
enum NSLineBreakMode {
    NSLineBreakByWordWrapping,
    NSLineBreakByCharWrapping,
    NSLineBreakByClipping,
    NSLineBreakByTruncatingHead,
    NSLineBreakByTruncatingTail,
    NSLineBreakByTruncatingMiddle
};

struct NSParagraphStyle {
    NSTextAlignment alignment = NSTextAlignmentNatural;
    NSLineBreakMode lineBreakMode = NSLineBreakByWordWrapping;
    double lineSpacing = 0;                               // between the lines
    double minimumLineHeight = 0, maximumLineHeight = 0;  // 0: as the font has it
    friend bool operator==(const NSParagraphStyle&, const NSParagraphStyle&) = default;
};

struct TextAttributes {
    std::optional<UIFont> font;  // without one, the system font of size 12
    std::optional<UIColor> foregroundColor, backgroundColor;
    bool underline = false;
    std::string link;
    std::optional<NSParagraphStyle> paragraphStyle;
    friend bool operator==(const TextAttributes&, const TextAttributes&) = default;

    UIFont fontOrDefault() const { return font ? *font : UIFont::systemFontOfSize(12); }
};

/// A text whose parts have looks of their own. A value that can be changed; places are bytes, as in every text. A range that
/// goes too far is cut.
class NSAttributedString {
public:
    struct Run {
        NSRange range;
        TextAttributes attributes;
        friend bool operator==(const Run&, const Run&) = default;
    };

    NSAttributedString() = default;
    explicit NSAttributedString(std::string text, TextAttributes attributes = {});

    const std::string& string() const { return text_; }
    bool empty() const { return text_.empty(); }
    const std::vector<Run>& runs() const { return runs_; }  // in order and without gaps; neighbours differ
    const TextAttributes& attributesAtIndex(size_t index) const;
    NSAttributedString attributedSubstring(NSRange range) const;

    void append(const NSAttributedString& other) { replaceCharacters({text_.size(), 0}, other); }
    void replaceCharacters(NSRange range, const NSAttributedString& with);
    /// The new text looks like the first character that it replaces; put between two, like the one before.
    void replaceCharacters(NSRange range, std::string with);
    void setAttributes(TextAttributes attributes, NSRange range);
    /// `text.changeAttributes(range, [&](auto& look) { look.foregroundColor = red; })`
    void changeAttributes(NSRange range, const std::function<void(TextAttributes&)>& change);

    friend bool operator==(const NSAttributedString&, const NSAttributedString&) = default;

private:
    NSRange cut(NSRange range) const;
    void addRun(std::string_view text, const TextAttributes& attributes);
    std::string text_;
    std::vector<Run> runs_;
};

}  // namespace dulm

#pragma once
#include <array>

#include "platform/graphics/context.h"

namespace dulm {

/// A piece of text in one font; never empty.
struct VRNAttributedStringComponent {
    std::string text;
    UIFont font;
    friend bool operator==(const VRNAttributedStringComponent&, const VRNAttributedStringComponent&) = default;
};
using VRNAttributedStringComponents = std::vector<VRNAttributedStringComponent>;

/// Reads one text with the tags b, strong, i, em, ul, ol, li, div, p and br. Other tags vanish, and so do these when they have attributes;
/// entities stay as they are. No text is wrong.
class VRNAttributedStringParser {
public:
    enum Tag { Bold, Italic, UnorderedList, OrderedList, ListItem, Division, Paragraph, LineBreak, None = 9 };
    static Tag tagFromName(std::string_view name);

    /// Fonts that aren't given are the system's, as large as the base font. Bold wins over italics.
    static VRNAttributedStringComponents decomposeRichText(std::string_view text, const UIFont& baseFont,
                                                           std::optional<UIFont> boldFont = {}, std::optional<UIFont> italicsFont = {});

private:
    VRNAttributedStringParser(UIFont base, UIFont bold, UIFont italics)
        : baseFont_(std::move(base)), boldFont_(std::move(bold)), italicsFont_(std::move(italics)) {}
    void parse(std::string_view rest);
    void handleTag(std::string_view text, bool isAtEnd);
    void open(Tag tag);
    void close(Tag tag, bool isAtEnd);
    const UIFont& currentFont() const;
    bool wantsNewlineBeforeBlock() const;
    void addCurrentComponentWithFont(const UIFont& font);

    const UIFont baseFont_, boldFont_, italicsFont_;
    VRNAttributedStringComponents components_;
    std::string segment_;
    std::array<int64_t, LineBreak + 1> openTags_{};  // stray closing tags drive a count below 0
    int64_t nextItemNumber_ = 1;
};

/// A line of text in several fonts, for whoever needs no more of a text engine. It never changes.
class VRNAttributedString : public NSObject {
public:
    static std::shared_ptr<VRNAttributedString> attributedStringWithHTML(std::string_view html, const UIFont& baseFont,
                                                                         std::optional<UIFont> boldFont = {},
                                                                         std::optional<UIFont> italicsFont = {});
    explicit VRNAttributedString(VRNAttributedStringComponents components) : components(std::move(components)) {}
    const VRNAttributedStringComponents components;

    std::string unstyledString() const;
    CGSize sizeWithFont(const UIFont& font) const;  // of all pieces side by side, in that font instead of their own
    /// The pieces side by side, each cut short with "…" where it must be, until less than 10 points are left. Answers the part that it
    /// used.
    CGRect drawInRect(CGContext& context, const CGRect& rect, const UIColor& color = UIColor::blackColor()) const;
};

}  // namespace dulm

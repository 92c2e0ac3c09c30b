/*
 * Turns simple HTML into pieces of text with one font each, and measures and draws them on a
 * single line. The parser gathers text in `segment_` and counts open tags in `openTags_`, from
 * which the current font follows. Whenever a tag changes that font, the text gathered so far is
 * closed off as a component in the font before. Lists, blocks and line breaks become plain
 * characters within the text.
 */
#include "platform_utils/views/styled_text.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/graphics/text_layout.h"
#include "platform/text/character_set.h"

namespace dulm {

using TagParser = VRNAttributedStringParser;

constexpr double narrowestUsefulWidth = 10;

TagParser::Tag TagParser::tagFromName(std::string_view name) {
    constexpr std::pair<const char*, Tag> tags[] = {{"B", Bold},           {"STRONG", Bold},    {"I", Italic},    {"EM", Italic},
                                                    {"UL", UnorderedList}, {"OL", OrderedList}, {"LI", ListItem}, {"DIV", Division},
                                                    {"P", Paragraph},      {"BR", LineBreak}};
    // The whole text of the tag must match, so one with attributes counts as `None`; `handleTag`
    // drops it and its content stays as text.
    for (auto [known, tag] : tags)
        if (equalIgnoringAsciiCase(known, name)) return tag;
    return None;
}

VRNAttributedStringComponents TagParser::decomposeRichText(std::string_view text, const UIFont& baseFont, std::optional<UIFont> boldFont,
                                                           std::optional<UIFont> italicsFont) {
    // Fonts not given are the system's bold and italic ones in the size of the base font.
    TagParser parser(baseFont, boldFont.value_or(UIFont::boldSystemFontOfSize(baseFont.pointSize())),
                     italicsFont.value_or(UIFont::italicSystemFontOfSize(baseFont.pointSize())));
    parser.parse(text);
    // Text after the last change of font is still in `segment_` and would be lost without this.
    parser.addCurrentComponentWithFont(parser.currentFont());
    return std::move(parser.components_);
}

void TagParser::parse(std::string_view rest) {
    const auto takeAsText = [&](size_t count) {
        segment_ += rest.substr(0, count);
        rest.remove_prefix(std::min(count, rest.size()));
    };
    for (;;) {
        // Without a "<" the search gives npos, and all that is left is taken as text.
        takeAsText(rest.find('<'));
        if (rest.size() <= 1 || rest[1] == '>') return;
        // A "<" before a blank is an ordinary sign: in "a < b" the "< " is added to the text and
        // the search goes on behind it.
        if (const size_t afterBlanks = skipCharacters(rest, NSCharacterSet::whitespaceAndNewlineCharacterSet(), 1); afterBlanks > 1) {
            takeAsText(afterBlanks);
            continue;
        }
        const size_t end = rest.find('>');
        // A tag that is never closed by ">" is kept as text, with its "<".
        if (end == std::string_view::npos) return takeAsText(rest.size());
        // The second argument tells whether the tag is the last thing in the text, where a closing
        // block needs no newline.
        handleTag(rest.substr(1, end - 1), end + 1 == rest.size());
        rest.remove_prefix(end + 1);
    }
}

void TagParser::handleTag(std::string_view text, bool isAtEnd) {
    const bool isClosing = text.starts_with('/');
    if (isClosing) text.remove_prefix(1);
    // Lets "<br/>" count as "br".
    if (text.ends_with('/')) text.remove_suffix(1);
    const Tag tag = tagFromName(text);
    if (tag == None) return;

    // Refers to one of the parser's own font members, so it stays good while the tag changes the
    // counts.
    const UIFont& fontBefore = currentFont();
    if (isClosing)
        close(tag, isAtEnd);
    else
        open(tag);
    // Comparing fonts, not tags, means that a bold tag within bold text doesn't split it.
    if (currentFont() != fontBefore) addCurrentComponentWithFont(fontBefore);
}

void TagParser::open(Tag tag) {
    const bool isBlock = tag == ListItem || tag == Division || tag == Paragraph;
    // The newline comes before the item's mark. With the next number at 1,
    // "<ol><li>x</li><li>y</li></ol>" gives " 1. x", a newline and " 2. y".
    if (tag == LineBreak || (isBlock && wantsNewlineBeforeBlock())) segment_ += "\n";
    if (tag == ListItem && openTags_[OrderedList] != 0)
        segment_ += format(" %zd. ", nextItemNumber_++);
    else if (tag == ListItem && openTags_[UnorderedList] != 0)
        segment_ += " • ";
    ++openTags_[tag];
}

void TagParser::close(Tag tag, bool isAtEnd) {
    --openTags_[tag];
    // Closing a list item adds nothing, as the next item brings its own newline when it opens.
    const bool endsLine = tag == UnorderedList || tag == OrderedList || tag == Division || tag == Paragraph;
    if (endsLine && !isAtEnd) segment_ += "\n";
    if (tag == OrderedList) nextItemNumber_ = 1;
}

const UIFont& TagParser::currentFont() const {
    // Bold wins where both are open; there is no font for the two together.
    if (openTags_[Bold] > 0) return boldFont_;
    return openTags_[Italic] > 0 ? italicsFont_ : baseFont_;
}

bool TagParser::wantsNewlineBeforeBlock() const {
    // Text not yet closed off decides first, then the last component. At the very start neither
    // exists, so the result doesn't begin with an empty line.
    if (!segment_.empty()) return !segment_.ends_with('\n');
    return !components_.empty() && !components_.back().text.ends_with('\n');
}

void TagParser::addCurrentComponentWithFont(const UIFont& font) {
    // Empties the segment while handing it over, so the next piece starts afresh. Without text no
    // component is made.
    if (!segment_.empty()) components_.push_back({std::exchange(segment_, {}), font});
}

std::shared_ptr<VRNAttributedString> VRNAttributedString::attributedStringWithHTML(std::string_view html, const UIFont& baseFont,
                                                                                   std::optional<UIFont> boldFont,
                                                                                   std::optional<UIFont> italicsFont) {
    return make<VRNAttributedString>(TagParser::decomposeRichText(html, baseFont, std::move(boldFont), std::move(italicsFont)));
}

std::string VRNAttributedString::unstyledString() const {
    std::string text;
    for (auto& component : components) text += component.text;
    return text;
}

CGSize VRNAttributedString::sizeWithFont(const UIFont& font) const {
    CGSize size;
    for (auto& component : components) {
        // The given font measures every piece, whatever font the piece itself carries. Widths add
        // up and the greatest height counts, as on one line.
        const CGSize one = sizeOfText(component.text, font);
        size = {size.width + one.width, std::max(size.height, one.height)};
    }
    return size;
}

CGRect VRNAttributedString::drawInRect(CGContext& context, const CGRect& rect, const UIColor& color) const {
    const NSParagraphStyle cutShort{.alignment = NSTextAlignmentLeft, .lineBreakMode = NSLineBreakByTruncatingTail};
    double used = 0;
    for (auto& component : components) {
        const NSAttributedString text(component.text, {.font = component.font, .foregroundColor = color, .paragraphStyle = cutShort});
        const CGRect room(rect.x + used, rect.y, rect.width - used, rect.height);
        context.drawText(text, room, 1);
        // Measured as text, so that a blank at its end still parts it from the next piece.
        used += std::min(sizeOfText(component.text, component.font).width, room.width);
        // Checked after drawing, so the first piece is drawn however narrow the rectangle is, and
        // later ones only if at least 10 is left.
        if (rect.width - used < narrowestUsefulWidth) break;
    }
    return {rect.x, rect.y, used, rect.height};
}

}  // namespace dulm

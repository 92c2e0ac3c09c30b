/*
 * Lays out a styled text in a rectangle and answers where its lines and words are. Text and
 * colours go into a current string; layoutTextInBounds copies that into laidOut_ and breaks it
 * into lines, and the questions and the drawing read only this second state. So a layout has to
 * follow a change before it shows.
 */
#include "ui/kit/core/text_frame.h"

#include "foundation/categories/device_metrics.h"
#include "platform/text/character_set.h"

namespace dulm {

void PNTTextFrame::setText(const std::string& text) {
    NSParagraphStyle style;
    if (hasExtraParagraphLineSpacing) style.lineSpacing = DeviceIsTablet() ? 3 : 2;
    // Takes the place of the extra spacing above. With a wanted height of 20 and a font 12 high, 8
    // is left between the lines; without a font nothing is taken off.
    if (lineHeight != 0) style.lineSpacing = lineHeight - (font ? font->lineHeight() : 0);
    currentAttributedString_ = NSAttributedString(text, {.paragraphStyle = style});
    // This also puts the font into the new string, since font and colour are applied together.
    setFontColor(UIColor::blackColor(), {0, text.size()});
}

void PNTTextFrame::setFontColor(const UIColor& color, NSRange forRange) {
    if (font) currentAttributedString_ = decorateAttributedString(currentAttributedString_, *font, color, forRange);
}

// Works on its own copy of the text, so the caller's string stays as it was.
NSAttributedString PNTTextFrame::decorateAttributedString(NSAttributedString text, const UIFont& font, const UIColor& fontColor,
                                                          NSRange forRange) {
    text.changeAttributes(forRange, [&](TextAttributes& look) {
        look.font = font;
        look.foregroundColor = fontColor;
    });
    return text;
}

void PNTTextFrame::layoutTextInBounds(const CGRect& bounds) {
    constexpr double roundingError = 0.01;
    bounds_ = bounds;
    // The lines hold byte ranges into this copy. A later setText must not change the string under
    // them.
    laidOut_ = currentAttributedString_;
    // Cleared before the early return, so that an empty text or rectangle leaves no lines of the
    // layout before.
    lines_.clear();
    if (laidOut_.empty() || bounds.isEmpty()) return;
    lines_ = TextLayout(laidOut_, bounds.width).lines();
    // A line goes when its lower edge is below the rectangle; in a height of 30, an edge at 30.005
    // still counts as fitting.
    std::erase_if(lines_, [&](auto& line) { return line.baseline + line.descent > bounds.height + roundingError; });
}

void PNTTextFrame::setFrameForText(const std::string& text, const CGRect& bounds) {
    setText(text);
    layoutTextInBounds(bounds);
}

double PNTTextFrame::leftOf(const TextLayout::Line& line) const {
    return line.alignment == NSTextAlignmentRight ? bounds_.width - line.width : 0;
}

std::vector<PNTLineLayout> PNTTextFrame::linesLayouts() const {
    std::vector<PNTLineLayout> layouts;
    for (auto& line : lines_) layouts.push_back({line.ascent, line.descent, line.leading(), line.width});
    return layouts;
}

std::vector<CGPoint> PNTTextFrame::getLineOrigins() const {
    std::vector<CGPoint> origins;
    for (auto& line : lines_) origins.push_back({leftOf(line), line.baseline});
    return origins;
}

double PNTTextFrame::heightWithMaximumLineCount(size_t count) const {
    if (lines_.empty()) return 0;
    const auto& last = count == 0 || count > lines_.size() ? lines_.back() : lines_[count - 1];
    return last.baseline + last.descent;
}

std::optional<std::string> PNTTextFrame::stringForLineIndex(size_t index) const {
    if (index >= lines_.size()) return std::nullopt;
    return std::string(lines_[index].range.in(laidOut_.string()));
}

PNTTextPosition PNTTextFrame::textPositionOfFrameWithGlyphAtIndex(size_t index) const {
    for (size_t i = 0; i < lines_.size(); ++i)
        if (index >= lines_[i].range.location && index <= lines_[i].range.end()) return {int64_t(i), lines_[i].offsetForIndex(index)};
    return {};
}

std::vector<CGPoint> PNTTextFrame::wordOrigins() const {
    const auto& blanks = NSCharacterSet::whitespaceAndNewlineCharacterSet();
    const NSCharacterSet letters = blanks.invertedSet();
    std::vector<CGPoint> origins;
    for (auto& line : lines_) {
        const std::string_view text = line.range.in(laidOut_.string());
        // With a baseline at 24 and a font of 10 points, the word's top is at 14.5.
        const double top = line.baseline - (font ? font->pointSize() : 0) + 0.5;
        // Each round skips the rest of a word and the blanks after it. The position counts from
        // the line's beginning, so the line's location is added before asking for its offset.
        for (size_t at = skipCharacters(text, blanks); at < text.size();
             at = skipCharacters(text, blanks, skipCharacters(text, letters, at)))
            origins.push_back({leftOf(line) + line.offsetForIndex(line.range.location + at), top});
    }
    return origins;
}

NSAttributedString PNTTextFrame::restOfTextCutToOneLine(const TextLayout::Line& from) const {
    // Takes all the text from this line on, not just the line: only a text too long for one line
    // gets cut and so ends in the token.
    NSAttributedString rest = laidOut_.attributedSubstring({from.range.location, laidOut_.string().size() - from.range.location});
    rest.changeAttributes({0, SIZE_MAX}, [](TextAttributes& look) { look.paragraphStyle->lineBreakMode = NSLineBreakByTruncatingTail; });
    const NSAttributedString token("…", {.font = font, .foregroundColor = UIColor::blackColor()});
    const TextLayout cut(rest, bounds_.width, 1, token);
    return cut.lines().empty() ? from.text : cut.lines().front().text;
}

void PNTTextFrame::drawRectInCurrentBounds(CGContext& context) const {
    const size_t count = numberOfLines ? std::min(numberOfLines, lines_.size()) : lines_.size();
    for (size_t i = 0; i < count; ++i) {
        const TextLayout::Line& line = lines_[i];
        // With a limit, the last drawn line goes through the cut even if no text follows it. With
        // numberOfLines 3 and 2 lines laid out, that is the second.
        const bool isCut = numberOfLines && i + 1 == count;
        context.drawText(isCut ? restOfTextCutToOneLine(line) : line.text, {bounds_.x, bounds_.y + line.top, bounds_.width, line.height},
                         1);
    }
}

}  // namespace dulm

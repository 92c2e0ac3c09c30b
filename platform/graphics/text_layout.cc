/*
 * Breaks an attributed text into measured lines. The constructor splits it at line feeds and gives
 * each paragraph to `addParagraph`, which takes it whole when it fits, or else asks `endOfLine`
 * for one line after another and has `truncated` shorten the last one permitted. `addLine` trims
 * and measures a line and stacks it below the one before, so lines must come in from top to
 * bottom. Ranges count bytes of the string, not characters. All widths come from the current
 * `Typesetter`, so measuring and drawing agree only as long as that stays the same.
 */
#include "platform/graphics/text_layout.h"

#include "platform/text/unicode.h"

namespace dulm {

constexpr size_t longestOneLiner = 200;  // a longer text is broken without trying first whether it fits one line
constexpr double tolerance = 1e-6;       // a text fits the width that was measured for it
constexpr std::string_view ellipsis = "…";

// Measures run by run, as each may have its own font. A run outside the range ends up with `from
// >= to` and adds nothing.
static double widthOf(const NSAttributedString& text, NSRange range) {
    double width = 0;
    for (auto& run : text.runs()) {
        const size_t from = std::max(run.range.location, range.location), to = std::min(run.range.end(), range.end());
        if (from < to)
            width += Typesetter::current().width(std::string_view(text.string()).substr(from, to - from), run.attributes.fontOrDefault());
    }
    return width;
}

static double widthOf(const NSAttributedString& text) { return widthOf(text, {0, text.string().size()}); }

/// The same, unless the beginning tells already that it is far wider than the room: a word may be longer than a book, and is
/// measured anew for each of its lines.
static double widthOf(const NSAttributedString& text, NSRange range, double room) {
    // Tries the first 64, 128, 256... bytes. What comes back early is not the true width, which is
    // enough for callers that just compare it with the room.
    for (size_t length = 64; length < range.length; length *= 2)
        if (const double width = widthOf(text, {range.location, length}); width > 2 * room) return width;
    return widthOf(text, range);
}

// For a text of nothing but blanks the search gives npos, and npos + 1 wraps round to 0, the right
// length.
static size_t lengthWithoutBlanksAtEnd(std::string_view text) { return text.find_last_not_of(" \t\r") + 1; }

// Leans on the order of the enumeration: the wrapping modes and clipping come before the three
// that truncate.
static bool truncates(NSLineBreakMode mode) { return mode >= NSLineBreakByTruncatingHead; }

/// As much of the text as fits beside the token.
static NSAttributedString truncated(const NSAttributedString& text, double width, NSLineBreakMode mode, const NSAttributedString& token) {
    // `ends[n]` is the offset after n characters, so that a cut never falls inside one: "a…" gives
    // {0, 1, 4}.
    std::vector<size_t> ends{0};  // of its characters
    while (ends.back() < text.string().size()) ends.push_back(composedCharacterAt(text.string(), ends.back()).end());
    const size_t all = ends.size() - 1;
    // Puts the token in place of all but so many characters. Head mode keeps them at the end, tail
    // mode at the beginning, and the middle mode gives an odd one to the beginning: to keep 5 of
    // 8, `atEnd` is 2 and what lies between `ends[3]` and `ends[6]` goes.
    auto keeping = [&](size_t characters) {
        const size_t atEnd = mode == NSLineBreakByTruncatingHead ? characters : mode == NSLineBreakByTruncatingMiddle ? characters / 2 : 0;
        const size_t from = ends[characters - atEnd], to = ends[all - atEnd];
        NSAttributedString result = text;
        if (token.empty())
            result.replaceCharacters({from, to - from}, std::string(ellipsis));
        else
            result.replaceCharacters({from, to - from}, token);
        return result;
    };
    // Halves the span between a count that fits and one that doesn't. 0 is taken to fit untested,
    // so in too narrow a room the bare token remains; starting at `all + 1` lets the whole text
    // beside the token be tried too, which is needed when only a later paragraph is left out.
    size_t fits = 0, tooMany = all + 1;
    while (fits + 1 < tooMany) {
        const size_t middle = (fits + tooMany) / 2;
        const NSAttributedString kept = keeping(middle);
        (widthOf(kept, {0, kept.string().size()}, width) <= width + tolerance ? fits : tooMany) = middle;
    }
    return keeping(fits);
}

/// Where the line that begins at `from` ends: after the last piece that fits, or inside the first one when not even that
/// fits. Without places to break at, between any two characters.
static size_t endOfLine(const NSAttributedString& text, size_t from, const std::vector<size_t>& breaks, double room) {
    const std::string& all = text.string();
    auto nextBreak = [&](size_t at) {
        // The dereference relies on a sorted list whose last break is the end of the text, so that
        // there is one beyond any `at` before it.
        return breaks.empty() ? composedCharacterAt(all, at).end() : *std::upper_bound(breaks.begin(), breaks.end(), at);
    };
    size_t end = from;
    double width = 0;
    while (end < all.size()) {
        const size_t next = nextBreak(end);
        // The blanks after a word may hang over the edge.
        const size_t visible = end + lengthWithoutBlanksAtEnd(std::string_view(all).substr(end, next - end));
        width += widthOf(text, {end, visible - end}, room);
        // Letters move closer together across the pieces, so the whole may fit where its pieces don't.
        if (width > room + tolerance && widthOf(text, {from, visible - from}, room) > room + tolerance) break;
        // Added after the test, so blanks weigh on the next piece but not on their own. With "one
        // two" in a room of 31, letters 6 wide and the blank 3: "one" takes 18, the blank makes it
        // 21, "two" would make it 39, and the line ends at 4.
        width += widthOf(text, {visible, next - visible});
        end = next;
    }
    if (end > from || from == all.size()) return end;
    // Not even the first piece fits. It is tried again by characters, and there one is taken
    // however narrow the room is; otherwise the loop in `addParagraph` would never move on.
    return breaks.empty() ? nextBreak(from) : endOfLine(text, from, {}, room);
}

TextLayout::TextLayout(const NSAttributedString& text, double width, size_t maximumNumberOfLines, NSAttributedString truncationToken)
    : width_(width), maximum_(maximumNumberOfLines ? maximumNumberOfLines : SIZE_MAX), token_(std::move(truncationToken)) {
    // `<=` gives a text that ends with a line feed an empty last line: after "a\n", `from` is 2,
    // the size, and one more round follows. After "a" it is 2 as well, but beyond the size of 1.
    // An empty text has no lines at all.
    for (size_t from = 0; from <= text.string().size() && !text.empty();) {
        if (lines_.size() == maximum_) {
            complete_ = false;
            return;
        }
        const size_t end = std::min(text.string().find('\n', from), text.string().size());
        // An empty paragraph has no characters to take a font or style from, so those of its line
        // feed are kept. The last paragraph has no line feed and uses the text's last byte.
        lookOfEmptyLine_ = text.attributesAtIndex(std::min(end, text.string().size() - 1));
        addParagraph(text.attributedSubstring({from, end - from}), from, end + 1 < text.string().size());
        // The line feed belongs to the paragraph's last line. After a truncation the range stays
        // as `addParagraph` set it.
        if (complete_ && end < text.string().size()) ++lines_.back().range.length;
        from = end + 1;
    }
}

void TextLayout::addParagraph(NSAttributedString text, size_t start, bool moreFollows) {
    const NSParagraphStyle style =
        (text.empty() ? lookOfEmptyLine_ : text.attributesAtIndex(0)).paragraphStyle.value_or(NSParagraphStyle());
    const size_t length = text.string().size();
    auto fits = [&] { return widthOf(text, {0, lengthWithoutBlanksAtEnd(text.string())}) <= width_ + tolerance; };
    // On the last permitted line a paragraph that fits must still show that others follow, so it
    // can't take the short way below.
    const bool tellsOfMore = moreFollows && lines_.size() + 1 == maximum_;
    if (!tellsOfMore && (width_ == unlimited || (length <= longestOneLiner && fits())))
        return addLine(std::move(text), {start, length}, style);
    // An empty list tells `endOfLine` to break between any two characters.
    const auto breaks = style.lineBreakMode == NSLineBreakByCharWrapping ? std::vector<size_t>() : lineBreaks(text.string());
    size_t from = 0;
    do {
        const size_t end = width_ == unlimited ? length : endOfLine(text, from, breaks, width_);
        if (lines_.size() + 1 == maximum_ && (end < length || moreFollows)) {
            complete_ = false;
            const NSAttributedString rest = text.attributedSubstring({from, length - from});
            // Clipping keeps all the rest on the line, so its width may exceed the room; the
            // wrapping modes below just stop where the line ends, without a token.
            if (style.lineBreakMode == NSLineBreakByClipping) return addLine(rest, {start + from, length - from}, style);
            if (!truncates(style.lineBreakMode))
                return addLine(rest.attributedSubstring({0, end - from}), {start + from, end - from}, style);
            const NSAttributedString kept = truncated(rest, width_, style.lineBreakMode, token_);
            // At the tail, the range covers only what stands before the token: 3 bytes for "and>".
            // The other two modes keep the paragraph's end, so theirs runs up to there.
            const size_t shown = kept.string().size() - (token_.empty() ? ellipsis.size() : token_.string().size());
            return addLine(kept, {start + from, style.lineBreakMode == NSLineBreakByTruncatingTail ? shown : length - from}, style);
        }
        addLine(text.attributedSubstring({from, end - from}), {start + from, end - from}, style);
        from = end;
    } while (from < length);
}

void TextLayout::addLine(NSAttributedString text, NSRange range, const NSParagraphStyle& style) {
    // The blanks where a line was broken don't count; before the end of a text on one line they do.
    const size_t visible = width_ == unlimited ? text.string().size() : lengthWithoutBlanksAtEnd(text.string());
    if (visible < text.string().size()) text = text.attributedSubstring({0, visible});
    double ascent = 0, descent = 0;
    auto makeRoomFor = [&](const UIFont& font) {
        ascent = std::max(ascent, font.ascender());
        descent = std::max(descent, -font.descender());
    };
    for (auto& run : text.runs()) makeRoomFor(run.attributes.fontOrDefault());
    // Reached by a line of blanks only, too, as they have just been cut off. Without a font it
    // would have no height of its own.
    if (text.empty()) makeRoomFor(lookOfEmptyLine_.fontOrDefault());

    double height = std::max(ascent + descent, style.minimumLineHeight);
    // Applied last, so the maximum wins over a larger minimum; 0 means that there is none.
    if (style.maximumLineHeight > 0) height = std::min(height, style.maximumLineHeight);
    const double top = lines_.empty() ? 0 : lines_.back().top + lines_.back().height + style.lineSpacing;
    const double width = widthOf(text);

    NSTextAlignment alignment = style.alignment;
    if (alignment == NSTextAlignmentNatural) alignment = beginsRightToLeft(text.string()) ? NSTextAlignmentRight : NSTextAlignmentLeft;
    if (alignment == NSTextAlignmentJustified) alignment = NSTextAlignmentLeft;
    // Whatever the height has beyond the fonts' own goes above the letters: a line of 15 with a
    // descent of 2 has its baseline 13 below its top.
    lines_.push_back({std::move(text), width, top, top + height - descent, height, alignment, range, ascent, descent});
}

// Indices outside the line stick to its ends, and those of blanks or a line feed that were cut off
// give the end of the visible text. For "two\n" at 4 to 8, index 20 becomes 8, then 4 within the
// line, then 3, the length of "two".
double TextLayout::Line::offsetForIndex(size_t index) const {
    return widthOf(text, {0, std::min(std::clamp(index, range.location, range.end()) - range.location, text.string().size())});
}

CGSize TextLayout::size() const {
    CGSize size;
    for (auto& line : lines_) size = {std::max(size.width, line.width), line.top + line.height};
    return size;
}

CGSize sizeOfText(const std::string& text, const UIFont& font) { return {Typesetter::current().width(text, font), font.lineHeight()}; }

CGSize sizeOfText(const std::string& text, const UIFont& font, double width, size_t maximumNumberOfLines) {
    return TextLayout(NSAttributedString(text, {.font = font}), width, maximumNumberOfLines).size();
}

// Takes the width to grow evenly with the size: at 20 points and 150 wide, a room of 120 gives 20
// * 120 / 150 = 16, or 18 if that is the minimum. The outer `min` keeps a minimum above the font's
// own size from enlarging it.
UIFont fontShrunkToFit(const std::string& text, const UIFont& font, double minimumSize, double width) {
    const double natural = Typesetter::current().width(text, font);
    if (natural <= width + tolerance) return font;
    return font.fontWithSize(std::min(font.pointSize(), std::max(minimumSize, font.pointSize() * width / natural)));
}

}  // namespace dulm

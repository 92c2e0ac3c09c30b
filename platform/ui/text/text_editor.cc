/*
 * Keeps a text with a selection and shows it through a laid-out copy that may differ from it: dots
 * for a secret, blanks for line breaks, coloured links. Selections count in bytes of the real
 * text, so shownIndex and placeCaretNear translate between the two. User changes run through
 * replace, which asks shouldChange first and reports to didChange afterwards; setText and
 * setSelection do neither. The layout is built by geometry when first needed, and whatever it
 * depends on must drop it, through textDidChange or, for the width, boundsDidChange.
 */
#include "platform/ui/text/text_editor.h"

#include "platform/text/unicode.h"
#include "platform/ui/text/edit_menu.h"
#include "platform/ui/text/pasteboard.h"

namespace dulm {

constexpr std::string_view secretDot = "•";
constexpr double caretWidth = 2;

UITextEditor::UITextEditor(bool hasOneLine) : hasOneLine_(hasOneLine) {
    setUserInteractionEnabled(false);
    setClipsToBounds(true);
}

// The text

void UITextEditor::setText(const NSAttributedString& text) {
    text_ = text;
    selection_ = {text_.string().size(), 0};
    textDidChange();
}

void UITextEditor::changeLook(const std::function<void(TextAttributes&)>& change) {
    change(look_);
    text_.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& own) {
        const bool hadStyle = own.paragraphStyle.has_value();
        // Lends the run a paragraph style, so that change may write to one, as a new alignment
        // does. It is taken back afterwards, and the run goes on following look_.
        if (!hadStyle) own.paragraphStyle = look_.paragraphStyle;
        change(own);
        if (!hadStyle) own.paragraphStyle.reset();
    });
    textDidChange();
}

void UITextEditor::setSecure(bool secure) {
    secure_ = secure;
    textDidChange();
}

void UITextEditor::setDetectsLinks(bool detects) {
    detectsLinks_ = detects;
    textDidChange();
}

void UITextEditor::textDidChange() {
    geometry_.reset();
    setNeedsDisplay();
    UIView* owner = superviewOrNull();
    if (!owner) return;
    owner->setNeedsLayout();
    owner->invalidateIntrinsicContentSize();
}

/// And last, the end of the text.
std::vector<size_t> UITextEditor::characterStarts() const {
    std::vector<size_t> starts{0};
    while (starts.back() < text_.string().size()) starts.push_back(composedCharacterAt(text_.string(), starts.back()).end());
    return starts;
}

// For a secret, counts the characters before index and takes the bytes of that many dots. In "aé"
// the characters start at 0 and 1 and the text ends at 3, so index 3 is place 2, and with 3 bytes
// a dot the result is 6.
size_t UITextEditor::shownIndex(size_t index) const {
    if (!secure_) return index;
    const auto starts = characterStarts();
    return size_t(std::lower_bound(starts.begin(), starts.end(), index) - starts.begin()) * secretDot.size();
}

NSAttributedString UITextEditor::shown() const {
    if (secure_) {
        std::string dots;
        for (size_t count = characterStarts().size(); count > 1; --count) dots += secretDot;
        return NSAttributedString(dots, look_);
    }
    NSAttributedString shown = text_;
    // One byte replaces one byte, so places in the shown text still match those in text_, as
    // shownIndex expects.
    for (size_t at = 0; hasOneLine_ && (at = shown.string().find('\n', at)) != std::string::npos;) shown.replaceCharacters({at, 1}, " ");
    if (detectsLinks_) detectLinks(shown);
    shown.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& own) {
        if (!own.font) own.font = look_.font;
        if (!own.foregroundColor) own.foregroundColor = look_.foregroundColor;
        if (!own.paragraphStyle) own.paragraphStyle = look_.paragraphStyle;
        if (!own.link.empty()) own.foregroundColor = tintColor();
    });
    return shown;
}

// The selection

void UITextEditor::setSelection(NSRange range) {
    const auto starts = characterStarts();
    const size_t from = std::min(range.location, starts.back()), to = from + std::min(range.length, starts.back() - from);
    // Start goes back and end goes forward to a character's edge: in "aéb", {2, 1} begins inside
    // the é and becomes {1, 2}. An empty range stays empty.
    const size_t start = *(std::upper_bound(starts.begin(), starts.end(), from) - 1);
    selection_ = {start, to == from ? 0 : *std::lower_bound(starts.begin(), starts.end(), to) - start};
    setNeedsDisplay();
    if (UIView* owner = superviewOrNull()) owner->setNeedsLayout();
}

size_t UITextEditor::besideCaret(bool after) const {
    const auto starts = characterStarts();
    if (after) return selection_.end() == starts.back() ? starts.back() : *std::upper_bound(starts.begin(), starts.end(), selection_.end());
    return selection_.location == 0 ? 0 : *(std::lower_bound(starts.begin(), starts.end(), selection_.location) - 1);
}

void UITextEditor::press(UIEditKey key) {
    if (key == UIEditKey::Delete) return deleteCharacter(true);
    UIMenuController::sharedMenuController().setMenuVisible(false);
    const CGRect caret = caretRect();
    const bool isMirrored = beginsRightToLeft(text_.string());
    constexpr double farAway = 1e6;
    const double lineStart = isMirrored ? farAway : -farAway;
    // One point above or below the caret lies in the neighbouring line; where there is none,
    // indexNearest settles for the first or last line.
    if (key == UIEditKey::Up) return placeCaretNear({caret.x, caret.y - 1});
    if (key == UIEditKey::Down) return placeCaretNear({caret.x, caret.maxY() + 1});
    if (key == UIEditKey::Home) return placeCaretNear({lineStart, caret.center().y});
    if (key == UIEditKey::End) return placeCaretNear({-lineStart, caret.center().y});
    // In a text that begins right to left, the right arrow goes towards the beginning.
    const bool after = (key == UIEditKey::Right) != isMirrored;
    const size_t edge = after ? selection_.end() : selection_.location;
    setSelection({selection_.length ? edge : besideCaret(after), 0});
}

void UITextEditor::placeCaretNear(CGPoint point) {
    const size_t index = geometry().indexNearest(point);
    // Dots have equal lengths, so the division gives the character's number: index 6 in the dots
    // is entry 2 of characterStarts.
    setSelection({secure_ ? characterStarts()[index / secretDot.size()] : index, 0});
}

void UITextEditor::selectWordNear(CGPoint point) {
    constexpr const char* blanks = " \t\n";
    placeCaretNear(point);
    if (secure_) return;  // its blanks are secret too
    const std::string& text = text_.string();
    // With the caret at 5 in "buy red tea", the blank before is at 3 and the next at 7, which
    // selects {4, 3}. With no blank before, npos + 1 is 0; with none behind, the length is huge
    // and setSelection cuts it.
    const size_t start = selection_.location ? text.find_last_of(blanks, selection_.location - 1) + 1 : 0;
    setSelection({start, text.find_first_of(blanks, selection_.location) - start});
}

void UITextEditor::setEditing(bool editing) {
    editing_ = editing;
    setSelection({selection_.end(), 0});
    UIMenuController::sharedMenuController().setMenuVisible(false);
}

// Changes

bool UITextEditor::replace(NSRange range, std::string with) {
    const auto owner = superview();  // stays alive through its callbacks
    UIMenuController::sharedMenuController().setMenuVisible(false);
    // Done before the question, so shouldChange sees exactly what would go in.
    if (hasOneLine_) std::replace(with.begin(), with.end(), '\n', ' ');
    if (shouldChange && !shouldChange(range, with)) return false;
    range.location = std::min(range.location, text_.string().size());  // who was asked may have set another text
    text_.replaceCharacters(range, with);
    selection_ = {range.location + with.size(), 0};
    // The geometry is dropped before didChange runs, so the callback measures the new text.
    textDidChange();
    if (didChange) didChange();
    return true;
}

void UITextEditor::deleteCharacter(bool afterCaret) {
    NSRange range = selection_;
    if (!range.length) {
        // Goes by whole characters: behind "aé", backwards, from 3 to 1, which removes both bytes
        // of the é. At the edge of the text the range is empty and nobody is asked.
        const auto [from, to] = std::minmax({range.location, besideCaret(afterCaret)});
        range = {from, to - from};
    }
    if (range.length) replace(range, "");
}

bool UITextEditor::canPerform(UIEditAction action, bool isEditable) const {
    const bool canCopy = selection_.length && !secure_;
    switch (action) {
        case UIEditAction::Cut:
            return canCopy && isEditable;
        case UIEditAction::Copy:
            return canCopy;
        case UIEditAction::Paste:
            return isEditable && UIPasteboard::generalPasteboard()->string();
        case UIEditAction::SelectAll:
            break;
    }
    return selection_.length < text_.string().size();
}

void UITextEditor::perform(UIEditAction action) {
    const auto pasteboard = UIPasteboard::generalPasteboard();
    // Copies before replace moves the selection; if shouldChange refuses the cut, the copy stays
    // on the pasteboard.
    if (action == UIEditAction::Cut || action == UIEditAction::Copy) pasteboard->setString(std::string(selection_.in(text_.string())));
    if (action == UIEditAction::Cut) replace(selection_, "");
    if (action == UIEditAction::Paste) replace(selection_, pasteboard->string().value_or(""));
    if (action == UIEditAction::SelectAll) setSelection({0, SIZE_MAX});
}

// Where it is

void UITextEditor::boundsDidChange(const CGRect& old) {
    UIView::boundsDidChange(old);
    // Scrolling changes just the origin and keeps the layout, which depends on the width.
    if (old.width != bounds().width) geometry_.reset();
    setNeedsDisplay();
}

void UITextEditor::setMaximumNumberOfLines(size_t lines) {
    maximumNumberOfLines_ = lines;
    textDidChange();
}

const TextGeometry& UITextEditor::geometry() const {
    // The width leaves room for a caret behind the longest line. The reference is good until the
    // next change resets geometry_.
    if (!geometry_)
        geometry_.emplace(shown(), std::max(bounds().width - caretWidth, 0.0), !hasOneLine_ && bounds().width > caretWidth,
                          maximumNumberOfLines_);
    return *geometry_;
}

CGSize UITextEditor::sizeThatFits(CGSize size) const {
    const CGSize text =
        size.width == bounds().width
            ? geometry().size()
            : TextGeometry(shown(), size.width - caretWidth, !hasOneLine_ && size.width > caretWidth, maximumNumberOfLines_).size();
    return {std::ceil(text.width) + caretWidth, std::ceil(std::max(text.height, look_.font->lineHeight()))};
}

CGRect UITextEditor::caretRect() const {
    const double height = look_.font->lineHeight();
    // TextGeometry::caretRect needs a text, so a single letter is laid out to learn where the
    // alignment puts the start.
    if (text_.empty()) return {TextGeometry(NSAttributedString("I", look_), bounds().width).caretRect(0).x, 0, caretWidth, height};
    const CGRect caret = geometry().caretRect(shownIndex(selection_.end()));
    // Blanks at the end of a wrapped line may hang over the edge, where the caret would be out of
    // sight; a single line is scrolled instead.
    const double x = hasOneLine_ ? caret.x : std::min(caret.x, bounds().width - caretWidth);
    return {x, caret.y, caretWidth, std::max(caret.height, height)};
}

CGRect UITextEditor::selectionRect() const {
    CGRect all = caretRect();
    const size_t from = shownIndex(selection_.location);
    for (auto& rect : geometry().rectsOfRange({from, shownIndex(selection_.end()) - from})) all = all.unionWith(rect);
    return all;
}

void UITextEditor::drawRect(CGContext& context, const CGRect&) {
    const size_t from = shownIndex(selection_.location);
    for (auto& rect : geometry().rectsOfRange({from, shownIndex(selection_.end()) - from}))
        context.fill(rect, tintColor().colorWithAlphaComponent(0.25));
    for (auto& line : geometry().lines())
        if (line.top < bounds().maxY() && line.top + line.height > bounds().y) context.drawText(line.text, geometry().rectOfLine(line), 1);
    if (editing_ && !selection_.length) context.fill(caretRect(), tintColor());
}

}  // namespace dulm

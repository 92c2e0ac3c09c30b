/*
 * Draws text with a stable and an unstable colour and animates from one string to the next by
 * moving cover views over the lines. A new string waits in next_ until no animation is running,
 * then is compared with the one on show. If more than one old character goes, covers fade in over
 * the old tail first; the new text is then laid out under covers that shrink away. The end of each
 * animation calls showNextChange again.
 */
#include "voice/screens/streaming_text_view.h"

#include "foundation/categories/device_metrics.h"

namespace dulm {

constexpr double fadeSecondsOfLine = 0.1, alphaOfWipedCover = 0.6;
static double wipedPointsASecond() { return DeviceIsTablet() ? 900 : 700; }

// True for a UTF-8 continuation byte, whose top bits are 10; a character starts at a byte for
// which this is false.
static bool isInsideCharacter(const std::string& text, size_t index) { return index < text.size() && (text[index] & 0xC0) == 0x80; }

PNTStreamingTextView::PNTStreamingTextView(const CGRect& frame) : UIView(frame) {
    setContentMode(UIViewContentModeRedraw);
    setIsAccessibilityElement(true);
}

void PNTStreamingTextView::setStablePrefix(const std::string& prefix, const std::string& unstableSuffix, bool shouldAnimate) {
    textFrame_->font = font;
    textFrame_->setText(prefix + unstableSuffix);
    textFrame_->setFontColor(stableColor, {0, prefix.size()});
    // Ranges are a start and a length in bytes: "hello " and "world" give {0, 6} and {6, 5}.
    textFrame_->setFontColor(unstableColor, {prefix.size(), unstableSuffix.size()});
    // There is one slot, so a newer string replaces one that is still waiting.
    next_ = {prefix + unstableSuffix, shouldAnimate};
    showNextChange();
}

void PNTStreamingTextView::showNextChange() {
    if (isAnimating() || !next_) return;
    const Change change = *std::exchange(next_, std::nullopt);
    if (change.text == currentString_) return;
    previousString_ = text();
    currentString_ = change.text;
    removeAllOldCoverViews();
    // The wipe uncovers from left to right, so right-to-left text is laid out at once.
    if (!change.animated || isRightToLeft) return layoutText();

    const size_t index = commonPrefixIndex();
    size_t charactersGone = 0;
    for (size_t at = index; at < previousString_.size(); ++at) charactersGone += !isInsideCharacter(previousString_, at);
    // From "cat" to "car" one character goes, so only the forward wipe runs. From "cat" to "cow"
    // two go, and the old tail is covered first.
    charactersGone > 1 ? animateBackwardTo(index) : animateForward();
}

// The first differing byte may lie inside a character, so the index moves back to where that
// character starts. For "é" (C3 A9) and "è" (C3 A8) the bytes differ at 1, and the result is 0.
size_t PNTStreamingTextView::commonPrefixIndex() const {
    const std::string& now = *currentString_;
    auto index = size_t(std::mismatch(now.begin(), now.end(), previousString_.begin(), previousString_.end()).first - now.begin());
    while (index > 0 && (isInsideCharacter(now, index) || isInsideCharacter(previousString_, index))) --index;
    return index;
}

void PNTStreamingTextView::layoutText() {
    textFrame_->layoutTextInBounds(bounds());
    setNeedsDisplay();
}

void PNTStreamingTextView::drawRect(CGContext& context, const CGRect& rect) {
    context.fill(rect, UIColor::whiteColor());
    if (currentString_) textFrame_->drawRectInCurrentBounds(context);
}

// The wipe

void PNTStreamingTextView::animateBackwardTo(size_t index) {
    phase_ = Phase::Backward;  // over the old text, which is still laid out
    addCoverViews(textFrame_->textPositionOfFrameWithGlyphAtIndex(index)) ? animateTextWipe() : animateForward();
}

void PNTStreamingTextView::animateForward() {
    phase_ = Phase::Forward;
    removeAllOldCoverViews();
    // The new layout has to come before the covers, which take their places from its lines.
    layoutText();
    if (!addCoverViews(textFrame_->textPositionOfFrameWithGlyphAtIndex(commonPrefixIndex()))) return animationFinished();
    mainQueue()->async(weakly(this, [this] { animateTextWipe(); }));  // once the text is drawn under the covers
}

void PNTStreamingTextView::animationFinished() {
    removeAllOldCoverViews();
    phase_ = Phase::AtRest;
    showNextChange();
}

bool PNTStreamingTextView::addCoverViews(const PNTTextPosition& from) {
    const auto origins = textFrame_->getLineOrigins();
    const auto lines = textFrame_->linesLayouts();
    const bool isBackward = phase_ == Phase::Backward;
    for (auto line = size_t(from.lineNumber); line < lines.size(); ++line) {
        const double offset = line == size_t(from.lineNumber) ? from.horizontalOffset : 0;
        const CGRect place(origins[line].x + offset, origins[line].y - lines[line].ascent, lines[line].lineWidth - offset,
                           lines[line].lineHeight());
        const auto cover = make<UIView>(place);
        cover->setBackgroundColor(coverViewColor());
        cover->tag = int64_t(line);
        cover->setAlpha(isBackward ? 0 : 1);
        // Putting each backward cover at the front of the list reverses the order, so the old text
        // is covered from the last line up, while the new text is uncovered from the top down.
        insertSubview(cover, isBackward ? 0 : subviews().size());
    }
    return !subviews().empty();
}

void PNTStreamingTextView::animateTextWipe() {
    const bool isBackward = phase_ == Phase::Backward;
    const auto covers = subviews();
    double delay = 0;
    for (const auto& cover : covers) {
        const CGRect place = cover->frame();
        // The forward wipe keeps a steady speed: a cover 350 points wide takes 0.5 s at 700 points
        // a second.
        const double duration = isBackward ? fadeSecondsOfLine : place.width / wipedPointsASecond();
        const auto change = [&] {
            cover->setAlpha(isBackward ? 1 : alphaOfWipedCover);
            if (!isBackward) cover->setFrame({place.x + place.width, place.y, 0, place.height});
        };
        UIView::Completion completion;
        // Only the last cover carries the completion, because the growing delay makes the covers
        // run one after another and it ends last.
        if (cover == covers.back()) completion = weakly(this, [=, this](bool) { isBackward ? animateForward() : animationFinished(); });
        animateWithDuration(duration, delay, UIViewAnimationOptionAllowUserInteraction, change, completion);
        delay += duration;
    }
}

// Removes every subview, and animateTextWipe treats every subview as a cover, so this view must
// not be given children of another kind.
void PNTStreamingTextView::removeAllOldCoverViews() {
    while (!subviews().empty()) subviews().back()->removeFromSuperview();
}

}  // namespace dulm

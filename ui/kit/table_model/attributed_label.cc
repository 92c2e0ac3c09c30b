/*
 * Draws a label with its links and follows a finger on them. The links added by range are merged
 * into a copy of the text, and drawing and hit-testing both use that copy, so they agree on where
 * a link lies. A touch remembers its link and starts a timer: lifting the finger in time selects
 * the link, while holding on may bring up the copy menu. `letGo` ends a touch in each case.
 */
#include "ui/kit/table_model/attributed_label.h"

#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/text/edit_menu.h"
#include "platform/ui/text/pasteboard.h"

namespace dulm {

constexpr Duration linkPressDuration = 500ms;

// UIKit labels ignore touches unless this is turned on.
AttributedLabel::AttributedLabel(const CGRect& frame) : UILabel(frame) { UIView::setUserInteractionEnabled(true); }

void AttributedLabel::setText(const std::string& text) {
    // The ranges count bytes of the old text and would mark the wrong places in the new one.
    removeAllExplicitLinks();
    UILabel::setText(text);
}

void AttributedLabel::setAttributedText(const NSAttributedString& text) {
    removeAllExplicitLinks();
    UILabel::setAttributedText(text);
}

void AttributedLabel::addLink(const std::string& url, NSRange range) {
    if (range.found()) links_.push_back({url, range});
    setNeedsDisplay();
}

void AttributedLabel::removeAllExplicitLinks() {
    links_.clear();
    // The link under the finger may be one of those just removed, so the touch and its timer end
    // too.
    letGo();
    setNeedsDisplay();
}

void AttributedLabel::setLinkColor(const UIColor& color) {
    linkColor_ = color;
    setNeedsDisplay();
}

NSAttributedString AttributedLabel::textWithLinks() const {
    NSAttributedString text = attributedText();
    for (auto& link : links_) text.changeAttributes(link.range, [&](TextAttributes& look) { look.link = link.url; });
    // Covers the whole text, so links from the attributed text are colored too. The link color is
    // set second and therefore wins over the highlight color.
    text.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& look) {
        if (isHighlighted() && highlightedTextColor()) look.foregroundColor = highlightedTextColor();
        if (!look.link.empty()) look.foregroundColor = linkColor_;
    });
    return text;
}

void AttributedLabel::drawTextInRect(CGContext& context, const CGRect& rect) {
    // Filled before the text is drawn, so that the gray lies behind the letters.
    if (touched_)
        for (auto& part : rectsOfRange(touched_->range)) context.fill(part, UIColor::colorWithWhite(0.5, 0.3));
    context.drawText(textWithLinks(), rect, numberOfLines());
}

// The finger

void AttributedLabel::touchesBegan(const UITouches& touches, const UIEvent&) {
    letGo();
    touched_ = geometry().linkNear(touches.front()->locationInView(this));
    if (touched_) longPress_ = mainQueue()->after(linkPressDuration, weakly(this, [this] { offerActions(); }));
    setNeedsDisplay();
}

void AttributedLabel::touchesMoved(const UITouches& touches, const UIEvent&) {
    // Leaving the link gives it up for the rest of the touch: sliding back, or on to another link,
    // selects nothing.
    if (geometry().linkNear(touches.front()->locationInView(this)) != touched_) letGo();
}

void AttributedLabel::touchesEnded(const UITouches&, const UIEvent&) {
    // The touch is over before the delegate hears of it, so the delegate may change the text.
    // After `offerActions` has let go there is no link left, and lifting the finger selects
    // nothing.
    const auto link = letGo();
    const auto told = delegate.lock();
    if (link && told) told->attributedLabelDidSelectLink(*this, link->url);
}

/// A tap on a link is the label's, not that of a view around it.
bool AttributedLabel::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    // Other recognizers, such as a pan, may still begin.
    return !dynamic_cast<UITapGestureRecognizer*>(&recognizer);
}

std::optional<TextGeometry::Link> AttributedLabel::letGo() {
    if (const auto timer = std::exchange(longPress_, nullptr)) timer->invalidate();
    if (touched_) setNeedsDisplay();
    return std::exchange(touched_, std::nullopt);
}

void AttributedLabel::offerActions() {
    // `touched_` is set here, because `letGo` stops the timer whenever it clears the link. The
    // address is copied, as `letGo` is called below, before it is used.
    const std::string url = touched_->url;
    const auto parts = rectsOfRange(touched_->range);
    if (parts.empty()) return;
    if (!orStandardAnswers<AttributedLabelDelegate>(delegate.lock())->attributedLabelShouldPresentActionSheet(*this, url)) return;
    letGo();
    // Must come before `becomeFirstResponder`, as `canBecomeFirstResponder` refuses while this is
    // empty.
    offered_ = url;
    if (!becomeFirstResponder()) return;
    UIMenuController::sharedMenuController().setTargetRect(parts.front(), strong(this));
    UIMenuController::sharedMenuController().setMenuVisible(true, true);
}

void AttributedLabel::copy(NSObject*) { UIPasteboard::generalPasteboard()->setString(offered_); }

CGSize sizeOfAttributedString(const NSAttributedString& text, double width, size_t numberOfLines) {
    // Rounds up so that the text still fits: 100.2 by 33.4 becomes 101 by 34.
    const CGSize size = TextLayout(text, width, numberOfLines).size();
    return {std::ceil(size.width), std::ceil(size.height)};
}

}  // namespace dulm

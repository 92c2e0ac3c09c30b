/*
 * Shows a text with links and takes its height from that text. Both measuring and layout go
 * through `frameOfText`, so the size the view asks for matches what it lays out. A tapped link
 * goes to the handler.
 */
#include "app/screens/settings/consent_footer_view.h"

#include "foundation/drawing/text_size.h"

namespace dulm {

constexpr double roomInsideText = 25, roomBelowText = 25;
constexpr size_t mostLinesOfConsent = 50;

JEUConsentFooterView::JEUConsentFooterView(const NSAttributedString& text, LinkHandler linkHandler, double width, double horizontalPadding,
                                           double topPadding)
    : UIView(CGRect(0, 0, width, 100)),
      linkHandler_(std::move(linkHandler)),
      horizontalPadding_(horizontalPadding),
      topPadding_(topPadding) {
    textView_->setAttributedText(text);
    textView_->setEditable(false);
    textView_->setDataDetectorTypes(UIDataDetectorTypeLink);
    textView_->setBackgroundColor(UIColor::clearColor());
}

void JEUConsentFooterView::didMake() {
    UIView::didMake();
    textView_->setDelegate(weak(this));
    addSubview(textView_);
    sizeToFit();
}

CGRect JEUConsentFooterView::frameOfText(double width) const {
    // Never below zero: a width of 20 with a padding of 16 would otherwise leave -12.
    const double room = std::max(width - 2 * horizontalPadding_, 0.0);
    const double height = jeu_sizeWithFont(textView_->text(), UIFont::systemFontOfSize(15), room, mostLinesOfConsent).height;
    return {horizontalPadding_, topPadding_, room, height + roomInsideText};
}

// With a top padding of 10 and a text 100 high, the text view ends at 10 + 100 + 25 = 135 and the
// whole is 160 high.
CGSize JEUConsentFooterView::sizeThatFits(CGSize size) const { return {size.width, frameOfText(size.width).maxY() + roomBelowText}; }

void JEUConsentFooterView::layoutSubviews() {
    UIView::layoutSubviews();
    textView_->setFrame(frameOfText(bounds().width));
    // A new width may need another height. `sizeThatFits` keeps the width, so this settles.
    sizeToFit();
}

bool JEUConsentFooterView::textViewShouldInteractWithURL(UITextView&, const std::string& url, NSRange) {
    if (linkHandler_) linkHandler_(url);
    // Keeps the text view from opening the link itself, even when there is no handler.
    return false;
}

}  // namespace dulm

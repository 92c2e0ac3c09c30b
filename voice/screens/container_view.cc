/*
 * Lays out the ground of a voice search screen: the words near the top, two flat icon buttons in
 * the lower corners. The constructor makes the buttons, while setStreamingTextView can exchange
 * the words later and then asks for a new layout. The two measures for the words are plain fields,
 * so a change to one shows when layoutSubviews next runs.
 */
#include "voice/screens/container_view.h"

#include "voice/screens/resources.h"

namespace dulm {

constexpr double cornerSize = 74;

std::shared_ptr<BWLButton> PNTVoiceSearchContainerView::createFlatButtonWithImageName(const std::string& name) {
    auto button = BWLButton::floatingButton(BWLColorGroup::greyColors());
    button->shouldRaiseOnTouch = false;
    for (const unsigned state : {UIControlStateNormal, UIControlStateHighlighted, UIControlStateSelected}) button->setElevation(0, state);
    const auto icon = UIImage::imageNamed(name);
    // As a template the picture gives its shape and takes the grey of the tint below. If it isn't
    // found, the button is still made, without a picture.
    if (icon) button->setImage(icon->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate), UIControlStateNormal);
    button->setTintColor(UIColor::colorWithWhite(0.7));
    button->exclusiveTouch = true;
    button->inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    button->inkView()->setClipsRippleToBounds(true);
    button->inkView()->inkLayer().customInkCenter.reset();
    return button;
}

PNTVoiceSearchContainerView::PNTVoiceSearchContainerView(const CGRect& frame)
    : UIView(frame),
      closeButton(createFlatButtonWithImageName("pnt-close-icon")),
      languageButton(createFlatButtonWithImageName("pnt-language-icon")),
      streamingTextViewTopPadding(PhoneScreenIs667() ? 30 : 34) {
    closeButton->setAccessibilityIdentifier("pirnade_cancel_button");
    closeButton->setAccessibilityLabel(voiceSearchText("ACCESSIBILITY_CANCEL_BUTTON", "Cancel"));
    languageButton->setAccessibilityIdentifier("pirnade_language_button");
    languageButton->setAccessibilityLabel(voiceSearchText("ACCESSIBILITY_LANGUAGE_PICKER_BUTTON", "Select language"));
    addSubview(closeButton);
    addSubview(languageButton);
    setBackgroundColor(UIColor::whiteColor());
}

void PNTVoiceSearchContainerView::setStreamingTextView(std::shared_ptr<PNTStreamingTextView> view) {
    if (view == streamingTextView_) return;
    if (streamingTextView_) streamingTextView_->removeFromSuperview();
    streamingTextView_ = std::move(view);
    // Index 0 puts the words behind the buttons, which stay on top where they overlap.
    if (streamingTextView_) insertSubview(streamingTextView_, 0);
    setNeedsLayout();
}

void PNTVoiceSearchContainerView::layoutSubviews() {
    UIView::layoutSubviews();
    const CGSize size = bounds().size();
    const double margin = PhoneScreenIs667() ? 32 : 36;
    if (streamingTextView_) {
        // A width of 375 with margins of 32 leaves 311. The height is 0 until the owner sets
        // streamingTextViewMaxHeight.
        streamingTextView_->setFrame({margin, streamingTextViewTopPadding, size.width - 2 * margin, streamingTextViewMaxHeight});
        if (!streamingTextView_->text().empty()) streamingTextView_->layoutText();
    }
    const CGSize close = closeButton->sizeThatFits(size), language = languageButton->sizeThatFits(size);
    const CGSize largest{std::max(close.width, language.width), std::max(close.height, language.height)};
    // The larger width and height count for both buttons, so that their tops line up. With 48 by
    // 48 as the larger, the inset is (74 - 48) / 2 = 13 and y is the view's height less 61.
    const double inset = (cornerSize - largest.width) / 2, y = size.height - (cornerSize - largest.height) / 2 - largest.height;
    double left = inset, right = size.width - inset - largest.width;
    if (PNTIsRightToLeftLayout()) std::swap(left, right);
    languageButton->setFrame({left, y, language.width, language.height});
    closeButton->setFrame({right, y, close.width, close.height});
}

}  // namespace dulm

/*
 * Lays out one wrapping label inside a view whose height follows from its width. frameOfLabel is
 * the one place where the text is measured, and both sizeThatFits and layoutSubviews go by it, so
 * the label and the view around it agree. Copying hangs on the long press recognizer: while there
 * is one, the view can become first responder and offers Copy in the edit menu.
 */
#include "app/screens/settings/label_view.h"

#include "foundation/drawing/text_size.h"
#include "platform/ui/text/edit_menu.h"
#include "platform/ui/text/pasteboard.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double roomBelow = 15;

JEUSettingsLabelView::JEUSettingsLabelView(const std::string& text, double width, double horizontalPadding, double topPadding,
                                           NSTextAlignment alignment)
    : UIView(CGRect(0, 0, width, 100)), horizontalPadding_(horizontalPadding), topPadding_(topPadding) {
    textLabel_->setFont(JEUFontProvider::searchFontOfSize(15));
    textLabel_->setText(text);
    textLabel_->setNumberOfLines(40);
    textLabel_->setLineBreakMode(NSLineBreakByWordWrapping);
    // Natural alignment becomes right in a layout that runs from right to left; an alignment that
    // the caller chose stays as it is.
    const bool beginsRight = alignment == NSTextAlignmentNatural && FUEIsRTLLayout();
    textLabel_->setTextAlignment(beginsRight ? NSTextAlignmentRight : alignment);
    textLabel_->setBackgroundColor(UIColor::clearColor());
    textLabel_->setTextColor(jeu_settingsLabelColor());
    textLabel_->setShadowColor(UIColor::whiteColor());
    textLabel_->setShadowOffset({0, 1});
}

void JEUSettingsLabelView::didMake() {
    UIView::didMake();
    addSubview(textLabel_);
    sizeToFit();
}

CGRect JEUSettingsLabelView::frameOfLabel(double width) const {
    // A width of 320 with a padding of 8 leaves 304. A width of 10 would leave -6, so it is held
    // at 0.
    const double room = std::max(width - 2 * horizontalPadding_, 0.0);
    return {horizontalPadding_, topPadding_, room,
            jeu_sizeWithFont(textLabel_->text(), textLabel_->font(), room, textLabel_->numberOfLines()).height};
}

CGSize JEUSettingsLabelView::sizeThatFits(CGSize size) const { return {size.width, frameOfLabel(size.width).maxY() + roomBelow}; }

// Setting the size from within layout settles, because sizeThatFits keeps the width and the height
// depends on nothing else that changes here.
void JEUSettingsLabelView::layoutSubviews() {
    UIView::layoutSubviews();
    textLabel_->setFrame(frameOfLabel(bounds().width));
    sizeToFit();
}

// Copying

void JEUSettingsLabelView::setCopyingEnabled(bool enabled) {
    // Enabling twice would otherwise add a second recognizer and lose hold of the first, which
    // could then no longer be removed.
    if (enabled == isCopyingEnabled()) return;
    if (enabled) {
        longPressGestureRecognizer_ = make<UILongPressGestureRecognizer>();
        longPressGestureRecognizer_->addTarget({this, &JEUSettingsLabelView::onLongTap});
        addGestureRecognizer(longPressGestureRecognizer_);
    } else {
        removeGestureRecognizer(longPressGestureRecognizer_);
        longPressGestureRecognizer_ = nullptr;
    }
}

void JEUSettingsLabelView::onLongTap(UIGestureRecognizer& recognizer) {
    // A long press also reports its movement and its end; the menu is to open once.
    if (recognizer.state() != UIGestureRecognizerStateBegan) return;
    // Comes before the menu, which asks the first responder what it can do.
    becomeFirstResponder();
    UIMenuController::sharedMenuController().setTargetRect(bounds(), strong(this));
    UIMenuController::sharedMenuController().setMenuVisible(true, true);
}

void JEUSettingsLabelView::copy(NSObject*) { UIPasteboard::generalPasteboard()->setString(textLabel_->text()); }

}  // namespace dulm

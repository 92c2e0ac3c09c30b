/*
 * Builds the strip of a snackbar and works out its size, its constraints and the place of its
 * arrow. width and height only say what the strip should have in its superview; whoever places it
 * sets the frame and then calls updateArrowLocation. A new label, a new button or a new superview
 * asks for updateConstraints, which rebuilds the whole set of constraints.
 */
#include "ui/framework/messages/snackbar_view.h"

#include "foundation/drawing/text_size.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

constexpr double snackbarMargin = 24, snackbarLineHeight = 22, snackbarOneLineHeight = 48, snackbarTwoLinesHeight = 80;

static UIFont snackbarFont() { return JEUFontProvider::searchFontOfSize(14); }

JEUSnackbarView::JEUSnackbarView(std::string text, const std::string& dismissText) : message(std::move(text)) {
    UIView::setBackgroundColor(jeu_toastBackgroundColor());
    layer()->setCornerRadius(DeviceIsTablet() ? 2 : 0);

    setMessageLabel(make<UILabel>());
    messageLabel_->setNumberOfLines(2);
    const NSParagraphStyle lines{
        .lineBreakMode = NSLineBreakByTruncatingTail, .minimumLineHeight = snackbarLineHeight, .maximumLineHeight = snackbarLineHeight};
    messageLabel_->setAttributedText(NSAttributedString(
        message, {.font = snackbarFont(), .foregroundColor = BWLColorGroup::greyColors()->lightestColor(), .paragraphStyle = lines}));

    setDismissButton(BWLButton::flatButton());
    dismissButton_->setUnderlyingColor(jeu_toastBackgroundColor());
    dismissButton_->titleLabel()->setAdjustsFontSizeToFitWidth(true);
    dismissButton_->titleLabel()->setFont(JEUFontProvider::boldSearchFontOfSize(14));
    dismissButton_->setTitle(dismissText, UIControlStateNormal);

    // Tinted like the strip, so that the two look like one shape.
    if (const auto arrow = searchImage("arrow-tip.png")) arrowView->setImage(imageWithColor(*arrow, backgroundColor()));
    arrowView->sizeToFit();
    arrowView->setHidden(true);
    addConstrainedSubviews(*this, {arrowView});
    // Keeps the arrow's middle at a distance from the strip's left edge, which updateArrowLocation
    // sets.
    arrowPositionConstraint_ =
        make<NSLayoutConstraint>(arrowView.get(), NSLayoutAttributeCenterX, NSLayoutRelationEqual, this, NSLayoutAttributeLeft);
}

void JEUSnackbarView::replace(UIView* old, const std::shared_ptr<UIView>& with) {
    if (old == with.get()) return;
    if (old) old->removeFromSuperview();
    addConstrainedSubviews(*this, {with});
    setNeedsUpdateConstraints();
}

void JEUSnackbarView::setMessageLabel(std::shared_ptr<UILabel> label) {
    // The member must still own the old label while replace takes it out, so it changes only
    // afterwards.
    replace(messageLabel_.get(), label);
    messageLabel_ = std::move(label);
}

void JEUSnackbarView::setDismissButton(std::shared_ptr<BWLButton> button) {
    replace(dismissButton_.get(), button);
    dismissButton_ = std::move(button);
}

double JEUSnackbarView::width() const {
    if (DeviceIsTablet()) return 568;
    return superviewOrNull() ? frameWidth(*superviewOrNull()) : 0;
}

double JEUSnackbarView::height() const {
    if (message.empty() || !superviewOrNull()) return 0;
    // What the button, the margin and 6 more leave for the text. In a strip 375 wide with a button
    // of 64 that is 375 - 64 - 24 - 6 = 281; a message that needs a second line there makes the
    // strip 80 high instead of 48.
    const double forText = width() - dismissButton_->sizeThatFits(frameSize(*dismissButton_)).width - snackbarMargin - 6;
    return jeu_numberOfLinesWithFont(message, snackbarFont(), forText) < 2 ? snackbarOneLineHeight : snackbarTwoLinesHeight;
}

void JEUSnackbarView::didMoveToSuperview() {
    // Also reached on removal, when there is nothing to size for.
    if (!superviewOrNull()) return;
    // updateConstraints takes the button's width from its frame, so the button is sized first.
    dismissButton_->sizeToFit();
    setNeedsUpdateConstraints();
}

void JEUSnackbarView::updateConstraints() {
    // Taken off the button's margins, so that its content and not its edge keeps the distance:
    // with insets of 8 the button starts 16 after the label and its content 24. The button is 12
    // lower than the strip, 36 in one of 48, but at height 0 nothing is taken off, which would
    // make it negative.
    const UIEdgeInsets insets = dismissButton_->contentEdgeInsets();
    // This removes the arrow's position constraint too, hence its return at the end.
    removeConstraints(constraints());
    addEquations(*this,
                 {"label.baseline = super.top + labelBaseline", "label.left = super.left + textMargin", "button.centerY = super.centerY",
                  "button.height = super.height - buttonVerticalInset", "button.left = label.right + leftButtonMargin",
                  "button.right = super.right - rightButtonMargin", "button.width = buttonWidth", "arrow.top = super.bottom"},
                 {{"label", messageLabel_}, {"button", dismissButton_}, {"arrow", arrowView}},
                 {{"labelBaseline", height() == snackbarOneLineHeight ? 28 : 54},
                  {"textMargin", snackbarMargin},
                  {"leftButtonMargin", snackbarMargin - insets.left},
                  {"rightButtonMargin", snackbarMargin - insets.right},
                  {"buttonVerticalInset", height() > 0 ? 12 : 0},
                  {"buttonWidth", frameWidth(*dismissButton_)}});
    addConstraint(arrowPositionConstraint_);
}

void JEUSnackbarView::setReferenceView(std::weak_ptr<UIView> view) {
    referenceView_ = std::move(view);
    updateArrowLocation();
}

std::optional<double> JEUSnackbarView::arrowPosition() const {
    const auto reference = referenceView();
    // The reference view must lie somewhere inside the strip's superview, or there is no arrow.
    if (!reference || !superviewOrNull() || !reference->isDescendantOfView(superviewOrNull())) return std::nullopt;
    const double x = convertPointFromView(reference->bounds().center(), reference.get()).x - bounds().x;
    const double halfArrow = JEURoundToPixel(arrowView->sizeThatFits({}).width / 2);
    // The whole arrow has to fit on the strip: if it is 20 wide and the strip 375, x may run from
    // 10 to 365.
    return x >= halfArrow && x <= bounds().width - halfArrow ? std::optional(x) : std::nullopt;
}

void JEUSnackbarView::updateArrowLocation() {
    const auto x = arrowPosition();
    arrowView->setHidden(!x);
    if (x) arrowPositionConstraint_->setConstant(*x);
}

}  // namespace dulm

/*
 * Shows a button through three subviews, for background, picture and title, filled with what the
 * current state has. The setters store a value for one state and call stateDidChange, which hands
 * the current values to the subviews and asks for a new size and layout. layoutSubviews then puts
 * picture and title in one row, picture first. The two rect methods each work out that row for
 * themselves and leave room for the other part, so a change in one needs its match in the other.
 */
#include "platform/ui/button.h"

namespace dulm {

UIButton::UIButton(const CGRect& frame, std::shared_ptr<CALayer> layer)
    : UIControl(frame, std::move(layer)),
      backgroundView_(make<UIImageView>()),
      imageView_(make<UIImageView>()),
      titleLabel_(make<UILabel>()) {
    titleLabel_->setLineBreakMode(NSLineBreakByTruncatingMiddle);
    // The button speaks for its label, so that the two aren't met as separate elements.
    titleLabel_->setIsAccessibilityElement(false);
    setIsAccessibilityElement(true);
    // Later subviews lie above earlier ones, so the background has to be added first.
    addSubview(backgroundView_);
    addSubview(imageView_);
    addSubview(titleLabel_);
}

void UIButton::setTitle(std::optional<std::string> title, unsigned state) {
    titles_.set(std::move(title), state);
    stateDidChange();
}

void UIButton::setAttributedTitle(std::optional<NSAttributedString> title, unsigned state) {
    attributedTitles_.set(std::move(title), state);
    stateDidChange();
}

void UIButton::setTitleColor(std::optional<UIColor> color, unsigned state) {
    titleColors_.set(std::move(color), state);
    stateDidChange();
}

void UIButton::setImage(std::shared_ptr<UIImage> image, unsigned state) {
    // Null becomes nullopt so that the entry is erased and the normal state's picture shows again;
    // a stored null would be found first and hide it.
    images_.set(image ? std::optional(std::move(image)) : std::nullopt, state);
    stateDidChange();
}

void UIButton::setBackgroundImage(std::shared_ptr<UIImage> image, unsigned state) {
    backgroundImages_.set(image ? std::optional(std::move(image)) : std::nullopt, state);
    stateDidChange();
}

void UIButton::setContentEdgeInsets(const UIEdgeInsets& insets) {
    contentInsets_ = insets;
    // These insets count in sizeThatFits, so the intrinsic size changes with them. Those of title
    // and picture don't, and need only a new layout.
    invalidateIntrinsicContentSize();
    setNeedsLayout();
}

void UIButton::setTitleEdgeInsets(const UIEdgeInsets& insets) {
    titleInsets_ = insets;
    setNeedsLayout();
}

void UIButton::setImageEdgeInsets(const UIEdgeInsets& insets) {
    imageInsets_ = insets;
    setNeedsLayout();
}

/// Title and pictures are those of the state that the button is in now.
void UIButton::stateDidChange() {
    titleLabel_->setTextColor(currentTitleColor());
    // An attributed title wins over a plain one, even when it is only the normal state's and the
    // plain one belongs to the current state.
    if (const auto title = currentAttributedTitle())
        titleLabel_->setAttributedText(*title);
    else
        titleLabel_->setText(currentTitle().value_or(""));
    imageView_->setImage(currentImage());
    backgroundView_->setImage(currentBackgroundImage());
    // The stored values are searched directly, because forState would fall back on the normal
    // state's picture and hide that this state has none.
    const bool dims = (adjustsImageWhenHighlighted && isHighlighted() && !images_.values.contains(UIControlStateHighlighted)) ||
                      (adjustsImageWhenDisabled && !isEnabled() && !images_.values.contains(UIControlStateDisabled));
    imageView_->setAlpha(dims ? 0.5 : 1);
    invalidateIntrinsicContentSize();
    setNeedsLayout();
}

CGSize UIButton::titleSize(double width) const { return titleLabel_->sizeThatFits({width, 0}); }

/// A part of the content, beside what stands before and after it in the same row.
CGRect UIButton::place(CGSize size, const CGRect& within, const UIEdgeInsets& insets, double before, double after) const {
    // Centred, the row is centred as a whole. In a width of 100 from x 0, a picture of 20 and a
    // title of 40 make a row of 60: the picture gets x 20, and the title, with 20 before it, x 40.
    // A left inset of 10 would move its part by 5.
    const double row = before + size.width + after;
    double x = within.x + before + (within.width - row) / 2 + (insets.left - insets.right) / 2;
    if (contentHorizontalAlignment() == UIControlContentHorizontalAlignmentLeft) x = within.x + before + insets.left;
    if (contentHorizontalAlignment() == UIControlContentHorizontalAlignmentRight) x = within.maxX() - after - size.width - insets.right;
    if (contentHorizontalAlignment() == UIControlContentHorizontalAlignmentFill) {
        x = within.x + before + insets.left;
        // Fill gives up the part's own width for all that is left; insets wider than the space
        // give 0, not a negative width.
        size.width = std::max(within.width - before - after - insets.left - insets.right, 0.0);
    }
    double y = within.y + (within.height - size.height) / 2 + (insets.top - insets.bottom) / 2;
    if (contentVerticalAlignment() == UIControlContentVerticalAlignmentTop) y = within.y + insets.top;
    if (contentVerticalAlignment() == UIControlContentVerticalAlignmentBottom) y = within.maxY() - size.height - insets.bottom;
    if (contentVerticalAlignment() == UIControlContentVerticalAlignmentFill) {
        y = within.y + insets.top;
        size.height = std::max(within.height - insets.top - insets.bottom, 0.0);
    }
    return {x, y, size.width, size.height};
}

CGRect UIButton::imageRectForContentRect(const CGRect& content) const {
    if (!currentImage()) return {content.origin(), {}};
    CGSize size = currentImage()->size();
    size = {std::min(size.width, std::max(content.width, 0.0)), std::min(size.height, std::max(content.height, 0.0))};
    // The picture takes its width first and the title has the rest. The outer min holds the title
    // to that rest, whatever the label answers.
    const double title = std::min(titleSize(content.width - size.width).width, std::max(content.width - size.width, 0.0));
    return place(size, content, imageInsets_, 0, title);
}

CGRect UIButton::titleRectForContentRect(const CGRect& content) const {
    const double image = currentImage() ? std::min(currentImage()->size().width, std::max(content.width, 0.0)) : 0;
    // With a content width of 100, a picture of 30 and insets of 5 on both sides, a long title
    // gets 60. Centred, the row is 90 and the title runs from 35 to 95, which keeps both insets.
    const double room = std::max(content.width - image - titleInsets_.left - titleInsets_.right, 0.0);
    CGSize size = titleSize(room);
    size = {std::min(size.width, room), std::min(size.height, std::max(content.height, 0.0))};
    return place(size, content, titleInsets_, image, 0);
}

void UIButton::layoutSubviews() {
    const CGRect content = contentRectForBounds(bounds());
    backgroundView_->setFrame(backgroundRectForBounds(bounds()));
    // Its owner may have given these two to constraints.
    if (imageView_->translatesAutoresizingMaskIntoConstraints()) imageView_->setFrame(imageRectForContentRect(content));
    if (titleLabel_->translatesAutoresizingMaskIntoConstraints()) titleLabel_->setFrame(titleRectForContentRect(content));
}

CGSize UIButton::sizeThatFits(CGSize) const {
    // The size offered is ignored. A picture of 20 by 20, a title of 40 by 16 and content insets
    // of 10 all round need 80 by 40; a background of 100 by 30 raises that to 100 by 40.
    const CGSize image = currentImage() ? currentImage()->size() : CGSize(), title = titleSize(0);
    const CGSize back = currentBackgroundImage() ? currentBackgroundImage()->size() : CGSize();
    return {std::max(image.width + title.width + contentInsets_.left + contentInsets_.right, back.width),
            std::max(std::max(image.height, title.height) + contentInsets_.top + contentInsets_.bottom, back.height)};
}

std::optional<std::string> UIButton::accessibilityLabel() const {
    if (auto own = UIControl::accessibilityLabel()) return own;
    if (auto title = currentAttributedTitle()) return title->string();
    return currentTitle();
}

double UIButton::baselineOffsetFromBottom() const {
    // Reckoned from the intrinsic height, not the present bounds, and for a centred title. With
    // height 40, insets of 10, and a label 16 high whose baseline is 4 from its bottom: 10 + (20 -
    // 16) / 2 + 4 = 16.
    const double room = intrinsicContentSize().height - contentInsets_.top - contentInsets_.bottom;
    return contentInsets_.bottom + (room - titleLabel_->intrinsicContentSize().height) / 2 + titleLabel_->baselineOffsetFromBottom();
}

}  // namespace dulm

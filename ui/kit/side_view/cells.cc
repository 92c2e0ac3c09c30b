/*
 * Turns items, section titles, accounts and actions into the rows and headers of a collection
 * view. The setters pass content to the subviews, and those whose content moves the frames ask for
 * a new layout; the frames themselves are computed in layoutSubviews, for left to right, and then
 * adjusted for right-to-left languages. The base cell handles ink and selection, so the derived
 * cells call it first in each override they share with it. Cells are reused, so what one row
 * showed has to be cleared or overwritten before the next.
 */
#include "ui/kit/side_view/cells.h"

#include "ui/kit/core/view_additions.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

// An avatar runs from 16 to 16 + 40 = 56, so text at 72 keeps another margin of 16 between them.
constexpr double cellMargin = 16, cellTextX = 72, avatarSizeInCell = 40, actionMargin = 24;

static void styleCellLabel(UILabel& label, const UIFont& font, const UIColor& color) {
    label.setFont(font);
    label.setTextColor(color);
}

/// One line of text, in the middle between top and bottom.
static CGRect frameOfLine(const UILabel& label, double x, double width, double roomHeight) {
    // The height is capped at the room, so the line can't start above the row: a line of 17 in a
    // room of 56 lies at floor(39 / 2) = 19, and in a room of 0 it gets height 0 at 0.
    const double height = std::min(std::round(label.sizeThatFits({width, roomHeight}).height), roomHeight);
    return {x, std::floor((roomHeight - height) / 2), width, height};
}

// ---- Any row

FUESideViewCell::FUESideViewCell(const CGRect& frame)
    : UICollectionViewCell(frame), inkView_(make<BWLInkView>(bounds(), BWLColorGroup::greyColors()->buttonInkColor())) {
    // A ripple may grow to a radius of the row's whole width, far beyond its height, so it has to
    // be cut off at the row's edges.
    inkView_->setClipsRippleToBounds(true);
    // The ink goes in before the derived constructors add their views, which puts it beneath icons
    // and text.
    fue_fillWithSubview(*contentView(), inkView_);
    // The row is read out as one element, so the labels inside aren't reached one by one. Derived
    // cells supply the words through accessibilityLabel().
    setIsAccessibilityElement(true);
    setAccessibilityTraits(UIAccessibilityTraitButton);
}

void FUESideViewCell::setHighlighted(bool highlighted, bool animated) {
    UICollectionViewCell::setHighlighted(highlighted, animated);
    // Ink is started by whoever follows the touch. Here it is just taken away when the highlight
    // ends.
    if (!highlighted) inkView_->evaporateWithCompletion();
}

void FUESideViewCell::setSelected(bool selected, bool animated) {
    UICollectionViewCell::setSelected(selected, animated);
    // Ink has to show up on the background of a selected row too, so its colour changes with the
    // selection. The unselected colour is the one the constructor starts with.
    inkView_->setInkColor(selected ? UIColor::whiteColor() : BWLColorGroup::greyColors()->buttonInkColor());
}

void FUESideViewCell::layoutSubviews() {
    UICollectionViewCell::layoutSubviews();
    // Set again at each layout because the width can change, and with it how far a ripple must
    // reach to cover the row from one end.
    inkView_->inkLayer().maxRippleRadius = bounds().width;
}

// ---- An item

FUESideViewItemCell::FUESideViewItemCell(const CGRect& frame) : FUESideViewCell(frame) {
    selectedBackground_->setBackgroundColor(panelColorForSideViewCellSelectedBackground());
    iconView_->setContentMode(UIViewContentModeScaleAspectFit);
    // This title colour is just a start, as updateCellWithItem sets it for each item. The subtitle
    // keeps the colour given here.
    styleCellLabel(*titleLabel_, panelFontForSideViewItemCellTitle(), panelColorForSideViewCellText());
    styleCellLabel(*subtitleLabel_, panelFontForSideViewItemCellSubtitle(), panelColorForSideViewCellTextSubtitle());
    contentView()->addSubview(iconView_);
    contentView()->addSubview(titleLabel_);
    contentView()->addSubview(subtitleLabel_);
}

// Overwrites everything that depends on the item, so nothing of the row's former item stays. The
// item must not be null, as it is read at once.
void FUESideViewItemCell::updateCellWithItem(const std::shared_ptr<FUESideViewItem>& item) {
    // Stored first, because updateBackground() further down reads it.
    item_ = item;
    iconView_->setImage(item->icon);
    iconView_->setHighlightedImage(item->selectedIcon);
    const UIColor color = item->textColor.value_or(panelColorForSideViewCellText());
    titleLabel_->setText(item->title);
    titleLabel_->setTextColor(color);
    // Falls back to the item's own colour before the panel's: an item with a red text colour and
    // no selected one stays red when selected.
    titleLabel_->setHighlightedTextColor(item->selectedTextColor.value_or(color));
    titleLabel_->setLineBreakMode(item->lineBreakMode.value_or(NSLineBreakByTruncatingTail));
    subtitleLabel_->setText(item->subtitle.value_or(""));

    // The accessory view belongs to the item, and adding it to another cell takes it out of this
    // one. If two cells have shown the same view, the first must leave it alone when it gets its
    // next item, hence the check of the superview. A view that is both old and new stays where it
    // is.
    const auto old = std::exchange(accessoryView_, item->accessoryView);
    if (old != accessoryView_ && old && old->superview() == contentView()) old->removeFromSuperview();  // else another row has it now
    if (accessoryView_) contentView()->addSubview(accessoryView_);
    updateBackground();
    setNeedsLayout();
}

/// A finger alone doesn't change it.
void FUESideViewItemCell::updateBackground() {
    // A selected row takes the item's own selected background, else the cell's plain one. An
    // unselected row takes the item's normal background, or none if there is no item or it brings
    // none.
    const auto& own = item_ && item_->selectedBackgroundView ? item_->selectedBackgroundView : selectedBackground_;
    setBackgroundView(isSelected() ? own : item_ ? item_->backgroundView : nullptr);
}

void FUESideViewItemCell::setSelected(bool selected, bool animated) {
    // The base goes first, since updateBackground() asks isSelected().
    FUESideViewCell::setSelected(selected, animated);
    updateBackground();
}

void FUESideViewItemCell::prepareForReuse() {
    FUESideViewCell::prepareForReuse();
    // An empty item goes the same way as a real one, which clears texts, icons, backgrounds and
    // the accessory without a second list of things to reset.
    updateCellWithItem(make<FUESideViewItem>());
}

void FUESideViewItemCell::layoutSubviews() {
    FUESideViewCell::layoutSubviews();
    const auto source = item_ ? item_->layoutSource : nullptr;
    // With no item, or an item without a layout source, the spec is a default one with empty
    // frames, so the row shows nothing.
    const auto spec = source ? source->layoutSpecForItem(*item_, contentView()->bounds()) : FUESideViewItemLayoutSpec();
    iconView_->setFrame(spec.iconFrame);
    if (accessoryView_) accessoryView_->setFrame(spec.accessoryFrame);
    subtitleLabel_->setFrame(spec.subtitleFrame);
    titleLabel_->setFrame(spec.titleFrame);
    // Has to come last, when the frames are set. A derived class is left out: it can place its
    // further views after calling this, and then do this step once for all of them.
    if (typeid(*this) == typeid(FUESideViewItemCell)) fue_relayoutSubviewsForRTL(*contentView());
}

std::optional<std::string> FUESideViewItemCell::accessibilityLabel() const {
    return item_ && !item_->accessibilityLabel.empty() ? item_->accessibilityLabel : titleLabel_->text();
}

std::optional<std::string> FUESideViewItemCell::accessibilityValue() const {
    // The accessory can't be reached by itself inside a row that is one element, so its value,
    // such as the state of a switch, is read as the row's.
    return accessoryView_ ? accessoryView_->accessibilityValue() : std::nullopt;
}

// ---- The header of a section

FUESideViewItemSectionHeaderView::FUESideViewItemSectionHeaderView(const CGRect& frame) : UICollectionReusableView(frame) {
    setClipsToBounds(true);
    styleCellLabel(*titleLabel_, panelFontForSideViewSectionTitle(), panelColorForSideViewSectionText());
    // Lets screen reader users jump from section to section.
    titleLabel_->setAccessibilityTraits(UIAccessibilityTraitHeader);
    divider_->setBackgroundColor(panelColorForSideViewItemSectionHeaderView());
    addSubview(titleLabel_);
    addSubview(divider_);
}

void FUESideViewItemSectionHeaderView::setTitle(const std::string& title) {
    titleLabel_->setText(title);
    setNeedsLayout();
}

void FUESideViewItemSectionHeaderView::layoutSubviews() {
    UICollectionReusableView::layoutSubviews();
    // The title starts at 16 and is 21 narrower than the header, which leaves 5 at the end: in a
    // width of 320 it runs from 16 to 315.
    titleLabel_->setFrame(frameOfLine(*titleLabel_, cellMargin, bounds().width - 21, bounds().height));
    // The text is empty for a section without a title and after prepareForReuse(); then just the
    // divider is left.
    titleLabel_->setHidden(titleLabel_->text().empty());
    divider_->setFrame({0, 0, bounds().width, 1});
    if (typeid(*this) == typeid(FUESideViewItemSectionHeaderView)) fue_relayoutSubviewsForRTL(*this);
}

// ---- An account

FUESideViewProfileCell::FUESideViewProfileCell(const CGRect& frame) : FUESideViewCell(frame) {
    // Needed for the row of height 0: its avatar is still 40 high and lies at floor(-40 / 2) =
    // -20, so it would stick out over the rows around it.
    setClipsToBounds(true);
    // Touches pass through the avatar to the row, which handles the tap.
    avatarView_->setUserInteractionEnabled(false);
    avatarView_->setAccessibilityIdentifier("FUESideViewProfileAvatarAccessiblityIdentifier");
    styleCellLabel(*emailLabel_, panelFontForSideViewProfileCellEmail(), panelColorForSideViewCellText());
    emailLabel_->setAccessibilityIdentifier("FUESideViewProfileEmailAccessiblityIdentifier");
    contentView()->addSubview(avatarView_);
    contentView()->addSubview(emailLabel_);
    setAccessibilityHint(panelProfileCellAccessibilityHintString());
}

void FUESideViewProfileCell::setEmail(const std::string& email) {
    emailLabel_->setText(email);
    setNeedsLayout();
}

void FUESideViewProfileCell::prepareForReuse() {
    FUESideViewCell::prepareForReuse();
    // Picture and text both go, so that an account without them doesn't show those of the one
    // before.
    avatarView_->setAvatarImage(nullptr, false);
    setEmail("");
}

void FUESideViewProfileCell::layoutSubviews() {
    FUESideViewCell::layoutSubviews();
    setIsAccessibilityElement(bounds().height > 0);  // the selected account's row takes no room, and isn't read out
    const CGRect all = contentView()->bounds();
    avatarView_->setFrame({cellMargin, std::floor((all.height - avatarSizeInCell) / 2), avatarSizeInCell, avatarSizeInCell});
    // The text ends 24 before the edge: in a width of 320 it gets 320 - 96 = 224.
    emailLabel_->setFrame(frameOfLine(*emailLabel_, cellTextX, all.width - (cellTextX + actionMargin), all.height));
    if (typeid(*this) == typeid(FUESideViewProfileCell)) fue_relayoutSubviewsForRTL(*contentView());
}

// ---- An action

FUESideViewTextCell::FUESideViewTextCell(const CGRect& frame) : FUESideViewCell(frame) {
    // The same font and colour as an account's email, since both kinds of rows stand in one list.
    styleCellLabel(*textLabel_, panelFontForSideViewProfileCellEmail(), panelColorForSideViewCellText());
    contentView()->addSubview(imageView_);
    contentView()->addSubview(textLabel_);
}

void FUESideViewTextCell::setTitle(const std::string& title) {
    textLabel_->setText(title);
    setNeedsLayout();
}

void FUESideViewTextCell::setImage(const std::shared_ptr<UIImage>& image) {
    imageView_->setImage(image);
    setNeedsLayout();
}

void FUESideViewTextCell::layoutSubviews() {
    FUESideViewCell::layoutSubviews();
    const CGRect all = contentView()->bounds();
    // Without an image the size is zero, and the image view gets an empty frame.
    const CGSize image = imageView_->image() ? imageView_->image()->size() : CGSize();
    imageView_->setFrame({{actionMargin, std::floor((all.height - image.height) / 2)}, image});
    // An image 24 wide ends at 48, so the text starts at 72, in line with the emails of the
    // account rows. Without an image the text moves up to 24.
    const double x = imageView_->image() ? imageView_->frame().maxX() + actionMargin : actionMargin;
    textLabel_->setFrame(frameOfLine(*textLabel_, x, all.width - (x + actionMargin), all.height));
    if (typeid(*this) == typeid(FUESideViewTextCell)) fue_relayoutSubviewsForRTL(*contentView());
}

}  // namespace dulm

/*
 * Builds the card of a dialog, takes in its buttons and keeps their colours, opacity and tap
 * blocks up to date. The constructor puts the views together and didMake() sets up the labels and
 * the checkbox. addAction() makes a button, styles it and hands it to addButton(), which also
 * takes buttons made by the owner and stores each with its block in actions_. A tap finds its
 * entry there and uses up the block. The button settings are read when a button is added, so they
 * have to be in place before that.
 */
#include "ui/kit/dialogs/dialog_view.h"

#include "platform/ui/table/table_view.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

constexpr double dialogButtonHeight = 36, sheetButtonHeight = 48, leastDialogButtonWidth = 64, gapAfterButtonIcon = 16;

namespace {

// Gives every subview its full bounds, but only the first one decides how large it wants to be.
class FUEDialogContentView : public UIView {
public:
    void layoutSubviews() override {
        for (auto& view : subviews()) view->setFrame(bounds());
    }
    CGSize sizeThatFits(CGSize size) const override {
        if (subviews().empty()) return UIView::sizeThatFits(size);
        auto* table = dynamic_cast<UITableView*>(subviews()[0].get());
        // A table is measured by its width alone, so the height on offer doesn't limit it.
        return table ? FUEMultiLineView::sizeOfWholeTable(*table, size.width) : subviews()[0]->sizeThatFits(size);
    }
};

// One recipe for the dialog's own buttons and for those an owner wants to look alike. It is filled
// by position, so the order of the fields matters to all three places that build it.
struct DialogButtonStyle {
    FUEDialogActionLayoutStyle layoutStyle;
    UIFont dialogFont;
    bool wraps;
    double minimumHeight;
    std::optional<UIColor> backgroundColor = {};
    UIEdgeInsets insets = {};

    void applyTo(UIButton& button) const {
        const bool inSheet = layoutStyle == FUEDialogActionLayoutStyleSheet;
        UILabel& title = *button.titleLabel();
        button.setBackgroundColor(backgroundColor);
        // The font has to be set before the line height is read below. A sheet ignores dialogFont.
        title.setFont(inSheet ? FUETypography::subheadFont() : dialogFont);
        title.setLineBreakMode(wraps ? NSLineBreakByWordWrapping : NSLineBreakByTruncatingTail);
        title.setNumberOfLines(wraps ? 0 : 1);
        const bool inDialog = layoutStyle == FUEDialogActionLayoutStyleDialog;
        // A layout style that is neither dialog nor sheet gets the sheet's 16 at the sides but at
        // least 10 above, which is why both styles are tested.
        const double beside = inDialog ? 8 : 16, leastAbove = inDialog ? 0 : inSheet ? 8 : 10;
        // A single line is centred by its insets: in a height of 36, a line of 17 leaves 9.5,
        // which becomes 9 above and 10 below, so the sum is still 36. Wrapping titles get just the
        // least inset, as their height isn't known here.
        const double above = wraps ? leastAbove : std::max((minimumHeight - title.font().lineHeight()) / 2, leastAbove);
        button.setContentEdgeInsets(
            {insets.top + std::floor(above), insets.left + beside, insets.bottom + std::ceil(above), insets.right + beside});
        button.setImageEdgeInsets({0, 0, 0, gapAfterButtonIcon});
    }
};

}  // namespace

FUEDialogLooks FUEDialogLooks::standard() {
    // Both text colours are worked out against white, the colour that the constructor gives to the
    // card.
    const auto onWhite = [](double alpha) { return *BWLColorGroup::textColorOnColor(UIColor::whiteColor(), alpha, 0); };
    return {FUETypography::titleFont(), FUETypography::body1Font(), FUETypography::buttonFont(), onWhite(0.87F), onWhite(0.54F)};
}

FUEDialogView::FUEDialogView(const CGRect& frame, FUEDialogLooks looks)
    : FUEMultiLineView(frame, make<NRVShadowLayer>()),
      looks_(std::move(looks)),
      scrollView_(make<UIScrollView>(bounds())),
      extraContentView_(make<FUEDialogContentView>()) {
    setBackgroundColor(UIColor::whiteColor());
    shouldLayoutForRTL = ignoreFlexibilityInSizeThatFits = true;
    // These insets and the ones below are taken once, here; setActionLayoutStyle() doesn't renew
    // them.
    titleBackgroundImageViewInsets = contentInsets();
    extraContentViewInsets_ = {8, contentInsets().left, 0, contentInsets().right};
    // Only stores the colours at this point: there are no buttons yet, and colorizeActionButtons
    // starts as false.
    setActionButtonColorGroup(BWLColorGroup::quembaBlueColors());
    using Views = std::initializer_list<std::shared_ptr<UIView>>;
    // Later subviews lie on top, so the scroll view goes first and its content passes under the
    // header and the title.
    for (auto& view : Views{scrollView_, headerBackgroundView_, titleBackgroundImageView_, imageView_, titleLabel_}) addSubview(view);
    for (auto& view : Views{subtitleLabel_, attributedTextLabel_, checkboxButton_, extraContentView_}) scrollView_->addSubview(view);
}

// Runs the setup that hands out weak(this), which needs an object that already has its shared
// owner.
void FUEDialogView::didMake() {
    FUEMultiLineView::didMake();
    setUpLabels();
    setUpCheckbox();
}

// The content

void FUEDialogView::setUpLabels() {
    titleLabel_->setNumberOfLines(0);
    titleLabel_->setFont(looks_.dialogTitleFont);
    titleLabel_->setTextColor(looks_.dialogTitleColor);
    // Added to the traits the label already has, so those aren't lost.
    titleLabel_->setAccessibilityTraits(titleLabel_->accessibilityTraits() | UIAccessibilityTraitHeader);
    subtitleLabel_->setNumberOfLines(0);
    subtitleLabel_->setFont(looks_.dialogBodyFont);
    subtitleLabel_->setTextColor(looks_.dialogBodyColor);
    attributedTextLabel_->setNumberOfLines(0);
    attributedTextLabel_->setLinkColor(FUEResources::sharedInstance().actionColor());
    // Weak, since the view owns the label and a strong reference back would keep both alive.
    attributedTextLabel_->delegate = weak(this);
}

void FUEDialogView::setUpCheckbox() {
    const auto& resources = FUEResources::sharedInstance();
    checkboxButton_->titleLabel()->setFont(looks_.dialogBodyFont);
    checkboxButton_->setTitleColor(resources.lightTextColor(), UIControlStateNormal);
    checkboxButton_->setContentEdgeInsets({0, 0, 0, 20});
    // Left 10 and right -10 move the title away from the box without narrowing it. The 20 on the
    // right of the content leaves room for that shift.
    checkboxButton_->setTitleEdgeInsets({0, 10, 0, -10});
    resources.applyImageSelector(&FUEResources::checkboxImageForState, *checkboxButton_);
    checkboxButton_->addTarget({this, &FUEDialogView::didTapCheckbox}, UIControlEventTouchUpInside);
    checkboxButton_->setAccessibilityIdentifier(FUEDialogViewCheckboxAutomationIdentifier);
}

void FUEDialogView::setSubtitleScrollable(bool scrollable) {
    // No flag is stored: the subtitle's superview is the state, and moving the label changes the
    // answer.
    if (scrollable == subtitleScrollable()) return;
    if (scrollable)
        scrollView_->insertSubviewBelow(subtitleLabel_, attributedTextLabel_.get());
    else
        insertSubviewBelow(subtitleLabel_, titleLabel_.get());
    setNeedsLayout();
}

void FUEDialogView::setJustifiedViews(std::vector<std::shared_ptr<UIView>> views) {
    // The old views leave before the new ones enter, so a view that is in both lists ends up
    // inside. In the other order it would be removed again.
    for (auto& view : std::exchange(justifiedViews_, std::move(views))) view->removeFromSuperview();
    for (auto& view : justifiedViews_) scrollView_->addSubview(view);
    setNeedsLayout();
}

void FUEDialogView::setExtraContentViewInsets(const UIEdgeInsets& insets) {
    extraContentViewInsets_ = insets;
    setNeedsLayout();
}

void FUEDialogView::attributedLabelDidSelectLink(AttributedLabel&, const std::string& url) {
    // Calls a copy, so the block may call dropBlocks() while it runs. Unlike a button's block it
    // stays in place, and a link can be tapped again.
    if (const auto block = attributedTextLinkDidTapBlock) block(url);
}

void FUEDialogView::flashScrollIndicators() {
    // Compares the sizes from the latest layout, so the view must have been laid out first.
    if (scrollView_->contentSize().height > scrollView_->frame().height) scrollView_->flashScrollIndicators();
}

// Adding buttons

void FUEDialogView::addAction(const FUEModalViewAction& action) {
    const auto button = make<FUEDialogActionButton>();
    button->uppercaseTitle = actionLayoutStyle_ == FUEDialogActionLayoutStyleDialog;
    button->setCustomTitleColor(titleColorOfButton(*button, action.style));
    button->setTitle(action.title, UIControlStateNormal);
    button->setAlpha(actionButtonOpacity_);
    // The new button isn't in actions_ yet; if it has no icon, only the earlier ones need
    // clearing.
    giveIcon(*button, action.iconImage);
    if (!action.automationIdentifier.empty()) button->setAccessibilityIdentifier(action.automationIdentifier);
    button->setAccessibilityTraits(button->accessibilityTraits() | action.traits);
    // Must come before addButton(), which works out the least content height from the insets set
    // here.
    DialogButtonStyle{actionLayoutStyle_, looks_.dialogButtonFont, shouldWrapButtonsLabels, minimumActionButtonHeight, {}, action.insets}
        .applyTo(*button);
    addButton(button, action.style, action.block, action.showHorizontalDivider);
}

std::optional<UIColor> FUEDialogView::titleColorOfButton(const UIButton& button, FUEDialogActionStyle style) const {
    // While colorizing is on, a destructive action gets the common colour too; the red is for the
    // other case.
    if (colorizeActionButtons) return actionButtonTitleColor_;
    if (style == FUEDialogActionStyleDestructive) return BWLColorGroup::quembaRedColors()->regularColor();
    return BWLColorGroup::bodyTextColorOnColor(UIColor::whiteColor(), button.titleLabel()->font());
}

void FUEDialogView::giveIcon(UIButton& button, const std::shared_ptr<UIImage>& icon) {
    if (!showsActionImages_) return;
    if (icon)
        return button.setImage(colorizeActionButtons ? FUEResources::tintImage(icon, actionButtonIconColor_) : icon, UIControlStateNormal);
    // One action without an icon takes the icons from all. After icon, icon, none, the first two
    // are cleared, and a fourth action's icon is ignored by the test at the top.
    showsActionImages_ = false;
    for (auto& action : actions_) action.button->setImage(nullptr, UIControlStateNormal);
}

void FUEDialogView::addButton(const std::shared_ptr<UIButton>& button, FUEDialogActionStyle style, Job block, bool showHorizontalDivider) {
    button->adjustsImageWhenHighlighted = button->adjustsImageWhenDisabled = false;
    button->setContentHorizontalAlignment(actionButtonsContentHorizontalAlignment);
    // A button of another class, passed in by the owner, gets no minimum size from here.
    if (auto* own = dynamic_cast<FUEDialogActionButton*>(button.get())) {
        // The button adds its insets again when it is measured: with 48 in all and insets of 15
        // and 16, the content must be at least 17 high. Insets changed later would therefore
        // change the least total.
        own->minimumContentHeight = minimumActionButtonHeight - own->contentEdgeInsets().top - own->contentEdgeInsets().bottom;
        if (actionLayoutStyle_ == FUEDialogActionLayoutStyleDialog) own->minimumWidth = leastDialogButtonWidth;
    }
    button->addTarget({this, &FUEDialogView::actionButtonDidTap}, UIControlEventTouchUpInside);
    FUEDialogViewAction action{button, style, std::move(block)};
    // A horizontal divider needs the action's consent as well, a vertical one only the setting for
    // the whole dialog. A null divider means there is none.
    if (shouldDrawButtonDividers && showHorizontalDivider) action.horizontalDivider = dividerWithDisposition(Horizontal, backgroundColor());
    if (shouldDrawButtonDividers) action.verticalDivider = dividerWithDisposition(Vertical, backgroundColor());
    actions_.push_back(std::move(action));
    // Asked after the button is stored, because one more button can turn a row into a list.
    rearrangeButtonsInViewHierarchyIfNeeded(shouldLayoutButtonsHorizontally());
    setNeedsLayout();
}

void FUEDialogView::actionButtonDidTap(UIButton& button) {
    const auto action = std::find_if(actions_.begin(), actions_.end(), [&](auto& one) { return one.button.get() == &button; });
    // The block is taken out before it runs, so a second tap does nothing. It may also add actions
    // or drop blocks, as the entry isn't touched afterwards, and what it holds is released once it
    // returns.
    if (const Job block = std::exchange(action->block, nullptr)) block();
}

void FUEDialogView::dropBlocks() {
    // The buttons stay where they are but do nothing when tapped. This lets go of whatever the
    // blocks captured, which may include the dialog itself.
    for (auto& action : actions_) action.block = nullptr;
    attributedTextLinkDidTapBlock = nullptr;
}

std::vector<std::shared_ptr<UIButton>> FUEDialogView::buttons() const {
    std::vector<std::shared_ptr<UIButton>> buttons;
    for (auto* action : actionsInOrder(shouldLayoutButtonsHorizontally())) buttons.push_back(action->button);
    return buttons;
}

// How they look

void FUEDialogView::setActionLayoutStyle(FUEDialogActionLayoutStyle style) {
    // Overwrites the four settings below, so an owner who wants other values must set them after
    // this call. A dialog gets 36 high, colorized buttons in a row where they fit; other styles
    // get 48 and the full width.
    const bool isDialog = style == FUEDialogActionLayoutStyleDialog;
    actionLayoutStyle_ = style;
    minimumActionButtonHeight = isDialog ? dialogButtonHeight : sheetButtonHeight;
    useFullWidthButtons = !isDialog;
    colorizeActionButtons = preferHorizontallyAlignedButtons = isDialog;
}

void FUEDialogView::setActionButtonColorGroup(BWLColorGroupRef group) {
    // Read before the group is moved away in the next statement. A null group clears both colours.
    actionButtonTitleColor_ = actionButtonIconColor_ = group ? std::optional(group->regularColor()) : std::nullopt;
    actionButtonColorGroup_ = std::move(group);
    updateButtonColors();
}

void FUEDialogView::setActionButtonTitleColor(std::optional<UIColor> color) {
    // A single colour no longer matches the group, so the group is dropped while the other colour
    // stays.
    actionButtonColorGroup_ = nullptr;
    actionButtonTitleColor_ = std::move(color);
    updateButtonColors();
}

void FUEDialogView::setActionButtonIconColor(std::optional<UIColor> color) {
    actionButtonColorGroup_ = nullptr;
    actionButtonIconColor_ = std::move(color);
    updateButtonColors();
}

void FUEDialogView::updateButtonColors() {
    if (!colorizeActionButtons) return;
    for (auto& action : actions_)
        if (auto* button = dynamic_cast<FUEDialogActionButton*>(action.button.get())) {
            button->setCustomTitleColor(actionButtonTitleColor_);
            button->setImage(FUEResources::tintImage(button->imageForState(UIControlStateNormal), actionButtonIconColor_),
                             UIControlStateNormal);
        }
}

void FUEDialogView::setActionButtonOpacity(double opacity) {
    // Kept as well as applied, because addAction() gives it to the buttons that it makes later.
    actionButtonOpacity_ = opacity;
    for (auto& action : actions_) action.button->setAlpha(opacity);
}

void FUEDialogView::applyDialogButtonStyle(UIButton& button, bool wraps) const {
    DialogButtonStyle{actionLayoutStyle_, looks_.dialogButtonFont, wraps, minimumActionButtonHeight, backgroundColor()}.applyTo(button);
}

void FUEDialogView::applyDefaultDialogButtonStyle(UIButton& button, bool wraps, FUEDialogActionLayoutStyle layoutStyle) {
    // Needs no dialog, so it takes the standard font and white. The height is 48 for every layout
    // style here: a single line of 17 gets 15 above and 16 below.
    DialogButtonStyle{layoutStyle, FUETypography::buttonFont(), wraps, sheetButtonHeight, UIColor::whiteColor()}.applyTo(button);
}

std::shared_ptr<UIView> FUEDialogView::dividerWithDisposition(Disposition disposition, const std::optional<UIColor>& backgroundColor) {
    const auto pattern = FUEResources::sharedInstance().cellDividerImage();
    const double thickness = pattern->size().height;
    // Starts as a square of the pattern's height. Whoever lays it out stretches the divider, and
    // the strip follows in one direction only, so the line keeps its thickness and the background
    // fills the rest.
    const auto divider = make<UIView>(CGRect(0, 0, thickness, thickness)), strip = make<UIView>(divider->bounds());
    divider->setBackgroundColor(backgroundColor);
    strip->setBackgroundColor(UIColor::colorWithPatternImage(pattern));
    strip->autoresizingMask = disposition == Horizontal ? UIViewAutoresizingFlexibleWidth : UIViewAutoresizingFlexibleHeight;
    divider->addSubview(strip);
    return divider;
}

// For screen readers

std::optional<UIAccessibility::Elements> FUEDialogView::accessibilityElements() const {
    Elements elements{titleLabel_};
    // A scrolling subtitle lies inside the scroll view, so naming it here too would offer it
    // twice.
    if (!subtitleScrollable()) elements.push_back(subtitleLabel_);
    elements.push_back(scrollView_);
    if (shouldLayoutButtonsHorizontally())
        for (auto& button : buttons()) elements.push_back(button);
    return elements;
}

std::shared_ptr<UIView> FUEDialogView::accessibilityElementForVoiceOverPresentation() {
    // The first label with something to read wins. If both are empty, it is the first button as
    // shown, which need not be the first one added, and without buttons the dialog itself.
    for (auto& label : {titleLabel_, subtitleLabel_})
        if (!label->accessibilityLabel().value_or("").empty()) return label;
    if (!actions_.empty()) return buttons().front();
    return strong(this);
}

}  // namespace dulm

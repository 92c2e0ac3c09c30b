/*
 * Draws a navigation bar in two looks, anchored across the full width or floating as a card with
 * margins, and fades between them. Device, orientation, status bar offset and margins decide the
 * container's frame, and the header ends at the container's lower edge. Layout works inwards from
 * there: the container, the two button rows, then the title in the width that they leave. The
 * setters change their field before they resize, because heights, fonts and pictures are worked
 * out from the fields on demand. The shadow depends on two flags, so both animated setters ask
 * showsShadow().
 */
#include "ui/kit/state_navigation/header/header_view.h"

#include "platform/ui/window.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/state_navigation/header/header_buttons.h"
#include "ui/kit/state_navigation/navigation_resources.h"

namespace dulm {

constexpr double anchoredBarHeight = 60, lowBarHeight = 38, floatingBarHeight = 40, floatingBarMargin = 10;
constexpr double leastBarButtonWidth = 48;
constexpr double gapBesideTitle = 10, titleIndentWithoutButtons = 18, leastTitleFontSize = 16;
constexpr double marginsChangeSeconds = 0.3, shadowFadeSeconds = 0.2;

FUEUINavigationHeaderView::FUEUINavigationHeaderView(const CGRect& frame)
    : UIView(frame),
      floatingHeaderView_(make<UIImageView>(uinavigationImageForFloatingHeader())),
      bottomShadowView_(make<UIImageView>(uinavigationImageForNavigationBarBottomShadow())),
      backgroundView_(make<UIView>(bounds())),
      containerView_(make<UIView>(bounds())),
      interfaceOrientation_(UIScreen::mainScreen().orientation()) {
    setBackgroundColor(UIColor::whiteColor());
    floatingHeaderView_->setFrame(bounds());
    floatingHeaderView_->setHidden(true);
    addSubview(floatingHeaderView_);

    backgroundView_->setBackgroundColor(headerBackgroundColor());
    backgroundView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    addSubview(backgroundView_);

    layoutBottomShadowView();
    // With the flexible top margin the shadow moves along with the lower edge when the header's
    // height changes.
    bottomShadowView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    // Clear and hidden, to agree with bottomShadowHidden_, which starts as true.
    bottomShadowView_->setAlpha(0);
    bottomShadowView_->setHidden(true);
    addSubview(bottomShadowView_);

    titleLabel_->setTextAlignment(NSTextAlignmentCenter);
    titleLabel_->setFont(titleFont());
    titleLabel_->setTextColor(uinavigationColorForNavigationBarTitle());
    titleLabel_->setAccessibilityTraits(titleLabel_->accessibilityTraits() | UIAccessibilityTraitHeader);
    containerView_->addSubview(titleLabel_);
    addSubview(containerView_);
}

// The view must not be null, as layout uses the container without a check. It goes in front of the
// other subviews.
void FUEUINavigationHeaderView::setContainerView(std::shared_ptr<UIView> view) {
    if (view == containerView_) return;
    containerView_->removeFromSuperview();
    containerView_ = std::move(view);
    addSubview(containerView_);
}

void FUEUINavigationHeaderView::setTitleView(std::shared_ptr<UIView> view) {
    if (view == titleView_) return;
    if (titleView_) titleView_->removeFromSuperview();
    titleView_ = std::move(view);
    // The label is only hidden, not removed, so it is there again once the title view is set to
    // null.
    titleLabel_->setHidden(titleView_ != nullptr);
    if (titleView_) containerView_->addSubview(titleView_);
}

void FUEUINavigationHeaderView::setStatusBarOffset(double offset) {
    statusBarOffset_ = offset;
    // The picture depends on whether the offset is zero, so it is chosen anew along with the
    // height.
    backgroundView_->setBackgroundColor(headerBackgroundColor());
    sizeToFit();
}

void FUEUINavigationHeaderView::setInterfaceOrientation(UIInterfaceOrientation orientation) {
    interfaceOrientation_ = orientation;
    titleLabel_->setFont(titleFont());
    backgroundView_->setBackgroundColor(headerBackgroundColor());
    // The size may stay as it was: a pad's bar is 60 high either way. The plates behind titled
    // buttons still change with the orientation, so a layout is asked for in any case.
    setNeedsLayout();
    sizeToFit();
}

void FUEUINavigationHeaderView::setTitleTextAlignment(NSTextAlignment alignment) {
    // Other alignments are ignored and the last one taken stays, as layout knows only these two.
    if (alignment != NSTextAlignmentLeft && alignment != NSTextAlignmentCenter) return;
    titleLabel_->setTextAlignment(alignment);
    setNeedsLayout();
}

// ---- Sizes and looks

bool FUEUINavigationHeaderView::isLow() const { return !FUEIsPad() && isLandscape(interfaceOrientation_); }

double FUEUINavigationHeaderView::anchoredHeaderHeight() const { return isLow() ? lowBarHeight : anchoredBarHeight; }

double FUEUINavigationHeaderView::heightForContainer() const {
    return showsHorizontalMargins_ ? floatingBarHeight : anchoredHeaderHeight();
}

UIEdgeInsets FUEUINavigationHeaderView::insetsForContainerView() const {
    const double margin = showsHorizontalMargins_ ? floatingBarMargin : 0;
    return {statusBarOffset_ + margin, margin, 0, margin};
}

// The height is put in by hand, because bounds may still have the old one. Floating at 320 wide
// under an offset of 20, the insets are 30 at the top and 10 at the sides, which gives {10, 30,
// 300, 40}.
CGRect FUEUINavigationHeaderView::frameForContainer() const {
    CGRect frame = bounds().insetBy(insetsForContainerView());
    frame.height = heightForContainer();
    return frame;
}

CGSize FUEUINavigationHeaderView::sizeThatFits(CGSize size) const {
    return {size.width, insetsForContainerView().top + heightForContainer()};
}

UIColor FUEUINavigationHeaderView::headerBackgroundColor() const {
    // Without an offset the bar doesn't reach under the status bar and takes the smaller picture.
    // The picture is a pattern, so its height has to match the background view's, which
    // layoutSubviews sets.
    if (std::abs(statusBarOffset_) < std::numeric_limits<double>::epsilon())
        return UIColor::colorWithPatternImage(isLow() ? uinavigationImageForSmallNavigationBarLandscapeBackground()
                                                      : uinavigationImageForSmallNavigationBarBackground());
    return UIColor::colorWithPatternImage(isLow() ? uinavigationImageForLargeNavigationBarLandscapeBackground()
                                                  : uinavigationImageForLargeNavigationBarBackground());
}

UIFont FUEUINavigationHeaderView::titleFont() const {
    return isLow() ? uinavigationFontForNavigationBarLandscapeTitle() : uinavigationFontForNavigationBarTitle();
}

// ---- Layout

void FUEUINavigationHeaderView::layoutSubviews() {
    UIView::layoutSubviews();
    // Has to come first: the button rows and the title are placed by the container's bounds.
    layoutContainer();
    const double leftContentEdge = layoutLeftContent(), rightContentEdge = layoutRightContent();
    // Rows that overlap would give a negative width, so the title gets none.
    const double width = std::max(rightContentEdge - leftContentEdge, 0.0);
    adjustTitleToFitWidth(width, leftContentEdge);
    if (holdsTitleView()) adjustTitleViewToFitWidth(width, heightForContainer(), leftContentEdge);
    // Goes by the anchored height even while the card floats. On an upright phone with an offset
    // of 20 the background stays 80 high, though the floating header itself is only 70.
    backgroundView_->setFrame({bounds().origin(), {bounds().width, anchoredHeaderHeight() + statusBarOffset_}});
}

void FUEUINavigationHeaderView::layoutContainer() {
    // The picture's caps lie outside the card, so its frame is the container's, grown by the caps
    // on each side. Without a picture the two frames are equal.
    const UIEdgeInsets caps = floatingHeaderView_->image() ? floatingHeaderView_->image()->capInsets() : UIEdgeInsets();
    containerView_->setFrame(frameForContainer());
    floatingHeaderView_->setFrame(frameForContainer().insetBy({-caps.top, -caps.left, -caps.bottom, -caps.right}));
}

void FUEUINavigationHeaderView::layoutBottomShadowView() {
    // Starts at the header's lower edge and so lies outside its bounds. Only the height is kept
    // from the present frame.
    bottomShadowView_->setFrame({0, bounds().height + bottomShadowOffset_, bounds().width, bottomShadowView_->frame().height});
}

double FUEUINavigationHeaderView::layoutLeftContent() {
    double x = 0;
    for (const auto& view : leftBarButtons_) {
        const CGSize size = prepareBarButtonView(*view, view == leftBarButtons_.front(), true);
        view->setFrame({{x, 0}, size});
        x += size.width;
    }
    return x;
}

// Runs inwards from the right edge, so the first view in the list is the rightmost. With 320 to
// fill and a first view 70 wide, that one starts at 250 and the next ends there.
double FUEUINavigationHeaderView::layoutRightContent() {
    double x = containerView_->bounds().width;
    for (const auto& view : rightBarButtons_) {
        const CGSize size = prepareBarButtonView(*view, view == rightBarButtons_.front(), false);
        x -= size.width;
        view->setFrame({{x, 0}, size});
    }
    return x;
}

/// Gives a button its insets, and says how large the view is to be.
CGSize FUEUINavigationHeaderView::prepareBarButtonView(UIView& view, bool isEdgeMost, bool isLeft) const {
    // The insets must be set before the view is measured, since they count towards its width.
    if (auto* button = dynamic_cast<FUEUINavigationHeaderButton*>(&view)) updateContentInsetsForHeaderButton(*button, isEdgeMost, isLeft);
    const double height = heightForContainer();
    return {std::max(leastBarButtonWidth, view.sizeThatFits({leastBarButtonWidth, height}).width), height};
}

void FUEUINavigationHeaderView::updateContentInsetsForHeaderButton(FUEUINavigationHeaderButton& button, bool isEdgeMost,
                                                                   bool isLeft) const {
    UIEdgeInsets content, plate;
    if (button.hasTitle()) {
        // In a bar of 60 the plate is 40 high. In a low one of 38 it is 28.
        const double abovePlate = isLandscape(interfaceOrientation_) ? 5 : 10;
        // The text begins 13 inside the plate, which is itself inset by 10.
        content = {1, 23, 1, 23};
        plate = {abovePlate, 10, abovePlate, 10};
    } else if (const auto image = button.imageForState(UIControlStateNormal)) {
        const double above = std::floor((heightForContainer() - image->size().height) / 2);
        // The outer side is the one towards the screen's edge. A picture 24 wide makes the first
        // button 15 + 24 + 15 = 54 wide, and one further in 10 + 24 + 15 = 49.
        const double inner = 15, outer = isEdgeMost ? 15 : 10;
        content = {above, isLeft ? outer : inner, above, isLeft ? inner : outer};
    }
    button.backgroundEdgeInsets = plate;
    button.setContentEdgeInsets(content);
}

// Shrinks the font down to 16 if need be, and what is still too long is held to the room. The text
// is centred in the whole container, not between the buttons, and moves aside only where it would
// meet them.
void FUEUINavigationHeaderView::adjustTitleToFitWidth(double width, double leftEdge) {
    const double room = std::max(width - 2 * gapBesideTitle, 0.0);
    const UIFont font = fontShrunkToFit(titleLabel_->text(), titleFont(), leastTitleFontSize, room);
    titleLabel_->setFont(font);
    const double textWidth = std::min(std::ceil(sizeOfText(titleLabel_->text(), font).width), room);
    // One button of 54 on the left and a text of 63 in 320: the middle gives 128, well past 54 +
    // 10, so the title stays centred.
    double x = std::max(leftEdge + gapBesideTitle, std::floor((containerView_->bounds().width - textWidth) / 2));
    if (titleTextAlignment() == NSTextAlignmentLeft) x = leftEdge == 0 ? titleIndentWithoutButtons : leftEdge + gapBesideTitle;
    // Keeps the text off the right row. With 103 taken on the right and a text of 126, the middle
    // would be 97, but the title is moved to 217 - 126 = 91.
    titleLabel_->setFrame({std::min(x, leftEdge + width - textWidth), 0, textWidth, containerView_->bounds().height});
}

void FUEUINavigationHeaderView::adjustTitleViewToFitWidth(double width, double maxHeight, double leftEdge) {
    // The view's own size is the upper limit, cut to the room between the buttons and to the bar's
    // height. A view of 100 by 30 in a bar of 320 by 60 stands at 110, 15.
    const CGRect container = containerView_->bounds();
    const CGSize size{std::min(std::max(width - 2 * gapBesideTitle, 0.0), titleView_->frame().width),
                      std::min(maxHeight, titleView_->frame().height)};
    const double x = std::max(std::floor((container.width - size.width) / 2), leftEdge + gapBesideTitle);
    titleView_->setFrame({{x, std::floor((container.height - size.height) / 2)}, size});
}

// ---- Floating, and the shadow

void FUEUINavigationHeaderView::animate(bool animated, double duration, const Changes& changes, Completion completion) {
    // The callers' changes capture by reference, so they have to run before this returns. The
    // completion may come later and must hold what it needs by value. Without animation both run
    // at once.
    if (animated) return animateWithDuration(duration, 0, UIViewAnimationOptionBeginFromCurrentState, changes, std::move(completion));
    changes();
    completion(true);
}

void FUEUINavigationHeaderView::setShowsHorizontalMargins(bool shows, bool animated, const Changes& animations, Completion completion) {
    // From here on the field has its new value, and showsShadow() and the frames below go by it.
    if (std::exchange(showsHorizontalMargins_, shows) == shows) return;
    (shows ? *floatingHeaderView_ : *backgroundView_).setHidden(false);
    // Going back to the anchored bar lets the shadow return, if it was asked for. A hidden view
    // would not be seen fading in.
    if (showsShadow()) bottomShadowView_->setHidden(false);
    const auto changes = [&] {
        floatingHeaderView_->setAlpha(shows ? 1 : 0);
        backgroundView_->setAlpha(shows ? 0 : 1);
        bottomShadowView_->setAlpha(showsShadow() ? 1 : 0);
        // A floating header lets what is behind it show around the card, so it can't claim to be
        // opaque.
        opaque = !shows;
        setBackgroundColor(shows ? UIColor::clearColor() : UIColor::whiteColor());
        layoutContainer();
        layoutBottomShadowView();
        if (animations) animations();
        // Comes last, after the caller's own changes, and takes the shadow along to the new lower
        // edge.
        sizeToFit();
    };
    animate(animated, marginsChangeSeconds, changes, weakly(this, [this, completion](bool finished) {
                // As it is now: a later call may have turned this one round.
                (showsHorizontalMargins_ ? *backgroundView_ : *floatingHeaderView_).setHidden(true);
                if (showsHorizontalMargins_) bottomShadowView_->setHidden(true);
                if (completion) completion(finished);
            }));
}

void FUEUINavigationHeaderView::setBottomShadowHidden(bool hidden, bool animated) {
    // While the header floats only the flag changes to any effect, and setShowsHorizontalMargins
    // reads it when the bar is anchored again.
    if (std::exchange(bottomShadowHidden_, hidden) == hidden) return;
    if (showsShadow()) {
        bottomShadowView_->setHidden(false);
        // Starts from clear, so that the change to 1 below is a fade.
        bottomShadowView_->setAlpha(0);
    }
    const auto changes = [&] { bottomShadowView_->setAlpha(showsShadow() ? 1 : 0); };
    animate(animated, shadowFadeSeconds, changes, weakly(this, [this](bool) {
                // Asks for the present state, not the one at the call: the shadow may have been
                // wanted again while it was fading out.
                if (!showsShadow()) bottomShadowView_->setHidden(true);
            }));
}

void FUEUINavigationHeaderView::setBottomShadowOffset(double offset) {
    bottomShadowOffset_ = offset;
    layoutBottomShadowView();
}

}  // namespace dulm

// How a header follows its screen, and how it hands over to the next screen's.

#include "ui/kit/state_navigation/header/header_buttons.h"
#include "ui/kit/state_navigation/header/header_view.h"

namespace dulm {

constexpr double barButtonFadeSeconds = 0.2;

// How far the titles travel along x during a hand-over: left on a push, right on a pop. The
// negated value puts the next title at its start and, at the end, this header's title back in its
// place.
static double titleOffsetForPush(bool isPush) { return isPush ? -40 : 40; }

static void setAlphaForViews(double alpha, const FUEUINavigationHeaderView::Views& views) {
    for (const auto& view : views) view->setAlpha(alpha);
}

static void moveTitleViews(const FUEUINavigationHeaderView::Views& views, double offset, double alpha) {
    for (const auto& view : views) view->setFrame(view->frame().movedBy(offset, 0));
    setAlphaForViews(alpha, views);
}

// ---- Following the screen

void FUEUINavigationHeaderView::updateWithTitle(const std::string& title, const UINavigationItem& navigationItem) {
    // Cleared first, because viewControllerDidUpdateTitle leaves the label as it is when both
    // texts are empty; the previous title would stay.
    titleLabel_->setText("");
    viewControllerDidUpdateTitle(title, navigationItem.title);
    viewControllerDidUpdateTitleView(navigationItem.titleView);
    setLeftBarButtonItems(navigationItem.leftBarButtonItems, false);
    setRightBarButtonItems(navigationItem.rightBarButtonItems, false);
}

// A non-empty title wins over the navigation item's. While the titles are moving no layout is
// asked for, as that could put them back in their places halfway; endHandOver asks for it later.
void FUEUINavigationHeaderView::viewControllerDidUpdateTitle(const std::string& title, const std::string& navigationItemTitle) {
    if (const std::string& text = title.empty() ? navigationItemTitle : title; !text.empty()) titleLabel_->setText(text);
    if (!performingTitleTransition_) setNeedsLayout();
}

void FUEUINavigationHeaderView::viewControllerDidUpdateTitleView(const std::shared_ptr<UIView>& view) {
    setTitleView(view);
    if (view && !performingTitleTransition_) setNeedsLayout();
}

void FUEUINavigationHeaderView::setLeftBarButtonItems(const UINavigationItem::Items& items, bool animated) {
    leftBarButtons_ = replaceBarButtons(leftBarButtons_, items, animated);
}

void FUEUINavigationHeaderView::setRightBarButtonItems(const UINavigationItem::Items& items, bool animated) {
    rightBarButtons_ = replaceBarButtons(rightBarButtons_, items, animated);
}

// The new views are added at alpha 0 and then fade in while the old ones fade out, so both rows
// are in the container until the completion removes the old one. The caller stores the result as
// its row.
auto FUEUINavigationHeaderView::replaceBarButtons(const Views& old, const UINavigationItem::Items& items, bool animated) -> Views {
    // A single null empties the whole row: {a, null, b} gives no views, not two.
    // viewsFromBarButtonItems relies on this, since it dereferences each item.
    const bool allAreItems = std::find(items.begin(), items.end(), nullptr) == items.end();
    const Views views = allAreItems ? viewsFromBarButtonItems(items) : Views();
    setAlphaForViews(0, views);
    setNeedsLayout();
    const auto changes = [&] {
        setAlphaForViews(0, old);
        setAlphaForViews(1, views);
    };
    // Weakly: their own animations hold this.
    animate(animated, barButtonFadeSeconds, changes, [leaving = std::vector<std::weak_ptr<UIView>>(old.begin(), old.end())](bool) {
        for (const auto& one : leaving)
            if (const auto view = one.lock()) view->removeFromSuperview();
    });
    return views;
}

// The views come in the order of the items, one for each, so an item's index also finds its view
// in leftBarButtonItemAtIndex and rightBarButtonItemAtIndex.
auto FUEUINavigationHeaderView::viewsFromBarButtonItems(const UINavigationItem::Items& items) -> Views {
    Views views;
    for (const auto& item : items) {
        const auto view = views.emplace_back(viewFromBarButtonItem(item));
        view->tag = item->tag;
        view->sizeToFit();
        // Has to follow sizeToFit, which would otherwise set the width again. A view fitted to 50
        // by 30 whose item has width 80 becomes 80 by 30; a width of 0 or less keeps the fitted
        // size.
        if (item->width > 0) view->setFrame({view->frame().origin(), {item->width, view->frame().height}});
        containerView_->addSubview(view);
    }
    return views;
}

// An index past the end is ignored. That happens, for example, when a null item has left the row
// empty.
void FUEUINavigationHeaderView::leftBarButtonItemAtIndex(size_t index, const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey) {
    if (index < leftBarButtons_.size()) updateBarButton(*leftBarButtons_[index], item, changedKey);
}

void FUEUINavigationHeaderView::rightBarButtonItemAtIndex(size_t index, const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey) {
    if (index < rightBarButtons_.size()) updateBarButton(*rightBarButtons_[index], item, changedKey);
}

// The kind of view decides what is taken over: a custom view's holder reacts to the customView key
// alone, while a button gets each key and sorts it out in follow.
void FUEUINavigationHeaderView::updateBarButton(UIView& view, const UIBarButtonItem& item, FUEUIBarButtonItemKey key) {
    auto* around = dynamic_cast<FUEUINavigationHeaderCustomView*>(&view);
    if (around && key == FUEUIBarButtonItemKey::customView) around->setCustomView(item.customView);
    if (auto* button = dynamic_cast<FUEUINavigationHeaderButton*>(&view)) button->follow(item, key);
    setNeedsLayout();
}

// ---- Handing over

std::shared_ptr<UIView> FUEUINavigationHeaderView::containerViewForTransitionToHeaderView(UIView* nextView) {
    const auto* next = dynamic_cast<FUEUINavigationHeaderView*>(nextView);
    if (!next) return nullptr;
    const auto bar = makeEmptyHeader(next->frame());
    bar->setStatusBarOffset(next->statusBarOffset_);
    return bar;
}

auto FUEUINavigationHeaderView::titleViews() const -> Views {
    return holdsTitleView() ? Views{titleLabel_, titleView_} : Views{titleLabel_};
}

// Frames are compared too, so both headers must be laid out before the call. Empty labels don't
// count as the same title, even if all else is equal.
bool FUEUINavigationHeaderView::showsSameTitleAs(const FUEUINavigationHeaderView& other) const {
    const UILabel &label = *titleLabel_, &otherLabel = *other.titleLabel_;
    return equal(titleView_, other.titleView_) && !label.text().empty() && label.text() == otherLabel.text() &&
           label.font().lineHeight() == otherLabel.font().lineHeight() && label.frame() == otherLabel.frame();
}

void FUEUINavigationHeaderView::setAlphaOfButtonsAndShadow(double alpha) {
    setAlphaForViews(alpha, leftBarButtons_);
    setAlphaForViews(alpha, rightBarButtons_);
    if (!bottomShadowHidden_) bottomShadowView_->setAlpha(alpha);
}

// Sets up the start of the hand-over. On a push the next titles are moved to +40 at alpha 0. If
// both titles are the same, nothing moves: this header's titles are hidden, so the text isn't
// drawn twice, and the next header's stay in view.
void FUEUINavigationHeaderView::willTransitionToHeaderView(UIView* nextView, bool isPush, double) {
    auto* next = dynamic_cast<FUEUINavigationHeaderView*>(nextView);
    if (!next) return;
    for (auto* header : {this, next}) {
        header->setBackgroundColor(UIColor::clearColor());
        header->backgroundView_->setHidden(true);
        // Settles the frames before they are compared and shifted. A layout still pending could
        // otherwise undo the shift later.
        header->layoutIfNeeded();
    }
    // Kept in the header that leaves, not in the next one. The two later steps read it here, so
    // they must be called on this same header.
    performingTitleTransition_ = !showsSameTitleAs(*next);
    if (performingTitleTransition_)
        moveTitleViews(next->titleViews(), -titleOffsetForPush(isPush), 0);
    else
        for (const auto& view : titleViews()) view->setHidden(true);
    next->setAlphaOfButtonsAndShadow(0);
}

// Holds the end values of the animation. Both titles move by the same distance: on a push this one
// goes from 0 to -40 and fades out, while the next goes from +40 to 0 and fades in.
void FUEUINavigationHeaderView::animateTransitionToHeaderView(UIView* nextView, bool isPush) {
    auto* next = dynamic_cast<FUEUINavigationHeaderView*>(nextView);
    if (!next) return;
    setAlphaOfButtonsAndShadow(0);
    next->setAlphaOfButtonsAndShadow(1);
    if (!performingTitleTransition_) return;
    moveTitleViews(titleViews(), titleOffsetForPush(isPush), 0);
    moveTitleViews(next->titleViews(), titleOffsetForPush(isPush), 1);
}

void FUEUINavigationHeaderView::didTransitionToHeaderView(UIView* nextView, bool isPush) {
    auto* next = dynamic_cast<FUEUINavigationHeaderView*>(nextView);
    if (!next) return;
    // On a push this header's titles stand at -40, and +40 brings them back to 0 for the next use.
    // isPush must therefore be the same in all three steps. The next header's titles have already
    // arrived.
    if (std::exchange(performingTitleTransition_, false)) moveTitleViews(titleViews(), -titleOffsetForPush(isPush), 1);
    endHandOver();
    next->endHandOver();
}

// Runs for both headers and undoes what the hand-over changed, whether the titles moved or were
// hidden. With horizontal margins the background stays clear and hidden.
void FUEUINavigationHeaderView::endHandOver() {
    if (!showsHorizontalMargins_) {
        setBackgroundColor(UIColor::whiteColor());
        backgroundView_->setHidden(false);
    }
    // Worked out from titleView_ instead of simply shown again, so that a label behind a title
    // view doesn't reappear.
    titleLabel_->setHidden(titleView_ != nullptr);
    if (titleView_) titleView_->setHidden(false);
    setAlphaForViews(1, titleViews());
    setAlphaOfButtonsAndShadow(1);
    setNeedsLayout();
}

}  // namespace dulm

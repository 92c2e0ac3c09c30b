/*
 * Shows a list of commands that unfolds from an anchor point over the key window and rolls up
 * again. Presenting puts the view over the window, sizes the list to its items and starts the
 * animations; dismissing tells the delegate at once and removes the view when the closing
 * animation ends. Between the two the process holds the menu, and a count of presentations keeps a
 * late ending from removing a menu that has been opened again.
 */
#include "ui/framework/menu/overflow_menu.h"

#include "foundation/categories/device_metrics.h"
#include "platform/ui/collection/flow_layout.h"
#include "platform/ui/second_tap.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/window.h"
#include "ui/framework/menu/overflow_menu_cell.h"
#include "ui/kit/core/animation_curve.h"

namespace dulm {

constexpr double menuRowHeight = 48, menuPadding = 8, menuCornerRadius = 3, menuDimming = 0.2;
constexpr double menuWidenSeconds = 0.2, menuUnrollSeconds = 0.45, menuCloseSeconds = 0.25;

static double menuWidth() { return DeviceIsTablet() ? 238 : 260; }

JEUOverflowMenuController::Item JEUOverflowMenuController::addItemWithTitle(const std::string& title, const ActionId& actionId,
                                                                            UIAction action) {
    return menuItems_.emplace_back(make<JEUOverflowMenuItem>(title, actionId, std::move(action)));
}

JEUOverflowMenuController::Item JEUOverflowMenuController::addItemWithTitle(const std::string& title, const ActionId& actionId,
                                                                            Job actionBlock) {
    // An item carries either a UIAction or a job; the empty optional marks the second kind.
    return menuItems_.emplace_back(make<JEUOverflowMenuItem>(title, actionId, std::nullopt, std::move(actionBlock)));
}

void JEUOverflowMenuController::viewDidLoad() {
    view()->accessibilityViewIsModal = true;

    const auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({this, &JEUOverflowMenuController::dismiss});
    scrim_->setFrame(view()->bounds());
    scrim_->autoresizingMask = UIViewAutoresizingFlexibleSize;
    scrim_->setBackgroundColor(UIColor::blackColor());
    scrim_->addGestureRecognizer(tap);
    // The order of adding is the order of stacking: the scrim lies lowest, then the shadow panel,
    // then the panel with the list, so taps on the list don't reach the scrim.
    view()->addSubview(scrim_);

    // Two panels share one frame because clipping, which the list needs while it unfolds, would
    // also cut off a shadow on the same view.
    for (auto& panel : {menuShadowView_, menuClipView_}) {
        panel->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleBottomMargin;
        panel->layer()->setCornerRadius(menuCornerRadius);
        view()->addSubview(panel);
    }
    menuShadowView_->setBackgroundColor(UIColor::whiteColor());  // it is the background that throws the shadow
    menuShadowView_->layer()->setShadowOpacity(1);
    menuShadowView_->layer()->setShadowRadius(2);
    menuShadowView_->layer()->setShadowOffset({0, 4});
    menuClipView_->setClipsToBounds(true);
    buildList();
}

void JEUOverflowMenuController::buildList() {
    const auto layout = make<UICollectionViewFlowLayout>();
    layout->itemSize = {menuWidth(), menuRowHeight};
    layout->sectionInset = {.top = menuPadding, .bottom = menuPadding};
    layout->minimumLineSpacing = 0;
    // The height stays zero until presentation, when the number of items is known.
    menuCollectionView_ = make<UICollectionView>(CGRect(0, 0, menuWidth(), 0), layout);
    menuCollectionView_->setBackgroundColor(UIColor::whiteColor());
    menuCollectionView_->registerClass<JEUOverflowMenuCell>(JEUOverflowMenuCell::identifier);
    menuCollectionView_->setDataSource(weak(this));
    menuClipView_->addSubview(menuCollectionView_);
}

std::shared_ptr<UICollectionViewCell> JEUOverflowMenuController::collectionViewCellForItem(UICollectionView& list,
                                                                                           const NSIndexPath& path) {
    const auto cell = list.dequeueReusableCellWithReuseIdentifier<JEUOverflowMenuCell>(JEUOverflowMenuCell::identifier, path);
    // Cells are reused, so the item and the menu must be set each time.
    cell->setItem(menuItems_.at(path.row()));
    // Weak, because the menu owns the list and the list its cells; a strong reference would close
    // a circle.
    cell->containingMenu = weak(this);
    return cell;
}

/// Out of a point, each direction in its own time; one animation of the frame would put an end to the other.
static void unfoldMenuPanel(UIView& panel, CGPoint anchor, const CGRect& frame) {
    const auto animate = [&](const char* keyPath, double from, double duration) {
        CABasicAnimation animation(keyPath);
        animation.fromValue = from;
        animation.duration = duration;
        animation.timingFunction = BWLAnimationCurve::birreloEaseInOut();
        animation.blocksTouches = true;
        panel.layer()->addAnimation(animation, keyPath);
    };
    panel.layer()->removeAllAnimations();
    // The final frame is set first: the animations name only a start value and run towards
    // whatever the layer holds.
    panel.setFrame(frame);
    panel.setAlpha(0);
    // Position is the panel's centre, so centre and width must run with the same time and curve to
    // pin the edge at the anchor. Opening to the right with a width of 260, the halfway point has
    // the centre 65 from the anchor and a width of 130, which leaves the left edge in place.
    // Height works the same way, only more slowly.
    animate("position.x", anchor.x, menuWidenSeconds);
    animate("bounds.size.width", 0, menuWidenSeconds);
    animate("position.y", anchor.y, menuUnrollSeconds);
    animate("bounds.size.height", 0, menuUnrollSeconds);
}

void JEUOverflowMenuController::presentFromAnchorPoint(CGPoint anchor, int64_t anchorPosition) {
    const auto window = jeu_keyWindow();
    if (!window) return;
    // Counted before the old animations are removed, so that the ending of a closing still under
    // way finds a newer number and leaves the view alone.
    ++presentations_;
    isOpen_ = true;
    ignoreSecondTap();                      // its first item comes up under the finger
    Process::current().hold(strong(this));  // without it, nobody could close what lies over the window
    // A menu reopened while it rolls up would otherwise go on fading out.
    view()->layer()->removeAllAnimations();
    view()->setAlpha(1);
    window->activateOverlay(view(), UIWindowLevelNormal);
    // The list exists only after viewDidLoad, so the view must have been used before this line.
    // Five items give 5 * 48 + 16 = 256.
    setFrameHeight(*menuCollectionView_, double(menuItems_.size()) * menuRowHeight + 2 * menuPadding);
    menuCollectionView_->reloadData();

    // With the right corner at x = 300 and a width of 260, the frame starts at 40. A value other
    // than TopRight puts the left corner at the anchor.
    const CGRect frame({anchorPosition == TopRight ? anchor.x - menuWidth() : anchor.x, anchor.y}, frameSize(*menuCollectionView_));
    unfoldMenuPanel(*menuShadowView_, anchor, frame);
    unfoldMenuPanel(*menuClipView_, anchor, frame);
    scrim_->setAlpha(0);
    animateCollectionViewContent();
    bwl_animateWithDuration(menuWidenSeconds, BWLAnimationCurveTypeBirreloEaseInOut, [this] {
        // The layer's shadow has full opacity; the panel's alpha is what weakens it to a fifth.
        menuShadowView_->setAlpha(menuDimming);
        menuClipView_->setAlpha(1);
    });
    const auto announce = [](bool) { UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification); };
    bwl_animateWithDuration(
        menuUnrollSeconds, BWLAnimationCurveTypeBirreloEaseInOut, [this] { scrim_->setAlpha(menuDimming); }, announce);
}

void JEUOverflowMenuController::animateCollectionViewContent() {
    // After reloadData the visible cells exist only once the layout has run; without it there
    // would be nothing to animate.
    menuCollectionView_->layoutIfNeeded();
    const NSIndexPaths paths = menuCollectionView_->indexPathsForVisibleItems();
    // The added one avoids a division by zero and leaves room for the last row. With five rows a
    // step is 0.075 seconds, the delays run from 0.05 to 0.25, and the last row is done at 0.325,
    // within the unrolling time of 0.45.
    const double step = menuUnrollSeconds / double(paths.size() + 1);
    for (auto& path : paths) {
        const auto cell = menuCollectionView_->cellForItemAtIndexPath(path);
        const double delay = step * double(path.row() + 1) * 2 / 3;
        cell->setAlpha(0);
        cell->setTransform(CGAffineTransform::translation(0, -20));
        // Opacity and movement are animated separately because each follows its own curve.
        UIView::animateWithDuration(step, delay, 0, [&] { cell->setAlpha(1); });
        bwl_animateWithDuration(step, delay, BWLAnimationCurveTypeBirreloEaseInOut, 0, [&] { cell->setTransform({}); });
    }
}

void JEUOverflowMenuController::dismissForAction(const ActionId& actionId) {
    // The delegate may give up its reference to the menu during the call below, so this one keeps
    // it alive to the end of the method.
    const auto alive = strong(this);
    isOpen_ = false;
    const auto rollUp = [this] {
        view()->setAlpha(0);
        setFrameHeight(*menuShadowView_, 0);
        setFrameHeight(*menuClipView_, 0);
    };
    // The number is copied when the closing starts. If it was 3 and the menu has been presented
    // again, the member is 4 and the view stays.
    const auto leave = weakly(this, [this, presentation = presentations_](bool) {
        if (presentation != presentations_) return;  // it has been opened again
        view()->removeFromSuperview();
        // The closing left the view transparent; this restores it for the next presentation.
        view()->setAlpha(1);
        // Matches the hold in presentFromAnchorPoint and comes last among the uses of the menu,
        // which may have no other owner.
        Process::current().letGo(this);
        UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification);
    });
    bwl_animateWithDuration(menuCloseSeconds, BWLAnimationCurveTypeBirreloEaseIn, rollUp, leave);
    // The delegate hears of it while the list is still rolling up, with isOpen already false.
    if (const auto told = delegate.lock()) told->overflowMenuControllerWillDismissMenu(*this, actionId);
}

bool JEUOverflowMenuController::accessibilityPerformEscape() {
    dismiss();
    // True tells the system that the escape gesture has been handled here.
    return true;
}

}  // namespace dulm

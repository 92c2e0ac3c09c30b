/*
 * Moves a picture of a section under a pan while the real cells and header are transparent.
 * `handlePan` receives the gesture's events and acts by `state_`: `beginSwipe` makes the picture
 * and hides the views, `followFinger` transforms the picture, `letGo` decides how it ends. One way
 * out is `restorePanningCard`, which undoes what `beginSwipe` did and reports the cancel; the
 * other is the flight, after which the section's removal is up to the delegate.
 */
#include "ui/kit/tables/table_view_animations.h"

#include <numbers>

#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "platform/ui/transaction.h"

namespace dulm {

constexpr double swipeDeadZone = 50;  // in which the card only slides
constexpr double pendulumRadius = 400, widestSwing = std::numbers::pi / 6, swipeFollowFactor = 0.5669872981077806;
constexpr double swipeVelocityWeight = 0.05F;  // seconds
constexpr double throwOutDuration = 0.3, swingBackDuration = 0.2;

FUETableViewAnimations::FUETableViewAnimations(std::weak_ptr<FUETableViewDismissDelegate> delegate, std::weak_ptr<FUETableView> tableView,
                                               std::shared_ptr<UIView> controllerView)
    : delegate(std::move(delegate)), tableView(std::move(tableView)), controllerView_(std::move(controllerView)) {}

void FUETableViewAnimations::didMake() {
    panGesture_->addTarget({this, &FUETableViewAnimations::handlePan});
    panGesture_->maximumNumberOfTouches = 1;
    // The recognizer's enabled flag is itself the switch for swiping; no second field has to agree
    // with it.
    panGesture_->setEnabled(false);
    controllerView_->addGestureRecognizer(panGesture_);
}

// Asks about `dismissSection_`, so that must be set first. The bound keeps the delegate from being
// asked about a section that the table has lost.
bool FUETableViewAnimations::swipeToDismissAllowed(FUETableView& table) const {
    const auto asked = delegate.lock();
    return enableSwipeToDismissSection() && asked && dismissSection_ < table.numberOfSections() &&
           asked->tableViewCanSwipeToDismissAtSection(table, dismissSection_);
}

void FUETableViewAnimations::handlePan() {
    const auto table = tableView.lock();
    if (!table) return;
    const auto gesture = panGesture_->state();
    if (gesture == UIGestureRecognizerStateBegan) return beginSwipe(*table);
    // A pan that `beginSwipe` turned down leaves the state at Idle, so its later events end here.
    if (state_ != Following) return;
    if (!cardIsInItsPlace(*table)) return restorePanningCard();
    const bool allowed = swipeToDismissAllowed(*table);
    const double x = panGesture_->translationInView(table.get()).x;
    if (gesture == UIGestureRecognizerStateChanged) {
        if (allowed) followFinger(*table, x);
    } else if (gesture == UIGestureRecognizerStateEnded && allowed) {
        letGo(*table, x, panGesture_->velocityInView(table.get()).x);
    } else {
        // Reached when the gesture is cancelled, as happens if swiping is switched off midway, or
        // when it ends after permission was withdrawn.
        restorePanningCardIfNecessaryWithMomentumX(0);
    }
}

/// False when the table has changed under the finger: the section's number may be another card's by now.
bool FUETableViewAnimations::cardIsInItsPlace(FUETableView& table) const {
    const auto cells = table.visibleCells();  // a table that places a cell anew makes it opaque
    // One cell that is still transparent, was hidden by `beginSwipe` and still belongs to the
    // section is proof enough; the others may have scrolled away.
    return std::any_of(cells.begin(), cells.end(), [&](auto& cell) {
        const bool isHiddenHere = cell->alpha() == 0 && std::count(hiddenViews_.begin(), hiddenViews_.end(), cell) > 0;
        return isHiddenHere && table.indexPathForCell(cell.get())->section() == dismissSection_;
    });
}

/// That of the row or of the header there.
static std::optional<size_t> sectionAtPoint(UITableView& table, CGPoint point) {
    // A point on a footer or below the last card gives no section, and `beginSwipe` then drops the
    // gesture.
    if (const auto row = table.indexPathForRowAtPoint(point)) return row->section();
    for (const NSIndexPath& row : table.indexPathsForVisibleRows())
        if (table.rectForHeaderInSection(row.section()).contains(point)) return row.section();
    return std::nullopt;
}

/// Of the table's subviews alone, so without its scroll indicators.
static std::shared_ptr<UIImage> snapshotWithRect(UITableView& table, const CGRect& rect) {
    CGContext context(rect.size(), UIDevice::current().screenScale);
    for (const auto& view : table.subviews()) {
        if (view->isHidden() || view->alpha() == 0 || view->frame().intersection(rect).isEmpty()) continue;
        // Saved and restored around each view, or the shifts would add up. A view at y 340 in a
        // rectangle from y 300 is drawn at 40.
        context.saveState();
        context.translate(view->frame().x - rect.x, view->frame().y - rect.y);
        view->layer()->renderInContext(context);
        context.restoreState();
    }
    return context.image();
}

void FUETableViewAnimations::beginSwipe(FUETableView& table) {
    // Ends a return that is still running, since the fields below are about to be overwritten and
    // the old picture and its hidden cells would be left behind.
    if (state_ == Returning) restorePanningCard();
    const auto section = sectionAtPoint(table, panGesture_->locationInView(&table));
    if (!section) {  // this cancels the gesture
        panGesture_->setEnabled(false);
        panGesture_->setEnabled(true);
        return;
    }
    dismissSection_ = *section;
    if (!swipeToDismissAllowed(table)) return;
    if (const auto told = delegate.lock()) told->tableViewWillBeginSwipeToDismissAtSection(table, dismissSection_);

    state_ = Following;
    // The visible area is extended by one table height above and below, so a table 600 high makes
    // a picture of at most 1800.
    const double reach = table.bounds().height;  // of a very long card, the picture takes only what may swing into sight
    const CGRect card = table.rectForSection(dismissSection_).intersection(table.bounds().insetBy({-reach, 0, -reach, 0}));
    // Must be taken before the cells are hidden, because `snapshotWithRect` skips transparent
    // views, and before the picture itself becomes a subview.
    dismissSnapshotView_ = make<UIImageView>(snapshotWithRect(table, card));
    dismissSnapshotView_->setFrame(card);
    table.insertSubview(dismissSnapshotView_, 0);
    for (const NSIndexPath& row : table.indexPathsForRowsInRect(card))
        if (const auto cell = table.cellForRowAtIndexPath(row)) hiddenViews_.push_back(cell);
    if (const auto header = table.fue_headerViewForSection(dismissSection_)) hiddenViews_.push_back(header);
    for (const auto& view : hiddenViews_) view->setAlpha(0);
}

// Falls from 1 at the edge of the dead zone to 0.5 at the threshold and stays there. In a view 320
// wide the threshold is 160, so x = 105 is half the way, 55 of 110, and gives 0.75. `followFinger`
// uses it just beyond the dead zone.
double FUETableViewAnimations::dismissalAlphaForTranslationX(double x) const {
    const double way = std::abs(std::abs(x) - swipeDeadZone) / (distanceThresholdForDismissal() - swipeDeadZone);
    return 0.5 + 0.5 * (1 - std::min(1.0, way));
}

void FUETableViewAnimations::followFinger(FUETableView& table, double x) {
    const double beyond = std::abs(x) - swipeDeadZone;
    if (beyond <= 0) {
        dismissSnapshotView_->setTransform(CGAffineTransform::translation(x, 0));
        dismissSnapshotView_->setAlpha(1);
        return;
    }
    const double angle = std::copysign(beyond / table.bounds().width * widestSwing, x);
    // The lower limit keeps the card from jumping back when it leaves the dead zone: at x = 80 the
    // factor alone would give about 45, less than the 50 already covered.
    const double shift = std::copysign(std::max(std::abs(x) * swipeFollowFactor, swipeDeadZone), x);
    // Transforms work from the view's centre, so this turns the card about a point 400 below it
    // and then moves it by `shift`. In a table 320 wide, x = 130 is 80 beyond the dead zone and
    // tilts it by 7.5 degrees.
    const auto swung = CGAffineTransform::translation(0, -pendulumRadius).then(CGAffineTransform::rotation(angle));
    dismissSnapshotView_->setTransform(swung.then(CGAffineTransform::translation(shift, pendulumRadius)));
    dismissSnapshotView_->setAlpha(dismissalAlphaForTranslationX(x));
}

void FUETableViewAnimations::letGo(FUETableView& table, double x, double velocity) {
    // The speed counts as well as the distance. With a threshold of 160, x = 100 at 1400 points a
    // second reaches 170 and flies out, by at least the view's width; at 1000 it reaches 150 and
    // comes back.
    const double momentum = velocity * swipeVelocityWeight, reach = x + momentum;
    if (std::abs(reach) > distanceThresholdForDismissal())
        animateFinalCardDismissalToTranslationX(table, std::copysign(std::max(std::abs(reach), controllerView_->bounds().width), reach));
    else
        restorePanningCardIfNecessaryWithMomentumX(momentum);
}

static CGAffineTransform movedAlongOwnAxis(const CGAffineTransform& transform, double x) {
    // The shift is applied before the tilt, so the card moves along its own slanted edge rather
    // than the screen's.
    return CGAffineTransform::translation(x, 0).then(transform);
}

void FUETableViewAnimations::animateFinalCardDismissalToTranslationX(FUETableView& table, double x) {
    // State and hidden views are settled before the delegate is told, because it may change the
    // table from that call. The local `card` keeps hold of this picture even if another swipe
    // replaces the field.
    state_ = Idle;
    hiddenViews_.clear();  // the table makes whatever it shows again opaque
    const auto card = dismissSnapshotView_;
    if (const auto told = delegate.lock()) told->tableViewDidEndSwipeToDismissAtSection(table, dismissSection_);
    const auto fly = [&] {
        card->setTransform(movedAlongOwnAxis(card->transform(), x));
        card->setAlpha(0);
    };
    UIView::animateWithDuration(throwOutDuration, 0, UIViewAnimationOptionCurveEaseOut, fly,
                                weakly(card.get(), [view = card.get()](bool) { view->removeFromSuperview(); }));
}

void FUETableViewAnimations::restorePanningCardIfNecessaryWithMomentumX(double momentum) {
    const auto card = dismissSnapshotView_;
    if (card->transform() == CGAffineTransform()) return restorePanningCard();
    state_ = Returning;
    CAKeyframeAnimation swing("transform");
    swing.values = {card->transform(), movedAlongOwnAxis(card->transform(), momentum), CGAffineTransform()};
    swing.calculationMode = kCAAnimationCubic;
    // The middle key time is the share of the way spent on the overshoot. A card shifted by 40
    // with a momentum of 20 goes 20 out and 60 back, so it turns at 0.25. Without momentum the
    // second key coincides with the first, and the check avoids dividing zero by zero.
    const double there = std::abs(momentum), back = std::abs(movedAlongOwnAxis(card->transform(), momentum).tx);
    swing.keyTimes = {0, there > 0 ? there / (there + back) : 0, 1};  // at an even pace
    CABasicAnimation fade("opacity");
    fade.fromValue = card->alpha();
    fade.toValue = 1.0;
    CAAnimationGroup both;
    both.duration = swing.duration = fade.duration = swingBackDuration;
    both.fillMode = kCAFillModeBackwards;
    both.add(swing);
    both.add(fade);

    // The final values are set after the animations have read the current ones; once the animation
    // is removed, the card stays in its place.
    card->setTransform({});
    card->setAlpha(1);
    CATransaction::begin();
    // Set before the animation is added, as the block covers animations added after it. A newer
    // swipe may have ended this return already, hence the comparison of the picture as well as the
    // state.
    CATransaction::setCompletionBlock(weakly(this, [this, returned = std::weak_ptr(card)] {
        if (state_ == Returning && returned.lock() == dismissSnapshotView_) restorePanningCard();
    }));
    card->layer()->addAnimation(both, "");
    CATransaction::commit();
}

void FUETableViewAnimations::restorePanningCard() {
    state_ = Idle;
    dismissSnapshotView_->removeFromSuperview();
    // Views and picture are put right even if the table is gone; the delegate hears of it last,
    // when everything is back.
    for (const auto& view : std::exchange(hiddenViews_, {})) view->setAlpha(1);
    const auto table = tableView.lock();
    const auto told = delegate.lock();
    if (table && told) told->tableViewDidCancelSwipeToDismissAtSection(*table, dismissSection_);
}

}  // namespace dulm

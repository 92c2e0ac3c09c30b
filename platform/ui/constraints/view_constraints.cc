/*
 * Keeps what a view needs for layout by constraints and tells the layout engine when it must solve
 * again. The data sits in a LayoutItem made on first use, and until then the getters here answer
 * with defaults. Changes go into the item and then to LayoutEngine::invalidate(), while solving
 * and measuring are the engine's work.
 */
#include "platform/base/result.h"
#include "platform/ui/constraints/layout_engine.h"
#include "platform/ui/label.h"

namespace dulm {

// From the first call on, layOutByConstraints() hands this view to the engine, so the getters test
// layoutItem_ instead of calling this.
const std::shared_ptr<LayoutItem>& UIView::layoutItem() {
    if (!layoutItem_) layoutItem_ = std::make_shared<LayoutItem>(*this);
    return layoutItem_;
}

bool UIView::translatesAutoresizingMaskIntoConstraints() const { return !layoutItem_ || layoutItem_->translatesMask; }

// Asking for the value that already holds makes no item: true on a fresh view changes nothing.
void UIView::setTranslatesAutoresizingMaskIntoConstraints(bool translates) {
    if (translates == translatesAutoresizingMaskIntoConstraints()) return;
    layoutItem()->translatesMask = translates;
    constraintsDidMove();
}

NSLayoutConstraints UIView::constraints() const { return layoutItem_ ? layoutItem_->constraints : NSLayoutConstraints(); }

void UIView::addConstraint(const std::shared_ptr<NSLayoutConstraint>& added) {
    // The argument may refer to an element of a list that changes below, so a copy keeps the
    // constraint alive.
    const auto constraint = added;
    if (!constraint->liesIn(*this))
        throw NSException("NSGenericException",
                          constraint->description() + " names a view outside the " + isa().name() + " that is to hold it");
    // Adding twice is harmless. The call also makes the item, on which the lines below rely.
    if (constraint->holder_.lock() == layoutItem()) return;
    // Must come before holder_ is overwritten, or the former holder couldn't be found through it
    // any more.
    constraint->setActive(false);
    constraint->holder_ = layoutItem_;
    constraint->serial_ = LayoutItem::nextSerial();
    layoutItem_->constraints.push_back(constraint);
    LayoutEngine::invalidate(*this);
}

void UIView::removeConstraint(const std::shared_ptr<NSLayoutConstraint>& removed) {
    const auto constraint = removed;
    // Nothing erased means that another view or none holds it, and then its holder_ must stay as
    // it is.
    if (!layoutItem_ || !std::erase(layoutItem_->constraints, constraint)) return;
    constraint->holder_.reset();
    LayoutEngine::invalidate(*this);
}

void UIView::addConstraints(const NSLayoutConstraints& constraints) {
    // If one is refused with an exception, those before it stay added.
    for (auto& constraint : constraints) addConstraint(constraint);
}

void UIView::removeConstraints(const NSLayoutConstraints& constraints) {
    for (auto& constraint : constraints) removeConstraint(constraint);
}

void UIView::setNeedsUpdateConstraints() {
    needsUpdateConstraints_ = true;
    LayoutEngine::invalidate(*this);
}

void UIView::updateConstraintsIfNeeded() {
    // Subviews come first, from a copy, as an update may change the list.
    const auto views = subviews_;
    for (auto& view : views) view->updateConstraintsIfNeeded();
    // The flag falls before the call, so a request made during updateConstraints() is kept for the
    // next pass.
    if (std::exchange(needsUpdateConstraints_, false)) updateConstraints();
}

void UIView::invalidateIntrinsicContentSize() {
    if (!layoutItem_) return;
    layoutItem_->intrinsicSize.reset();
    // Where the mask is translated, only the stored size is dropped.
    if (!layoutItem_->translatesMask) LayoutEngine::invalidate(*this);
}

double UIView::contentHuggingPriorityForAxis(UILayoutConstraintAxis axis) const {
    // Beside a view that doesn't mind, it is the label that keeps its size.
    const double usual = UILayoutPriorityDefaultLow + (dynamic_cast<const UILabel*>(this) ? 1 : 0);
    // A priority that was set wins over the usual one.
    return layoutItem_ ? layoutItem_->hugging[axis].value_or(usual) : usual;
}

void UIView::setContentHuggingPriority(double priority, UILayoutConstraintAxis axis) {
    layoutItem()->hugging[axis] = priority;
    invalidateIntrinsicContentSize();
}

double UIView::contentCompressionResistancePriorityForAxis(UILayoutConstraintAxis axis) const {
    return layoutItem_ ? layoutItem_->resistance[axis] : UILayoutPriorityDefaultHigh;
}

void UIView::setContentCompressionResistancePriority(double priority, UILayoutConstraintAxis axis) {
    layoutItem()->resistance[axis] = priority;
    invalidateIntrinsicContentSize();
}

CGSize UIView::systemLayoutSizeFittingSize(CGSize target) {
    return systemLayoutSizeFittingSize(target, UILayoutPriorityFittingSizeLevel, UILayoutPriorityFittingSizeLevel);
}

CGSize UIView::systemLayoutSizeFittingSize(CGSize target, double horizontalPriority, double verticalPriority) {
    return LayoutEngine::fittingSize(*this, target, horizontalPriority, verticalPriority);
}

// What views tell of themselves

void UIView::layOutByConstraints() {
    if (layoutItem_ || requiresConstraintBasedLayout()) LayoutEngine::layOut(*this);
}

void UIView::constraintsDidMove() {
    if (!layoutItem_) return;
    // The superview is concerned only if constraints place this view.
    if (superview_ && !layoutItem_->translatesMask) LayoutEngine::invalidate(*superview_);
    LayoutEngine::invalidate(*this);
}

/// Only the view itself is laid out again: its superview may be in the middle of placing it.
void UIView::givenFrameDidChange() {
    if (!layoutItem_ || !layoutItem_->translatesMask || layoutItem_->givenFrame == frame()) return;
    layoutItem_->solvedBy.reset();
    setNeedsLayout();
}

/// After a view has been taken out of this one.
void UIView::dropConstraintsToOutside() {
    // An ancestor may hold constraints on the view taken out, so the walk goes up to the root.
    // constraints() returns a copy, which lets the loop remove from the original.
    for (UIView* holder = this; holder; holder = holder->superview_)
        for (auto& constraint : holder->constraints())
            if (!constraint->liesIn(*holder)) holder->removeConstraint(constraint);
}

}  // namespace dulm

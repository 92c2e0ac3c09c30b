/*
 * Writes the constraints and content sizes of a view tree down as linear rules, has the solver
 * find values for them and sets these as bounds, centers and content sizes. layOut runs the whole
 * path from the outermost view: solve gathers rules into wanted_, tellSolver passes on the
 * differences, wrapTexts may call for a second round, and apply sets the results. fittingSize goes
 * the same way with an engine of its own, but stops short of apply. round_ stamps what the current
 * round has named, and tellSolver drops whatever carries an older stamp.
 */
#include "platform/ui/constraints/layout_engine.h"

#include "platform/system/device.h"
#include "platform/ui/application.h"
#include "platform/ui/label.h"
#include "platform/ui/text/text_view.h"

namespace dulm {

// Above every wish, but not required: margins in a view that has no size yet are no conflict.
constexpr double priorityOfHavingRoom = LinearSolver::required - 0.001;

uint64_t LayoutItem::nextSerial() {
    struct LayoutSerials : NSObject {
        uint64_t last = 0;
    };
    return ++shared<LayoutSerials>().last;
}

UIView& LayoutEngine::outermost(UIView& view) {
    UIView* found = &view;
    for (UIView* above = &view; above; above = above->superviewOrNull())
        if (above->layoutItem_) found = above;
    return *found;
}

void LayoutEngine::invalidate(UIView& view) {
    // Both are marked, so layout may start at either: layOut finds no valid solution there and
    // solves the whole tree again.
    for (UIView* marked : {&view, &outermost(view)}) {
        marked->layoutItem()->solvedBy.reset();
        marked->setNeedsLayout();
    }
}

void LayoutEngine::layOut(UIView& view) {
    const auto& engineOfRoot = outermost(view).layoutItem()->engine;
    const LayoutItem& item = *view.layoutItem();
    // The null test comes first, as an item never solved would otherwise match a root that has no
    // engine yet. A view moved to another tree meets a different engine and is solved anew.
    if (engineOfRoot && item.solvedBy.lock() == engineOfRoot && item.alignmentInsets == view.alignmentRectInsets()) return;
    outermost(view).updateConstraintsIfNeeded();
    // Looked up again, because updating the constraints may have changed which view is outermost.
    UIView& root = outermost(view);
    if (!root.layoutItem()->engine) root.layoutItem()->engine = std::make_shared<LayoutEngine>();
    // A copy of the pointer, which keeps the engine alive while apply calls into views.
    const auto engine = root.layoutItem()->engine;
    engine->solve(root);
    engine->apply();
}

static double onPixel(double length) {
    const double scale = UIDevice::current().screenScale;
    return std::round(length * scale) / scale;
}

CGSize LayoutEngine::fittingSize(UIView& view, CGSize target, double horizontalPriority, double verticalPriority) {
    view.updateConstraintsIfNeeded();
    LayoutEngine engine;
    // Makes the view count as placed, so that its width and height are unknowns even if its frame
    // is otherwise given.
    engine.fitted_ = &view;
    LayoutItem& item = *view.layoutItem();
    engine.solve(view, [&] {
        // -1 and -2 can't clash with the item's own rules, numbered 1 to 6. A target of 0 at a low
        // priority makes the view as small as the stronger rules allow.
        engine.wantLength(item, -1, UILayoutConstraintAxisHorizontal, LinearSolver::Equal, target.width, horizontalPriority);
        engine.wantLength(item, -2, UILayoutConstraintAxisVertical, LinearSolver::Equal, target.height, verticalPriority);
    });
    for (auto& measured : engine.items_) measured->solvedBy.reset();  // labels may have been wrapped for another width
    return {onPixel(engine.valueOf(view, Width)), onPixel(engine.valueOf(view, Height))};
}

void LayoutEngine::solve(UIView& root, const std::function<void()>& addMore) {
    rightToLeft_ = userInterfaceLayoutDirection(UIApplication::sharedApplication()) == UIUserInterfaceLayoutDirectionRightToLeft;
    const auto solveOnce = [&] {
        ++round_;
        items_.clear();
        wanted_.clear();
        gather(root);
        if (addMore) addMore();
        tellSolver();
    };
    solveOnce();
    // Just one more round with the new heights, even if these would alter a width again.
    if (wrapTexts()) solveOnce();
}

// The rules

LayoutEngine::Unknowns& LayoutEngine::unknownsOf(UIView& view) {
    const auto [place, isNew] = unknowns_.try_emplace(view.layoutItem()->serial);
    Unknowns& unknowns = place->second;
    if (isNew)
        for (auto& variable : unknowns.variables) variable = solver_.newVariable();
    // The first use in a round clears what the last one said about content, and sets the stamp by
    // which tellSolver keeps the entry.
    if (std::exchange(unknowns.round, round_) != round_) unknowns.sizesContent = {};
    return unknowns;
}

void LayoutEngine::gather(UIView& view) {
    if (const auto& item = view.layoutItem_) {
        items_.push_back(item);
        item->givenFrame = view.frame();
        item->alignmentInsets = view.alignmentRectInsets();
        if (isPlaced(view)) wantIntrinsicSize(*item);
        for (auto& constraint : item->constraints) want(*constraint, view);
        // Comes after the constraints, and views above come before those in them: a constraint
        // that names this view is held by it or by a view above, so it has been written down by
        // now.
        if (isPlaced(view)) wantRoom(*item);
    }
    for (auto& subview : view.subviews()) gather(*subview);
}

void LayoutEngine::wantIntrinsicSize(LayoutItem& item) {
    if (!item.intrinsicSize) {
        item.intrinsicSize = item.view.intrinsicContentSize();
        item.wrappedAt = -1;
    }
    for (auto axis : {UILayoutConstraintAxisHorizontal, UILayoutConstraintAxisVertical}) {
        const double length = axis == UILayoutConstraintAxisHorizontal ? item.intrinsicSize->width : item.intrinsicSize->height;
        if (length == UIView::UIViewNoIntrinsicMetric) continue;
        // Two wishes for each axis, not to grow and not to shrink. With hugging at 250 and
        // resistance at 750, a view 24 wide is stretched sooner than squeezed.
        wantLength(item, 1 + axis, axis, LinearSolver::AtMost, length, item.view.contentHuggingPriorityForAxis(axis));
        wantLength(item, 3 + axis, axis, LinearSolver::AtLeast, length, item.resistance[axis]);
    }
}

/// No length is less than 0. A view that no rule names gets none now, and so keeps its frame.
void LayoutEngine::wantRoom(LayoutItem& item) {
    const auto found = unknowns_.find(item.serial);
    // An entry from an earlier round may still be there; only the stamp tells that a rule of this
    // round named the view.
    if (found == unknowns_.end() || found->second.round != round_) return;
    for (int axis : {0, 1}) wantLength(item, 5 + axis, axis, LinearSolver::AtLeast, 0, priorityOfHavingRoom);
}

void LayoutEngine::wantLength(LayoutItem& item, int number, int axis, LinearSolver::Relation relation, double length, double priority) {
    // A width of at least 24 is written as width - 24 ≥ 0.
    LinearSolver::Rule rule{{}, -length, relation, priority};
    addQuantity(rule, 1, item.view, Quantity(Width + axis));
    wanted_.push_back({{item.serial, number}, std::move(rule), nullptr});
}

static bool followsWriting(NSLayoutAttribute attribute) {
    return attribute == NSLayoutAttributeLeading || attribute == NSLayoutAttributeTrailing;
}

void LayoutEngine::want(const NSLayoutConstraint& constraint, UIView& holder) {
    UIView *first = constraint.firstItem(), *second = constraint.secondItem();
    LinearSolver::Rule rule{{}, -constraint.constant(), LinearSolver::Relation(constraint.relation), constraint.priority()};
    // From right to left the rule is negated, so that constants point the other way. Leading =
    // superview's leading + 8 becomes -right + superview's right - 8 = 0, which puts the right
    // edge 8 inside; with ≥ it stays at least 8 inside.
    const bool isMirrored = rightToLeft_ && (followsWriting(constraint.firstAttribute) || followsWriting(constraint.secondAttribute));
    const double sign = isMirrored ? -1 : 1;
    addAttribute(rule, sign, *first, constraint.firstAttribute, second, holder);
    if (second) addAttribute(rule, -sign * constraint.multiplier, *second, constraint.secondAttribute, first, holder);
    wanted_.push_back({{constraint.serial_, 0}, std::move(rule), &constraint});
}

/// An attribute of the view's alignment rectangle, measured from the holder's corner.
void LayoutEngine::addAttribute(LinearSolver::Rule& rule, double factor, UIView& view, NSLayoutAttribute attribute, const UIView* other,
                                UIView& holder) {
    // Must come first: the tests below know only left and right as horizontal edges.
    if (followsWriting(attribute))
        attribute = (attribute == NSLayoutAttributeLeading) != rightToLeft_ ? NSLayoutAttributeLeft : NSLayoutAttributeRight;
    const bool isLength = attribute == NSLayoutAttributeWidth || attribute == NSLayoutAttributeHeight;
    const bool isCenter = attribute == NSLayoutAttributeCenterX || attribute == NSLayoutAttributeCenterY;
    const bool isStart = attribute == NSLayoutAttributeLeft || attribute == NSLayoutAttributeTop;
    const bool horizontal =
        attribute <= NSLayoutAttributeRight || attribute == NSLayoutAttributeWidth || attribute == NSLayoutAttributeCenterX;
    const int axis = horizontal ? UILayoutConstraintAxisHorizontal : UILayoutConstraintAxisVertical;
    const UIEdgeInsets insets = view.alignmentRectInsets();
    const double before = horizontal ? insets.left : insets.top, after = horizontal ? insets.right : insets.bottom;

    if (!isLength) {
        // Positions are relative to the superview, so they add up on the way to the holder: 5 in a
        // box at 20 gives 25. The holder itself counts from 0.
        for (UIView* inner = &view; inner != &holder; inner = inner->superviewOrNull())
            addQuantity(rule, factor, *inner, Quantity(X + axis));
        rule.constant += factor * before;
    }
    if (attribute == NSLayoutAttributeBaseline) rule.constant += factor * (after - view.baselineOffsetFromBottom());
    if (isStart) return;
    const bool ofContent =
        !isLength && !isCenter && other && other != &view && dynamic_cast<UIScrollView*>(&view) && other->isDescendantOfView(&view);
    if (ofContent) unknownsOf(view).sizesContent[axis] = true;
    // With insets of 2 and 4 and a width of 40, the right edge is x + 2 + 34 = x + 36 and the
    // center x + 2 + 17 = x + 19.
    const double part = isCenter ? factor / 2 : factor;
    addQuantity(rule, part, view, Quantity((ofContent ? ContentWidth : Width) + axis));
    rule.constant -= part * (before + after);
}

/// The frame without the transform, which constraints don't see.
static CGRect uprightFrame(const UIView& view) {
    const CGPoint anchor = view.layer()->anchorPoint();
    const CGSize size = view.bounds().size();
    return {{view.center().x - anchor.x * size.width, view.center().y - anchor.y * size.height}, size};
}

void LayoutEngine::addQuantity(LinearSolver::Rule& rule, double factor, UIView& view, Quantity quantity) {
    // A given frame goes into the constant, not the terms, so moving such a view only calls for
    // setConstant. A content size is unknown even when the frame is given.
    if (isPlaced(view) || quantity >= ContentWidth) return rule.terms.push_back({unknownsOf(view).variables[quantity], factor});
    const CGRect frame = uprightFrame(view);
    rule.constant += factor * std::array{frame.x, frame.y, frame.width, frame.height}[quantity];
}

/// What goes is taken out first and what comes is put in last, so that nothing conflicts on the way.
void LayoutEngine::tellSolver() {
    // Lower serials are added first and so win a conflict among required rules.
    std::sort(wanted_.begin(), wanted_.end(), [](auto& a, auto& b) { return a.key < b.key; });
    // These pointers stay good while other entries come and go, since a map doesn't move its
    // entries.
    std::vector<Known*> places;
    for (auto& wanted : wanted_) {
        Known& known = *places.emplace_back(&known_[wanted.key]);
        const LinearSolver::Rule &old = known.rule, &now = wanted.rule;
        // Only a constant can be changed in place; any other difference means taking the rule out
        // here and adding it again below.
        if (known.id && (old.terms != now.terms || old.relation != now.relation || old.priority != now.priority))
            solver_.remove(*std::exchange(known.id, std::nullopt));
        known.round = round_;
    }
    std::erase_if(known_, [&](auto& entry) {
        if (entry.second.round != round_ && entry.second.id) solver_.remove(*entry.second.id);
        return entry.second.round != round_;
    });
    std::erase_if(unknowns_, [&](auto& entry) { return entry.second.round != round_; });

    for (size_t i = 0; i < places.size(); ++i) {
        Known& known = *places[i];
        const double constant = wanted_[i].rule.constant;
        // On failure the solver has already dropped the rule; without an id it gets another try
        // below.
        if (known.id && known.rule.constant != constant && !solver_.setConstant(*known.id, constant)) known.id.reset();
        known.rule = std::move(wanted_[i].rule);
    }
    for (size_t i = 0; i < places.size(); ++i) {
        Known& known = *places[i];
        // Rules left out before are tried again each round, as what they conflicted with may have
        // gone. The complaint comes once for as long as the rule stays wanted.
        if (!known.id) known.id = solver_.add(known.rule);
        if (known.id || std::exchange(known.complained, true)) continue;
        const NSLayoutConstraint* constraint = wanted_[i].constraint;
        complain("Constraints conflict; left out: " + (constraint ? constraint->description() : "the size of a view's content"));
    }
}

static bool wrapsAtAnyWidth(const UIView& view) {
    if (const auto* label = dynamic_cast<const UILabel*>(&view))
        return label->numberOfLines() != 1 && label->preferredMaxLayoutWidth() <= 0;
    const auto* text = dynamic_cast<const UITextView*>(&view);
    return text && !text->scrollEnabled;
}

/// A text of several lines learns its width from the solution, and only then knows its height. True when one has changed.
bool LayoutEngine::wrapTexts() {
    bool changed = false;
    for (auto& item : items_) {
        if (!isPlaced(item->view) || !wrapsAtAnyWidth(item->view)) continue;
        const double width = onPixel(valueOf(item->view, Width));
        // A width already measured needs no second look. A text of 300 by 20 that is held to 150
        // may come out 40 high: the height differs, and a second round is due.
        if (std::exchange(item->wrappedAt, width) == width) continue;
        const double height = item->view.sizeThatFits({width, 0}).height;
        changed |= item->intrinsicSize && std::exchange(item->intrinsicSize->height, height) != height;
    }
    return changed;
}

// The frames

void LayoutEngine::apply() {
    struct Result {
        std::shared_ptr<UIView> view;
        std::optional<CGRect> frame;
        std::array<std::optional<double>, 2> content;
    };
    std::vector<Result> results;  // all are read before a view hears of it, which may do anything
    for (auto& item : std::exchange(items_, {})) {
        // Set before any view is touched, so that a change a view makes while frames are being set
        // clears it again and isn't lost.
        item->solvedBy = weak_from_this();
        const auto found = unknowns_.find(item->serial);
        const auto view = backTo(&item->view);
        if (found == unknowns_.end() || !view) continue;
        const auto value = [&](int quantity) { return onPixel(solver_.value(found->second.variables[size_t(quantity)])); };
        Result& result = results.emplace_back(Result{view, {}, {}});
        if (isPlaced(*view)) result.frame = CGRect(value(X), value(Y), std::max(value(Width), 0.0), std::max(value(Height), 0.0));
        for (size_t axis : {0u, 1u})
            if (found->second.sizesContent[axis]) result.content[axis] = value(ContentWidth + int(axis));
    }
    for (auto& [view, frame, content] : results) {
        if (frame && *frame != uprightFrame(*view)) {
            const CGPoint anchor = view->layer()->anchorPoint();
            // Bounds and center are set instead of the frame, which depends on the transform. The
            // origin is kept, as in a scroll view it is the scroll position.
            view->setBounds({view->bounds().origin(), frame->size()});
            view->setCenter({frame->x + anchor.x * frame->width, frame->y + anchor.y * frame->height});
        }
        // The cast needs no check: sizesContent is set only where addAttribute has found a scroll
        // view.
        auto* scroll = content[0] || content[1] ? static_cast<UIScrollView*>(view.get()) : nullptr;
        if (scroll)
            scroll->setContentSize({content[0].value_or(scroll->contentSize().width), content[1].value_or(scroll->contentSize().height)});
    }
}

}  // namespace dulm

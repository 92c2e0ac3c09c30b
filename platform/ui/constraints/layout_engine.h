#pragma once
#include <unordered_map>

#include "platform/ui/constraints/layout_constraint.h"
#include "platform/ui/constraints/solver.h"

namespace dulm {

/// What a view has once it has to do with constraints.
struct LayoutItem {
    explicit LayoutItem(UIView& view) : view(view), serial(nextSerial()) {}
    static uint64_t nextSerial();

    UIView& view;  // owns the item
    const uint64_t serial;
    NSLayoutConstraints constraints;
    bool translatesMask = true;
    std::array<std::optional<double>, 2> hugging;  // by axis
    std::array<double, 2> resistance{UILayoutPriorityDefaultHigh, UILayoutPriorityDefaultHigh};
    std::optional<CGSize> intrinsicSize;  // as last asked
    double wrappedAt = -1;                // the width for which that height was measured
    CGRect givenFrame;                    // as last solved with, like the next
    UIEdgeInsets alignmentInsets;

    std::shared_ptr<LayoutEngine> engine;  // of the outermost item only
    std::weak_ptr<LayoutEngine> solvedBy;  // none after a change
};

/// Turns the constraints in a tree of views into frames. It belongs to the outermost view that has to do with constraints. For each
/// layout it writes down all rules, which is cheap, and tells the solver only what differs from the last time. Views call it; nobody
/// else needs to. Main thread.
class LayoutEngine : public std::enable_shared_from_this<LayoutEngine> {
public:
    static void invalidate(UIView& view);
    static void layOut(UIView& view);  // all the tree that it is in, if something has changed
    static CGSize fittingSize(UIView& view, CGSize target, double horizontalPriority, double verticalPriority);

private:
    enum Quantity { X, Y, Width, Height, ContentWidth, ContentHeight };
    struct Unknowns {
        std::array<LinearSolver::Variable, 6> variables;  // of the frame, in the superview
        std::array<bool, 2> sizesContent{};
        uint64_t round = 0;
    };
    struct Known {
        LinearSolver::Rule rule;
        std::optional<LinearSolver::RuleId> id;  // none while it is left out
        uint64_t round = 0;
        bool complained = false;
    };
    using Key = std::pair<uint64_t, int>;  // the serial of a constraint, or of an item and which of its own rules
    struct Wanted {
        Key key;
        LinearSolver::Rule rule;
        const NSLayoutConstraint* constraint;
    };

    static UIView& outermost(UIView& view);
    void solve(UIView& root, const std::function<void()>& addMore = {});
    void gather(UIView& view);
    void wantIntrinsicSize(LayoutItem& item);
    void wantRoom(LayoutItem& item);
    void wantLength(LayoutItem& item, int number, int axis, LinearSolver::Relation relation, double length, double priority);
    void want(const NSLayoutConstraint& constraint, UIView& holder);
    void addAttribute(LinearSolver::Rule& rule, double factor, UIView& view, NSLayoutAttribute attribute, const UIView* other,
                      UIView& holder);
    void addQuantity(LinearSolver::Rule& rule, double factor, UIView& view, Quantity quantity);
    void tellSolver();
    bool wrapTexts();
    void apply();
    Unknowns& unknownsOf(UIView& view);
    double valueOf(UIView& view, Quantity quantity) { return solver_.value(unknownsOf(view).variables[quantity]); }
    bool isPlaced(const UIView& view) const { return &view == fitted_ || !view.translatesAutoresizingMaskIntoConstraints(); }

    LinearSolver solver_;
    std::unordered_map<uint64_t, Unknowns> unknowns_;
    std::map<Key, Known> known_;
    uint64_t round_ = 0;
    const UIView* fitted_ = nullptr;  // whose size is asked for
    // While it solves
    std::vector<Wanted> wanted_;
    std::vector<std::shared_ptr<LayoutItem>> items_;
    bool rightToLeft_ = false;
};

}  // namespace dulm

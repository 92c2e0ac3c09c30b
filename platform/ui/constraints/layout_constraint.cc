/*
 * Ties an attribute of one view to a number or to an attribute of another view, and finds the view
 * that is to hold the tie. Activating climbs from the first item to the nearest view with both
 * items in it; deactivating goes through that holder. A new constant or priority computes nothing
 * by itself: it marks the holder, and the engine reads the value when it next solves.
 */
#include "platform/ui/constraints/layout_constraint.h"

#include "platform/base/format.h"
#include "platform/base/result.h"
#include "platform/ui/constraints/layout_engine.h"

namespace dulm {

NSLayoutConstraint::NSLayoutConstraint(UIView* firstItem, NSLayoutAttribute firstAttribute, NSLayoutRelation relation, UIView* secondItem,
                                       NSLayoutAttribute secondAttribute, double multiplier, double constant)
    : firstAttribute(firstAttribute),
      secondAttribute(secondItem ? secondAttribute : NSLayoutAttributeNotAnAttribute),
      relation(relation),
      multiplier(multiplier),
      constant_(constant) {
    // NotAnAttribute is 0, so a plain test finds it. A second attribute without a second item is
    // no error, as it has been dropped above.
    if (!firstItem || !firstAttribute || (secondItem && !secondAttribute))
        throw NSException("NSInvalidArgumentException", "a constraint lacks its item or an attribute");
    first_ = firstItem->layoutItem();
    if (secondItem) second_ = secondItem->layoutItem();
}

static UIView* viewOfItem(const std::weak_ptr<LayoutItem>& item) {
    const auto alive = item.lock();
    return alive ? &alive->view : nullptr;
}

UIView* NSLayoutConstraint::firstItem() const { return viewOfItem(first_); }
UIView* NSLayoutConstraint::secondItem() const { return viewOfItem(second_); }

bool NSLayoutConstraint::liesIn(const UIView& view) const {
    const auto inside = [&](const UIView* item) { return item && item->isDescendantOfView(&view); };
    // Asks for the attribute, not the item: once the second item has gone, the constraint lies in
    // no view, instead of passing for one that never had a second item.
    return inside(firstItem()) && (!secondAttribute || inside(secondItem()));
}

void NSLayoutConstraint::setConstant(double constant) {
    if (std::exchange(constant_, constant) != constant) changed();
}

void NSLayoutConstraint::setPriority(double priority) {
    if (std::exchange(priority_, priority) != priority) changed();
}

void NSLayoutConstraint::changed() {
    // Without a holder the new value is just kept until the constraint is activated.
    if (UIView* holder = viewOfItem(holder_)) LayoutEngine::invalidate(*holder);
}

void NSLayoutConstraint::setActive(bool active) {
    if (active == isActive()) return;
    if (!active) return viewOfItem(holder_)->removeConstraint(strong(this));
    // For two siblings the climb ends at their superview; when the second item lies in the first,
    // at the first item itself. Items in separate trees run out of superviews and raise.
    UIView* holder = firstItem();
    while (holder && !liesIn(*holder)) holder = holder->superviewOrNull();
    if (!holder) throw NSException("NSGenericException", "no view has both items of " + description() + " in it");
    holder->addConstraint(strong(this));
}

void NSLayoutConstraint::activateConstraints(const NSLayoutConstraints& constraints) {
    for (auto& constraint : constraints) constraint->setActive(true);
}

void NSLayoutConstraint::deactivateConstraints(const NSLayoutConstraints& constraints) {
    for (auto& constraint : constraints) constraint->setActive(false);
}

std::string NSLayoutConstraint::description() const {
    // Indexed by the enum's values, so the order must follow it. Relations start at -1, hence the
    // + 1 below.
    static constexpr const char* attributes[] = {"",         "left",  "right",  "top",     "bottom",  "leading",
                                                 "trailing", "width", "height", "centerX", "centerY", "baseline"};
    static constexpr const char* relations[] = {"<=", "=", ">="};
    const auto named = [](const UIView* view, NSLayoutAttribute attribute) {
        return (view ? view->isa().name() : "nothing") + "." + attributes[attribute];
    };
    const std::string other = secondAttribute ? format("%g * %@ + ", multiplier, named(secondItem(), secondAttribute)) : "";
    return format("<%@ %@ %@%g>", named(firstItem(), firstAttribute), relations[relation + 1], other, constant_);
}

}  // namespace dulm

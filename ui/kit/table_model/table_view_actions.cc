/*
 * Finds what a row's object should do, runs it, and passes the call on to the next delegate.
 * Objects come from the table's model and are matched by themselves first, then by their class and
 * the classes above it. The same lookup sets a cell's accessory and selection style before it
 * shows, so a row's look agrees with what a tap does.
 */
#include "ui/kit/table_model/table_view_actions.h"

namespace dulm {

TableViewActions::Object TableViewActions::attach(Object object, Action Actions::*which, Action action) {
    // Entries of objects that are gone are dropped here, at the next attachment.
    std::erase_if(ofObjects_, [](auto& entry) { return entry.first.expired(); });
    // Sets one action and leaves the object's others, so a tap and a detail action can be attached
    // in turn.
    ofObjects_[object].*which = std::move(action);
    return object;
}

void TableViewActions::attachToClass(Class type, Actions actions) {
    std::erase_if(ofClasses_, [&](auto& entry) { return entry.first == type; });
    ofClasses_.emplace_back(type, std::move(actions));
}

const TableViewActions::Actions* TableViewActions::actionForObjectOrClassOfObject(const Object& object) const {
    if (!object) return nullptr;
    // An object's own entry hides its class's as a whole: with just a detail action of its own, it
    // doesn't get the class's tap.
    if (const auto own = ofObjects_.find(object); own != ofObjects_.end()) return &own->second;
    for (std::optional<Class> type = object->isa(); type; type = type->parent())
        for (auto& entry : ofClasses_)
            if (entry.first == *type) return &entry.second;
    return nullptr;
}

UITableViewCellAccessoryType TableViewActions::accessoryTypeForObject(const Object& object) const {
    const Actions* actions = actionForObjectOrClassOfObject(object);
    if (actions && actions->detail) return UITableViewCellAccessoryDetailDisclosureButton;
    return actions && actions->navigate ? UITableViewCellAccessoryDisclosureIndicator : UITableViewCellAccessoryNone;
}

std::shared_ptr<TableViewActions> TableViewActions::forwardingTo(std::weak_ptr<UITableViewDelegate> delegate) {
    next_ = std::move(delegate);
    return strong(this);
}

static TableViewModel::Object objectInRow(const UITableView& table, const NSIndexPath& path) {
    // With another kind of data source there is no object, hence no action, and calls are simply
    // passed on.
    const auto model = std::dynamic_pointer_cast<TableViewModel>(table.dataSource());
    return model ? model->objectAtIndexPath(path) : nullptr;
}

void TableViewActions::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    const Object object = objectInRow(table, path);
    const Actions* actions = actionForObjectOrClassOfObject(object);
    const UITableViewCellAccessoryType accessory = accessoryTypeForObject(object);
    // A checkmark stays if the object asks for no accessory. Anything else is overwritten, as a
    // reused cell may still have the arrow of its last row.
    const bool isCellsOwn = accessory == UITableViewCellAccessoryNone && cell.accessoryType() == UITableViewCellAccessoryCheckmark;
    if (!isCellsOwn) cell.setAccessoryType(accessory);
    cell.setSelectionStyle(actions && (actions->tap || actions->navigate) ? UITableViewCellSelectionStyleDefault
                                                                          : UITableViewCellSelectionStyleNone);
    next()->tableViewWillDisplayCell(table, cell, path);
}

void TableViewActions::tableViewDidSelectRow(UITableView& table, const NSIndexPath& path) {
    const Object object = objectInRow(table, path);
    if (const Actions* found = actionForObjectOrClassOfObject(object)) {
        const Actions actions = *found;  // one of them may attach others
        // Both run if both are set, the tap first.
        for (const Action* action : {&actions.tap, &actions.navigate})
            if (*action && (*action)(object, path)) table.deselectRowAtIndexPath(path, true);
    }
    next()->tableViewDidSelectRow(table, path);
}

void TableViewActions::tableViewAccessoryButtonTapped(UITableView& table, const NSIndexPath& path) {
    const Object object = objectInRow(table, path);
    const Actions* actions = actionForObjectOrClassOfObject(object);
    // Calls a copy, since the action may attach others and so replace itself.
    if (const Action detail = actions ? actions->detail : nullptr) detail(object, path);
    next()->tableViewAccessoryButtonTapped(table, path);
}

}  // namespace dulm

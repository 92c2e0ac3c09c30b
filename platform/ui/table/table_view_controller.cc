#include "platform/ui/table/table_view_controller.h"

namespace dulm {

void UITableViewController::loadView() {
    const auto table = make<UITableView>(UIScreen::mainScreen().bounds(), style_);
    table->setDataSource(strong(this));
    table->setDelegate(strong(this));
    setView(table);
}

void UITableViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    if (clearsSelectionOnViewWillAppear) tableView()->selectRowAtIndexPath(std::nullopt, animated);
}

void UITableViewController::setEditing(bool editing, bool animated) {
    UIViewController::setEditing(editing, animated);
    tableView()->setEditing(editing, animated);
}

}  // namespace dulm

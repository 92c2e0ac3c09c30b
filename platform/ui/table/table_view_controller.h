#pragma once
#include "platform/ui/table/table_view.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// A screen that is a table, and its data source and delegate.
class UITableViewController : public UIViewController, public UITableViewDataSource, public UITableViewDelegate {
public:
    explicit UITableViewController(UITableViewStyle style = UITableViewStylePlain) : style_(style) {}
    std::shared_ptr<UITableView> tableView() { return std::dynamic_pointer_cast<UITableView>(view()); }
    bool clearsSelectionOnViewWillAppear = true;

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void setEditing(bool editing, bool animated = false) override;  // its table, too

private:
    const UITableViewStyle style_;
};

}  // namespace dulm

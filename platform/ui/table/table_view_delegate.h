#pragma once
#include "platform/ui/scroll_view.h"
#include "platform/ui/table/table_view_cell.h"

namespace dulm {

/// What a table shows, and what the user may do to it.
class UITableViewDataSource {
public:
    virtual ~UITableViewDataSource() = default;
    virtual size_t numberOfSectionsInTableView(UITableView&) { return 1; }
    virtual size_t tableViewNumberOfRowsInSection(UITableView&, size_t /*section*/) { return 0; }
    virtual std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView&, const NSIndexPath&) { return nullptr; }
    virtual std::string tableViewTitleForHeader(UITableView&, size_t /*section*/) { return ""; }
    virtual std::string tableViewTitleForFooter(UITableView&, size_t /*section*/) { return ""; }

    virtual bool tableViewCanEditRow(UITableView&, const NSIndexPath&) { return false; }
    /// The user wants the row deleted, or one inserted. The data source does it, and tells the table.
    virtual void tableViewCommitEditingStyle(UITableView&, UITableViewCellEditingStyle, const NSIndexPath&) {}
    virtual bool tableViewCanMoveRow(UITableView&, const NSIndexPath&) { return false; }
    virtual void tableViewMoveRow(UITableView&, const NSIndexPath& /*from*/, const NSIndexPath& /*to*/) {}
};

/// How a table looks, and what the user does in it. A height that isn't given is the table's own.
class UITableViewDelegate : public virtual UIScrollViewDelegate {
public:
    virtual std::optional<double> tableViewHeightForRow(UITableView&, const NSIndexPath&) { return std::nullopt; }
    virtual std::optional<double> tableViewHeightForHeader(UITableView&, size_t /*section*/) { return std::nullopt; }
    virtual std::optional<double> tableViewHeightForFooter(UITableView&, size_t /*section*/) { return std::nullopt; }
    virtual std::shared_ptr<UIView> tableViewViewForHeader(UITableView&, size_t /*section*/) { return nullptr; }  // in place of the title
    virtual std::shared_ptr<UIView> tableViewViewForFooter(UITableView&, size_t /*section*/) { return nullptr; }
    virtual void tableViewWillDisplayCell(UITableView&, UITableViewCell&, const NSIndexPath&) {}
    virtual void tableViewDidEndDisplayingCell(UITableView&, UITableViewCell&, const NSIndexPath&) {}

    // A tap on another row tells first of the old one's deselection. What is selected in code isn't told.
    virtual bool tableViewShouldHighlightRow(UITableView&, const NSIndexPath&) { return true; }
    virtual std::optional<NSIndexPath> tableViewWillSelectRow(UITableView&, const NSIndexPath& path) { return path; }
    virtual void tableViewDidSelectRow(UITableView&, const NSIndexPath&) {}
    virtual void tableViewDidDeselectRow(UITableView&, const NSIndexPath&) {}
    virtual void tableViewAccessoryButtonTapped(UITableView&, const NSIndexPath&) {}

    virtual UITableViewCellEditingStyle tableViewEditingStyleForRow(UITableView&, const NSIndexPath&) {
        return UITableViewCellEditingStyleDelete;
    }
    virtual bool tableViewShouldIndentWhileEditingRow(UITableView&, const NSIndexPath&) { return true; }
};

}  // namespace dulm

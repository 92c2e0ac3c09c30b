#pragma once
#include <variant>

#include "ui/kit/table_model/cell_factory.h"

namespace dulm {

/// Without a delegate, cells come from the cell factory and nothing can be edited.
class TableViewModelDelegate {
public:
    using Object = std::shared_ptr<NSObject>;
    virtual ~TableViewModelDelegate() = default;
    virtual std::shared_ptr<UITableViewCell> tableViewModelCellForObject(UITableView& table, const NSIndexPath&, const Object& object) {
        return CellFactory::cellForObject(table, object);
    }

    // A mutable model asks these. To "should", false leaves model and table to the delegate.
    virtual bool tableViewModelCanEditObject(UITableView&, const NSIndexPath&, const Object&) { return false; }
    virtual bool tableViewModelShouldDeleteObject(UITableView&, const NSIndexPath&, const Object&) { return true; }
    virtual bool tableViewModelCanMoveObject(UITableView&, const NSIndexPath&, const Object&) { return false; }
    virtual bool tableViewModelShouldMoveObject(UITableView&, const NSIndexPath& /*from*/, const NSIndexPath& /*to*/, const Object&) {
        return true;
    }
};

/// A table's data source, made from one flat list. A text opens a section with that title; objects before the first one form a
/// section without; a footer ends its section. Main thread.
///
///     make<TableViewModel>(TableViewModel::List{"Cards", weather, traffic, TableViewModel::Footer{"Shown on the watch"}})
class TableViewModel : public NSObject, public UITableViewDataSource {
public:
    using Object = std::shared_ptr<NSObject>;
    struct Footer {
        std::string title;
    };
    using List = std::vector<std::variant<Object, std::string, Footer>>;
    explicit TableViewModel(const List& list = {}, std::weak_ptr<TableViewModelDelegate> delegate = {});

    std::weak_ptr<TableViewModelDelegate> delegate;
    Object objectAtIndexPath(const NSIndexPath& path) const;  // null when there is no such row
    std::optional<NSIndexPath> indexPathForObject(const Object& object) const;

    size_t numberOfSectionsInTableView(UITableView&) override { return sections_.size(); }
    size_t tableViewNumberOfRowsInSection(UITableView&, size_t section) override { return sectionAt(section).rows.size(); }
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override;
    std::string tableViewTitleForHeader(UITableView&, size_t section) override { return sectionAt(section).header; }
    std::string tableViewTitleForFooter(UITableView&, size_t section) override { return sectionAt(section).footer; }

protected:
    struct Section {
        std::string header, footer;
        std::vector<Object> rows;
    };
    std::shared_ptr<TableViewModelDelegate> answers() const { return orStandardAnswers<TableViewModelDelegate>(delegate.lock()); }
    std::vector<Section> sections_;

private:
    const Section& sectionAt(size_t index) const;  // an empty one beyond the last
};

/// A model that changes. Each change answers what to tell the table: `table->insertRowsAtIndexPaths(model->addObject(row), fade)`.
/// A place that doesn't exist raises NSRangeException.
class MutableTableViewModel : public TableViewModel {
public:
    using TableViewModel::TableViewModel;

    NSIndexPaths addObject(Object object);  // to the last section, which is made if there is none
    NSIndexPaths addObject(Object object, size_t section);
    NSIndexPaths addObjectsFromArray(const std::vector<Object>& objects);
    NSIndexPaths insertObject(Object object, const NSIndexPath& path);
    NSIndexPaths removeObjectAtIndexPath(const NSIndexPath& path);
    NSIndexSet addSectionWithTitle(std::string title) { return insertSectionWithTitle(std::move(title), sections_.size()); }
    NSIndexSet insertSectionWithTitle(std::string title, size_t index);
    NSIndexSet removeSectionAtIndex(size_t index);

    bool tableViewCanEditRow(UITableView& table, const NSIndexPath& path) override;
    void tableViewCommitEditingStyle(UITableView& table, UITableViewCellEditingStyle style, const NSIndexPath& path) override;
    bool tableViewCanMoveRow(UITableView& table, const NSIndexPath& path) override;
    void tableViewMoveRow(UITableView& table, const NSIndexPath& from, const NSIndexPath& to) override;

private:
    std::vector<Object>& rowsOf(size_t section);
};

}  // namespace dulm

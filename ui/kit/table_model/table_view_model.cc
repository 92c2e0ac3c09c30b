/*
 * Keeps a table's rows as sections of objects and answers the table from them. A flat list is cut
 * into sections once, at construction; the mutable model then changes them in place, and its
 * adding, inserting and removing methods return the paths or indexes to tell the table. Reading an
 * object outside the sections gives null, while changing something there throws. The delegate is
 * asked before a user's deletion or move changes the model.
 */
#include "ui/kit/table_model/table_view_model.h"

#include "platform/base/result.h"

namespace dulm {

TableViewModel::TableViewModel(const List& list, std::weak_ptr<TableViewModelDelegate> delegate) : delegate(std::move(delegate)) {
    bool open = false;
    for (auto& element : list) {
        const auto* title = std::get_if<std::string>(&element);
        // A title always opens a section, an object or a footer only if none is open. So object a,
        // "Two", object b, a footer and object d make three: an untitled one with a, "Two" with b
        // and the footer, and an untitled one with d.
        if (title || !open) sections_.push_back({title ? *title : "", "", {}});
        if (const auto* object = std::get_if<Object>(&element)) sections_.back().rows.push_back(*object);
        const auto* footer = std::get_if<Footer>(&element);
        if (footer) sections_.back().footer = footer->title;
        open = !footer;
    }
}

const TableViewModel::Section& TableViewModel::sectionAt(size_t index) const {
    // Static, so that the reference returned for a missing section stays valid.
    static const Section none;
    return index < sections_.size() ? sections_[index] : none;
}

TableViewModel::Object TableViewModel::objectAtIndexPath(const NSIndexPath& path) const {
    const auto& rows = sectionAt(path.section()).rows;
    return path.row() < rows.size() ? rows[path.row()] : nullptr;
}

std::optional<NSIndexPath> TableViewModel::indexPathForObject(const Object& object) const {
    // Goes through the table from the top, so of several equal objects the first is found.
    for (size_t section = 0; section < sections_.size(); ++section)
        for (size_t row = 0; row < sections_[section].rows.size(); ++row)
            if (equal(sections_[section].rows[row], object)) return NSIndexPath::forRow(row, section);
    return std::nullopt;
}

std::shared_ptr<UITableViewCell> TableViewModel::tableViewCellForRow(UITableView& table, const NSIndexPath& path) {
    return answers()->tableViewModelCellForObject(table, path, objectAtIndexPath(path));
}

// Changes

static ptrdiff_t modelIndexBelow(size_t limit, size_t index) {
    // Insertions pass the size plus one as the limit, removals the size itself: with two rows,
    // index 2 is good for inserting at the end but throws on removal.
    if (index >= limit) throw NSException("NSRangeException", "a table model has no place " + std::to_string(index));
    return ptrdiff_t(index);
}

std::vector<TableViewModel::Object>& MutableTableViewModel::rowsOf(size_t section) {
    return (sections_.begin() + modelIndexBelow(sections_.size(), section))->rows;
}

NSIndexPaths MutableTableViewModel::addObject(Object object) {
    // An empty model gets an untitled section first; the returned path names only the row.
    if (sections_.empty()) sections_.emplace_back();
    return addObject(std::move(object), sections_.size() - 1);
}

NSIndexPaths MutableTableViewModel::addObject(Object object, size_t section) {
    return insertObject(std::move(object), NSIndexPath::forRow(rowsOf(section).size(), section));
}

NSIndexPaths MutableTableViewModel::addObjectsFromArray(const std::vector<Object>& objects) {
    NSIndexPaths paths;
    // Each object is in place before the next path is counted, so two objects added after two rows
    // get rows 2 and 3.
    for (auto& object : objects) paths.push_back(addObject(object).front());
    return paths;
}

NSIndexPaths MutableTableViewModel::insertObject(Object object, const NSIndexPath& path) {
    auto& rows = rowsOf(path.section());
    rows.insert(rows.begin() + modelIndexBelow(rows.size() + 1, path.row()), std::move(object));
    return {path};
}

NSIndexPaths MutableTableViewModel::removeObjectAtIndexPath(const NSIndexPath& path) {
    auto& rows = rowsOf(path.section());
    rows.erase(rows.begin() + modelIndexBelow(rows.size(), path.row()));
    return {path};
}

NSIndexSet MutableTableViewModel::insertSectionWithTitle(std::string title, size_t index) {
    sections_.insert(sections_.begin() + modelIndexBelow(sections_.size() + 1, index), {std::move(title), "", {}});
    return {index};
}

NSIndexSet MutableTableViewModel::removeSectionAtIndex(size_t index) {
    sections_.erase(sections_.begin() + modelIndexBelow(sections_.size(), index));
    return {index};
}

// What the user does

bool MutableTableViewModel::tableViewCanEditRow(UITableView& table, const NSIndexPath& path) {
    return answers()->tableViewModelCanEditObject(table, path, objectAtIndexPath(path));
}

void MutableTableViewModel::tableViewCommitEditingStyle(UITableView& table, UITableViewCellEditingStyle style, const NSIndexPath& path) {
    // The row leaves the model while the argument is evaluated, before the table is told: a table
    // compares its new row count with its data source's.
    if (style == UITableViewCellEditingStyleDelete && answers()->tableViewModelShouldDeleteObject(table, path, objectAtIndexPath(path)))
        table.deleteRowsAtIndexPaths(removeObjectAtIndexPath(path), UITableViewRowAnimationAutomatic);
}

bool MutableTableViewModel::tableViewCanMoveRow(UITableView& table, const NSIndexPath& path) {
    return answers()->tableViewModelCanMoveObject(table, path, objectAtIndexPath(path));
}

void MutableTableViewModel::tableViewMoveRow(UITableView& table, const NSIndexPath& from, const NSIndexPath& to) {
    // Keeps the object alive once the model has let go of it.
    const Object object = objectAtIndexPath(from);
    if (!answers()->tableViewModelShouldMoveObject(table, from, to, object)) return;
    // The target counts places after the removal. Moving the first of a, c, d to row 2 leaves c, d
    // and then adds a at the end; inserting first would give c, a, d.
    removeObjectAtIndexPath(from);
    insertObject(object, to);
}

}  // namespace dulm

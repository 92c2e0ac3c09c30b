/*
 * Passes changes on to `UITableView` and works out what else they touch: the looks of neighbouring
 * cells and the numbering of kept header views. Inside a block of updates the follow-up work is
 * noted in `deferred_`; the `endUpdates` that brings the count back to zero carries it out. Header
 * views are stored by section number, so they are renumbered before the base class carries out a
 * change and may ask for them.
 */
#include "ui/kit/tables/table_view.h"

namespace dulm {

constexpr Duration reloadDelayAfterMove = 250ms;

void FUETableViewModel::tableViewMoveRow(UITableView& table, const NSIndexPath& from, const NSIndexPath& to) {
    // Taken before the model changes, since `from` may name another row afterwards.
    const Object object = objectAtIndexPath(from);
    MutableTableViewModel::tableViewMoveRow(table, from, to);
    if (objectAtIndexPath(to) == object) table.moveRowAtIndexPath(from, to);  // the delegate may have refused
}

// ---- Headers

std::shared_ptr<UIView> FUETableView::fue_headerViewForSection(size_t section) const {
    return section < sectionHeaderViews_.size() ? sectionHeaderViews_[section] : nullptr;
}

void FUETableView::registerHeaderView(std::shared_ptr<UIView> view, size_t section) {
    // The gap is filled with nulls, so sections may be registered in any order.
    if (section >= sectionHeaderViews_.size()) sectionHeaderViews_.resize(section + 1);
    sectionHeaderViews_[section] = std::move(view);
}

void FUETableView::moveHeaderViewsAlong() {
    // Deletions run from the highest number down, so that an erased entry doesn't shift those
    // still to go; insertions follow in ascending order, as their numbers count the finished
    // table. With A, B, C, D, deleting 1 and 2 leaves A, D, and inserting 1 then gives A, null, D.
    // Numbers past the end need nothing, because a lookup there answers null anyway.
    auto& views = sectionHeaderViews_;
    const NSIndexSet deleted = std::exchange(deferred_.deletedSections, {});
    for (auto section = deleted.rbegin(); section != deleted.rend(); ++section)
        if (*section < views.size()) views.erase(views.begin() + ptrdiff_t(*section));
    for (const size_t section : std::exchange(deferred_.insertedSections, {}))
        if (section < views.size()) views.insert(views.begin() + ptrdiff_t(section), nullptr);
}

void FUETableView::forgetHeaderViews() {
    sectionHeaderViews_.clear();
    deferred_.deletedSections.clear();
    deferred_.insertedSections.clear();
}

void FUETableView::reloadData() {
    forgetHeaderViews();
    UITableView::reloadData();
}

void FUETableView::setDataSource(std::weak_ptr<UITableViewDataSource> dataSource) {
    // Setting the same source again keeps the headers; another source may have other titles under
    // the same numbers.
    if (dataSource.lock() != this->dataSource()) forgetHeaderViews();
    UITableView::setDataSource(std::move(dataSource));
}

// ---- Changes

void FUETableView::beginUpdates() {
    UITableView::beginUpdates();
    ++nestedBlockUpdateCount_;
}

void FUETableView::endUpdates() {
    const auto alive = strong(this);
    // Lowered before the base call, so that changes made from within it on the outermost level
    // count as outside a block. After two `beginUpdates`, the first `endUpdates` leaves 1 and
    // returns early, the second reaches 0 and does the waiting work. The lower bound keeps a
    // surplus `endUpdates` from making the count negative.
    nestedBlockUpdateCount_ = std::max(nestedBlockUpdateCount_ - 1, 0);
    if (nestedBlockUpdateCount_ > 0) return UITableView::endUpdates();
    moveHeaderViewsAlong();
    // The section sets are already used up here, so just the two flags matter. Taking them out
    // first lets the base call note new work without its being mixed with this block's.
    const Deferred deferred = std::exchange(deferred_, {});
    UITableView::endUpdates();
    if (!isModelBacked()) return;
    if (deferred.reload) reloadVisibleCells();
    if (deferred.redraw) redrawVisibleCellsInSections(allSections());
}

NSIndexSet FUETableView::allSections() {
    NSIndexSet all;
    for (size_t section = 0; section < numberOfSections(); ++section) all.insert(section);
    return all;
}

void FUETableView::insertSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    deferred_.insertedSections.insert(sections.begin(), sections.end());
    if (nestedBlockUpdateCount_ == 0) moveHeaderViewsAlong();
    UITableView::insertSections(sections, animation);
    sectionsDidChange(sections);
}

void FUETableView::deleteSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    deferred_.deletedSections.insert(sections.begin(), sections.end());
    if (nestedBlockUpdateCount_ == 0) moveHeaderViewsAlong();
    UITableView::deleteSections(sections, animation);
}

void FUETableView::reloadSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    // Dropping the kept view makes the delegate build a header with the current title. The check
    // avoids growing the list for sections that have none.
    for (const size_t section : sections)
        if (fue_headerViewForSection(section)) registerHeaderView(nullptr, section);
    UITableView::reloadSections(sections, animation);
}

// A set, so a section with several changed rows is repainted once: rows 1 and 3 of section 0 and
// row 0 of section 2 give {0, 2}.
static NSIndexSet sectionsOfPaths(const NSIndexPaths& paths) {
    NSIndexSet sections;
    for (const NSIndexPath& path : paths) sections.insert(path.section());
    return sections;
}

void FUETableView::insertRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) {
    UITableView::insertRowsAtIndexPaths(paths, animation);
    sectionsDidChange(sectionsOfPaths(paths));
}

void FUETableView::deleteRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) {
    UITableView::deleteRowsAtIndexPaths(paths, animation);
    sectionsDidChange(sectionsOfPaths(paths));
}

void FUETableView::sectionsDidChange(const NSIndexSet& sections) {
    if (nestedBlockUpdateCount_ > 0)
        deferred_.redraw = true;
    else if (isModelBacked())
        redrawVisibleCellsInSections(sections);
}

void FUETableView::moveRowAtIndexPath(const NSIndexPath& from, const NSIndexPath& to) {
    UITableView::moveRowAtIndexPath(from, to);
    if (nestedBlockUpdateCount_ > 0)
        deferred_.reload = true;
    else if (isModelBacked())
        reloadVisibleCells();
}

// ---- Repainting

void FUETableView::redrawVisibleCellsInSectionsForIndexPaths(const NSIndexPaths& paths) {
    redrawVisibleCellsInSections(sectionsOfPaths(paths));
}

void FUETableView::redrawVisibleCellsInSections(const NSIndexSet& sections) {
    const auto told = orStandardAnswers<UITableViewDelegate>(delegate());
    // The cells stay as they are; the delegate is told again that they will be displayed, which
    // lets it set their background for the new position. Cells without a path or outside the given
    // sections are passed over.
    for (const auto& cell : visibleCells()) {
        const auto path = indexPathForCell(cell.get());
        if (!path || !sections.contains(path->section())) continue;
        told->tableViewWillDisplayCell(*this, *cell, *path);
        cell->setNeedsLayout();
    }
    redrawHeaderViewsForSections(sections);
}

void FUETableView::redrawHeaderViewsForSections(const NSIndexSet& sections) {
    if (!cellStyle) return;
    for (const size_t section : sections)
        if (const auto header = fue_headerViewForSection(section))
            cellStyle->tableViewUpdateBackgroundForHeaderView(*this, *header, section);
}

void FUETableView::reloadVisibleCells() {
    // The block holds the table until it runs, but not the data source, which may be gone by then.
    // The visible rows are read inside the block, so they are those after the move.
    mainQueue()->after(reloadDelayAfterMove, [table = strong(this)] {
        if (!table->dataSource()) return;
        table->reloadRowsAtIndexPaths(table->indexPathsForVisibleRows(), UITableViewRowAnimationNone);
        table->redrawHeaderViewsForSections(table->allSections());  // a section may have lost its last row, or got its first
    });
}

/// A gesture over a table that is being edited may take a cell's controls away.
bool FUETableView::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    const bool begins = UITableView::gestureRecognizerShouldBegin(recognizer);
    // The new layout gives the cells a chance to put their controls back. The table's own pan is
    // left out, so plain scrolling doesn't cause it; the base class's answer is returned
    // unchanged.
    if (isEditing() && &recognizer != panGestureRecognizer().get())
        for (const auto& cell : visibleCells()) cell->setNeedsLayout();
    return begins;
}

}  // namespace dulm

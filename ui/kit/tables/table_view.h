#pragma once
#include "ui/kit/rows/cards/table_cell_style.h"
#include "ui/kit/table_model/table_view_model.h"

namespace dulm {

/// The model of a card table. It tells the table of a row that the user has moved.
class FUETableViewModel : public MutableTableViewModel {
public:
    using MutableTableViewModel::MutableTableViewModel;
    void tableViewMoveRow(UITableView& table, const NSIndexPath& from, const NSIndexPath& to) override;
};

/// A table whose sections are cards. A cell's looks depend on its place, so when rows come, go or move, it repaints their neighbours: at
/// once, or at the end of the outermost block of updates, and only while its data source is a `FUETableViewModel`. It also keeps the
/// header of each section. Main thread.
class FUETableView : public UITableView, public FUEStyledTableView {
public:
    using UITableView::UITableView;

    std::shared_ptr<UIView> fue_headerViewForSection(size_t section) const;  // null when it keeps none
    void registerHeaderView(std::shared_ptr<UIView> view, size_t section);

    void redrawVisibleCellsInSectionsForIndexPaths(const NSIndexPaths& paths);
    void redrawVisibleCellsInSections(const NSIndexSet& sections);  // and their headers
    void redrawHeaderViewsForSections(const NSIndexSet& sections);
    void reloadVisibleCells();  // a moment later, so as not to fight the animation of a move

    void beginUpdates() override;
    void endUpdates() override;
    void insertSections(const NSIndexSet& sections, UITableViewRowAnimation animation) override;
    void deleteSections(const NSIndexSet& sections, UITableViewRowAnimation animation) override;
    void reloadSections(const NSIndexSet& sections, UITableViewRowAnimation animation) override;
    void insertRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) override;
    void deleteRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) override;
    void moveRowAtIndexPath(const NSIndexPath& from, const NSIndexPath& to) override;
    void reloadData() override;
    void setDataSource(std::weak_ptr<UITableViewDataSource> dataSource) override;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;

private:
    /// What waits for the end of the outermost block.
    struct Deferred {
        bool reload = false, redraw = false;
        NSIndexSet deletedSections, insertedSections;  // counted before the block, and after it
    };
    bool isModelBacked() const { return std::dynamic_pointer_cast<FUETableViewModel>(dataSource()) != nullptr; }
    NSIndexSet allSections();
    void sectionsDidChange(const NSIndexSet& sections);
    void moveHeaderViewsAlong();
    void forgetHeaderViews();

    int nestedBlockUpdateCount_ = 0;
    Deferred deferred_;
    std::vector<std::shared_ptr<UIView>> sectionHeaderViews_;
};

}  // namespace dulm

#pragma once
#include "platform/ui/list/list_view.h"
#include "platform/ui/table/table_view_delegate.h"

namespace dulm {

enum UITableViewStyle { UITableViewStylePlain, UITableViewStyleGrouped };  // a plain one's section headers stay at the top
enum UITableViewCellSeparatorStyle { UITableViewCellSeparatorStyleNone, UITableViewCellSeparatorStyleSingleLine };
enum UITableViewScrollPosition {
    UITableViewScrollPositionNone,  // just into view
    UITableViewScrollPositionTop,
    UITableViewScrollPositionMiddle,
    UITableViewScrollPositionBottom
};
enum UITableViewRowAnimation {
    UITableViewRowAnimationFade,
    UITableViewRowAnimationRight,
    UITableViewRowAnimationLeft,
    UITableViewRowAnimationTop,
    UITableViewRowAnimationBottom,
    UITableViewRowAnimationNone,
    UITableViewRowAnimationMiddle,
    UITableViewRowAnimationAutomatic = 100
};

/// Rows in sections, one below the other. It asks for all heights at once, and again when its width changes; for a cell only when
/// the row comes on the screen. Its delegate is a `UITableViewDelegate`. Main thread.
class UITableView : public UIListView {
public:
    explicit UITableView(const CGRect& frame = {}, UITableViewStyle style = UITableViewStylePlain);
    UITableViewStyle style() const { return style_; }

    std::shared_ptr<UITableViewDataSource> dataSource() const { return dataSource_.lock(); }
    virtual void setDataSource(std::weak_ptr<UITableViewDataSource> dataSource);
    void reloadData() override;  // the content's size is the new one at once

    // The looks. These count from the next reload.
    double rowHeight = 44;
    UITableViewCellSeparatorStyle separatorStyle = UITableViewCellSeparatorStyleSingleLine;
    UIColor separatorColor = UIColor::colorWithWhite(0.8);
    UIEdgeInsets separatorInset{0, 15, 0, 0};
    /// Above all sections, as high as it is when it is set.
    const std::shared_ptr<UIView>& tableHeaderView() const { return headerView_; }
    void setTableHeaderView(std::shared_ptr<UIView> view);

    // Cells
    template <class Cell>
    void registerClass(const std::string& identifier) {
        registerMaker("", identifier, [] { return make<Cell>(); });
    }
    template <class Cell = UITableViewCell>
    std::shared_ptr<Cell> dequeueReusableCellWithIdentifier(const std::string& identifier) {  // null: make one
        return std::dynamic_pointer_cast<Cell>(dequeue("", identifier));
    }
    std::shared_ptr<UITableViewCell> cellForRowAtIndexPath(const NSIndexPath& path);  // null when it isn't on the screen
    std::vector<std::shared_ptr<UITableViewCell>> visibleCells() { return shownCells<UITableViewCell>(); }
    NSIndexPaths indexPathsForVisibleRows() { return shownItems(); }
    std::shared_ptr<UIView> headerViewForSection(size_t section);

    // Where things are; the empty rectangle for what doesn't exist
    size_t numberOfRowsInSection(size_t section) { return numberOfItems(section); }
    CGRect rectForRowAtIndexPath(const NSIndexPath& path);
    CGRect rectForSection(size_t section);  // with header and footer
    CGRect rectForHeaderInSection(size_t section);
    CGRect rectForFooterInSection(size_t section);
    std::optional<NSIndexPath> indexPathForRowAtPoint(CGPoint point) { return itemAtPoint(point); }
    NSIndexPaths indexPathsForRowsInRect(const CGRect& rect);
    void scrollToRowAtIndexPath(const NSIndexPath& path, UITableViewScrollPosition position, bool animated);

    // Selection
    bool allowsSelectionDuringEditing = false;
    std::optional<NSIndexPath> indexPathForSelectedRow() const;
    /// None ends the selection. With the position None it doesn't scroll.
    void selectRowAtIndexPath(const std::optional<NSIndexPath>& path, bool animated,
                              UITableViewScrollPosition position = UITableViewScrollPositionNone);
    void deselectRowAtIndexPath(const NSIndexPath& path, bool animated) { deselect(path, animated); }

    // Changes that the data source has made; see `ListUpdate`. An empty block asks for the heights again.
    virtual void beginUpdates() { beginChanges(); }
    virtual void endUpdates() { endChanges(); }
    virtual void insertSections(const NSIndexSet& sections, UITableViewRowAnimation animation);
    virtual void deleteSections(const NSIndexSet& sections, UITableViewRowAnimation animation);
    virtual void reloadSections(const NSIndexSet& sections, UITableViewRowAnimation animation);
    virtual void insertRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation);
    virtual void deleteRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation);
    virtual void reloadRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation);
    virtual void moveRowAtIndexPath(const NSIndexPath& from, const NSIndexPath& to) { move(from, to); }

    /// Rows that can be edited show their controls. Outside it, a swipe to the left offers to delete such a row.
    bool isEditing() const { return editing_; }
    virtual void setEditing(bool editing, bool animated = false);

    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;

protected:
    void didMake() override;

private:
    friend class UITableViewCell;
    struct Section {
        double top, bottom;
        std::vector<double> edges;  // the top of each row, and the bottom of the last
    };
    std::shared_ptr<UITableViewDataSource> source() const { return orStandardAnswers<UITableViewDataSource>(dataSource()); }
    std::shared_ptr<UITableViewDelegate> answers() const { return orStandardAnswers<UITableViewDelegate>(delegate()); }
    const Section* sectionAt(size_t index);
    CGRect band(double top, double bottom) const { return {0, top, bounds().width, bottom - top}; }
    double usualHeightOfTitle(const std::string& title, bool isHeader) const;
    std::shared_ptr<UIView> viewOfTitle(const std::string& title, bool isHeader) const;

    ListUpdate::Counts askCounts() override;
    CGSize prepareLayout() override;
    bool needsNewLayout(const CGRect& oldBounds) override { return oldBounds.width != bounds().width; }
    std::vector<Attributes> attributesInRect(const CGRect& rect) override;
    std::shared_ptr<UIView> viewFor(const Attributes& attributes) override;
    void willShow(UIView& view, const Attributes& attributes) override;
    void didEndShowing(UIView& view, const Attributes& attributes) override;
    Attributes beforeAppearing(const Attributes& attributes) override { return afterDisappearing(attributes); }
    Attributes afterDisappearing(const Attributes& attributes) override;
    double durationOfChanges() override;
    void didAnimateChanges() override { animation_ = UITableViewRowAnimationAutomatic; }
    bool shouldHighlight(const NSIndexPath& path) override;
    void didChangeHighlight(const NSIndexPath&, bool) override {}
    std::optional<NSIndexPath> willChangeSelection(const NSIndexPath& path, bool selects) override;
    void didChangeSelection(const NSIndexPath& path, bool selected) override;

    // What the user does with a cell's controls
    void updateEditing(UITableViewCell& cell, const NSIndexPath& path, bool animated);
    void accessoryTapped(UITableViewCell& cell);
    std::shared_ptr<UITableViewCell> cellToSwipe();
    void askToConfirmDeletion(UITableViewCell* cell);  // null: no longer
    void commitEditing(UITableViewCell& cell, UITableViewCellEditingStyle style);
    void dragRow(UITableViewCell& cell, UIPanGestureRecognizer& pan);

    const UITableViewStyle style_;
    std::weak_ptr<UITableViewDataSource> dataSource_;
    std::shared_ptr<UIView> headerView_;
    std::vector<Section> sections_;
    UITableViewRowAnimation animation_ = UITableViewRowAnimationAutomatic;  // of the changes under way
    bool editing_ = false;
    const std::shared_ptr<UIPanGestureRecognizer> swipe_ = make<UIPanGestureRecognizer>();
    std::weak_ptr<UITableViewCell> confirming_;
};

}  // namespace dulm

#pragma once
#include <map>

#include "platform/ui/list/list_cell.h"
#include "platform/ui/list/list_update.h"
#include "platform/ui/scroll_view.h"

namespace dulm {

using NSIndexPaths = std::vector<NSIndexPath>;

/// What tables and collections share: sections of items, of which only those on the screen have a view. It uses views again, keeps the
/// selection, follows the finger, and checks and animates changes. Its two subclasses say where things lie, and talk to data source
/// and delegate. Main thread.
///
/// Questions aren't `const`: the first one after a change asks the data source. Whoever is asked or told may reload, change or
/// release the view meanwhile.
class UIListView : public UIScrollView {
public:
    using Attributes = UICollectionViewLayoutAttributes;

    size_t numberOfSections() { return counts().size(); }
    void setDelegate(std::weak_ptr<UIScrollViewDelegate> delegate) override;  // without one, everything stays where it lies
    virtual void reloadData();                                                // also ends the selection
    std::optional<NSIndexPath> indexPathForCell(const UIView* cell) const;
    const std::shared_ptr<UIView>& backgroundView() const { return backgroundView_; }  // behind everything; doesn't scroll
    void setBackgroundView(std::shared_ptr<UIView> view);
    bool allowsSelection = true, allowsMultipleSelection = false;

    void layoutSubviews() override;
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void touchesCancelled(const UITouches& touches, const UIEvent& event) override;

protected:
    using UIScrollView::UIScrollView;
    using Change = UICollectionViewUpdateItem;
    using Maker = std::function<std::shared_ptr<UICollectionReusableView>()>;
    enum class Alignment { Nearest, Start, Middle, End };

    // What a subclass says
    virtual ListUpdate::Counts askCounts() = 0;
    virtual CGSize prepareLayout() = 0;  // gives the content's size; the counts may change under it, and it is called again then
    virtual bool needsNewLayout(const CGRect& oldBounds) = 0;
    virtual std::vector<Attributes> attributesInRect(const CGRect& rect) = 0;
    virtual std::shared_ptr<UIView> viewFor(const Attributes& attributes) = 0;  // may be none
    virtual void willShow(UIView& view, const Attributes& attributes) = 0;
    virtual void didEndShowing(UIView& view, const Attributes& attributes) = 0;
    virtual Attributes beforeAppearing(const Attributes& attributes) = 0;
    virtual Attributes afterDisappearing(const Attributes& attributes) = 0;
    virtual void willAnimateChanges(const std::vector<Change>& /*changes*/) {}
    virtual void didAnimateChanges() {}
    virtual bool shouldHighlight(const NSIndexPath& path) = 0;
    virtual void didChangeHighlight(const NSIndexPath& path, bool highlighted) = 0;
    virtual std::optional<NSIndexPath> willChangeSelection(const NSIndexPath& path, bool selects) = 0;  // of which item; none: no change
    virtual void didChangeSelection(const NSIndexPath& path, bool selected) = 0;

    // What a subclass calls
    const ListUpdate::Counts& counts();
    size_t numberOfItems(size_t section) { return section < counts().size() ? counts()[section] : 0; }
    void requireItem(const NSIndexPath& path);  // raises NSRangeException
    void invalidateLayout();
    void prepareIfNeeded();
    void tile();  // gives views to what is on the screen, and takes them from the rest

    std::shared_ptr<UIView> shownView(const std::string& kind, const NSIndexPath& path) const;
    NSIndexPaths shownItems();
    template <class Cell>
    std::vector<std::shared_ptr<Cell>> shownCells() {
        std::vector<std::shared_ptr<Cell>> cells;
        for (auto& path : shownItems()) cells.push_back(std::static_pointer_cast<Cell>(shownView("", path)));
        return cells;
    }
    std::optional<NSIndexPath> itemAtPoint(CGPoint point);
    void scrollTo(const CGRect& rect, Alignment horizontal, Alignment vertical, bool animated);

    void registerMaker(const std::string& kind, const std::string& identifier, Maker maker) {
        makers_[{kind, identifier}] = std::move(maker);
    }
    std::shared_ptr<UICollectionReusableView> dequeue(const std::string& kind, const std::string& identifier);  // null: make one

    const NSIndexPaths& selection() const { return selection_; }
    void select(const std::optional<NSIndexPath>& path, bool animated);  // silently; none ends the selection
    void deselect(const NSIndexPath& path, bool animated);

    void beginChanges() { ++openBatches_; }
    void endChanges(Completion completion = {});
    void changeItems(Change::Action action, const NSIndexPaths& paths);
    void changeSections(Change::Action action, const NSIndexSet& sections);
    void move(const NSIndexPath& from, const NSIndexPath& to);
    virtual double durationOfChanges() { return 0.3; }

    void boundsDidChange(const CGRect& old) override;

private:
    using Key = std::pair<std::string, NSIndexPath>;  // an element's kind and path
    struct Shown {
        std::shared_ptr<UIView> view;
        Attributes attributes;
    };
    ListUpdate::Counts countAnew();
    void show(const Attributes& attributes);
    void retire(const Shown& shown);
    void applyChanges(const std::vector<Change>& changes, Completion completion);
    std::vector<Shown> carryOver(const ListUpdate& update);
    void animateChanges(const std::vector<Shown>& leaving, Completion completion);
    bool isShowing(const UIView& view) const;
    std::shared_ptr<UIListCell> listCellAt(const NSIndexPath& path) const {
        return std::static_pointer_cast<UIListCell>(shownView("", path));
    }
    bool isSelected(const NSIndexPath& path) const { return std::count(selection_.begin(), selection_.end(), path); }
    bool exists(const NSIndexPath& path) { return path.row() < numberOfItems(path.section()); }
    bool hasFinger(const UITouches& touches) const { return std::count(touches.begin(), touches.end(), finger_.lock()); }
    void unhighlight();
    void tapped(const NSIndexPath& path);
    void deselectForUser(const NSIndexPath& path);

    std::optional<ListUpdate::Counts> counts_;  // none until they are asked for
    bool prepared_ = false;
    bool counting_ = false, preparing_ = false, tiling_ = false;  // what is under way when someone calls back
    uint64_t reloads_ = 0;
    std::map<Key, Shown> shown_;
    std::map<std::pair<std::string, std::string>, Maker> makers_;  // by kind and identifier, like the next
    std::map<std::pair<std::string, std::string>, std::vector<std::shared_ptr<UICollectionReusableView>>> spare_;
    std::shared_ptr<UIView> backgroundView_;

    NSIndexPaths selection_;
    std::optional<NSIndexPath> highlighted_;
    std::weak_ptr<UITouch> finger_;  // that highlighted it
    CGPoint touchedAt_;
    int openBatches_ = 0;
    std::vector<Change> changes_;
    std::vector<Completion> completions_;
};

}  // namespace dulm

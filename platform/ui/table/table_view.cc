/*
 * Turns the answers of a data source and a delegate into the places, views, selection and editing
 * of a table's rows. prepareLayout asks for heights and stacks everything into sections_, in which
 * the methods for rectangles then search without asking again. viewFor fetches the views that are
 * to be shown, willShow and didEndShowing fit them out and tidy them up. A swipe to delete, the
 * editing controls and the dragging of a row all end in a call to the data source, which owns the
 * data.
 */
#include "platform/ui/table/table_view.h"

#include "platform/base/result.h"

namespace dulm {

constexpr double sectionTitleSize = 14, groupGap = 18;
constexpr UIEdgeInsets sectionTitleInsets{6, 15, 6, 15};

UITableView::UITableView(const CGRect& frame, UITableViewStyle style) : UIListView(frame), style_(style) {
    alwaysBounceVertical = true;
    UIView::setBackgroundColor(UIColor::colorWithWhite(style == UITableViewStyleGrouped ? 0.94 : 1));
}

void UITableView::didMake() {
    UIListView::didMake();
    addGestureRecognizer(swipe_);
    // The cell is looked for anew once the swipe has begun. If there is none, the null pointer
    // takes back an offer made elsewhere.
    swipe_->addTarget({this, [this] {
                           if (swipe_->state() == UIGestureRecognizerStateBegan) askToConfirmDeletion(cellToSwipe().get());
                       }});
}

void UITableView::setDataSource(std::weak_ptr<UITableViewDataSource> dataSource) {
    // Setting the same living source again costs no reload. A source that has gone is let through,
    // as two dead pointers both lock to null and would look the same.
    if (dataSource.lock() == dataSource_.lock() && !dataSource.expired()) return;
    dataSource_ = std::move(dataSource);
    // The base class's reload, as the one below would prepare the layout at once too.
    UIListView::reloadData();
}

void UITableView::reloadData() {
    // Sources and delegates are asked during the reload and may let go of the table.
    const auto alive = backTo(this);
    UIListView::reloadData();
    prepareIfNeeded();
}

void UITableView::setTableHeaderView(std::shared_ptr<UIView> view) {
    // The view that is there already isn't taken out when it is set again.
    if (headerView_ && headerView_ != view) headerView_->removeFromSuperview();
    headerView_ = std::move(view);
    if (headerView_) addSubview(headerView_);
    invalidateLayout();
}

// Where things are

ListUpdate::Counts UITableView::askCounts() {
    const auto asked = source();
    ListUpdate::Counts rows(asked->numberOfSectionsInTableView(*this));
    for (size_t section = 0; section < rows.size(); ++section) rows[section] = asked->tableViewNumberOfRowsInSection(*this, section);
    return rows;
}

double UITableView::usualHeightOfTitle(const std::string& title, bool isHeader) const {
    // An empty title takes no room in a plain table and 18 points in a grouped one. With a text 17
    // high, a header needs 29 in a plain table and 47 in a grouped one; a footer needs 29 in both.
    const double gap = style_ == UITableViewStyleGrouped ? groupGap : 0;
    if (title.empty()) return gap;
    // A table that has no width yet would give a negative one after the insets, so the text is
    // measured against at least 14 points.
    const double width = std::max(bounds().insetBy(sectionTitleInsets).width, sectionTitleSize);
    const double text = sizeOfText(title, UIFont::systemFontOfSize(sectionTitleSize), width).height;
    return std::ceil(text) + sectionTitleInsets.top + sectionTitleInsets.bottom + (isHeader ? gap : 0);
}

CGSize UITableView::prepareLayout() {
    const auto asked = answers();
    const auto titles = source();
    double y = headerView_ ? headerView_->bounds().height : 0;
    // The view keeps its own height and is stretched to the table's width.
    if (headerView_) headerView_->setFrame({0, 0, bounds().width, y});
    // Negative heights, and those that are not a number, add nothing. So the edges never go down,
    // which the binary searches in attributesInRect rely on.
    const auto advance = [&](double height) { y += height > 0 ? height : 0; };
    // Built apart and moved into place at the end, because the delegate may call back into the
    // table while it is asked, and would find a half-filled list.
    std::vector<Section> sections;
    for (size_t index = 0; index < numberOfSections(); ++index) {
        Section& section = sections.emplace_back();
        section.top = y;
        const auto header = asked->tableViewHeightForHeader(*this, index);
        advance(header ? *header : usualHeightOfTitle(titles->tableViewTitleForHeader(*this, index), true));
        // The first edge is the end of the header and each row adds its own end, so n rows have n
        // + 1 edges. From 0, a header of 29 and two rows of 44 give 29, 73 and 117.
        section.edges.push_back(y);
        for (size_t row = 0; row < numberOfItems(index); ++row) {
            advance(asked->tableViewHeightForRow(*this, NSIndexPath::forRow(row, index)).value_or(rowHeight));
            section.edges.push_back(y);
        }
        if (index >= numberOfSections()) break;  // whoever was asked has reloaded it
        const auto footer = asked->tableViewHeightForFooter(*this, index);
        advance(footer ? *footer : usualHeightOfTitle(titles->tableViewTitleForFooter(*this, index), false));
        section.bottom = y;
    }
    sections_ = std::move(sections);
    return {bounds().width, y};
}

const UITableView::Section* UITableView::sectionAt(size_t index) {
    // May lay out first. The pointer returned holds until the next layout replaces sections_, and
    // is null for a section that doesn't exist.
    prepareIfNeeded();
    return index < sections_.size() ? &sections_[index] : nullptr;
}

CGRect UITableView::rectForRowAtIndexPath(const NSIndexPath& path) {
    const Section* section = sectionAt(path.section());
    // One edge more than there are rows, so a row past the last gives an empty rectangle.
    return section && path.row() < section->edges.size() - 1 ? band(section->edges[path.row()], section->edges[path.row() + 1]) : CGRect();
}

CGRect UITableView::rectForSection(size_t index) {
    const Section* section = sectionAt(index);
    return section ? band(section->top, section->bottom) : CGRect();
}

CGRect UITableView::rectForHeaderInSection(size_t index) {
    const Section* section = sectionAt(index);
    return section ? band(section->top, section->edges.front()) : CGRect();
}

CGRect UITableView::rectForFooterInSection(size_t index) {
    const Section* section = sectionAt(index);
    return section ? band(section->edges.back(), section->bottom) : CGRect();
}

std::vector<UIListView::Attributes> UITableView::attributesInRect(const CGRect& rect) {
    // Reads sections_ as it stands, so the layout has to be prepared beforehand, as
    // indexPathsForRowsInRect does.
    std::vector<Attributes> found;
    const auto add = [&](const char* kind, size_t section, size_t row, const CGRect& frame) {
        // A band without height gets no view, and one that merely touches the rectangle is left
        // out. Rows have the empty kind and lie at 0; headers and footers lie above them at 1, so
        // a held header covers the rows passing under it.
        if (frame.height > 0 && frame.maxY() > rect.y && frame.y < rect.maxY())
            found.push_back(
                {.indexPath = NSIndexPath::forRow(row, section), .representedElementKind = kind, .frame = frame, .zIndex = *kind ? 1 : 0});
    };
    // Skips the sections that end above the rectangle; their bottoms are in ascending order.
    auto section = std::partition_point(sections_.begin(), sections_.end(), [&](auto& one) { return one.bottom <= rect.y; });
    for (; section != sections_.end() && section->top < rect.maxY(); ++section) {
        const size_t index = size_t(section - sections_.begin());
        const auto& edges = section->edges;
        CGRect header = band(section->top, edges.front());
        // Holds a plain table's header at the visible top until the section's last row pushes it
        // out. With a header of 29, rows that end at 117 and no inset, it lies at 50 for an offset
        // of 50, but at 88 for an offset of 100.
        if (style_ == UITableViewStylePlain)
            header.y = std::max(header.y, std::min(bounds().y + contentInset().top, edges.back() - header.height));
        add(UICollectionElementKindSectionHeader, index, 0, header);
        // Finds the first row that ends below the rectangle's top. With edges 29, 73 and 117 and a
        // top of 80, the search stops at 117, the third edge, which makes it row 1. If no row
        // does, the result is the number of rows and the loop doesn't start.
        size_t row = size_t(std::upper_bound(edges.begin() + 1, edges.end(), rect.y) - edges.begin()) - 1;
        for (; row + 1 < edges.size() && edges[row] < rect.maxY(); ++row) add("", index, row, band(edges[row], edges[row + 1]));
        add(UICollectionElementKindSectionFooter, index, 0, band(edges.back(), section->bottom));
    }
    return found;
}

NSIndexPaths UITableView::indexPathsForRowsInRect(const CGRect& rect) {
    prepareIfNeeded();
    NSIndexPaths paths;
    for (auto& attributes : attributesInRect(rect))
        if (attributes.isCell()) paths.push_back(attributes.indexPath);
    return paths;
}

void UITableView::scrollToRowAtIndexPath(const NSIndexPath& path, UITableViewScrollPosition position, bool animated) {
    requireItem(path);
    CGRect rect = rectForRowAtIndexPath(path);
    const bool headerMayCover = style_ == UITableViewStylePlain && position <= UITableViewScrollPositionTop;
    // The rectangle grows upwards by the header's height, so the row comes to rest below the held
    // header and not behind it: a row from 73 to 117 with a header of 29 becomes 44 to 117.
    if (headerMayCover) rect = rect.insetBy({-rectForHeaderInSection(path.section()).height, 0, 0, 0});
    // Indexed by the scroll position, so the order must follow that enumeration: none, top,
    // middle, bottom.
    static constexpr Alignment alignments[] = {Alignment::Nearest, Alignment::Start, Alignment::Middle, Alignment::End};
    scrollTo(rect, Alignment::Nearest, alignments[position], animated);
}

// Views

std::shared_ptr<UIView> UITableView::viewOfTitle(const std::string& title, bool isHeader) const {
    // In a grouped table the gap remains, but with no view in it.
    if (title.empty()) return nullptr;
    const auto view = make<UIView>(band(0, usualHeightOfTitle(title, isHeader)));
    if (style_ == UITableViewStylePlain) view->setBackgroundColor(UIColor::colorWithWhite(0.95));
    UIEdgeInsets insets = sectionTitleInsets;
    // The empty title's height is just the gap, so the text of a grouped header starts 24 points
    // down and that of a plain one 6.
    if (isHeader) insets.top += usualHeightOfTitle("", true);
    const auto label = make<UILabel>(view->bounds().insetBy(insets));
    label->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    label->setFont(UIFont::systemFontOfSize(sectionTitleSize));
    label->setTextColor(UIColor::colorWithWhite(0.4));
    label->setNumberOfLines(0);
    label->setText(title);
    if (isHeader) label->setAccessibilityTraits(UIAccessibilityTraitHeader);
    view->addSubview(label);
    return view;
}

std::shared_ptr<UIView> UITableView::viewFor(const Attributes& attributes) {
    const size_t section = attributes.indexPath.section();
    if (attributes.representedElementKind == UICollectionElementKindSectionHeader) {
        // The delegate's own view goes first; the data source is asked for a title when there is
        // none.
        const auto own = answers()->tableViewViewForHeader(*this, section);
        return own ? own : viewOfTitle(source()->tableViewTitleForHeader(*this, section), true);
    }
    if (!attributes.isCell()) {
        const auto own = answers()->tableViewViewForFooter(*this, section);
        return own ? own : viewOfTitle(source()->tableViewTitleForFooter(*this, section), false);
    }
    const auto cell = source()->tableViewCellForRow(*this, attributes.indexPath);
    // Without a cell a row can't be shown, which is an error while there is a data source. If the
    // source has gone, the null is passed on.
    if (!cell && dataSource()) throw NSException("NSInternalInconsistencyException", "a table's data source has given no cell");
    return cell;
}

void UITableView::willShow(UIView& view, const Attributes& attributes) {
    if (!attributes.isCell()) return;
    auto& cell = static_cast<UITableViewCell&>(view);
    cell.setSeparator(separatorStyle == UITableViewCellSeparatorStyleNone ? std::nullopt : std::optional(separatorColor), separatorInset);
    // A cell used before may still be in editing mode though the table no longer is, so it is
    // brought up to date in that case too.
    if (editing_ || cell.isEditing()) updateEditing(cell, attributes.indexPath, false);
    answers()->tableViewWillDisplayCell(*this, cell, attributes.indexPath);
}

void UITableView::didEndShowing(UIView& view, const Attributes& attributes) {
    if (!attributes.isCell()) return;
    auto& cell = static_cast<UITableViewCell&>(view);
    // Taken back at once and without animation, so that the cell doesn't bring an open offer along
    // when it is used for another row.
    cell.confirmDeletion(false, false);
    answers()->tableViewDidEndDisplayingCell(*this, cell, attributes.indexPath);
}

std::shared_ptr<UITableViewCell> UITableView::cellForRowAtIndexPath(const NSIndexPath& path) {
    tile();
    return std::static_pointer_cast<UITableViewCell>(shownView("", path));
}

std::shared_ptr<UIView> UITableView::headerViewForSection(size_t section) {
    tile();
    return shownView(UICollectionElementKindSectionHeader, NSIndexPath::forRow(0, section));
}

// Changes

void UITableView::insertSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    // Set before the change is made, since durationOfChanges and afterDisappearing read it. The
    // table has a single one, so each later change overwrites it.
    animation_ = animation;
    changeSections(Change::Insert, sections);
}

void UITableView::deleteSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    animation_ = animation;
    changeSections(Change::Delete, sections);
}

void UITableView::reloadSections(const NSIndexSet& sections, UITableViewRowAnimation animation) {
    animation_ = animation;
    changeSections(Change::Reload, sections);
}

void UITableView::insertRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) {
    animation_ = animation;
    changeItems(Change::Insert, paths);
}

void UITableView::deleteRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) {
    animation_ = animation;
    changeItems(Change::Delete, paths);
}

void UITableView::reloadRowsAtIndexPaths(const NSIndexPaths& paths, UITableViewRowAnimation animation) {
    animation_ = animation;
    changeItems(Change::Reload, paths);
}

double UITableView::durationOfChanges() { return animation_ == UITableViewRowAnimationNone ? 0 : UIListView::durationOfChanges(); }

UIListView::Attributes UITableView::afterDisappearing(const Attributes& attributes) {
    // A row that goes fades out and may slide by its own size: one 44 high at 73 ends at 29 with
    // the top animation.
    Attributes gone = attributes;
    gone.alpha = 0;
    if (animation_ == UITableViewRowAnimationLeft) gone.frame.x -= gone.frame.width;
    if (animation_ == UITableViewRowAnimationRight) gone.frame.x += gone.frame.width;
    if (animation_ == UITableViewRowAnimationTop) gone.frame.y -= gone.frame.height;
    if (animation_ == UITableViewRowAnimationBottom) gone.frame.y += gone.frame.height;
    return gone;
}

// Selection

std::optional<NSIndexPath> UITableView::indexPathForSelectedRow() const {
    return selection().empty() ? std::nullopt : std::optional(selection().front());
}

void UITableView::selectRowAtIndexPath(const std::optional<NSIndexPath>& path, bool animated, UITableViewScrollPosition position) {
    select(path, animated);
    if (path && position != UITableViewScrollPositionNone) scrollToRowAtIndexPath(*path, position, animated);
}

/// A touch beside an offer to delete only takes the offer back.
bool UITableView::shouldHighlight(const NSIndexPath& path) {
    if (const auto cell = confirming_.lock(); cell && cell->showingDeleteConfirmation()) {
        askToConfirmDeletion(nullptr);
        return false;
    }
    // Which of the two switches counts depends on editing, and the delegate is asked only when
    // that switch allows it.
    return (editing_ ? allowsSelectionDuringEditing : allowsSelection) && answers()->tableViewShouldHighlightRow(*this, path);
}

std::optional<NSIndexPath> UITableView::willChangeSelection(const NSIndexPath& path, bool selects) {
    // The delegate may name another row to select, or none to refuse. Taking a selection back
    // isn't put to it.
    return selects ? answers()->tableViewWillSelectRow(*this, path) : path;
}

void UITableView::didChangeSelection(const NSIndexPath& path, bool selected) {
    if (selected)
        answers()->tableViewDidSelectRow(*this, path);
    else
        answers()->tableViewDidDeselectRow(*this, path);
}

void UITableView::accessoryTapped(UITableViewCell& cell) {
    if (const auto path = indexPathForCell(&cell)) answers()->tableViewAccessoryButtonTapped(*this, *path);
}

// Editing

void UITableView::setEditing(bool editing, bool animated) {
    if (std::exchange(editing_, editing) == editing) return;
    // The open offer and the selection belong to the old mode, so they go before the cells change.
    askToConfirmDeletion(nullptr);
    select(std::nullopt, animated);
    // Walks a copy, as updating a cell asks the source and the delegate, who may add or remove
    // views. Headers and other views have no path and are passed over.
    for (auto& view : std::vector(subviews()))
        if (const auto path = indexPathForCell(view.get())) updateEditing(static_cast<UITableViewCell&>(*view), *path, animated);
    invalidateLayout();  // the controls leave less room for texts
    // Laying out inside the block makes the new frames part of the animation; otherwise they wait
    // for the next layout.
    if (animated)
        animateWithDuration(UIListView::durationOfChanges(), 0, UIViewAnimationOptionAllowUserInteraction, [&] { layoutIfNeeded(); });
}

void UITableView::updateEditing(UITableViewCell& cell, const NSIndexPath& path, bool animated) {
    // A row that can't be edited gets no style, no indent and no handle, and no further questions
    // are asked about it.
    const bool edits = editing_ && source()->tableViewCanEditRow(*this, path);
    cell.editingStyle_ = edits ? answers()->tableViewEditingStyleForRow(*this, path) : UITableViewCellEditingStyleNone;
    cell.indentsWhileEditing_ = edits && answers()->tableViewShouldIndentWhileEditingRow(*this, path);
    cell.movable_ = edits && source()->tableViewCanMoveRow(*this, path);
    // Comes last, so that the cell finds its style, indent and handle already set when it changes
    // mode.
    cell.setEditing(edits, animated);
}

std::shared_ptr<UITableViewCell> UITableView::cellToSwipe() {
    const CGPoint moved = swipe_->translationInView(this);
    const auto path = indexPathForRowAtPoint(swipe_->locationInView(this));
    // The finger must have gone left, and further than up or down: a move of (-10, 4) will do,
    // (-10, 12) and (10, 0) won't.
    if (editing_ || !path || -moved.x <= std::abs(moved.y) || !source()->tableViewCanEditRow(*this, *path)) return nullptr;
    return answers()->tableViewEditingStyleForRow(*this, *path) == UITableViewCellEditingStyleDelete ? cellForRowAtIndexPath(*path)
                                                                                                     : nullptr;
}

bool UITableView::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    // The same test decides whether the swipe may begin and, once it has, which cell it is for.
    return &recognizer == swipe_.get() ? cellToSwipe() != nullptr : UIListView::gestureRecognizerShouldBegin(recognizer);
}

void UITableView::askToConfirmDeletion(UITableViewCell* cell) {
    // One cell at most holds the offer. The new one is noted before the old one closes, asking
    // again for the same cell doesn't close it first, and null just takes the offer back.
    const auto old = std::exchange(confirming_, backTo(cell)).lock();
    if (old && old.get() != cell) old->confirmDeletion(false, true);
    if (cell) cell->confirmDeletion(true, true);
}

void UITableView::commitEditing(UITableViewCell& cell, UITableViewCellEditingStyle style) {
    const auto path = indexPathForCell(&cell);
    // The path is fetched and the offer closed before the source is told, since it may well remove
    // the row in answer.
    askToConfirmDeletion(nullptr);
    if (path) source()->tableViewCommitEditingStyle(*this, style, *path);
}

/// The row follows the finger, and takes the place of the one over which it is let go.
void UITableView::dragRow(UITableViewCell& cell, UIPanGestureRecognizer& pan) {
    const auto from = indexPathForCell(&cell);
    if (!from) return;
    // Keeps the cell alive through the source's answers and the reload.
    const auto dragged = strong(&cell);
    bringSubviewToFront(dragged);
    // Taken from the layout and not from the cell's frame, which has already been moved. The
    // translation counts from the start of the drag, so adding it to the frame would pile it up.
    const CGRect home = rectForRowAtIndexPath(*from);
    cell.setFrame(home.movedBy(0, pan.translationInView(this).y));
    // While the finger is still down, following it is all there is to do.
    if (pan.state() < UIGestureRecognizerStateEnded) return;
    // Has to be read before the cell goes home, as its centre tells over which row it was let go.
    const auto to = indexPathForRowAtPoint(cell.center());
    cell.setFrame(home);
    // A cancelled drag, one let go beside the rows or over its own, and one over a row that can't
    // be moved all leave the data alone.
    if (pan.state() != UIGestureRecognizerStateEnded || !to || to == from || !source()->tableViewCanMoveRow(*this, *to)) return;
    source()->tableViewMoveRow(*this, *from, *to);
    reloadData();  // right whether or not the data source has told the table of the move
}

}  // namespace dulm

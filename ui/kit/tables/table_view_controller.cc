/*
 * Joins a card table with its model, card style, keyboard handling, swipe to dismiss and rotation
 * pictures. `viewDidLoad` connects the parts; a model or keyboard setting given earlier is just
 * stored and takes effect there. From then on the controller answers the table as its delegate:
 * the cell style decides card heights, headers and backgrounds, while the model supplies the rows.
 * Scrolling drives the shadow under the navigation bar.
 */
#include "ui/kit/tables/table_view_controller.h"

#include "ui/kit/rows/section_header_row.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

FUETableViewController::FUETableViewController(UITableViewStyle style) : tableViewStyle_(style) {
    UIViewController::setEdgesForExtendedLayout(UIRectEdgeNone);
}

void FUETableViewController::didMake() {
    UIViewController::didMake();
    snapshotRotation_ = make<SnapshotRotation>(weak(this));
}

void FUETableViewController::viewDidLoad() {
    UIViewController::viewDidLoad();
    // A table that is already there is kept and merely set up.
    if (!tableView_) loadTableView();
    tableView_->setFrame(view()->bounds());
    tableView_->cellStyle = cellStyle;
    tableView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    tableView_->setDelegate(weak(this));
    connectModel();
    view()->addSubview(tableView_);
    // Needs the loaded view, to which it adds its pan recognizer. Swiping stays off until it is
    // enabled.
    tableViewAnimations_ = make<FUETableViewAnimations>(weak(this), tableView_, view());
    cellStyle->prepareTableView(*tableView_);
    updateKeyboardHandling();
}

void FUETableViewController::setModel(std::shared_ptr<TableViewModel> model) {
    model_ = std::move(model);
    if (isViewLoaded() && tableView_) connectModel();
}

void FUETableViewController::connectModel() {
    // The table holds its source weakly, so `model_` is what keeps the model alive. Without one
    // the controller itself is the source. Changing the source also makes the table forget its
    // kept headers.
    if (model_)
        tableView_->setDataSource(model_);
    else
        tableView_->setDataSource(weak(this));
}

void FUETableViewController::setRespondsToKeyboardEvents(bool responds) {
    // The value is stored even before the view is loaded. Repeating the current value does
    // nothing, so handling isn't started or stopped twice.
    if (std::exchange(respondsToKeyboardEvents_, responds) != responds && isViewLoaded() && tableView_) updateKeyboardHandling();
}

void FUETableViewController::updateKeyboardHandling() {
    if (respondsToKeyboardEvents_)
        fue_startHandlingKeyboardEventsWithDelegate(*tableView_, weak(this));
    else
        fue_stopHandlingKeyboardEvents(*tableView_);
}

// ---- Coming and going

void FUETableViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    tableView_->showsVerticalScrollIndicator = true;
    // A table without sections has no selection to clear, so returning early loses nothing.
    if (tableView_->numberOfSections() == 0) return tableView_->reloadData();
    const auto selected = tableView_->indexPathForSelectedRow();
    if (clearsSelectionOnViewWillAppear && selected) tableView_->deselectRowAtIndexPath(*selected, animated);
}

void FUETableViewController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    tableView_->flashScrollIndicators();
    // Set when the view has fully appeared and cleared as it starts to leave, so that scrolling in
    // between doesn't change the navigation bar's shadow.
    isViewVisible_ = true;
}

void FUETableViewController::viewWillDisappear(bool animated) {
    UIViewController::viewWillDisappear(animated);
    tableView_->showsVerticalScrollIndicator = false;
    isViewVisible_ = false;
}

// ---- Turning

void FUETableViewController::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    UIViewController::willRotateToInterfaceOrientation(to, duration);
    snapshotRotation_->willRotateToInterfaceOrientation(to, duration);
}

void FUETableViewController::willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    UIViewController::willAnimateRotationToInterfaceOrientation(to, duration);
    snapshotRotation_->willAnimateRotationToInterfaceOrientation(to, duration);
}

void FUETableViewController::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    UIViewController::didRotateFromInterfaceOrientation(from);
    snapshotRotation_->didRotateFromInterfaceOrientation(from);
}

/// All keeps its size but a column of one point, just before the accessories.
UIEdgeInsets FUETableViewController::fixedInsetsForSnapshotRotation(SnapshotRotation& rotation) {
    const auto cells = tableView_->visibleCells();
    if (cells.empty()) return {};
    double contentEnd = std::numeric_limits<double>::max();
    // The content that ends furthest left, next to the widest accessory, sets the limit for the
    // whole picture.
    for (const auto& cell : cells) {
        const UIView& content = *cell->contentView();
        contentEnd = std::min(contentEnd, content.convertPointToView({content.bounds().width, 0}, tableView_.get()).x);
    }
    const double margin = tableView_->bounds().width - contentEnd;
    const double narrower = std::min(rotation.frameBeforeRotation().width, rotation.frameAfterRotation().width);
    // For a table 320 wide whose content ends at 280, turning from 320 to 480, the margin is 40
    // and the left inset 279. That leaves one point to stretch in the narrower picture. The limits
    // at zero keep a large margin from giving negative insets.
    return {0, std::max(narrower - margin - 1, 0.0), 0, std::max(margin, 0.0)};
}

// ---- The table's delegate

std::optional<double> FUETableViewController::tableViewHeightForRow(UITableView& table, const NSIndexPath& path) {
    // The style's extra height for the card is added in both cases, whether the model's cells or
    // the table's fixed row height give the base.
    const double content = model_ ? CellFactory::heightForRow(table, path, *model_) : table.rowHeight;
    return content + cellStyle->extraHeightForCellAtIndexPath(path, table);
}

std::optional<double> FUETableViewController::tableViewHeightForHeader(UITableView& table, size_t section) {
    return cellStyle->tableViewHeightForHeader(table, section, titleOfSection(table, section));
}

std::optional<double> FUETableViewController::tableViewHeightForFooter(UITableView& table, size_t section) {
    return cellStyle->tableViewHeightForFooter(table, section);
}

std::shared_ptr<UIView> FUETableViewController::tableViewViewForHeader(UITableView& table, size_t section) {
    auto* keeping = dynamic_cast<FUETableView*>(&table);
    if (!keeping || tableView_->numberOfSections() == 0) return nullptr;
    // A kept view is returned without looking at the title, so a changed title shows once the
    // section or the table is reloaded. A section without a title registers nothing and is asked
    // about afresh next time.
    if (const auto kept = keeping->fue_headerViewForSection(section)) return kept;
    const std::string title = titleOfSection(table, section);
    if (title.empty()) return nullptr;
    const auto header = cellStyle->tableViewViewForContentViewObject(*tableView_, make<FUESectionHeaderContentViewObject>(title), section);
    keeping->registerHeaderView(header, section);
    return header;
}

bool FUETableViewController::tableViewShouldHighlightRow(UITableView&, const NSIndexPath& path) {
    // Without a model there is no object to ask, so the rows can be highlighted.
    return !model_ || fue_isRowEnabled(model_->objectAtIndexPath(path).get());
}

void FUETableViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    cellStyle->tableViewWillDisplayCell(table, cell, path);
}

void FUETableViewController::tableViewDidEndSwipeToDismissAtSection(UITableView& table, size_t section) {
    // The argument is evaluated first, so the model has lost the section before the table is told,
    // as `UITableView` compares its counts with the source. A model that can't change is left
    // alone, and so is the table.
    if (const auto changing = std::dynamic_pointer_cast<MutableTableViewModel>(model_))
        table.deleteSections(changing->removeSectionAtIndex(section), UITableViewRowAnimationAutomatic);
}

// ---- The header's shadow

void FUETableViewController::setNavigationBarBottomShadowHidden(bool hidden, bool animated) {
    setBottomShadowHidden(hidden, animated);
    setBottomShadowOffset(headerShadowOffset);
}

void FUETableViewController::updateHeaderShadowForOffset(CGPoint offset) {
    // An offset of zero or less means the content is at its top or pulled below it, so nothing
    // lies under the bar.
    if (scrollViewUpdatesHeaderShadow && isViewVisible_) setNavigationBarBottomShadowHidden(offset.y <= 0, true);
}

bool FUETableViewController::scrollViewShouldScrollToTop(UIScrollView&) {
    // This scroll isn't a drag, so `scrollViewDidScroll` won't update the shadow on the way; it is
    // hidden here in advance.
    if (scrollViewUpdatesHeaderShadow) setNavigationBarBottomShadowHidden(true, true);
    return true;
}

void FUETableViewController::scrollViewWillEndDragging(UIScrollView&, CGPoint, CGPoint& targetContentOffset) {
    // Judged by where the content will come to rest. The slowing down that follows isn't dragging,
    // so `scrollViewDidScroll` doesn't overrule this choice.
    updateHeaderShadowForOffset(targetContentOffset);
}

void FUETableViewController::scrollViewDidScroll(UIScrollView& view) {
    if (view.isDragging()) updateHeaderShadowForOffset(view.contentOffset());
}

}  // namespace dulm

/*
 * Runs a table with one marked row and tells the delegate which row was tapped. Rows, selection
 * and title are kept in the controller, so they can be set before there is a view; loading the
 * view builds the header, the table and, in the dark look, the footer, and appearing marks the
 * selected row. Taps arrive through the actions object, whereas a selection from code goes through
 * a row index and isn't reported to the delegate.
 */
#include "ui/kit/side_panel/sidebar_view_controller.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

FUESidebarViewController::FUESidebarViewController(FUESidebarAppearance appearance)
    : FUETableViewController(UITableViewStylePlain), sideBarAppearance(appearance) {
    setUsesDarkTheme(!isAttic());
    clearsSelectionOnViewWillAppear = false;
}

void FUESidebarViewController::didMake() {
    FUETableViewController::didMake();
    const auto tapped = [this](const Object& object, const NSIndexPath&) {
        didTapItem(object);
        return false;  // the row stays selected
    };
    // actions_ belongs to this controller, so the handler holds it weakly to avoid a cycle.
    // Attached to the base class, it serves the rows of the light look as well.
    actions_->attachToClass(typeid(FUESidebarCellObject), {.tap = weaklyOr(this, false, tapped)});
}

double FUESidebarViewController::heightForFooterView() const { return FUEIsPad() ? 44 : 46; }

std::shared_ptr<UIView> FUESidebarViewController::headerWithFrame(const CGRect& frame) const {
    return make<FUESidebarHeaderView>(frame, sideBarAppearance);
}

void FUESidebarViewController::viewDidLoad() {
    FUETableViewController::viewDidLoad();
    view()->accessibilityViewIsModal = true;
    const CGRect all = view()->bounds();
    const double above = heightForHeaderView(), below = isAttic() ? 0 : heightForFooterView();
    headerView_ = headerWithFrame({all.x, all.y, all.width, above});
    headerView_->autoresizingMask = UIViewAutoresizingFlexibleWidth;

    const auto table = tableView();
    table->setDelegate(actions_->forwardingTo(weak(this)));
    table->scrollsToTop = false;
    table->setBackgroundColor(isAttic() ? atticPanelColorForSidebarBackground() : panelColorForSidebarBackground());
    if (isAttic()) {
        table->setFrame(all);
        table->setTableHeaderView(headerView_);
    } else {
        // On a phone with a view 568 high this leaves 568 - 60 - 46 = 462 for the table, between a
        // header and a footer that don't scroll.
        table->setFrame(all.insetBy({.top = above, .bottom = below}));
        view()->addSubview(headerView_);
        const auto footer = footerWithFrame({all.x, all.maxY() - below, all.width, below});
        footer->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
        view()->addSubview(footer);
        // A subclass may return a footer of another class, which then has to handle its own
        // buttons.
        if (const auto standard = std::dynamic_pointer_cast<FUESidebarFooterView>(footer))
            standard->settingsButton()->addTarget({this, &FUESidebarViewController::didTapSettings}, UIControlEventTouchUpInside);
    }
    if (const auto standard = std::dynamic_pointer_cast<FUESidebarHeaderView>(headerView_))
        standard->setHeaderBackgroundImage(headerBackgroundImage);
    // Rows given before the view was loaded are set again now. The parameter is taken by value, so
    // the field is copied first and not moved into itself.
    setCellObjects(cellObjects_);
    updateHeaderText();
}

void FUESidebarViewController::viewWillAppear(bool animated) {
    FUETableViewController::viewWillAppear(animated);
    // Marks what was chosen before the table existed. If the rows have been replaced since and the
    // object isn't among them, the selection becomes null here.
    selectObject(selectedObject_, false);
}

void FUESidebarViewController::setTitle(const std::string& title) {
    FUETableViewController::setTitle(title);
    updateHeaderText();
}

void FUESidebarViewController::updateHeaderText() {
    // Before the view is loaded headerView_ is null, so the cast gives null and nothing happens;
    // viewDidLoad() then catches up with the title.
    if (const auto header = std::dynamic_pointer_cast<FUESidebarHeaderView>(headerView_)) header->setText(title());
}

// ---- The rows

void FUESidebarViewController::setCellObjects(std::vector<Object> objects) {
    cellObjects_ = std::move(objects);
    setModel(make<FUETableViewModel>(TableViewModel::List(cellObjects_.begin(), cellObjects_.end())));
}

void FUESidebarViewController::selectObjectAtIndex(std::optional<size_t> index, bool animated) {
    // at() throws for an index past the end, before anything has changed. The object is stored
    // ahead of the check for a table, so that an early choice is kept for viewWillAppear().
    selectedObject_ = index ? cellObjects_.at(*index) : nullptr;
    if (!tableView()) return;
    const auto path = index ? std::optional(NSIndexPath::forRow(*index, 0)) : std::nullopt;
    tableView()->selectRowAtIndexPath(path, animated, UITableViewScrollPositionMiddle);
}

static std::optional<size_t> indexOfFirst(const std::vector<std::shared_ptr<NSObject>>& objects, const auto& wanted) {
    const auto found = std::find_if(objects.begin(), objects.end(), wanted);
    return found == objects.end() ? std::nullopt : std::optional(size_t(found - objects.begin()));
}

void FUESidebarViewController::selectObject(const Object& object, bool animated) {
    selectObjectAtIndex(indexOfFirst(cellObjects_, [&](const Object& one) { return one == object; }), animated);
}

void FUESidebarViewController::selectItemWithTag(int64_t tag, bool animated) {
    const auto hasTag = [&](const Object& object) {
        // Rows of other kinds are passed over. If several rows share a tag the first one wins, and
        // a row made without a tag answers to 0.
        const auto* row = dynamic_cast<const FUESidebarCellObject*>(object.get());
        return row && row->tag == tag;
    };
    selectObjectAtIndex(indexOfFirst(cellObjects_, hasTag), animated);
}

void FUESidebarViewController::didTapItem(const Object& object) {
    const auto told = delegate.lock();
    if (!told) return;
    // Stored before the delegate is told, so that it already finds the new row in
    // selectedObject().
    selectedObject_ = object;
    told->sidebarViewControllerDidSelectCellObject(*this, std::static_pointer_cast<FUESidebarCellObject>(object));
}

void FUESidebarViewController::didTapSettings() {
    if (const auto told = delegate.lock()) told->didTapSettingsInSidebarViewController(*this);
}

}  // namespace dulm

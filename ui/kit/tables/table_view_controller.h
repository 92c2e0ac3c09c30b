#pragma once
#include "platform/ui/view_controller.h"
#include "ui/kit/core/navigation_dependency.h"
#include "ui/kit/core/scroll_view_keyboard_manager.h"
#include "ui/kit/state_navigation/screen.h"
#include "ui/kit/table_model/snapshot_rotation.h"
#include "ui/kit/tables/table_view_animations.h"

namespace dulm {

/// A screen that a card table fills. A subclass gives it a model of content objects or cell objects, and puts `TableViewActions` before
/// it as the table's delegate for what taps do. Main thread.
///
///     setModel(make<FUETableViewModel>(TableViewModel::List{"Cards", weather, traffic}, weak(this)));
///     tableView()->setDelegate(actions_->forwardingTo(weak(this)));
class FUETableViewController : public UIViewController,
                               public SnapshotRotationDelegate,
                               public TableViewModelDelegate,
                               public FUENavigationDependency,
                               public FUEUINavigationDependency,
                               public UITableViewDataSource,  // of no rows, while there is no model
                               public UITableViewDelegate,
                               public FUETableViewDismissDelegate,
                               public FUEScrollViewKeyboardManagerDelegate {
public:
    explicit FUETableViewController(UITableViewStyle style = UITableViewStyleGrouped);

    const std::shared_ptr<FUETableView>& tableView() const { return tableView_; }  // null until the view is loaded, like the animations
    void setTableView(std::shared_ptr<FUETableView> table) { tableView_ = std::move(table); }  // before that, or in `loadTableView`
    virtual void loadTableView() { setTableView(make<FUETableView>(CGRect(), tableViewStyle_)); }
    const std::shared_ptr<FUETableViewAnimations>& tableViewAnimations() const { return tableViewAnimations_; }
    const std::shared_ptr<TableViewModel>& model() const { return model_; }
    virtual void setModel(std::shared_ptr<TableViewModel> model);

    std::shared_ptr<FUETableCellStyle> cellStyle = make<FUETableCellStyle>();  // the table gets it when the view is loaded
    bool usesDarkTheme() const { return cellStyle->usesDarkTheme(); }
    void setUsesDarkTheme(bool uses) { cellStyle->setUsesDarkTheme(uses); }
    UIStatusBarStyle statusBarStyle = UIStatusBarStyleDefault;
    bool clearsSelectionOnViewWillAppear = true;
    bool respondsToKeyboardEvents() const { return respondsToKeyboardEvents_; }
    void setRespondsToKeyboardEvents(bool responds);  // keeps what is being edited clear of the keyboard

    // The header of a `FUEUINavigationController` around it casts a shadow while rows lie under it.
    bool scrollViewUpdatesHeaderShadow = true;
    double headerShadowOffset = 0;
    virtual void setNavigationBarBottomShadowHidden(bool hidden, bool animated);
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override { return tableView_; }

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    UIStatusBarStyle preferredStatusBarStyle() const override { return statusBarStyle; }

    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;
    std::shared_ptr<UIView> containerViewForSnapshotRotation(SnapshotRotation&) override { return view(); }
    std::shared_ptr<UIView> rotatingViewForSnapshotRotation(SnapshotRotation&) override { return tableView_; }
    UIEdgeInsets fixedInsetsForSnapshotRotation(SnapshotRotation& rotation) override;

    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath& path) override;
    std::optional<double> tableViewHeightForHeader(UITableView& table, size_t section) override;
    std::optional<double> tableViewHeightForFooter(UITableView& table, size_t section) override;
    std::shared_ptr<UIView> tableViewViewForHeader(UITableView& table, size_t section) override;
    std::shared_ptr<UIView> tableViewViewForFooter(UITableView&, size_t) override { return make<UIView>(); }
    bool tableViewShouldHighlightRow(UITableView& table, const NSIndexPath& path) override;  // not a disabled one
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;

    bool scrollViewShouldScrollToTop(UIScrollView& view) override;
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& targetContentOffset) override;
    void scrollViewDidScroll(UIScrollView& view) override;

    /// A subclass whose sections may be thrown away says so here, and switches it on in `tableViewAnimations`.
    bool tableViewCanSwipeToDismissAtSection(UITableView&, size_t) override { return false; }
    void tableViewDidEndSwipeToDismissAtSection(UITableView& table, size_t section) override;

protected:
    void didMake() override;

private:
    void connectModel();
    void updateKeyboardHandling();
    std::string titleOfSection(UITableView& table, size_t section) const {
        return model_ ? model_->tableViewTitleForHeader(table, section) : "";
    }
    void updateHeaderShadowForOffset(CGPoint offset);

    const UITableViewStyle tableViewStyle_;
    std::shared_ptr<FUETableView> tableView_;
    std::shared_ptr<TableViewModel> model_;
    std::shared_ptr<FUETableViewAnimations> tableViewAnimations_;
    std::shared_ptr<SnapshotRotation> snapshotRotation_;
    bool respondsToKeyboardEvents_ = false, isViewVisible_ = false;
};

}  // namespace dulm

#pragma once
#include "accounts/screens/auth_controller.h"
#include "foundation/categories/device_metrics.h"
#include "platform/url/url.h"
#include "ui/kit/table_model/table_view_actions.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm {

/// A settings screen. What it shows is a list: texts open sections, objects are rows, and `actions` knows what a tap on a row does.
/// A subclass says what is in the list, and calls `reloadList` when that has changed:
///
///     TableViewModel::List list() override {
///         return {"Units", actions()->attachTapAction(make<JEUSettingsCheckboxObject>("Metric", "", isMetric_), weaklyOr(this, true, …))};
///     }
///
/// The list is made when the view is there, so a screen costs nothing until it shows. Main thread.
class JEUAbstractSettingsViewController : public FUETableViewController, public JEUAuthInterfaceDelegate {
public:
    explicit JEUAbstractSettingsViewController(UITableViewStyle style = UITableViewStyleGrouped) : FUETableViewController(style) {}

    // The settings lie over everything else, in a stack of their own with a Done button
    static std::shared_ptr<JEUAbstractSettingsViewController> displayedRootController();       // null while there are none
    void showSettingsInViewController(std::shared_ptr<UIViewController> presenter = nullptr);  // null: the application's window
    void hideSettings() { hideSettingsAnimated(true); }
    void hideSettingsAnimated(bool animated, Job completion = {});  // saves what has to be sent, too
    void pushViewController(const std::shared_ptr<UIViewController>& controller, bool showDoneButton = false, bool animated = true);
    void popViewController();
    void openURLInWebView(const NSURL& url, const std::string& title);

    virtual TableViewModel::List list() { return {}; }
    void reloadList();  // nothing while there is no view

    // Where the sign-in screens go
    std::shared_ptr<UINavigationController> authNavigationController() override { return navigationController(); }
    bool dismissAuthViewControllers() override;
    bool shouldDisplayCloseButtonForAuth() override { return false; }

    void viewDidLoad() override;
    UIStatusBarStyle preferredStatusBarStyle() const override { return UIStatusBarStyleLightContent; }
    std::shared_ptr<UIView> tableViewViewForHeader(UITableView& table, size_t section) override;
    std::optional<double> tableViewHeightForHeader(UITableView& table, size_t section) override;
    std::shared_ptr<UIView> tableViewViewForFooter(UITableView& table, size_t section) override;
    std::optional<double> tableViewHeightForFooter(UITableView& table, size_t section) override;

protected:
    JEUAuthController& authController();
    const std::shared_ptr<TableViewActions>& actions() const { return actions_; }
    /// One that is off is pale, takes no touches, and screen readers say so of its switch.
    static void setCellEnabled(UITableViewCell& cell, bool enabled);
    virtual std::string titleForFooterInSection(size_t section);  // the list's own, unless a subclass knows better
    virtual NSTextAlignment footerAlignmentInSection(size_t) { return NSTextAlignmentNatural; }
    virtual double defaultTopFooterPadding() const { return 16; }
    virtual double emptyFooterHeight() const { return DeviceIsTablet() ? 9 : 7; }  // below a section without a footer

private:
    const std::shared_ptr<TableViewActions> actions_ = make<TableViewActions>();
    std::shared_ptr<JEUAuthController> authController_;  // once it is needed
    bool reloading_ = false, changed_ = false;
};

}  // namespace dulm

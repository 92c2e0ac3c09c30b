#pragma once
#include "platform/ui/table/table_view_controller.h"
#include "platform_utils/images/network_image.h"
#include "platform_utils/open_in_app/app.h"

namespace dulm {

class VRNAppUserPreferencesCell;
class VRNAppUserPreferencesController;

class VRNAppUserPreferenceCellDelegate {
public:
    virtual ~VRNAppUserPreferenceCellDelegate() = default;
    virtual void appUserPreferenceCellDidSelectInstall(VRNAppUserPreferencesCell& cell) = 0;
};

class VRNAppUserPreferencesDelegate {
public:
    virtual ~VRNAppUserPreferencesDelegate() = default;
    virtual void appUserPreferencesControllerDidSelectInstallApp(VRNAppUserPreferencesController& controller,
                                                                 const std::shared_ptr<VRNApp>& app) = 0;
};

/// An application with its icon, and a switch, or a button to install it.
class VRNAppUserPreferencesCell : public UITableViewCell {
public:
    explicit VRNAppUserPreferencesCell(std::string reuseIdentifier)
        : UITableViewCell(UITableViewCellStyleDefault, std::move(reuseIdentifier)) {}
    const std::shared_ptr<VRNApp>& app() const { return app_; }
    void setApp(std::shared_ptr<VRNApp> app);
    void layoutSubviews() override;

    std::weak_ptr<VRNAppUserPreferenceCellDelegate> delegate;

private:
    std::shared_ptr<UIView> makeAccessory();
    void showIcon();

    std::shared_ptr<VRNApp> app_;
    std::shared_ptr<VRNCachedNetworkImage> icon_;
};

/// Where the user says which applications links may be opened in.
class VRNAppUserPreferencesController : public UITableViewController, public VRNAppUserPreferenceCellDelegate {
public:
    explicit VRNAppUserPreferencesController(std::vector<std::shared_ptr<VRNApp>> appList)
        : UITableViewController(UITableViewStyleGrouped), appsList_(std::move(appList)) {}
    std::weak_ptr<VRNAppUserPreferencesDelegate> delegate;

    void viewDidLoad() override;
    size_t tableViewNumberOfRowsInSection(UITableView&, size_t) override { return appsList_.size(); }
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override;
    std::optional<double> tableViewHeightForRow(UITableView&, const NSIndexPath&) override { return 40; }
    std::optional<NSIndexPath> tableViewWillSelectRow(UITableView&, const NSIndexPath&) override { return std::nullopt; }
    void appUserPreferenceCellDidSelectInstall(VRNAppUserPreferencesCell& cell) override;

private:
    const std::vector<std::shared_ptr<VRNApp>> appsList_;
};

}  // namespace dulm

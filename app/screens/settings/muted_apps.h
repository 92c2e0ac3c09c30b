#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/vocabulary.h"
#include "phone_sources/app_preferences.h"
#include "watch_link/data/data_service.h"

namespace dulm {

/// A list of the phone's applications by whether they may notify the watch. It follows what phone and watch write about them, also while
/// it writes itself. Main thread.
class BXEMuteAppsBaseSettingsViewController : public JEUAbstractSettingsViewController, public BXRDataItemListener {
public:
    using App = std::shared_ptr<BXRAppPreferences>;
    explicit BXEMuteAppsBaseSettingsViewController(const Dictionary& /*entry*/) {}

    const std::vector<App>& appList() const { return appList_; }
    void populateAppList();
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;

protected:
    void didMake() override;

private:
    std::vector<App> appList_;  // the muted ones first; what comes later stands at the end
};

/// The applications that are blocked. Its edit mode lets them notify the watch again, one by one, and ends with the last of them or when
/// the page goes.
class BXEMutedAppsSettingsViewController : public BXEMuteAppsBaseSettingsViewController, public JEUSettingsDrillDownViewControllerProtocol {
public:
    using BXEMuteAppsBaseSettingsViewController::BXEMuteAppsBaseSettingsViewController;
    TableViewModel::List list() override;
    std::string subtitleText() override;
    void setModel(std::shared_ptr<TableViewModel> model) override;
    void viewDidLoad() override;
    void viewDidDisappear(bool animated) override;

private:
    size_t mutedAppCount() const;
    void updateButtons();
    void startEditingApps() { setEditingApps(true); }
    void finishEditingApps();
    void setEditingApps(bool editing);
    void unblockApp(BXRAppPreferences& app);
    bool isEditingApps_ = false;
};

/// The applications that may notify the watch. The checked ones are blocked on Done.
class BXEMuteMoreAppsSettingsViewController : public BXEMuteAppsBaseSettingsViewController {
public:
    using BXEMuteAppsBaseSettingsViewController::BXEMuteAppsBaseSettingsViewController;
    TableViewModel::List list() override;
    void viewDidLoad() override;

private:
    void didHitDoneButton();
    std::set<std::string> appsToBlock_;  // by their ids, for a row lasts only until something changes
};

}  // namespace dulm

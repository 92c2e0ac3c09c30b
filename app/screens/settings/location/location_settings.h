#pragma once
#include "app/screens/settings/abstract_settings.h"

namespace dulm {

/// The account's location reporting as this phone keeps it, without asking a server. Main thread.
class JEULocationSettingsViewController : public JEUAbstractSettingsViewController {
public:
    explicit JEULocationSettingsViewController(const Dictionary& entry = {});
    bool locationServicesEnabled() const;
    void openLocationHistoryLink();

    TableViewModel::List list() override;
    void viewWillAppear(bool animated) override;
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;

protected:
    double emptyFooterHeight() const override { return 19; }

private:
    void popLocationHistoryWebViewIfSignedOut();
};

}  // namespace dulm

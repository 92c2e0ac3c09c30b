#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/location/reporting_states.h"
#include "assistant/location/unified_location_reporter.h"
#include "location_reporting/rules/texts.h"
#include "platform/base/retry.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"

namespace dulm {

/// One of the account's two location settings, as its server has it. After a tap the old state shows with a spinner until the new one has
/// come. Main thread.
///
///     loading → shown → changing → loading in the background → shown
class JEUULRAbstractSettingsViewController : public JEUAbstractSettingsViewController {
public:
    enum ElementID : int64_t { TryAgain = 0, Enabling = 100, Disabling = 200 };
    int64_t reportingState() const { return reportingState_; }
    int64_t historyState() const { return historyState_; }
    bool isLocationReportingEnabled() const { return reportingState_ != 0 && lookOfReportingState(reportingState_).isOn; }
    std::shared_ptr<JEUUnifiedLocationReporter> locationReporter;  // none: the location manager's, from its first use

    void loadState();
    void setSetting(bool on);

    TableViewModel::List list() override;
    void viewDidLoad() override;
    void viewWillDisappear(bool animated) override;
    std::shared_ptr<UIView> tableViewViewForFooter(UITableView& table, size_t section) override;
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;

protected:
    double emptyFooterHeight() const override { return 19; }

    struct Words {
        ULRText title, enabling, disabling;
        ULRFillableText consent;
        std::string (*consentURL)();
    };
    virtual const Words& words() const = 0;
    virtual LocationSettingLook look() const = 0;
    virtual void enableSettingState(bool on, const SSOIdentity::Ref& identity, ErrorCallback done) = 0;
    void settingChangeEnded(const NSError& error);  // or the user has called it off
    FUESlowServerNotice slowServer_;

private:
    void startOver();  // shows the first spinner again
    void setLocationReportingOnSignedInAccount();
    TableViewModel::Object checkRow(const std::string& title, bool isChecked, ElementID elementID, const char* accessibilityIdentifier);
    TableViewModel::List cellsForWarningSection();
    NSAttributedString attributedLegalConsentText() const;

    int64_t reportingState_ = 0, historyState_ = 0;
    int64_t serverChangeElementID_ = 0;  // of the row whose change is under way
    int requestsForStates_ = 0;          // only the latest counts
    Retry retry_{{5s, 20s}};             // somebody is looking
    bool showInitialLoadingSpinner_ = true;
};

class JEUULRLocationHistorySettingsViewController : public JEUULRAbstractSettingsViewController, public FUEAlertViewDelegate {
    const Words& words() const override;
    LocationSettingLook look() const override { return lookOfHistoryState(historyState()); }
    void enableSettingState(bool on, const SSOIdentity::Ref& identity, ErrorCallback done) override;  // asks before it ends
    void alertViewDidDisappear(FUEAlertView&, bool cancel) override;
};

class JEUULRLocationReportingSettingsViewController : public JEUULRAbstractSettingsViewController {
    const Words& words() const override;
    LocationSettingLook look() const override { return lookOfReportingState(reportingState()); }
    void enableSettingState(bool on, const SSOIdentity::Ref& identity, ErrorCallback done) override;
};

/// Leads to the two. Main thread.
class JEUULRLocationSettingsViewController : public JEUAbstractSettingsViewController {
public:
    explicit JEUULRLocationSettingsViewController(const Dictionary& entry = {});
    TableViewModel::List list() override;
    void viewDidLoad() override;

protected:
    double emptyFooterHeight() const override { return 19; }
};

/// What a user of a new watch agrees to. Main thread.
class BXEULRLearnMoreViewController : public UIViewController {
    void loadView() override;
};

}  // namespace dulm

#pragma once
#include "analytics/gateway/network_retry.h"
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/location/reporting_states.h"
#include "assistant/location/unified_location_reporter.h"
#include "location_reporting/rules/texts.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"

namespace dulm {

/// One of the user's two decisions about locations, beside what the library says of it. A tap is the decision: others carry it out, and
/// tell the service. Main thread.
class JEUULRAbstractSettingsViewController : public JEUAbstractSettingsViewController {
public:
    enum ElementID : int64_t { TryAgain = 0, Enabling = 100, Disabling = 200 };
    std::shared_ptr<JEUUnifiedLocationReporter> locationReporter;  // none: the location manager's, from its first use

    void loadState();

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
    virtual JEUDecision decision() const = 0;
    virtual LocationSettingLook lookOfState(int64_t reportingState, int64_t historyState) const = 0;
    virtual bool isOn() const;
    virtual void choose(bool on) { decide(on); }
    void decide(bool on);

private:
    bool isLoading() const { return showInitialLoadingSpinner_ && !isKnownHere(); }
    bool isKnownHere() const;  // and can be changed at any time, whoever can't be reached
    LocationSettingLook look() const { return lookOfState(reportingState_, historyState_); }
    void startOver();  // shows the first spinner again
    TableViewModel::Object checkRow(const std::string& title, bool isChecked, ElementID elementID, const char* accessibilityIdentifier);
    TableViewModel::List cellsForWarningSection();
    NSAttributedString attributedLegalConsentText() const;

    int64_t reportingState_ = 0, historyState_ = 0;
    int requestsForStates_ = 0;  // only the latest counts
    JEUNetworkRetry retry_;
    FUESlowServerNotice slowServer_;
    bool showInitialLoadingSpinner_ = true;
};

class JEUULRLocationHistorySettingsViewController : public JEUULRAbstractSettingsViewController {
    const Words& words() const override;
    JEUDecision decision() const override { return JEUDecision::LocationHistory; }
    LocationSettingLook lookOfState(int64_t, int64_t historyState) const override { return lookOfHistoryState(historyState); }
    void choose(bool on) override;  // asks before it ends
};

class JEUULRLocationReportingSettingsViewController : public JEUULRAbstractSettingsViewController {
    const Words& words() const override;
    JEUDecision decision() const override { return JEUDecision::LocationReporting; }
    LocationSettingLook lookOfState(int64_t reportingState, int64_t) const override { return lookOfReportingState(reportingState); }
    bool isOn() const override;  // only while the assistant is, for which it is
    void choose(bool on) override;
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

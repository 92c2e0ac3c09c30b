#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "platform/system/phone_user.h"
#include "platform/ui/text_field.h"

namespace dulm {

/// The list that "Preferences.plist" describes, or a list inside it: each entry is a row that shows a setting and changes it, or leads to
/// where it is changed. `JEUSettingsViewController::rootInstance()->showSettingsInViewController(home)`.
///
/// The rows are made anew whenever a setting, the account or its assistant changes, also while a tap on one of them is still being
/// handled. The screens behind them stay as long as the phone is the same person's. Main thread.
class JEUSettingsViewController : public JEUAbstractSettingsViewController,
                                  public JEUVeyConsentViewControllerDelegate,
                                  public UITextFieldDelegate {
public:
    static std::shared_ptr<JEUSettingsViewController> rootInstance();
    JEUSettingsViewController(Array sections, const std::string& title);

    const Array& preferences() const { return preferences_; }
    void setPreferences(Array sections);

    enum RowKind { Plain, Account, Switch, TextField, Choice, Link, DrillDown, DrillDownBoolean, DrillDownString, Action };
    static RowKind prefType(const Dictionary& entry);
    const Dictionary* preferenceForPath(const NSIndexPath& path) const;  // null when there is no such row
    std::shared_ptr<UIViewController> controllerForDrillDownIntoPref(const Dictionary& entry);

    /// Shows the settings from the list, or the screen, to which these settings lead one after the other.
    void showSettingsWithDrillDownPath(const std::vector<std::string>& ids, const std::shared_ptr<UIViewController>& inViewController = {});
    void scrollTo(const std::string& id);

    TableViewModel::List list() override;
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;

    bool textFieldShouldReturn(UITextField& field) override;
    void textFieldDidEndEditing(UITextField& field) override;

    // What the sign-in screens ask
    std::shared_ptr<UIViewController> presentingViewControllerForSSOController() override { return strong(this); }
    bool dismissAuthViewControllers() override { return true; }  // whoever has asked for the sign-in decides where it ends
    std::optional<bool> shouldShowVeyConsentScreen() override { return true; }
    bool shouldRequireSignIn() override;

    void consentViewControllerDidOptIn(JEUVeyConsentViewController& screen) override { dismissConsentPopup(screen); }
    void consentViewControllerDidCancel(JEUVeyConsentViewController& screen) override { dismissConsentPopup(screen); }

protected:
    void didMake() override;
    std::string titleForFooterInSection(size_t section) override;
    NSTextAlignment footerAlignmentInSection(size_t section) override;

private:
    using Row = TableViewModel::Object;
    using Controller = std::shared_ptr<UIViewController>;

    Row obtainObjectForPreference(const Dictionary& entry, int64_t tag);
    Row rowOfKind(RowKind kind, const Dictionary& entry, const std::string& name, int64_t tag);
    Row switchRow(const Dictionary& entry, const std::string& name, int64_t tag);
    Row textFieldRow(const Dictionary& entry, const std::string& name, int64_t tag);
    Controller keptScreenOfDrillDown(const Dictionary& entry);
    static bool shouldEnableCellForPreference(const Dictionary& entry);
    const Dictionary* sectionAt(size_t index) const;

    void handleTapOnPref(const Dictionary& entry, int64_t tag);
    bool shouldDrillDownIntoPref(const Dictionary& entry);
    void drillDownIntoPref(const Dictionary& entry);
    void performActionForPreference(const Dictionary& entry);

    // settings_gates.cc
    bool mayOpenAssistant();
    bool mayAgreeBySwitch(const std::string& id);
    bool mayOpenReminders();
    void presentConsentPopup();
    void dismissConsentPopup(JEUVeyConsentViewController& screen);
    void accountButtonTapped();
    void popBackToHere();
    void deselectTappedRow();  // which has led nowhere

    Array preferences_;
    std::vector<std::vector<Dictionary>> entriesOfRows_;  // as they show now
    std::vector<std::string> keys_;                       // the settings by their rows' tags
    Personal<std::vector<std::pair<Dictionary, Controller>>> drillDownViewControllers_;
};

}  // namespace dulm

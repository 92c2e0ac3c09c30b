#include "app/screens/settings/location/reporting_screens.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/consent_footer_view.h"
#include "app/screens/settings/rows.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/flags.h"
#include "foundation/logging/log.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform/ui/controls/activity_indicator_view.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/text/text_view.h"
#include "ui/framework/base/colors.h"
#include "ui/kit/dialogs/dialog_resources.h"
#include "ui/kit/rows/error_row.h"

namespace dulm {

constexpr const char* learnMoreIdentifier = "kJEUAutomationPrivacyLocationLearnMore";

static SSOIdentity::Ref identityOfCurrentAccount() {
    const auto account = JEUAccount::currentAccount();
    return account ? account->identity() : nullptr;
}

// The states

void JEUULRAbstractSettingsViewController::viewDidLoad() {
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { startOver(); });
    // The user may have changed in the phone's settings what the screen asks for.
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                                                      [this](auto&) { loadState(); });
    setTitle(words().title());
    JEUAbstractSettingsViewController::viewDidLoad();
    if (!locationReporter) {
        locationReporter = JEULocationManager::sharedLocationManager().locationReporter;
        locationReporter->makeCurrentSSOIdentityReportable();
    }
    loadState();
}

void JEUULRAbstractSettingsViewController::viewWillDisappear(bool animated) {
    JEUAbstractSettingsViewController::viewWillDisappear(animated);
    slowServer_.end();
}

void JEUULRAbstractSettingsViewController::startOver() {
    retry_.stop();
    showInitialLoadingSpinner_ = true;
    reloadList();
    loadState();
}

void JEUULRAbstractSettingsViewController::loadState() {
    const auto identity = identityOfCurrentAccount();
    if (!identity) return;
    const int request = ++requestsForStates_;
    if (showInitialLoadingSpinner_) slowServer_.begin();
    const auto take = [this, request, identity](int64_t reportingState, int64_t historyState, const NSError& error) {
        if (error) logError("Error accessing ULR reporting states");
        if (request != requestsForStates_ || identity != identityOfCurrentAccount()) return;
        if (std::exchange(showInitialLoadingSpinner_, false)) slowServer_.end();
        reportingState_ = reportingState;
        historyState_ = historyState;
        setLocationReportingOnSignedInAccount();
        reloadList();
        if (!look().canTryAgain) return retry_.stop();
        retry_.later(mainQueue(), weakly(this, [this] { loadState(); }));
    };
    locationReporter->requestReportingStateForSSOIdentity(identity, weakly(this, take));
}

/// While nobody knows the state, the account keeps what it has.
void JEUULRAbstractSettingsViewController::setLocationReportingOnSignedInAccount() {
    const auto account = JEUAccount::currentAccount();
    if (account && reportingState_ != 0 && account->isLocationReportingEnabled() != isLocationReportingEnabled())
        account->setLocationReportingEnabled(isLocationReportingEnabled());
}

static void showErrorDialog(const std::string& title, const std::string& message) {
    const auto dialog = FUEAlertView::errorDialog();
    dialog->setTitle(title);
    dialog->setSubtitle(message);
    dialog->show();
}

void JEUULRAbstractSettingsViewController::setSetting(bool on) {
    const auto identity = identityOfCurrentAccount();
    if (!identity) return;
    serverChangeElementID_ = on ? Enabling : Disabling;
    enableSettingState(on, identity, weakly(this, [this](const NSError& error) { settingChangeEnded(error); }));
    reloadList();
}

void JEUULRAbstractSettingsViewController::settingChangeEnded(const NSError& error) {
    serverChangeElementID_ = 0;
    slowServer_.end();
    if (error) {
        logError("Error setting ULR reporting state: %@", error);
        showErrorDialog(ULRTexts::unknownFailureWarningTitle(), ULRTexts::unknownFailureWarningMessage());
    }
    reloadList();
    loadState();
}

// The list

TableViewModel::Object JEUULRAbstractSettingsViewController::checkRow(const std::string& title, bool isChecked, ElementID elementID,
                                                                      const char* accessibilityIdentifier) {
    const auto row = make<FUECheckboxCellObject>(title, "", isChecked, elementID);
    row->accessibilityIdentifier = accessibilityIdentifier;
    return actions()->attachTapAction(row, weaklyOr(this, true, [this, elementID, isChecked](auto&, auto&) {
                                          if (elementID == TryAgain)
                                              startOver();
                                          else if (!isChecked && serverChangeElementID_ == 0)
                                              setSetting(elementID == Enabling);
                                          return true;
                                      }));
}

TableViewModel::List JEUULRAbstractSettingsViewController::list() {
    if (showInitialLoadingSpinner_) return {make<JEUTextContentViewObject>("")};
    TableViewModel::List list;
    if (look().isVisible) {
        list.emplace_back(checkRow(words().enabling(), look().isOn, Enabling, "kJEUAutomationPrivacyULRSettingEnabling"));
        list.emplace_back(checkRow(words().disabling(), !look().isOn, Disabling, "kJEUAutomationPrivacyULRSettingDisabling"));
    }
    if (look().warningTitle) {
        list.emplace_back("");
        for (auto& row : cellsForWarningSection()) list.push_back(std::move(row));
    }
    list.emplace_back(TableViewModel::Footer{attributedLegalConsentText().string()});
    return list;
}

TableViewModel::List JEUULRAbstractSettingsViewController::cellsForWarningSection() {
    const auto warning = make<FUEErrorContentViewObject>(look().warningTitle(), look().warningMessage());
    TableViewModel::List rows{warning};
    if (look().canTryAgain)
        rows.emplace_back(checkRow(ULRTexts::tryAgainLabel(), false, TryAgain, "kJEUAutomationPrivacyULRSettingTryAgain"));
    if (look().learnMoreURL) {
        const auto row = make<FUETextContentViewObject>(ULRTexts::restrictedUserLearnMoreLinkLabel());
        row->setAccessibilityIdentifier(learnMoreIdentifier);
        rows.emplace_back(actions()->attachNavigationAction(row, weaklyOr(this, false, [this, url = look().learnMoreURL()](auto&, auto&) {
                                                                openURLInWebView(NSURL::fromString(url), title());
                                                                return false;
                                                            })));
    }
    return rows;
}

NSAttributedString JEUULRAbstractSettingsViewController::attributedLegalConsentText() const {
    const std::string url = words().consentURL();
    const auto consent = words().consent(url);
    NSParagraphStyle natural;
    natural.alignment = NSTextAlignmentNatural;
    NSAttributedString text(consent.text,
                            {.font = UIFont::systemFontOfSize(15), .foregroundColor = jeu_settingsLabelColor(), .paragraphStyle = natural});
    if (consent.filled)
        text.changeAttributes(*consent.filled, [&](TextAttributes& looks) {
            looks.link = url;
            looks.foregroundColor = jeu_linkColor();
        });
    return text;
}

std::shared_ptr<UIView> JEUULRAbstractSettingsViewController::tableViewViewForFooter(UITableView& table, size_t section) {
    if (titleForFooterInSection(section).empty()) return nullptr;
    const double padding = FUEResources::sharedInstance().cardContentPadding().left +
                           FUETableCellStyle::ofTableView(&table).contentViewInsetsForTableView(table).left;
    return make<JEUConsentFooterView>(attributedLegalConsentText(),
                                      weakly(this, [this](const std::string& url) { openURLInWebView(NSURL::fromString(url), title()); }),
                                      table.bounds().width, padding, defaultTopFooterPadding());
}

// What is under way

static std::shared_ptr<UIActivityIndicatorView> spinningIndicator() {
    const auto spinner = make<UIActivityIndicatorView>(UIActivityIndicatorViewStyleGray);
    spinner->sizeToFit();
    spinner->startAnimating();
    return spinner;
}

void JEUULRAbstractSettingsViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    JEUAbstractSettingsViewController::tableViewWillDisplayCell(table, cell, path);
    if (showInitialLoadingSpinner_) {
        const auto spinner = spinningIndicator();
        spinner->setCenter(cell.contentView()->bounds().center());
        spinner->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                    UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
        cell.contentView()->addSubview(spinner);
        return;
    }
    const auto row = std::dynamic_pointer_cast<FUECheckboxCellObject>(model()->objectAtIndexPath(path));
    if (row && row->elementID != TryAgain && row->elementID == serverChangeElementID_) cell.setAccessoryView(spinningIndicator());
}

// The two settings

const JEUULRAbstractSettingsViewController::Words& JEUULRLocationHistorySettingsViewController::words() const {
    static constexpr Words words{ULRTexts::locationHistorySettingTitle, ULRTexts::locationHistoryEnableSettingTitle,
                                 ULRTexts::locationHistoryDisableSettingTitle, ULRTexts::locationHistoryConsentText, ulrLocationHistoryURL};
    return words;
}

void JEUULRLocationHistorySettingsViewController::enableSettingState(bool on, const SSOIdentity::Ref& identity, ErrorCallback done) {
    const Job change = weakly(this, [=, this] {
        slowServer_.begin();
        locationReporter->setLocationHistoryEnabled(on, identity, done);
    });
    if (on) return change();
    const auto dialog = FUEAlertView::dialog();
    dialog->setTitle(ULRTexts::disableHistoryDialogTitleForSSOIdentity(*identity));
    dialog->setSubtitle(ULRTexts::disableHistoryDialogMessage());
    dialog->setIcon(dialogErrorImage());
    dialog->setAccessibilityIdentifier("kJEUAutomationPrivacyULRHistorySettingDisablingAlert");
    dialog->addTitle(ULRTexts::disableHistoryDialogOKButtonLabel(), change);
    dialog->addTitleWithCancelAction(ULRTexts::disableHistoryDialogCancelButtonLabel());
    dialog->delegate = weak(this);
    dialog->show();
}

void JEUULRLocationHistorySettingsViewController::alertViewDidDisappear(FUEAlertView&, bool cancel) {
    if (cancel) settingChangeEnded({});
}

const JEUULRAbstractSettingsViewController::Words& JEUULRLocationReportingSettingsViewController::words() const {
    static constexpr Words words{ULRTexts::locationReportingSettingTitle, ULRTexts::locationReportingEnableSettingTitle,
                                 ULRTexts::locationReportingDisableSettingTitle, ULRTexts::locationReportingConsentText,
                                 ulrLocationReportingHelpURL};
    return words;
}

void JEUULRLocationReportingSettingsViewController::enableSettingState(bool on, const SSOIdentity::Ref& identity, ErrorCallback done) {
    const auto account = JEUAccount::currentAccount();
    if (!on || (account && account->isOptedInToVey())) {
        slowServer_.begin();
        return locationReporter->setLocationReportingEnabled(on, identity, std::move(done));
    }
    showErrorDialog(
        localizedStringForKey("LOCATION_REPORTING_NEEDS_VEY_TITLE", "Quemba Vey is off"),
        localizedStringForKey("LOCATION_REPORTING_NEEDS_VEY_MESSAGE",
                              "This phone reports where it is only for Quemba Vey. Open “Vey cards” in the settings to turn it on."));
    done({});
}

// The way to them

JEUULRLocationSettingsViewController::JEUULRLocationSettingsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("ULR_PRIVACY_SECTION", "Location"));
}

/// A guest has no location settings.
void JEUULRLocationSettingsViewController::viewDidLoad() {
    JEUAbstractSettingsViewController::viewDidLoad();
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) {
        if (const auto navigation = navigationController(); navigation && !JEUAccount::isSignedIn())
            navigation->popToRootViewControllerAnimated(true);
    });
}

TableViewModel::List JEUULRLocationSettingsViewController::list() {
    const auto leadingTo = [this](const std::shared_ptr<FUETextContentViewObject>& row, const char* identifier, Job go) {
        row->setAccessibilityIdentifier(identifier);
        return actions()->attachNavigationAction(row, weaklyOr(this, false, [go = std::move(go)](auto&, auto&) {
                                                     go();
                                                     return false;
                                                 }));
    };
    const std::string footer =
        BXRFlags::flags().isLocationReportingEnabled()
            ? localizedStringForKey(
                  "ULR_LOCATION_REPORTING_FOOTER",
                  "Location History and Location Reporting help Quemba show you cards related to traffic on your commute, "
                  "directions, places and events around you, and more.\n\nLocation reporting is optimized to keep battery "
                  "usage to a minimum.")
            : localizedStringForKey("ULR_LOCATION_REPORTING_DISABLED_FOOTER",
                                    "Location reporting is not available in this version of the Quemba app.");
    return {leadingTo(make<JEUSettingsDetailObject>(ULRTexts::locationHistorySettingTitle()), "kJEUAutomationPrivacyLocationHistory",
                      [this] { pushViewController(make<JEUULRLocationHistorySettingsViewController>(), true); }),
            leadingTo(make<JEUSettingsDetailObject>(ULRTexts::locationReportingSettingTitle()), "kJEUAutomationPrivacyLocationReporting",
                      [this] { pushViewController(make<JEUULRLocationReportingSettingsViewController>(), true); }),
            TableViewModel::Footer{footer}, "",
            leadingTo(make<JEUTextContentViewObject>(localizedStringForKey("ULR_LEARN_MORE_ABOUT_LOCATION_REPORTING", "Learn more")),
                      learnMoreIdentifier, [this] { openURLInWebView(NSURL::fromString(ulrLocationReportingHelpURL()), title()); })};
}

void BXEULRLearnMoreViewController::loadView() {
    const auto text = make<UITextView>();
    text->setFont(FUETypography::fenlixRegularWithSize(15));
    text->setText(ULRTexts::onboardingFlowConsentText(ulrLocationHistoryURL()).text);
    setView(text);
}

}  // namespace dulm

/*
 * Draws the screens where an account decides about Location History and Location Reporting, the
 * list that leads to them, and a plain consent text. The shared base screen combines two sources:
 * the decision kept with the account, and the two state numbers that the location reporter hands
 * to loadState(), which a subclass turns into a LocationSettingLook. list() builds the rows from
 * both, so a change in either ends in reloadList(). Taps go through checkRow() to choose(), where
 * a subclass may ask or refuse first, and then to decide(), which writes to the account.
 */
#include "app/screens/settings/location/reporting_screens.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/consent_footer_view.h"
#include "app/screens/settings/rows.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/flags.h"
#include "foundation/logging/log.h"
#include "platform/storage/last_refusal.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "platform/ui/controls/activity_indicator_view.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/second_tap.h"
#include "platform/ui/text/text_view.h"
#include "platform/url/doubtful_date.h"
#include "ui/framework/base/colors.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/dialog_resources.h"
#include "ui/kit/dialogs/messages/refused_wish.h"
#include "ui/kit/rows/error_row.h"

namespace dulm {

constexpr const char* learnMoreIdentifier = "kJEUAutomationPrivacyLocationLearnMore";

// Null without a current account, so check it before use. loadState() also compares it to notice
// that the account has changed.
static SSOIdentity::Ref identityOfCurrentAccount() {
    const auto account = JEUAccount::currentAccount();
    return account ? account->identity() : nullptr;
}

// The states

void JEUULRAbstractSettingsViewController::viewDidLoad() {
    // A new account makes the old states worthless, so it starts over with the spinner. The other
    // two observers refresh the states without raising the spinner again.
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { startOver(); });
    center.addObserver(this, kJEUAccountDecisionsDidChange, nullptr, [this](auto&) {
        reloadList();
        loadState();  // the warnings depend on it
    });
    // The user may have changed in the phone's settings what the screen asks for.
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { loadState(); });
    setTitle(words().title());
    JEUAbstractSettingsViewController::viewDidLoad();
    // A reporter set beforehand is kept. This has to come before loadState(), which uses the
    // pointer without a check.
    if (!locationReporter) locationReporter = JEULocationManager::sharedLocationManager().locationReporter;
    loadState();
}

void JEUULRAbstractSettingsViewController::viewWillDisappear(bool animated) {
    JEUAbstractSettingsViewController::viewWillDisappear(animated);
    // The answer may still be outstanding when the user leaves, and loadState() would end the
    // notice only once it comes.
    slowServer_.end();
}

// Goes back to how things were before the first answer. A waiting retry is stopped so that it
// doesn't add a request to the one made here. The flag is raised before reloadList(), so that
// list() leaves out a warning that belongs to the previous states. If the decision is known here,
// its rows stay in view and no spinner appears.
void JEUULRAbstractSettingsViewController::startOver() {
    retry_.stop();
    showInitialLoadingSpinner_ = true;
    reloadList();
    loadState();
}

// Asks the reporter for both states and redraws when they arrive. It may be called while an
// earlier request is running, as the number taken here makes the latest call win. Without an
// identity it returns before anything changes.
void JEUULRAbstractSettingsViewController::loadState() {
    const auto identity = identityOfCurrentAccount();
    if (!identity) return;
    const int request = ++requestsForStates_;
    if (showInitialLoadingSpinner_) slowServer_.begin();
    const auto take = [this, request, identity](int64_t reportingState, int64_t historyState, const NSError& error) {
        // An error is just logged. The states that come with it are used like others, so a failure
        // can still lead to a warning and a retry.
        if (error) logError("Error accessing ULR reporting states");
        // With requests 1 and 2 under way the counter stands at 2, so answer 1 is dropped even if
        // it comes last. The identity is compared too, because the account can change without a
        // new request having raised the counter, and one person's states must not show for
        // another.
        if (request != requestsForStates_ || identity != identityOfCurrentAccount()) return;
        // Has to precede the next line, which clears the flag that isLoading() reads.
        if (isLoading()) ignoreSecondTap();  // "On" comes up where an impatient finger may be
        if (std::exchange(showInitialLoadingSpinner_, false)) slowServer_.end();
        reportingState_ = reportingState;
        historyState_ = historyState;
        reloadList();
        // look() reads the two fields just stored, so this must stay below them. States such as 0
        // and 20 keep the screen asking again by itself until a state arrives that offers no
        // retry.
        look().canTryAgain ? retry_.later(weakly(this, [this] { loadState(); })) : retry_.stop();
    };
    locationReporter->requestReportingStateForSSOIdentity(identity, weakly(this, take));
}

// The decision

bool JEUULRAbstractSettingsViewController::isOn() const {
    const auto account = JEUAccount::currentAccount();
    return account && account->hasAgreedTo(decision());
}

/// A yes, or a no that the account is still to hear of.
bool JEUULRAbstractSettingsViewController::isKnownHere() const {
    const auto account = JEUAccount::currentAccount();
    // isOn() is virtual: while Vey is off, a stored yes to Location Reporting counts as known only
    // if the account has yet to hear of it.
    return isOn() || (account && account->isUntold(decision()));
}

// Draws nothing itself: the rows follow when kJEUAccountDecisionsDidChange reaches the observer in
// viewDidLoad(). Without an account the choice is dropped.
void JEUULRAbstractSettingsViewController::decide(bool on) {
    if (const auto account = JEUAccount::currentAccount()) account->decide(decision(), on);
}

// The list

TableViewModel::Object JEUULRAbstractSettingsViewController::checkRow(const std::string& title, bool isChecked, ElementID elementID,
                                                                      const char* accessibilityIdentifier) {
    const auto row = make<JEUSettingsCheckboxObject>(title, "", isChecked, elementID);
    row->accessibilityIdentifier = accessibilityIdentifier;
    // isChecked is the value from when the row was built. A tap on a checked Enabling row does
    // nothing, but a checked Disabling row still passes on the no. If the account has agreed to
    // Location Reporting while Vey is off, isOn() is false and the "off" row is checked, yet a tap
    // on it calls choose(false) and so replaces the stored yes.
    return actions()->attachTapAction(row, weaklyOr(this, true, [this, elementID, isChecked](auto&, auto&) {
                                          if (elementID == TryAgain)
                                              startOver();
                                          else if (!isChecked || elementID == Disabling)  // whatever else keeps it off for now
                                              choose(elementID == Enabling);
                                          return true;
                                      }));
}

TableViewModel::List JEUULRAbstractSettingsViewController::list() {
    // The lone blank row is the place for the spinner that tableViewWillDisplayCell() adds.
    if (isLoading()) return {make<JEUTextContentViewObject>("")};
    TableViewModel::List list;
    // A decision known here keeps its rows even if the state has nothing to decide. In state 20,
    // without a network, isVisible is false, but a user who has agreed to Location History still
    // sees both rows and can change the choice.
    if (look().isVisible || isKnownHere()) {
        list.emplace_back(checkRow(words().enabling(), isOn(), Enabling, "kJEUAutomationPrivacyULRSettingEnabling"));
        list.emplace_back(checkRow(words().disabling(), !isOn(), Disabling, "kJEUAutomationPrivacyULRSettingDisabling"));
    }
    // Before the first answer both states are 0, which the tables map to an unknown failure.
    // Without the check of the flag, a known decision would appear beside that warning while the
    // request is still running.
    if (look().warningTitle && !showInitialLoadingSpinner_) {
        list.emplace_back("");
        for (auto& row : cellsForWarningSection()) list.push_back(std::move(row));
    }
    // The plain string tells tableViewViewForFooter() that this section has a footer. The view
    // made there shows the same text with its link.
    list.emplace_back(TableViewModel::Footer{attributedLegalConsentText().string()});
    return list;
}

TableViewModel::List JEUULRAbstractSettingsViewController::cellsForWarningSection() {
    // Call this only when look().warningTitle is set, as list() does. In the tables a title comes
    // with a message, and neither pointer is checked here.
    std::string message = look().warningMessage();
    // Compared before the message may be replaced below. State 0 can be tried again, so for a
    // known decision the text would already be another one and the refusing disk would go
    // unnoticed.
    const bool isForDisk = isDiskRefusing() && message == ULRTexts::unknownFailureWarningMessage();  // the library keeps its state there
    if (look().canTryAgain && isKnownHere())
        message = localizedStringForKey("LOCATION_DECISION_COUNTS_AT_ONCE",
                                        "What you choose counts on this phone at once. Your account hears of it once it can be reached.");
    const auto warning =
        isForDisk ? make<FUEErrorContentViewObject>(textOfRefusedWish(isOn() ? RefusedWish::EndsWithProgram : RefusedWish::IsDone))
                  : make<FUEErrorContentViewObject>(look().warningTitle(), look().canTryAgain ? unlessDateIsWrong(message) : message);
    TableViewModel::List rows{warning};
    if (look().canTryAgain)
        rows.emplace_back(checkRow(ULRTexts::tryAgainLabel(), false, TryAgain, "kJEUAutomationPrivacyULRSettingTryAgain"));
    // The address is fetched now and kept in the row's action, so the row goes on leading to the
    // page that fits the warning it was built with.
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
    // The range is optional; without it the text stays as it is, with no link.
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

void JEUULRAbstractSettingsViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    JEUAbstractSettingsViewController::tableViewWillDisplayCell(table, cell, path);
    // While loading, list() holds a single row, so the cell about to appear is the one for the
    // spinner.
    if (!isLoading()) return;
    const auto spinner = make<UIActivityIndicatorView>(UIActivityIndicatorViewStyleGray);
    spinner->sizeToFit();
    spinner->startAnimating();
    spinner->setCenter(cell.contentView()->bounds().center());
    // The centre was computed from the cell's present bounds. Flexible margins on four sides keep
    // the spinner in the middle if the cell changes size.
    spinner->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    cell.contentView()->addSubview(spinner);
}

// The two settings

const JEUULRAbstractSettingsViewController::Words& JEUULRLocationHistorySettingsViewController::words() const {
    // Static because the caller gets a reference, which has to outlive this call.
    static constexpr Words words{ULRTexts::locationHistorySettingTitle, ULRTexts::locationHistoryEnableSettingTitle,
                                 ULRTexts::locationHistoryDisableSettingTitle, ULRTexts::locationHistoryConsentText, ulrLocationHistoryURL};
    return words;
}

void JEUULRLocationHistorySettingsViewController::choose(bool on) {
    // Just the step from on to off needs confirming. A yes is recorded at once, and so is a no
    // while the setting is off already, which comes from a tap on the checked Disabling row.
    if (on || !isOn()) return decide(on);
    const auto identity = identityOfCurrentAccount();
    if (!identity) return;
    const auto dialog = FUEAlertView::dialog();
    dialog->setTitle(ULRTexts::disableHistoryDialogTitleForSSOIdentity(*identity));
    dialog->setSubtitle(ULRTexts::disableHistoryDialogMessage());
    dialog->setIcon(dialogErrorImage());
    dialog->setAccessibilityIdentifier("kJEUAutomationPrivacyULRHistorySettingDisablingAlert");
    // decide() writes to whichever account is current when it runs, and that may have changed
    // while the dialog was open, hence forSamePerson().
    dialog->addTitle(ULRTexts::disableHistoryDialogOKButtonLabel(), forSamePerson(this, [this] { decide(false); }));
    dialog->addTitleWithCancelAction(ULRTexts::disableHistoryDialogCancelButtonLabel());
    // The handler holds a plain pointer, so it doesn't keep the dialog alive.
    PhoneUser::current().former.watch(dialog.get(), [dialog = dialog.get()](auto&, auto&) { dialog->dismiss(); });  // it names the account
    dialog->show();
}

const JEUULRAbstractSettingsViewController::Words& JEUULRLocationReportingSettingsViewController::words() const {
    static constexpr Words words{ULRTexts::locationReportingSettingTitle, ULRTexts::locationReportingEnableSettingTitle,
                                 ULRTexts::locationReportingDisableSettingTitle, ULRTexts::locationReportingConsentText,
                                 ulrLocationReportingHelpURL};
    return words;
}

static bool currentAccountHasVey() {
    const auto account = JEUAccount::currentAccount();
    return account && account->isOptedInToVey();
}

bool JEUULRLocationReportingSettingsViewController::isOn() const {
    // The stored yes is left untouched while Vey is off, so it counts again once Vey is on.
    return currentAccountHasVey() && JEUULRAbstractSettingsViewController::isOn();
}

void JEUULRLocationReportingSettingsViewController::choose(bool on) {
    // A no goes through whether Vey is on or off. A yes without Vey is not recorded: the user
    // learns what to turn on first and has to choose again afterwards.
    if (!on || currentAccountHasVey()) return decide(on);
    const auto dialog = FUEAlertView::errorDialog();
    dialog->setTitle(localizedStringForKey("LOCATION_REPORTING_NEEDS_VEY_TITLE", "Quemba Vey is off"));
    dialog->setSubtitle(
        localizedStringForKey("LOCATION_REPORTING_NEEDS_VEY_MESSAGE",
                              "This phone reports where it is only for Quemba Vey. Open “Vey cards” in the settings to turn it on."));
    dialog->show();
}

// The way to them

JEUULRLocationSettingsViewController::JEUULRLocationSettingsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("ULR_PRIVACY_SECTION", "Location"));
}

/// A guest has no location settings.
void JEUULRLocationSettingsViewController::viewDidLoad() {
    JEUAbstractSettingsViewController::viewDidLoad();
    // A change from one account to another leaves this screen open. Signing out goes back to the
    // root, which also removes a setting's screen pushed from here.
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) {
        if (const auto navigation = navigationController(); navigation && !JEUAccount::isSignedIn())
            navigation->popToRootViewControllerAnimated(true);
    });
}

TableViewModel::List JEUULRLocationSettingsViewController::list() {
    // The jobs passed in capture a bare this and rely on the weaklyOr() here, as the row's action
    // may outlast the screen.
    const auto leadingTo = [this](const std::shared_ptr<FUETextContentViewObject>& row, const char* identifier, Job go) {
        row->setAccessibilityIdentifier(identifier);
        return actions()->attachNavigationAction(row, weaklyOr(this, false, [go = std::move(go)](auto&, auto&) {
                                                     go();
                                                     return false;
                                                 }));
    };
    // The flag chooses the footer's wording; the rows below don't depend on it.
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
    // Takes just the words of the consent and not the range that attributedLegalConsentText()
    // turns into a link.
    text->setText(ULRTexts::onboardingFlowConsentText(ulrLocationHistoryURL()).text);
    setView(text);
}

}  // namespace dulm

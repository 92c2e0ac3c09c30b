/*
 * Shows a checkbox row for each kind of calendar cards and stores the number of the picked one as
 * a preference. That number is at once the position of the title, the row's `elementID` and the
 * `CalendarChoice`, so all of these have to agree. The list is made anew when the account changes
 * and whenever the screen appears, while a tap only moves the check and writes the preference.
 */
#include "app/screens/settings/calendar_cards.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/rows.h"
#include "foundation/config/user_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "platform/system/permissions.h"
#include "platform/text/strings_table.h"

namespace dulm {

/// By the value of the setting.
static std::vector<std::string> choiceTitles() {
    // Stored numbers point into this order. If the first title were taken out, a stored 1 would
    // mean no cards instead of Quemba's.
    return {localizedStringForKey("APPLE_CALENDAR_TITLE", "Apple calendar event cards"),
            localizedStringForKey("QUEMBA_CALENDAR_TITLE", "Quemba calendar event cards"),
            localizedStringForKey("NO_CALENDAR_TITLE", "No calendar event cards")};
}

static int64_t storedChoice() {
    return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64();
}

/// What the user has to do before that choice brings any events; empty if nothing.
static std::string whatToDoFirst(CalendarChoice choice) {
    if (choice == CalendarChoice::Account && !JEUAccount::isSignedIn())
        return localizedStringForKey("QUEMBA_CALENDAR_NEEDS_ACCOUNT", "Sign in to use this.");
    const auto status = Permissions::current().status(Permissions::Calendar);
    // Only a refusal calls for a hint; with any other status the row looks ready to use.
    if (choice == CalendarChoice::Phone && (status == Permissions::Denied || status == Permissions::Restricted))
        return localizedStringForKey("APPLE_CALENDAR_NEEDS_PERMISSION", "Allow this in the phone's settings.");
    return "";
}

static NSAttributedString explanation() {
    const auto account = JEUAccount::currentAccount();
    const std::string email = account ? account->username() : localizedStringForKey("CALENDAR_CARDS_PLACEHOLDER_EMAIL", "your account");
    const std::string steps = localizedStringForKey("CALENDAR_CARDS_INFO_STEPS", "Settings > Blocked app notifications");
    const std::string text = localizedStringForKey("CALENDAR_CARDS_INFO_FORMAT_STRING",
                                                   "Duplicate cards from other calendar apps that may be connected to %@ are blocked.\n\n"
                                                   "Manage individual blocked apps in\n%@");
    // The address and the steps are passed twice, to fill the two places in the format and as the
    // parts of the finished text, so both calls need the very same strings in the same order.
    return createAttributedStringFromText(format(text, email, steps), {email, steps});
}

BXECalendarCardsSettingsViewController::BXECalendarCardsSettingsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("CALENDAR_CARD_SETTINGS", "Calendar cards"));
}

void BXECalendarCardsSettingsViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    // Signing in or out changes the hint of the account row, and the explanation names the
    // account.
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { reloadList(); });
}

TableViewModel::List BXECalendarCardsSettingsViewController::list() {
    TableViewModel::List list;
    // Each reload makes new rows, so the old ones must go first: the size of `choices_` is the
    // number of the next row, counting 0, 1, 2.
    choices_.clear();
    for (const std::string& title : choiceTitles()) {
        const auto choice = int64_t(choices_.size());
        const std::string toDo = whatToDoFirst(CalendarChoice(choice));
        const auto row = choices_.emplace_back(make<FUECheckboxContentViewObject>(title, toDo, choice == storedChoice(), choice));
        // Only the account row is turned off by its hint. The phone row can be picked while
        // permission is refused, and then shows what is left to do.
        row->enabled = CalendarChoice(choice) != CalendarChoice::Account || toDo.empty();
        if (!row->enabled) row->detailTextColor = FUEResources::sharedInstance().darkTextColor();  // which grows pale with the row
        row->shouldLayoutForRTL = true;
        row->numberOfTextLines = 0;
        list.emplace_back(actions()->attachTapAction(row, weaklyOr(this, true, [this, choice](auto&, auto&) {
                                                         selectChoice(size_t(choice));
                                                         return true;
                                                     })));
    }
    // An empty text opens a section without a header, which keeps the explanation out of the group
    // of choices.
    list.emplace_back("");
    list.emplace_back(make<BXEAttributedTextContentViewObject>(explanation()));
    return list;
}

void BXECalendarCardsSettingsViewController::selectChoice(size_t choice) {
    // Goes through all rows, so that the one chosen before loses its check. The rows are changed
    // in place, without a reload.
    for (const auto& row : choices_) row->setChecked(row->elementID == int64_t(choice), true);
    BXRUserPreferences::defaultUserPreferences().setValue(choice, kJEUPrefTessalineCalendarNotifications);
}

void BXECalendarCardsSettingsViewController::viewWillAppear(bool animated) {
    JEUAbstractSettingsViewController::viewWillAppear(animated);
    // As an unsigned number a stored -1 becomes huge and is replaced too. `choices_` must be
    // filled by now, which the reload in `viewDidLoad` sees to: were it empty, even a valid 2
    // would be overwritten with 0.
    if (uint64_t(storedChoice()) >= choices_.size()) selectChoice(0);  // from a newer version, perhaps
    // Nothing here observes the calendar permission, so a change made while the screen was away is
    // picked up at this point.
    reloadList();
}

std::string BXECalendarCardsSettingsViewController::subtitleText() {
    // Reads the titles and not `choices_`, so it works before this screen has a view. A number out
    // of range gives an empty subtitle.
    const auto titles = choiceTitles();
    const auto choice = uint64_t(storedChoice());
    return choice < titles.size() ? titles[choice] : "";
}

}  // namespace dulm

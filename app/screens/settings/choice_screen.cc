/*
 * Lists the choices of one setting and stores the index of the picked one under its preference
 * key. A tap writes the preference and touches no row; the check moves when a change notification
 * makes the list anew. An index refers to the full array, including choices that don't show at the
 * moment.
 */
#include "app/screens/settings/choice_screen.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/entry.h"
#include "app/screens/settings/rows.h"
#include "assistant/client/account_preferences.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"

namespace dulm {

JEUSettingsChoiceViewController::JEUSettingsChoiceViewController(Array choices, std::string preferenceKey, const std::string& title)
    : choices_(std::move(choices)), preferenceKey_(std::move(preferenceKey)) {
    setTitle(title);
}

void JEUSettingsChoiceViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    // Entries can depend on other settings for whether they show, so a change of any preference
    // may add or remove rows, not just one of this key.
    for (const char* change : {kJEUPrefDidChangeNotification, kJEUCurrentAccountDidChange, JEUVeyAccountPreferencesDidChangeNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, change, nullptr, [this](auto&) { reloadList(); });
}

/// The first, unless another is chosen.
uint64_t JEUSettingsChoiceViewController::selected() const {
    const Value value = BXRUserPreferences::defaultUserPreferences().valueForKey(preferenceKey_);
    // Anything but a number counts as 0. A negative number turns into a huge index that checks no
    // row.
    return value.getIf<Number>() ? uint64_t(value.int64()) : 0;
}

TableViewModel::List JEUSettingsChoiceViewController::list() {
    TableViewModel::List rows;
    for (uint64_t index = 0; index < choices_.size(); ++index) {
        const auto text = localizedInfoString(choices_[index]);
        // Skips the row but not its index: with the second of three choices hidden, the rows store
        // 0 and 2.
        if (!text) continue;
        const auto row = make<JEUSettingsCheckboxObject>(*text, "", index == selected(), int64_t(index));
        if (const Value& identifier = choices_[index]["AccessibilityIdentifier"]; !identifier.isNull())
            row->accessibilityIdentifier = identifier.string();
        rows.emplace_back(actions()->attachTapAction(row, weaklyOr(this, true, [this, index](auto&, auto&) {
                                                         BXRUserPreferences::defaultUserPreferences().setValue(index, preferenceKey_);
                                                         return true;
                                                     })));
    }
    return rows;
}

std::string JEUSettingsChoiceViewController::titleForFooterInSection(size_t) {
    const uint64_t chosen = selected();
    // Only the result filter explains its choice. The range check comes before the array is read,
    // as the stored number may lie beyond its end.
    if (preferenceKey_ != kJEUPrefResultFilter || chosen >= choices_.size()) return "";
    // A choice without a "Footer" leaves the second part empty.
    return format(localizedStringForKey("SETTINGS_OPTION_EXPLANATION_FORMAT", "%1$@ — %2$@"),
                  localizedInfoString(choices_[chosen]).value_or(""), localizedInfoString(choices_[chosen]["Footer"]).value_or(""));
}

void JEUSettingsChoiceViewController::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    JEUAbstractSettingsViewController::didRotateFromInterfaceOrientation(from);
    // The model stays, but headers and footers are measured for the table's width and have to be
    // asked for again.
    tableView()->reloadData();
}

}  // namespace dulm

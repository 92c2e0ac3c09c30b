#include "app/screens/settings/choice_screen.h"

#include "app/screens/settings/entry.h"
#include "app/screens/settings/rows.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"

namespace dulm {

JEUSettingsChoiceViewController::JEUSettingsChoiceViewController(Array choices, uint64_t selected, std::string preferenceKey,
                                                                 const std::string& title)
    : choices_(std::move(choices)), preferenceKey_(std::move(preferenceKey)), selected_(selected) {
    setTitle(title);
}

void JEUSettingsChoiceViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUPrefDidChangeNotification, nullptr, [this](const NSNotification& change) {
        if (change.userInfo.at(kJEUPref).string() == preferenceKey_) reloadList();
    });
}

TableViewModel::List JEUSettingsChoiceViewController::list() {
    TableViewModel::List rows;
    for (uint64_t index = 0; index < choices_.size(); ++index) {
        const auto text = localizedInfoString(choices_[index]);
        if (!text) continue;
        const auto row = make<JEUSettingsCheckboxObject>(*text, "", index == selected_, int64_t(index));
        if (const Value& identifier = choices_[index]["AccessibilityIdentifier"]; !identifier.isNull())
            row->accessibilityIdentifier = identifier.string();
        rows.emplace_back(actions()->attachTapAction(row, weaklyOr(this, true, [this, index](auto&, auto&) {
                                                         choose(index);
                                                         return true;
                                                     })));
    }
    return rows;
}

void JEUSettingsChoiceViewController::choose(uint64_t index) {
    selected_ = index;
    BXRUserPreferences::defaultUserPreferences().setValue(index, preferenceKey_);
}

std::string JEUSettingsChoiceViewController::titleForFooterInSection(size_t) {
    if (preferenceKey_ != kJEUPrefResultFilter || selected_ >= choices_.size()) return "";
    return format(localizedStringForKey("SETTINGS_OPTION_EXPLANATION_FORMAT", "%1$@ — %2$@"),
                  localizedInfoString(choices_[selected_]).value_or(""), localizedInfoString(choices_[selected_]["Footer"]).value_or(""));
}

void JEUSettingsChoiceViewController::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    JEUAbstractSettingsViewController::didRotateFromInterfaceOrientation(from);
    tableView()->reloadData();
}

}  // namespace dulm

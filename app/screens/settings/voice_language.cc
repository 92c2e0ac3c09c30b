/*
 * Lets the user pick the language of voice search on two screens. The first shows the current one
 * in a single row, which opens the second with a sorted list of those available. A tap there
 * writes the choice to the shared JEUVoiceSearchPreferences, and neither screen hands the other a
 * result: both observe the notification of a changed locale and rebuild their rows from the
 * preferences.
 */
#include "app/screens/settings/voice_language.h"

#include "foundation/config/user_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform/text/unicode.h"

namespace dulm {

static JEUVoiceSearchPreferences& voicePreferences() { return JEUVoiceSearchPreferences::sharedPreferences(); }

// The pane

JEUVoiceSearchSettingsViewController::JEUVoiceSearchSettingsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("Voice Search", "", "PreferencesPlist"));
}

void JEUVoiceSearchSettingsViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUVoiceSearchLocaleChangedNotification, nullptr,
                                                      [this](auto&) { reloadList(); });
}

TableViewModel::List JEUVoiceSearchSettingsViewController::list() {
    const auto row =
        make<JEUSettingsDetailObjectRightText>(localizedStringForKey("Language"), voicePreferences().voiceSearchLocaleName().value_or(""));
    return {actions()->attachNavigationAction(row, weaklyOr(this, false, [this](auto&, auto&) {
                                                  showLanguageSelector();
                                                  return false;
                                              }))};
}

void JEUVoiceSearchSettingsViewController::showLanguageSelector() {
    auto languages = PNTLanguageManager::defaultManager().availableLanguages();
    // Sorted by the lowercased name, because capitals precede small letters in plain order:
    // "Deutsch" would come before "dansk", while here "dansk" is first. Names that differ only in
    // case keep the order in which the manager gave them.
    std::ranges::stable_sort(languages, {}, [](auto& language) { return lowercase(language->displayName); });
    pushViewController(make<JEUVoiceSearchLanguageSelectorViewController>(std::move(languages)));
}

// The list of languages

JEUVoiceSearchLanguageSelectorViewController::JEUVoiceSearchLanguageSelectorViewController(Languages languageList)
    : languageList_(std::move(languageList)) {
    setTitle(localizedStringForKey("Language"));
}

void JEUVoiceSearchLanguageSelectorViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUVoiceSearchLocaleChangedNotification, nullptr,
                                                      [this](auto&) { reloadList(); });
}

// Builds a row whose check mark is fixed when it is made. A tap doesn't move the mark: choose
// stores the choice, and the list is built again when the notification arrives.
TableViewModel::Object JEUVoiceSearchLanguageSelectorViewController::choice(const std::string& text, bool isChosen, int64_t elementID,
                                                                            Job choose) {
    return actions()->attachTapAction(make<JEUSettingsCheckboxObject>(text, "", isChosen, elementID),
                                      [choose = std::move(choose)](auto&, auto&) {
                                          choose();
                                          return true;
                                      });
}

TableViewModel::List JEUVoiceSearchLanguageSelectorViewController::list() {
    // While the choice is automatic, only the first row is checked, and it also names the language
    // in use, as in "Default — English". A language row then stays unchecked even if its
    // identifier equals the stored locale. A chosen locale that is missing from languageList_
    // leaves every row unchecked.
    const bool isAutomatic = voicePreferences().isVoiceSearchLocaleSelectionAutomatic();
    const auto chosen = voicePreferences().voiceSearchLocale();
    const std::string automatic = localizedStringForKey("Default");
    TableViewModel::List rows{
        choice(isAutomatic ? format("%@ — %@", automatic, voicePreferences().voiceSearchLocaleName().value_or("")) : automatic, isAutomatic,
               0, [] { voicePreferences().setAutomaticVoiceSearchLocaleSelection(); })};
    // Each handler gets its own copy of the identifier, since it runs after this loop has ended.
    for (const auto& language : languageList_)
        rows.emplace_back(choice(language->displayName, !isAutomatic && language->identifier == chosen, int64_t(rows.size()) - 1,
                                 [identifier = language->identifier] { voicePreferences().setVoiceSearchLocale(identifier); }));
    return rows;
}

}  // namespace dulm

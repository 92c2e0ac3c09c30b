/*
 * Reads the texts of preference entries and decides whether an entry shows. The conditions are
 * checked against the preferences at the time of the call and nothing is cached, so a caller has
 * to ask again after a change.
 */
#include "app/screens/settings/entry.h"

#include "app/screens/settings/vocabulary.h"
#include "foundation/categories/collections.h"
#include "foundation/config/user_preferences.h"
#include "platform/text/strings_table.h"

namespace dulm {

static std::string localizedText(const Dictionary& entry, const char* textKey, const char* translationKey) {
    const std::string text = stringForKey(entry, textKey).value_or("");
    // Without a translation key the text is its own key: a lone "Units" is looked up as "Units",
    // with itself as the default. With neither, the result is empty and nothing is looked up.
    const std::string key = stringForKey(entry, translationKey).value_or(text);
    return key.empty() ? "" : localizedStringForKey(key, text, "PreferencesPlist");
}

static std::vector<std::string> stringOrArray(const Dictionary& entry, const char* key) {
    // A condition may be a single string or an array of them; a missing one gives an empty vector.
    if (const auto one = stringForKey(entry, key)) return {*one};
    std::vector<std::string> all;
    for (const Value& one : arrayForKey(entry, key).value_or(Array())) all.push_back(one.string());
    return all;
}

bool shouldShowDictionary(const Dictionary& entry) {
    const auto isOn = [](const std::string& key) { return BXRUserPreferences::defaultUserPreferences().valueForKey(key).boolean(); };
    const auto holds = [&](const std::string& predicate) { return evaluatePredicate(predicate, entry).value_or(false); };
    // All three kinds must agree. An entry without conditions shows, since both `all_of` and
    // `none_of` hold for an empty vector. A predicate that can't be evaluated counts as false and
    // hides the entry.
    return std::ranges::all_of(stringOrArray(entry, "ShowOnlyIf"), isOn) &&
           std::ranges::none_of(stringOrArray(entry, "ShowOnlyIfNot"), isOn) &&
           std::ranges::all_of(stringOrArray(entry, "ShowOnlyIfPredicate"), holds);
}

std::optional<std::string> localizedInfoString(const Value& info) {
    // A bare text has no conditions, so it always gives a name.
    if (const auto* text = info.getIf<std::string>()) return localizedStringForKey(*text, "", "PreferencesPlist");
    const auto* entry = info.getIf<Dictionary>();
    // A value that is neither text nor dictionary, such as null, ends here like a hidden entry.
    if (!entry || !shouldShowDictionary(*entry)) return std::nullopt;
    // Wins over "Name" when an entry has both.
    if (const auto name = stringForKey(*entry, "DynamicName")) return dynamicName(*name, *entry);
    return localizedText(*entry, "Name", "LocKey");
}

std::string localizedDescriptionStringFromDictionary(const Dictionary& entry) {
    return localizedText(entry, "DescriptionText", "DescriptionTextLocKey");
}

std::optional<std::string> idOfEntry(const Dictionary& entry) { return stringForKey(entry, "Id"); }

Value valueOfEntry(const Dictionary& entry) {
    const auto id = idOfEntry(entry);
    return id ? BXRUserPreferences::defaultUserPreferences().valueForKey(*id) : Value();
}

}  // namespace dulm

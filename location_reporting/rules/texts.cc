/*
 * Finds a text by its key in the library's tables and puts fillings into its places. A lookup
 * turns the user's languages into folder names in order of preference, keeps those that the
 * environment lists, and takes the first text that isn't empty. Texts with places go on through
 * filledTextForKey(), which relies on a failed lookup giving the key back unchanged. The ULRTexts
 * methods choose the key and fetch the fillings, such as the account's email or the device's
 * model, at each call.
 */
#include "location_reporting/rules/texts.h"

#include "foundation/categories/functional.h"
#include "foundation/config/hosts.h"
#include "location_reporting/rules/environment.h"
#include "platform/system/device.h"
#include "platform/text/locale.h"
#include "platform/text/strings_table.h"
#include "sso/identity.h"

namespace dulm {

/// Folders are called after a language and a region ("en_GB"), a language and a script ("zh_Hant") or a language alone.
static std::vector<std::string> localizationsOfLanguage(const std::string& language) {
    const NSLocale locale(language);
    const std::string code = locale.languageCode(), script = locale.scriptCode(), country = locale.countryCode();
    const std::string codeAndScript = script.empty() ? code : code + "-" + script;
    // From the narrowest name to the widest: "zh-Hant-TW" gives "zh-Hant_TW", "zh_Hant", "zh" and
    // at last the language as it came. Without a script the second is "en_", which drops out later
    // unless a folder is called so.
    return {country.empty() ? codeAndScript : codeAndScript + "_" + country, code + "_" + script, code, language};
}

/// The last ones are not what the user asked for, but better than a key.
static std::vector<std::string> localizationsToTry(const std::set<std::string>& available) {
    const auto languages = NSLocale::preferredLanguages();
    std::vector<std::string> all;
    // The names of one language come before those of the next, so a plain "zh" for the first
    // choice beats an exact match for the second.
    for (auto& language : languages)
        for (auto& localization : localizationsOfLanguage(language)) all.push_back(localization);
    for (auto& similar : preferredLocalizations({available.begin(), available.end()}, languages)) all.push_back(similar);
    all.push_back("en");
    return filter(all, [&](auto& localization) { return available.contains(localization); });
}

std::string localizedULRStringForKey(const std::string& key) {
    const auto& environment = ULREnvironment::environment();
    for (auto& localization : localizationsToTry(environment.textLocalizations)) {
        const auto& texts = stringsTableOfFile(environment.textFolder + "/" + localization + ".lproj/ULRManager.strings");
        // An empty text counts as missing, and the search goes on with the next localization.
        if (const auto found = texts.find(key); found != texts.end() && !found->second.empty()) return found->second;
    }
    return key;
}

/// Knows "%@", "%2$@" and "%%". All else stands for itself, also a place without a filling: a translator's slip must show no more than
/// that.
static std::string filled(std::string_view text, const std::vector<std::string>& fillings) {
    std::string result;
    size_t next = 0;
    while (!text.empty()) {
        const bool isNumbered = text.size() >= 4 && text[0] == '%' && text[1] >= '1' && text[1] <= '9' && text.substr(2, 2) == "$@";
        const bool isPlace = isNumbered || text.starts_with("%@");
        // A numbered place counts from one ("%2$@" takes fillings[1]) and leaves next alone, so it
        // doesn't shift the plain places.
        const size_t filling = isNumbered ? size_t(text[1] - '1') : next;
        size_t length = 1;
        if (isPlace && filling < fillings.size()) {
            // Goes straight to the result and isn't scanned again: a "%@" inside a filling stays
            // as it is.
            result += fillings[filling];
            length = isNumbered ? 4 : 2;
            if (!isNumbered) ++next;
        } else {
            // One character at a time: "%2$@" with a single filling gives up its "%" here and the
            // rest in the next rounds. Of "%%" one is copied and both are passed, so "%%@" shows
            // as "%@".
            result += text[0];
            if (text.starts_with("%%")) length = 2;
        }
        text.remove_prefix(length);
    }
    return result;
}

static std::string filledTextForKey(const std::string& key, const std::vector<std::string>& fillings) {
    const std::string text = localizedULRStringForKey(key);
    return text == key ? key : filled(text, fillings);
}

ULRFilledText localizedULRStringForKey(const std::string& key, const std::string& filling) {
    const std::string text = filledTextForKey(key, {filling});
    // An empty filling would be found at 0, so it is kept from having a range. Place and length
    // count the bytes of the string.
    const size_t place = filling.empty() ? std::string::npos : text.find(filling);
    return {text, place == std::string::npos ? std::nullopt : std::optional(NSRange{place, filling.size()})};
}

std::string ULRTexts::disableHistoryDialogTitleForSSOIdentity(const SSOIdentity& identity) {
    return filledTextForKey("ULRDisableHistoryDialogTitleFormat", {identity.userEmail()});
}

std::string ULRTexts::disableReportingDialogTitleForSSOIdentity(const SSOIdentity& identity) {
    // The order is fixed: email first, model second. A translation that needs them the other way
    // round writes "%2$@" and "%1$@".
    return filledTextForKey("ULRDisableReportingDialogTitleFormat", {identity.userEmail(), UIDevice::current().model});
}

std::string ULRTexts::disableReportingDialogMessage() {
    return filledTextForKey("ULRDisableReportingDialogMessageFormat", {UIDevice::current().model});
}

/// Since then an application may have the location always or only while it is in use; before, there was one switch.
static bool systemKnowsAlways() { return UIDevice::current().systemVersionIsAtLeast("8.0"); }

std::string ULRTexts::locationServicesUnavailableWarningTitle() {
    return localizedULRStringForKey(systemKnowsAlways() ? "ULRLocationServicesNotAlwaysWarningTitle"
                                                        : "ULRLocationServicesUnavailableWarningTitle");
}

std::string ULRTexts::locationServicesUnavailableWarningMessage() {
    return localizedULRStringForKey(systemKnowsAlways() ? "ULRLocationServicesNotAlwaysWarningMessage"
                                                        : "ULRLocationServicesUnavailableWarningMessage");
}

std::string ULRTexts::locationHistorySettingsTitleForSSOIdentity(const SSOIdentity& identity) {
    const std::string email = identity.userEmail();
    return filledTextForKey("ULRSettingsLocationHistorySettingsTitleFormat", {email.empty() ? currentUserLabel() : email});
}

std::string ULRTexts::locationReportingTitleForCurrentDevice() {
    return filledTextForKey("ULRSettingsLocationReportingForCurrentDeviceTitleFormat", {currentDeviceName()});
}

std::string ULRTexts::currentDeviceName() {
    const auto& device = UIDevice::current();
    if (!device.name.empty()) return device.name;
    return device.model.empty() ? currentDeviceLabel() : device.model;
}

std::string ulrLocationHistoryURL() { return hosts::http(hosts::maps, "/locationhistory"); }
std::string ulrLocationReportingHelpURL() { return hosts::http(hosts::support, "/krt/?p=ios_ulr"); }
std::string ulrLocationServicesHelpURL() { return hosts::http(hosts::support, "/krt/?p=ios_ulr_location_services"); }
std::string ulrRestrictionHelpURL() { return hosts::http(hosts::support, "/krt/?p=ios_ulr_restriction"); }

}  // namespace dulm

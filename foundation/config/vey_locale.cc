/*
 * Decides by country and language whether the assistant and its reminders are offered, and builds
 * the locale name sent to the server.
 */
#include "foundation/config/vey_locale.h"

#include <algorithm>

#include "foundation/config/assistant_resources.h"
#include "platform/base/text.h"

namespace dulm {

bool bxe_isVeySupported(const NSLocale& locale) {
    const auto countries = JEUVeyResourcesList::sharedList().supportedLocales();
    return std::find(countries.begin(), countries.end(), bxr_countryCode(locale)) != countries.end();
}

bool bxe_isRemindersSupported(const NSLocale& locale) {
    return bxe_isVeySupported(locale) && JEURemindersConfig::sharedList().supportedLanguages().contains(bxr_preferredLanguage());
}

std::string bxe_veyServerLocaleString(const NSLocale& locale) {
    const std::vector<std::string> parts = split(bxr_preferredLanguage(), "-");
    const std::string& language = parts.front();
    // Chinese is told apart by script, not by region: "zh-Hans-CN" gives "zh_CN", and anything
    // else, even a bare "zh", gives "zh_TW".
    if (language == "zh") return parts.size() > 1 && parts[1] == "Hans" ? "zh_CN" : "zh_TW";
    // "nb" is sent as "no", so "nb-NO" becomes "no_NO".
    return (language == "nb" ? "no" : language) + "_" + bxr_countryCode(locale);
}

}  // namespace dulm

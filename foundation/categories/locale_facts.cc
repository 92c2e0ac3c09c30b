#include "foundation/categories/locale_facts.h"

#include "platform/text/date_formatter.h"
#include "platform/text/regular_expression.h"

namespace dulm {

std::string bxr_preferredLanguage() {
    const auto languages = NSLocale::preferredLanguages();
    return languages.empty() ? "" : languages.front();
}

bool bxr_preferredLanguageIsSpaceDelimited() {
    const std::string language = bxr_preferredLanguage();
    for (const char* undelimited : {"zh-Hans", "zh-Hant", "ja", "ko", "th"})
        if (language.starts_with(undelimited)) return false;
    return true;
}

bool bxr_usesTwelveHourClockFormat(const NSLocale& locale) {
    static const NSRegularExpression hourOutsideQuotes(R"([hK](?=(?:(?:[^']*+'){2})*+[^']*+\z))");
    return hourOutsideQuotes.firstMatchInString(NSDateFormatter::dateFormatFromTemplate("j", locale)).has_value();
}

}  // namespace dulm

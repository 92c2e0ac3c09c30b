#pragma once
#include "platform/text/locale.h"

namespace dulm {

std::string bxr_preferredLanguage();           // the first; empty when there is none
bool bxr_preferredLanguageIsSpaceDelimited();  // whether blanks stand between its words

inline std::string bxr_countryCode(const NSLocale& locale) { return locale.countryCode(); }
inline bool bxr_isCountryCodeUSA(const NSLocale& locale) { return locale.countryCode() == "US"; }
inline bool bxr_isCountryCodeSouthKorea(const NSLocale& locale) { return locale.countryCode() == "KR"; }
inline bool bxr_isLocationReportingEnabled(const NSLocale& locale) { return !bxr_isCountryCodeSouthKorea(locale); }  // its laws forbid it

bool bxr_usesTwelveHourClockFormat(const NSLocale& locale);

}  // namespace dulm

#pragma once
#include "foundation/categories/locale_facts.h"

namespace dulm {

// What the assistant offers where the user is. The country is the locale's, the language the user's first.

bool bxe_isVeySupported(const NSLocale& locale);
bool bxe_isRemindersSupported(const NSLocale& locale);
std::string bxe_veyServerLocaleString(const NSLocale& locale);  // "en_DE"
inline bool bxe_shouldShowLocationTermsDuringVeyOptIn(const NSLocale& locale) { return bxr_isCountryCodeSouthKorea(locale); }

}  // namespace dulm

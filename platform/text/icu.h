#pragma once
// Between our texts and ICU's. Only for the source files of this folder.
#include <unicode/locid.h>
#include <unicode/timezone.h>
#include <unicode/unistr.h>

#include <cmath>
#include <memory>

#include "platform/base/date.h"
#include "platform/base/fail.h"
#include "platform/base/text.h"
#include "platform/text/locale.h"

namespace dulm {

inline icu::UnicodeString toIcu(std::string_view text) {
    const std::u16string units = utf16FromUtf8(text);
    return {units.data(), int32_t(units.size())};
}

inline std::string fromIcu(const icu::UnicodeString& text) { return utf8FromUtf16({text.getBuffer(), size_t(text.length())}); }

/// Milliseconds since 1970, cut; a date that was made from whole milliseconds keeps the last one.
inline double icuTime(Date date) { return std::floor(date.since1970() * 1000 + 0.001); }

/// For calls that fail only when ICU itself is broken or its data is missing.
inline void mustSucceed(UErrorCode status, const char* what) {
    if (U_FAILURE(status)) fail(std::string("ICU can't ") + what + ": " + u_errorName(status));
}

inline icu::Locale icuLocale(const NSLocale& locale) {
    return icu::Locale::createCanonical(replaceAll(locale.localeIdentifier(), "-", "_").c_str());
}

std::unique_ptr<icu::TimeZone> icuTimeZone(const std::string& name);  // the unknown one for an unknown name

}  // namespace dulm

#pragma once
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/text/locale.h"

namespace dulm {

/// Which of the languages that the watch speaks fits the phone's. Reads the phone's settings at every call.
class BXRLocale {
public:
    using Parts = std::vector<std::string>;  // {"de", "DE"}, or {"en"}
    static const std::set<Parts>& tessalineSupportedLocalizationIDsByPart();
    static Parts tessalineLocalizationIDParts();
    static std::string tessalineLocalizationID();  // "de-DE"
    static std::string languageCode();
    static std::optional<std::string> countryCodeForLocalizationID();
    static NSLocale locale();  // the phone's region, in that language
};

}  // namespace dulm

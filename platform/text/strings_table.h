#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/result.h"

namespace dulm {

/// The texts of one language by key.
using StringsTable = std::map<std::string, std::string, std::less<>>;

/// Reads lines such as `"KEY" = "text";` with comments between them. Of a key that comes twice, the last one counts.
Result<StringsTable> stringsTableFromText(std::string_view text);
/// For a missing key the given text, or the key itself when that is empty.
std::string localizedString(const StringsTable& table, std::string_view key, std::string_view value = {});
/// Each file is read once.
const StringsTable& stringsTableOfFile(const std::string& path);

/// The languages that the program has and the user likes, the best first; never empty.
std::vector<std::string> preferredLocalizations();
/// The text from the program's own table of that name ("Vey" is en.lproj/Vey.strings among the resources), in the best of those
/// languages. A table that is missing has no keys. A part of the program with texts of its own keeps them in a folder of its own
/// ("Kit.bundle").
std::string localizedStringForKey(std::string_view key, std::string_view value = {}, const std::string& table = "Localizable",
                                  const std::string& folder = "");

}  // namespace dulm

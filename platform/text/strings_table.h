#pragma once
#include <map>
#include <string>
#include <string_view>

#include "platform/base/result.h"

namespace dulm {

/// The texts of one language by key.
using StringsTable = std::map<std::string, std::string, std::less<>>;

/// Reads lines such as `"KEY" = "text";` with comments between them. Of a key that comes twice, the last one counts.
Result<StringsTable> stringsTableFromText(std::string_view text);
/// For a missing key the given text, or the key itself when that is empty.
std::string localizedString(const StringsTable& table, std::string_view key, std::string_view value = {});

}  // namespace dulm

#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/base/value.h"

namespace dulm {

// The names and values of a URL's query: "name=value&other=a%20b".

/// For use as a name or a value: only letters, digits and "-_.~" stay as they are.
std::string bvk_stringByEscapingForURLArgument(std::string_view text);
/// The reverse; "+" is a blank too. None when that isn't UTF-8.
std::optional<std::string> bvk_stringByUnescapingFromURLArgument(std::string_view text);
/// The strict reverse: "+" stays, and a "%" without two digits makes it none.
std::optional<std::string> urlDecode(std::string_view text);

/// All values are texts. Of a name that comes twice, the first counts.
Dictionary bvk_dictionaryWithHttpArgumentsString(std::string_view text);
std::string bvk_httpArgumentsString(const Dictionary& arguments);

}  // namespace dulm

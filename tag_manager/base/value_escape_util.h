#pragma once
#include "tag_manager/base/types.h"

namespace dulm::TAGValueEscapeUtil {

/// Only EscapeUri is known, and only for texts: anything else is logged and answers the same value.
TAGValue applyEscaping(TAGPValue_Escaping escaping, const TAGValue& value);

std::string urlEncode(std::string_view text);  // a blank is "%20"
/// "+" stays. None for a "%" without two digits, and when the outcome isn't UTF-8.
std::optional<std::string> urlDecode(std::string_view text);

}  // namespace dulm::TAGValueEscapeUtil

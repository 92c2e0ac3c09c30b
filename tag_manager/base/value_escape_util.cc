/*
 * Escapes text values for URLs, leaving a value it can't escape as it was, and turns escaped text
 * back.
 */
#include "tag_manager/base/value_escape_util.h"

#include "foundation/categories/url_arguments.h"
#include "tag_manager/base/log.h"

namespace dulm::TAGValueEscapeUtil {

static bool isValidStringType(const TAGPValue& value) {
    return value.hasType() && value.type() == TAGPValue_Type::String && value.hasString();
}

TAGValue applyEscaping(TAGPValue_Escaping escaping, const TAGValue& value) {
    // The value must not be null, as it is dereferenced before anything is checked.
    if (!isValidStringType(*value)) {
        TAGLog::error("Escaping can only be applied to strings.");
        return value;
    }
    if (escaping == TAGPValue_Escaping::EscapeUri) return TAGTypes::objectToValue(urlEncode(value->string()));
    TAGLog::error(format("Unsupported Value Escaping: %ld", escaping));
    return value;
}

std::string urlEncode(std::string_view text) { return bvk_stringByEscapingForURLArgument(text); }

// The dulm:: prefix picks the function of the outer namespace; without it this one would call
// itself without end.
std::optional<std::string> urlDecode(std::string_view text) { return dulm::urlDecode(text); }

}  // namespace dulm::TAGValueEscapeUtil

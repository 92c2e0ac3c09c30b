#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Fills in templates such as "users/{id}/files{?fields,tags+}". They look like those of RFC 6570, but the rules are the APIs' own:
/// the operators are + . / ; and ?, "+" explodes like "*" and also names each element, and "{name=text}" gives a default for the
/// rest of the template.
///
/// What a programmer got wrong raises `unsupported`: another operator, a prefix ("{name:3}"), a value that is no text, number, or
/// array or dictionary of those.
struct PWXDURITemplate {
    static constexpr const char* unsupported = "PWXDURITemplateUnsupported";
    static std::string expandTemplate(std::string_view uriTemplate, const Value& values);
};

}  // namespace dulm

#pragma once
#include "platform/base/value.h"

namespace dulm {

// The forms in which OAuth 2 asks, answers and is stored: "name=value&other=a%20b". Unlike in a web page's form, "+" is no blank.

/// Only letters, digits and "-._~" stay as they are.
std::string encodedOAuthValueForString(std::string_view text);
/// The keys sorted without regard to case.
std::string encodedQueryParametersForDictionary(const Dictionary& parameters);
/// For addresses whose servers want their values as they are: escapes only what would split the value or spoil the address.
std::string escapedWhereNeeded(std::string_view text);

std::optional<std::string> unencodedOAuthParameterForString(std::string_view text);  // none when the escapes are wrong
Dictionary dictionaryWithResponseString(std::string_view text);                      // without the pairs that don't decode
inline Dictionary dictionaryWithResponseData(const Data& data) { return dictionaryWithResponseString(data.view()); }
std::optional<Dictionary> dictionaryWithJSONData(const Data& data);  // none unless it is a JSON object

/// Joined by blanks.
std::string scopeWithStrings(std::vector<std::string> scopes);

std::optional<Data> decodeWebSafeBase64(std::string_view text);
/// What an ID token says of its user. Its signature isn't looked at: the token comes straight from the server, over TLS.
std::optional<Dictionary> claimsOfIDToken(std::string_view token);

}  // namespace dulm

#pragma once
#include "platform/url/request.h"

namespace dulm {

// For the records of fetches: what somebody could log in with becomes "_snip_", wherever it stands.

/// A fetcher's property: true where the answer may be a secret that no name gives away. Then none of it is recorded.
inline constexpr const char* kBVKSessionFetcherResponseIsSecretKey = "responseIsSecret";

/// In addresses, forms, headers, XML and plain text, by the names of the values.
std::string withoutSecrets(std::string_view text);
/// In what a JSON text holds, at any depth. The parameters of a call have the names that they would have in an address.
Value jsonWithoutSecrets(const Value& json, bool areParameters = false);
/// "Authorization" keeps its scheme: "Bearer _snip_".
std::string headerValueWithoutSecrets(const std::string& name, const std::string& value);

}  // namespace dulm

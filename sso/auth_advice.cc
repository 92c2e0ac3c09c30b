/*
 * Reads the accounts service's reply into typed fields once, at construction. A key without a text
 * value becomes an empty string, and an advice_code outside the table leaves adviceCode at
 * Unknown.
 */
#include "sso/auth_advice.h"

#include "foundation/categories/collections.h"

namespace dulm {

SSOAuthAdvice::SSOAuthAdvice(Dictionary reply) : json(std::move(reply)) {
    auto text = [&](const char* key) { return stringForKey(json, key).value_or(""); };
    constexpr std::pair<const char*, Code> codes[] = {{"KEYCHAIN", Keychain}, {"EMBEDDED", Embedded}, {"EXTERNAL", External}};
    for (auto& [name, code] : codes)
        if (text("advice_code") == name) adviceCode = code;
    URI = NSURL::fromString(text("uri"));
    verifier = text("code_verifier");
    clientState = text("client_state");
    error = text("error");
    errorDescription = text("error_description");
    errorURI = NSURL::fromString(text("error_uri"));
}

}  // namespace dulm

/*
 * Turns dictionaries into sorted, escaped "name=value" text and back, and reads JSON objects and
 * the claims of ID tokens. Input that can't be read gives no value or loses the pair concerned; it
 * isn't reported as an error.
 */
#include "sso/oauth2/form.h"

#include "foundation/categories/url_arguments.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/storage/json.h"
#include "platform/url/request.h"

namespace dulm {

std::string encodedOAuthValueForString(std::string_view text) { return bvk_stringByEscapingForURLArgument(text); }

std::string encodedQueryParametersForDictionary(const Dictionary& parameters) {
    std::vector<std::string> keys;
    for (auto& parameter : parameters) keys.push_back(parameter.first);
    // Being stable, the sort leaves keys that differ only in case in the order of the dictionary.
    std::stable_sort(keys.begin(), keys.end(), IgnoringCase());
    std::vector<std::string> pairs;
    for (auto& key : keys) pairs.push_back(encodedOAuthValueForString(key) + "=" + encodedOAuthValueForString(parameters.at(key).string()));
    return join(pairs, "&");
}

std::string escapedWhereNeeded(std::string_view text) {
    constexpr std::string_view harmless = "!$'()*,/:;=?@";
    std::string escaped;
    for (const char c : text) {
        const std::string one(1, c);
        // Goes byte by byte, so a character of several bytes becomes several escapes: "é" gives
        // "%C3%A9".
        escaped += harmless.find(c) != std::string_view::npos ? one : encodedOAuthValueForString(one);
    }
    return escaped;
}

std::optional<std::string> unencodedOAuthParameterForString(std::string_view text) {
    std::string plain;
    for (size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '%') {
            plain += text[at];
            continue;
        }
        // After a "%" at the very end this substring is empty, not out of range, and the check for
        // empty bytes rejects it.
        const auto byte = bytesFromHex(text.substr(at + 1, 2));
        if (!byte || byte->empty()) return std::nullopt;
        plain += *byte;
        // Skips the two digits; the loop itself steps over the "%".
        at += 2;
    }
    // Checked only when all bytes are together, since one character may be spread over several
    // escapes.
    return textFromUtf8(plain);
}

Dictionary dictionaryWithResponseString(std::string_view text) {
    Dictionary pairs;
    for (const std::string& piece : split(text, "&")) {
        const size_t equals = piece.find('=');
        const auto key = unencodedOAuthParameterForString(piece.substr(0, equals));
        const auto value = unencodedOAuthParameterForString(equals == std::string::npos ? "" : piece.substr(equals + 1));
        // The last of several equal keys wins: "a=1&a=2" gives "2".
        if (!piece.empty() && key && value) pairs.insert_or_assign(*key, *value);
    }
    return pairs;
}

std::optional<Dictionary> dictionaryWithJSONData(const Data& data) {
    const Value json = valueFromJsonData(data).valueOr({});
    const auto* members = json.getIf<Dictionary>();
    return members ? std::optional(*members) : std::nullopt;
}

std::string scopeWithStrings(std::vector<std::string> scopes) {
    // An empty scope would leave two blanks in a row: "a", "", "b" must give "a b".
    std::erase(scopes, "");
    return join(scopes, " ");
}

std::optional<Data> decodeWebSafeBase64(std::string_view text) {
    const auto bytes = bytesFromBase64(text, Base64::webSafe);
    return bytes ? std::optional(Data(*bytes)) : std::nullopt;
}

std::optional<Dictionary> claimsOfIDToken(std::string_view token) {
    const auto parts = split(token, ".");
    // Header, claims and signature make three parts; with any other number there are no claims.
    const auto claims = parts.size() == 3 ? decodeWebSafeBase64(parts[1]) : std::nullopt;
    return claims ? dictionaryWithJSONData(*claims) : std::nullopt;
}

}  // namespace dulm

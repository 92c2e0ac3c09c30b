/*
 * Replaces passwords, tokens and the like by a fixed mark in plain text, JSON values and header
 * values. What is secret is decided mainly by the name of a value. Text is searched for
 * separators, the name is read backwards from each, and the value after it is cut out if the name
 * is a secret one. JSON is walked recursively and its strings go through the same search, as do
 * headers with harmless names.
 */
#include "fetcher/session/secrets.h"

#include <algorithm>

#include "platform/text/regular_expression.h"

namespace dulm {

constexpr const char* snip = "_snip_";
// Of a longer name the last 64 characters are looked at.
constexpr size_t longestName = 64;

template <size_t N>
static bool isOneOf(std::string_view name, const std::string_view (&names)[N]) {
    return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

// Parts count anywhere in a name, so "access_token" is secret. The short names have to match as a
// whole, or "auth" would also hide "author". A third list counts in addresses alone: "code=4" is
// hidden and "code: 404" is not.
static bool isSecretName(std::string_view spelled, bool inAddress) {
    static constexpr std::string_view parts[]{"token",      "secret",     "passw",     "passphrase", "pwd",     "authorization",
                                              "credential", "cookie",     "assertion", "signature",  "apikey",  "api_key",
                                              "api-key",    "session_id", "sessionid", "upload_id",  "verifier"};
    static constexpr std::string_view names[]{"auth", "sid", "lsid", "hsid", "ssid", "otp"};
    static constexpr std::string_view namesInAddresses[]{"code", "key", "sig", "pin"};
    const std::string name = lowercaseAscii(spelled);
    if (isOneOf(name, names) || (inAddress && isOneOf(spelled, namesInAddresses))) return true;
    return std::any_of(std::begin(parts), std::end(parts), [&](auto part) { return name.find(part) != std::string::npos; });
}

// Steps back over quotes, backslashes and blanks first, so that "token" is found in both token=
// and "token" : as well. The result points into the text itself, which lets the caller look at the
// character before it.
static std::string_view nameBefore(std::string_view text, size_t end) {
    while (end > 0 && std::string_view("\"'\\ ").find(text[end - 1]) != std::string_view::npos) --end;
    size_t begin = end;
    while (begin > 0 && end - begin < longestName &&
           (std::isalnum(uint8_t(text[begin - 1])) || std::string_view("_-.").find(text[begin - 1]) != std::string_view::npos))
        --begin;
    return text.substr(begin, end - begin);
}

/// Where a quoted value ends; quotes behind a backslash belong to it.
static size_t endOfQuoted(std::string_view text, size_t at, std::string_view quote) {
    while ((at = text.find(quote, at)) != std::string_view::npos && quote.size() == 1 && text[at - 1] == '\\') ++at;
    // This is npos if the quote is never closed; the caller then hides everything up to the end of
    // the text.
    return at;
}

std::string withoutSecrets(std::string_view text) {
    std::string clean;
    size_t copied = 0;
    for (size_t at = 0; (at = text.find_first_of("=:>%", at)) != std::string_view::npos;) {
        const bool isEscaped = equalIgnoringAsciiCase(text.substr(at, 3), "%3d");
        const char separator = isEscaped ? '=' : text[at];
        const std::string_view name = nameBefore(text, at);
        at += isEscaped ? 3 : 1;
        // In </token> the name ends an element, and what follows the bracket is not its value.
        const bool closesElement = separator == '>' && name.data() > text.data() && name.data()[-1] == '/';
        if (separator == '%' || name.empty() || closesElement || !isSecretName(name, separator == '=')) continue;

        // How far a value reaches depends on its separator. After "=" it ends at an ampersand,
        // blank, quote or "<", and after an escaped "=" at an escaped ampersand too. After ":" it
        // takes the rest of the line, since header values may contain blanks, and after ">" it
        // goes up to the next element.
        size_t begin = std::min(text.find_first_not_of(" \t", at), text.size()), end = 0;
        const std::string_view rest = text.substr(begin);
        // The quote with a backslash, as in JSON inside a JSON string, is closed by another one
        // with a backslash.
        const std::string_view quote = rest.starts_with("\\\"") ? "\\\"" : rest.starts_with('"') ? "\"" : rest.starts_with('\'') ? "'" : "";
        if (!quote.empty())
            end = endOfQuoted(text, begin += quote.size(), quote);
        else if (isEscaped)
            end = std::min(text.find("%26", begin), text.find_first_of("& \t\r\n\"<", begin));
        else
            end = text.find_first_of(separator == '=' ? "& \t\r\n\"<" : separator == ':' ? "\r\n" : "<", begin);
        end = std::min(end, text.size());
        if (end == begin) continue;
        // With "token=abc&x=1" the value goes from 6 to 9: "token=" and the mark are added, and
        // the search goes on at the ampersand. An opening quote is copied along, and the closing
        // one comes with the next piece.
        clean += text.substr(copied, begin - copied);
        clean += snip;
        copied = at = end;
    }
    clean += text.substr(copied);
    static const NSRegularExpression userInAddress("://[^/?#\\s\"@]++@"),
        bearer("\\bBearer [^\\s\"']++", NSRegularExpressionCaseInsensitive);
    if (clean.find("://") != std::string::npos)
        clean = userInAddress.stringByReplacingMatchesInString(clean, std::string("://") + snip + "@");
    if (clean.find("earer ") != std::string::npos) clean = bearer.stringByReplacingMatchesInString(clean, std::string("Bearer ") + snip);
    return clean;
}

// The flag holds for the keys of this one dictionary and is not handed down; below, the key
// "params" sets it anew. A secret key hides its whole value, be it a list or a dictionary. Numbers
// and other plain values stay as they are.
Value jsonWithoutSecrets(const Value& json, bool areParameters) {
    if (auto* text = json.getIf<std::string>()) return withoutSecrets(*text);
    if (auto* list = json.getIf<Array>()) {
        Array clean;
        for (auto& one : *list) clean.push_back(jsonWithoutSecrets(one));
        return clean;
    }
    auto* dictionary = json.getIf<Dictionary>();
    if (!dictionary) return json;
    Dictionary clean;
    for (auto& [key, value] : *dictionary)
        clean.emplace(key, isSecretName(key, areParameters) ? Value(snip) : jsonWithoutSecrets(value, key == "params"));
    return clean;
}

std::string headerValueWithoutSecrets(const std::string& name, const std::string& value) {
    if (!isSecretName(name, false)) return withoutSecrets(value);
    if (value.starts_with("QuembaLogin auth=")) return std::string("QuembaLogin auth=") + snip;
    // "Bearer abc" keeps its first word. Without a blank, or under another secret name such as
    // "Cookie", the whole value goes.
    const size_t scheme = lowercaseAscii(name).find("authorization") != std::string::npos ? value.find(' ') : std::string::npos;
    return scheme == std::string::npos ? snip : value.substr(0, scheme + 1) + snip;
}

}  // namespace dulm

/*
 * Builds x-callback addresses from their parts and takes queries apart into dictionaries. What
 * concerns the caller is written first, then the action's parameters sorted by name. One of the
 * two readers decodes names and values, the other keeps them as written.
 */
#include "platform_utils/open_in_app/x_callback_url.h"

#include "platform/base/text.h"
#include "platform/text/unicode.h"

namespace dulm {

NSURL URLWithXCallback(const XCallbackURL& parts) {
    if (parts.scheme.empty()) return {};
    std::vector<std::string> pieces;
    const std::pair<const char*, const std::string&> aboutTheCaller[] = {
        {"x-source", parts.source},
        {"x-source-icon", parts.sourceIconURL.absoluteString()},
        {"x-success", parts.successURL.absoluteString()},
        {"x-error", parts.errorURL.absoluteString()},
        {"x-cancel", parts.cancelURL.absoluteString()},
    };
    // These values are encoded even when `encodeParameters` is false; that flag concerns the
    // action's parameters alone.
    for (const auto& [name, value] : aboutTheCaller)
        if (!value.empty()) pieces.push_back(std::string(name) + "=" + urlEncode(value));

    std::vector<std::string> names;
    for (const auto& [name, value] : parts.parameters) names.push_back(name);
    // Names that differ only in case, such as "Q" and "q", compare as equal here; the stable sort
    // keeps them in the dictionary's order.
    std::stable_sort(names.begin(), names.end(), [](const std::string& a, const std::string& b) {
        return compare(a, b, kCFCompareCaseInsensitive | kCFCompareLocalized) < 0;
    });
    const auto written = [&](const std::string& text) { return parts.encodeParameters ? urlEncode(text) : text; };
    for (const auto& name : names) {
        // The name is certain to be found, as `names` was filled from this same dictionary. A null
        // value writes the name alone, without "=".
        const Value& value = parts.parameters.find(name)->second;
        pieces.push_back(written(name) + (value.isNull() ? "" : "=" + written(describe(value))));
    }
    const std::string address = parts.scheme + "://x-callback-url/" + urlEncode(parts.action);
    return NSURL::fromString(pieces.empty() ? address : address + "?" + join(pieces, "&"));
}

static Value valueOfPiece(const std::vector<std::string>& piece) { return piece.size() > 1 ? Value(piece[1]) : Value(); }

Dictionary parseQuery(std::string_view query) {
    Dictionary parameters;
    // An empty query has no parameters, not one with an empty name.
    if (query.empty()) return parameters;
    for (const auto& text : split(query, "&")) {
        const auto piece = split(text, "=");
        parameters.insert_or_assign(piece[0], valueOfPiece(piece));
    }
    return parameters;
}

Dictionary xCallbackURL_queryParameters(const NSURL& url) {
    Dictionary parameters;
    for (const auto& text : split(url.query(), "&")) {
        const auto piece = split(text, "=");
        // Names are compared after decoding, so "%71=1&q=2" leaves one parameter, "q", with the
        // later value. A name that can't be decoded drops its parameter.
        const auto name = urlDecode(piece[0]);
        if (!text.empty() && name) parameters.insert_or_assign(*name, piece.size() > 1 ? Value(urlDecode(piece[1])) : Value());
    }
    return parameters;
}

}  // namespace dulm

/*
 * Reads and rewrites addresses as text. A change usually cuts the address into Pieces, alters one
 * of them and joins them again into a new URL, so the parts it leaves alone keep their spelling.
 * Queries and fragment sections share the same helpers for "name=value" pieces. Plain names and
 * values are escaped when they are written into an address, and values are unescaped when they are
 * read.
 */
#include "foundation/web/url_manipulation.h"

#include "foundation/categories/functional.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/data/string_encoding.h"
#include "platform/base/text.h"

namespace dulm {

using MaybeText = std::optional<std::string>;

/// An address cut where its query and its fragment begin, to be changed and put together again.
struct Pieces {
    // The fragment must be cut first, since a "?" behind "#" belongs to it: "/p?q=1#a?b" gives
    // "/p", "q=1" and "a?b".
    explicit Pieces(const NSURL& url) : front(url.absoluteString()) {
        auto cut = [&](char separator) {
            const size_t at = front.find(separator);
            if (at == std::string::npos) return MaybeText();
            const std::string behind = front.substr(at + 1);
            front.erase(at);
            return MaybeText(behind);
        };
        fragment = cut('#');
        query = cut('?');
    }
    NSURL joined() const { return NSURL::fromString(front + (query ? "?" + *query : "") + (fragment ? "#" + *fragment : "")); }

    std::string front;
    // None means that the separator is missing; an empty text means that it stands there with
    // nothing behind it, and joined() writes it again.
    MaybeText query, fragment;
};

struct Parameter {  // as it is written
    std::string name, value;
};
static std::optional<Parameter> parameter(const std::string& piece) {
    const auto parts = split(piece, "=");
    return parts.size() == 2 ? std::optional(Parameter{parts[0], parts[1]}) : std::nullopt;
}

// The first parameter of that name decides: "b=x%20y&b=2" gives "x y" for "b". If its value can't
// be unescaped, the answer is none, the same as for a missing name.
static MaybeText valueInString(std::string_view text, std::string_view key) {
    for (auto& piece : split(text, "&"))
        if (const auto found = parameter(piece); found && found->name == key) return bvk_stringByUnescapingFromURLArgument(found->value);
    return std::nullopt;
}

// Queries

MaybeText queryValueWithKey(const NSURL& url, std::string_view key) { return valueInString(url.query(), key); }
// Splits by other rules than queryValueWithKey: here "c" counts with an empty value, and "x=1=2"
// gives "1=2" for "x".
Dictionary bxr_queryParameters(const NSURL& url) { return bvk_dictionaryWithHttpArgumentsString(url.query()); }

NSURL bxr_URLByAppendingToQuery(const NSURL& url, std::string_view escapedQuery) {
    if (escapedQuery.empty()) return url;
    Pieces pieces(url);
    // Only a query with something in it needs the "&": "/p?" with "q=1" becomes "/p?q=1".
    pieces.query = (pieces.query.value_or("").empty() ? "" : *pieces.query + "&") + std::string(escapedQuery);
    if (url.path().empty() && !url.host().empty()) pieces.front += "/";
    return pieces.joined();
}

NSURL bxr_URLByAppendingQueryValue(const NSURL& url, std::string_view value, std::string_view name) {
    return bxr_URLByAppendingQueryParameterDictionary(url, {{std::string(name), value}});
}

NSURL bxr_URLByAppendingQueryParameterDictionary(const NSURL& url, const Dictionary& parameters) {
    return bxr_URLByAppendingToQuery(url, bvk_httpArgumentsString(parameters));
}

NSURL bxr_URLByReplaceQueryParameterDictionary(const NSURL& url, const Dictionary& parameters) {
    NSURL result = url;
    // The old ones are removed before the new are added, so the new parameters stand at the end:
    // "a=1&b=2" with 3 for "a" gives "b=2&a=3".
    for (auto& [name, value] : parameters) result = bxr_URLByRemovingQueryParameter(result, name);
    return bxr_URLByAppendingQueryParameterDictionary(result, parameters);
}

/// Only names are decoded, to be compared: the pieces that stay keep their escapes, or "%26" would begin a new one.
MaybeText queryStringWithoutParameter(std::string_view query, std::string_view name) {
    const auto kept = filter(split(query, "&"), [&](const std::string& piece) {
        const auto found = parameter(piece);
        // Several "=" make no parameter, so such a piece stays whatever it begins with. A piece
        // without "=" is compared as a name: removing "flag" takes both "flag" and "flag=1".
        if (!found && piece.find('=') != std::string::npos) return true;
        const std::string& written = found ? found->name : piece;
        // The written form is compared as well, because a name that can't be unescaped decodes to
        // none and would otherwise never match.
        return written != name && bvk_stringByUnescapingFromURLArgument(written) != name;
    });
    // None instead of an empty text, so that joined() drops the "?" or "#" too.
    return kept.empty() ? std::nullopt : MaybeText(join(kept, "&"));
}

NSURL bxr_URLByRemovingQueryParameter(const NSURL& url, std::string_view name) {
    Pieces pieces(url);
    if (pieces.query) pieces.query = queryStringWithoutParameter(*pieces.query, name);
    return pieces.joined();
}

std::string stringByReplacingParameter(std::string_view name, const MaybeText& value, std::string_view inQueryString) {
    std::vector<std::string> names;  // as often as they come
    std::map<std::string, std::string> values;
    for (auto& piece : split(inQueryString, "&"))
        if (const auto found = parameter(piece)) {
            names.push_back(found->name);
            values[found->name] = found->value;
        }
    // The map holds names as they are written, so the plain name is escaped before it is looked
    // up. A new name goes to the end; a known one keeps its places, and "a=1&a=2" with 3 for "a"
    // becomes "a=3&a=3".
    const std::string escapedName = bvk_stringByEscapingForURLArgument(name);
    if (!values.contains(escapedName)) names.push_back(escapedName);
    if (value)
        values[escapedName] = bvk_stringByEscapingForURLArgument(*value);
    else
        values.erase(escapedName);
    return join(mapUsingBlock(names,
                              [&](const std::string& one) {
                                  const auto found = values.find(one);
                                  return found == values.end() ? std::nullopt : MaybeText(one + "=" + found->second);
                              }),
                "&");
}

NSURL bxr_URLBySettingQueryParameter(const NSURL& url, std::string_view name, const MaybeText& value) {
    if (name.empty()) return url;
    // Removing keeps pieces such as "flag", which stringByReplacingParameter would drop.
    if (!value) return bxr_URLByRemovingQueryParameter(url, name);
    Pieces pieces(url);
    pieces.query = stringByReplacingParameter(name, value, pieces.query.value_or(""));
    return pieces.joined();
}

// Fragments

static std::vector<std::string> sections(const NSURL& url) { return split(url.fragment(), ";"); }

MaybeText bxr_fragmentValueWithKey(const NSURL& url, std::string_view key) { return valueInString(url.fragment(), key); }

MaybeText bxr_fragmentValueWithKey(const NSURL& url, std::string_view key, std::string_view inNamespace) {
    if (inNamespace.empty()) return valueInString(sections(url)[0], key);
    const std::string prefix = std::string(inNamespace) + ":";
    const auto section = find(sections(url), [&](const std::string& one) { return one.starts_with(prefix); });
    return section ? valueInString(section->substr(prefix.size()), key) : std::nullopt;
}

std::optional<Dictionary> bxr_jesrFragmentParameters(const NSURL& url) {
    // A missing "#" gives none, an empty fragment an empty dictionary.
    if (!Pieces(url).fragment) return std::nullopt;
    return bvk_dictionaryWithHttpArgumentsString(sections(url)[0]);
}

MaybeText bxr_jesrValueWithKey(const NSURL& url, std::string_view key) {
    // The "q" must be a whole name, at the start or behind "&": with "xq=f" the query is read
    // instead.
    const bool searchedAgain = url.fragment().starts_with("q=") || url.fragment().find("&q=") != std::string_view::npos;
    return searchedAgain ? bxr_fragmentValueWithKey(url, key, "") : queryValueWithKey(url, key);
}

NSURL bxr_URLByRemovingFragmentParameter(const NSURL& url, std::string_view name) {
    Pieces pieces(url);
    if (pieces.fragment) pieces.fragment = queryStringWithoutParameter(*pieces.fragment, name);
    return pieces.joined();
}

NSURL bxr_URLByReplacingHashParameter(const NSURL& url, std::string_view name, std::string_view inNamespace, const MaybeText& value) {
    if (name.empty()) return url;
    const std::string prefix = inNamespace.empty() ? "" : std::string(inNamespace) + ":";
    auto all = sections(url);  // the first, perhaps empty, is the one without a namespace
    auto place = all.begin();
    if (!inNamespace.empty()) {
        // The search skips the first section, which has no namespace. A new section starts as the
        // bare prefix, so that substr below works for it too; insert invalidates the old iterator,
        // hence the new place.
        place = std::find_if(all.begin() + 1, all.end(), [&](auto& one) { return one.starts_with(prefix); });
        if (place == all.end()) place = all.insert(place, prefix);
    }
    const std::string replaced = stringByReplacingParameter(name, value, place->substr(prefix.size()));
    // An emptied namespace goes together with its prefix, but the first section stays even when
    // empty, to hold its place: removing "x" from "x=1;map:z=2" leaves ";map:z=2".
    if (replaced.empty() && !inNamespace.empty())
        all.erase(place);
    else
        *place = prefix + replaced;

    Pieces pieces(url);
    pieces.fragment = join(all, ";");
    if (pieces.fragment->empty()) return bxr_URLWithoutFragment(url);
    if (url.path().empty() && !pieces.query) pieces.front += "/";
    return pieces.joined();
}

// Other parts

NSURL bxr_URLBySettingScheme(const NSURL& url, std::string_view scheme) { return url.withScheme(scheme); }

NSURL bxr_URLWithoutFragment(const NSURL& url) {
    Pieces pieces(url);
    pieces.fragment.reset();
    return pieces.joined();
}

static std::string inBrackets(std::string_view host) {  // an IPv6 address
    return host.find(':') == std::string_view::npos ? std::string(host) : "[" + std::string(host) + "]";
}

NSURL bxr_URLByReplacingHost(const NSURL& url, std::string_view host) {
    Pieces pieces(url);
    const size_t slashes = pieces.front.find("//");
    if (slashes == std::string::npos) return NSURL();
    const size_t end = std::min(pieces.front.find('/', slashes + 2), pieces.front.size()), at = pieces.front.rfind('@', end);
    const size_t start = at == std::string::npos || at < slashes ? slashes + 2 : at + 1;
    pieces.front.replace(start, end - start, inBrackets(host));
    return pieces.joined();
}

NSURL bxr_baseURL(const NSURL& url) {
    const std::string port = url.port() ? ":" + std::to_string(*url.port()) : "";
    return NSURL::fromString(std::string(url.scheme()) + "://" + inBrackets(url.host()) + port);
}

std::vector<std::string> bxr_subdomains(const NSURL& url) {
    constexpr size_t longestHostName = 253;
    std::vector<std::string> domains;
    // Each ending is a copy, so the total grows with the square of the length: 253 dots still make
    // 253 entries with 32,131 characters.
    if (url.host().size() > longestHostName) return domains;  // a link with 200,000 dots would fill the memory
    // The last label has no dot: find gives npos, the minimum becomes size - 1, and the whole rest
    // is removed, which ends the loop.
    for (std::string_view rest = url.host(); !rest.empty(); rest.remove_prefix(std::min(rest.find('.'), rest.size() - 1) + 1))
        domains.emplace_back(rest);
    return domains;
}

bool isDataURL(const NSURL& url) { return equalIgnoringAsciiCase(url.scheme(), "data"); }

std::optional<Data> dataOfURL(const NSURL& url) {
    const std::string& text = url.absoluteString();
    const size_t comma = text.find(',');
    if (!isDataURL(url) || comma == std::string::npos || text.find("base64") == std::string::npos) return std::nullopt;
    return BVKStringEncoding::rfc4648Base64StringEncoding()->decode(std::string_view(text).substr(comma + 1));
}

}  // namespace dulm

/*
 * Keeps the search's objects and settings in the property table of a request, each under its own
 * key, and reads them back. Setters and getters meet only in that table, so both halves of a pair
 * must use the same key. The rest deals with headers: addHeaders merges texts into a request's
 * fields, and responseWithHeaderString builds a response out of raw header lines.
 */
#include "foundation/web/request_properties.h"

#include "platform/text/character_set.h"

namespace dulm {

constexpr const char *fetcherKey = "kJEUSearchRequestFetcherKey", *sourceKey = "kJEURequestSourceKey", *queryKey = "kJEUSearchQueryKey",
                     *pageDataKey = "kJEUSearchResultsPageDataKey", *skipKey = "kJEUSkipSearchProtocolHandlerKey";

// An unset key gives a null Value, which jeu_requestSource tests for to choose its default and
// which reads as false in jeu_skipSearchProtocolHandler.
static Value property(const NSURLRequest& request, const char* key) {
    const auto found = request.properties.find(key);
    return found == request.properties.end() ? Value() : found->second;
}

std::shared_ptr<NSObject> jeu_searchRequestFetcher(const NSURLRequest& request) { return property(request, fetcherKey).object<NSObject>(); }
std::shared_ptr<NSObject> jeu_searchQuery(const NSURLRequest& request) { return property(request, queryKey).object<NSObject>(); }
std::shared_ptr<NSObject> jeu_searchResultsPageData(const NSURLRequest& request) {
    return property(request, pageDataKey).object<NSObject>();
}
bool jeu_skipSearchProtocolHandler(const NSURLRequest& request) { return property(request, skipKey).boolean(); }
std::string jeu_requestSource(const NSURLRequest& request) {
    const Value source = property(request, sourceKey);
    return source.isNull() ? "Landing Page" : source.string();
}

void jeu_setSearchRequestFetcher(NSMutableURLRequest& request, std::shared_ptr<NSObject> fetcher) {
    request.properties[fetcherKey] = fetcher;
}
void jeu_setRequestSource(NSMutableURLRequest& request, const std::string& source) { request.properties[sourceKey] = source; }
void jeu_setSearchQuery(NSMutableURLRequest& request, std::shared_ptr<NSObject> query) { request.properties[queryKey] = query; }
void jeu_setSearchResultsPageData(NSMutableURLRequest& request, std::shared_ptr<NSObject> data) { request.properties[pageDataKey] = data; }
void jeu_setSkipSearchProtocolHandler(NSMutableURLRequest& request, bool skip) { request.properties[skipKey] = skip; }

void addHeaders(NSMutableURLRequest& request, const Dictionary& headers) {
    for (auto& [name, value] : headers)
        if (auto* text = value.getIf<std::string>()) request.allHTTPHeaderFields.add(name, *text);
}

// Lines may end in "\r\n" or "\n": pieces without ": ", such as the empty ones in between or
// "B:2", are passed over. A line is cut at the first ": ", so "A: 3: 4" gives "3: 4", and a later
// line replaces an earlier one of the same name.
std::shared_ptr<NSHTTPURLResponse> responseWithHeaderString(const NSURL& url, std::string_view headers) {
    const auto lines = split(headers, NSCharacterSet::newlineCharacterSet());
    const auto first = split(lines[0], " ");
    HTTPHeaderFields fields;
    for (size_t i = 1; i < lines.size(); ++i)
        if (const size_t colon = lines[i].find(": "); colon != std::string::npos && colon > 0)
            fields.set(lines[i].substr(0, colon), lines[i].substr(colon + 2));
    // With fewer than two words in the first line, as in an empty text, the status is 0 and the
    // version empty.
    const bool hasStatus = first.size() >= 2;
    return make<NSHTTPURLResponse>(url, hasStatus ? integerFromText(first[1]) : 0, hasStatus ? first[0] : "", fields);
}

}  // namespace dulm

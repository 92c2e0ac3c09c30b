#pragma once
#include "platform/base/value.h"
#include "platform/url/url.h"

namespace dulm {

// Reading and changing parts of an address. Parameters are "name=value" pieces between "&"; a piece with no "=" or with several is
// none. Names and values are given and answered as plain text; in the address they are escaped, and what isn't changed keeps its
// spelling. What can't be made into an address gives an empty URL.

std::optional<std::string> queryValueWithKey(const NSURL& url, std::string_view key);
Dictionary bxr_queryParameters(const NSURL& url);

NSURL bxr_URLByAppendingToQuery(const NSURL& url, std::string_view escapedQuery);
NSURL bxr_URLByAppendingQueryValue(const NSURL& url, std::string_view value, std::string_view name);
NSURL bxr_URLByAppendingQueryParameterDictionary(const NSURL& url, const Dictionary& parameters);
NSURL bxr_URLByReplaceQueryParameterDictionary(const NSURL& url, const Dictionary& parameters);  // those of the same names go
NSURL bxr_URLByRemovingQueryParameter(const NSURL& url, std::string_view name);
/// No value removes. Also tidies up: pieces that aren't parameters go.
NSURL bxr_URLBySettingQueryParameter(const NSURL& url, std::string_view name, const std::optional<std::string>& value);

// The fragment may hold parameters too, those of a namespace behind its name: "a=1;map:zoom=3". The first section has none.
std::optional<std::string> bxr_fragmentValueWithKey(const NSURL& url, std::string_view key);  // of the whole fragment
std::optional<std::string> bxr_fragmentValueWithKey(const NSURL& url, std::string_view key, std::string_view inNamespace);
std::optional<Dictionary> bxr_jesrFragmentParameters(const NSURL& url);  // of the first section; none without a fragment
NSURL bxr_URLByRemovingFragmentParameter(const NSURL& url, std::string_view name);
NSURL bxr_URLByReplacingHashParameter(const NSURL& url, std::string_view name, std::string_view inNamespace,
                                      const std::optional<std::string>& value);  // no value removes
inline NSURL bxr_URLByReplacingHashParameter(const NSURL& url, std::string_view name, const std::optional<std::string>& value) {
    return bxr_URLByReplacingHashParameter(url, name, "", value);
}
/// Of a page of search results: it keeps its query in the fragment once the user has searched again.
std::optional<std::string> bxr_jesrValueWithKey(const NSURL& url, std::string_view key);

NSURL bxr_URLBySettingScheme(const NSURL& url, std::string_view scheme);
NSURL bxr_URLByReplacingHost(const NSURL& url, std::string_view host);  // without the port
NSURL bxr_URLWithoutFragment(const NSURL& url);
NSURL bxr_baseURL(const NSURL& url);                        // scheme, host and port
std::vector<std::string> bxr_subdomains(const NSURL& url);  // "a.b.c", "b.c", "c"

bool isDataURL(const NSURL& url);
std::optional<Data> dataOfURL(const NSURL& url);  // of "data:…;base64,…"

// The same for the text of a query alone.
std::optional<std::string> queryStringWithoutParameter(std::string_view query, std::string_view name);  // none when nothing is left
std::string stringByReplacingParameter(std::string_view name, const std::optional<std::string>& value, std::string_view inQueryString);

}  // namespace dulm

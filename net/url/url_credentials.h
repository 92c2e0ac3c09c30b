#pragma once
#include "net/url/percent_escape.h"
#include "net/url/qurl.h"

namespace net {

/// Unescaped; empty where the URL has none.
inline void ExtractCredentialsFromURL(const QURL& url, std::u16string& username, std::u16string& password) {
    constexpr uint32_t rules = kUnescapeSpaces | kUnescapeUrlSpecialChars;
    username = UnescapeStringWithRules(url.Part(kUsername), rules);
    password = UnescapeStringWithRules(url.Part(kPassword), rules);
}

}  // namespace net

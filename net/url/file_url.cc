#include "net/url/file_url.h"

#include <algorithm>

#include "net/url/percent_escape.h"

namespace net {

bool FileURLToFilePath(const QURL& url, FilePath& path) {
    std::string text = url.IsValid() ? UnescapeURLComponentWithRules(url.Part(kPath), kUnescapeSpaces | kUnescapeUrlSpecialChars) : "";
    text.erase(std::unique(text.begin(), text.end(), [](char a, char b) { return a == '/' && b == '/'; }), text.end());
    path = FilePath(text);
    return !path.empty();
}

}  // namespace net

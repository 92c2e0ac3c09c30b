#include "foundation/categories/json_scanning.h"

namespace dulm {

std::optional<std::string> bvk_scanJSONString(NSScanner& scanner, char startChar, char endChar) {
    const std::string& text = scanner.string();
    const size_t start = skipCharacters(text, scanner.charactersToBeSkipped(), scanner.scanLocation());
    size_t at = start;
    int depth = 0;
    bool inString = false;
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (inString && c == '\\' && at + 1 < text.size())
            ++at;
        else if (c == '"' && depth > 0)
            inString = !inString;
        else if (c == startChar && !inString)
            ++depth;
        else if (depth == 0)
            break;
        else if (c == endChar && !inString && --depth == 0) {
            scanner.setScanLocation(at + 1);
            return text.substr(start, at + 1 - start);
        }
    }
    scanner.setScanLocation(at);
    return std::nullopt;
}

}  // namespace dulm

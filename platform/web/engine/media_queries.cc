#include "platform/web/engine/media_queries.h"

#include <set>

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

/// Without its parentheses: "min-width: 40rem", or the newer "width >= 40rem".
static std::string featureForEngine(std::string_view asked) {
    static const std::set<std::string, std::less<>> known{"width",       "height",       "device-width",        "device-height",
                                                          "orientation", "aspect-ratio", "device-aspect-ratio", "color",
                                                          "color-index", "monochrome",   "resolution"};
    static const std::set<std::string, std::less<>> true_{"prefers-color-scheme:light", "hover:none", "any-hover:none", "pointer:coarse",
                                                          "any-pointer:coarse"};
    const size_t sign = asked.find_first_of(":<>");
    std::string name = trim(asked.substr(0, sign)), value = sign == asked.npos ? "" : trim(asked.substr(sign + 1), " \t\r\n=");
    const bool isKnown = known.contains(name.starts_with("min-") || name.starts_with("max-") ? name.substr(4) : name);
    if (!isKnown) return true_.contains(name + ":" + value) ? "(min-width:0px)" : "(max-width:0px)";
    if (sign != asked.npos && asked[sign] != ':') name = (asked[sign] == '>' ? "min-" : "max-") + name;
    if (value.ends_with("rem")) value = value.erase(value.size() - 3) + "em";
    return "(" + name + (value.empty() ? "" : ":" + value) + ")";
}

std::string mediaForEngine(std::string_view media) {
    const std::string all = lowercaseAscii(media);
    std::string understood;
    size_t at = 0;
    for (size_t open; (open = all.find('(', at)) != all.npos;) {
        const size_t close = std::min(all.find(')', open), all.size());
        understood += all.substr(at, open - at) + featureForEngine(std::string_view(all).substr(open + 1, close - open - 1));
        at = std::min(close + 1, all.size());
    }
    return understood += all.substr(at);
}

std::string sheetForEngine(std::string_view sheet) {
    constexpr std::string_view question = "@media";
    std::string understood;
    std::vector<bool> holdsRules{true};  // each open block
    size_t statement = 0;                // where the current one begins
    int parentheses = 0, ignored = 0;    // blocks in others
    for (size_t at = 0, end; at < sheet.size(); at = end) {
        const char letter = sheet[at];
        end = at + 1;
        if (letter == '"' || letter == '\'') {
            end = std::min(sheet.find_first_of(letter == '"' ? "\"\n" : "'\n", end), sheet.size() - 1) + 1;
        } else if (sheet.substr(at, 2) == "/*") {
            end = std::min(sheet.find("*/", at + 2), sheet.size() - 2) + 2;
            continue;
        }
        if (letter == '{' && (ignored > 0 || !holdsRules.back())) {
            if (ignored++ == 0) understood.resize(statement);
        } else if (letter == '}' && ignored > 0) {
            --ignored;
            continue;
        }
        if (ignored > 0) continue;
        if (letter == '{') {
            const std::string opening = trim(std::string_view(understood).substr(statement));
            holdsRules.push_back(opening.starts_with('@'));
            if (opening.starts_with(question))
                understood.replace(statement, opening.npos, std::string(question) + mediaForEngine(opening.substr(question.size())));
        }
        if (letter == '}' && holdsRules.size() > 1) holdsRules.pop_back();
        understood.append(sheet, at, end - at);
        parentheses = letter == '(' ? parentheses + 1 : letter == ')' ? 0 : parentheses;
        if (letter == '{' || letter == '}' || (letter == ';' && parentheses == 0)) statement = understood.size(), parentheses = 0;
    }
    return understood;
}

}  // namespace dulm

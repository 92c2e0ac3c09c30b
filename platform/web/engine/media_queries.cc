#include "platform/web/engine/media_queries.h"

#include <set>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/web/engine/page_colors.h"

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

namespace {

/// Reads a sheet statement by statement, as browsers do, and writes down what the engine understands of it.
class SheetReader {
public:
    explicit SheetReader(std::string_view sheet) : sheet_(sheet) {}

    /// Rules side by side, to the end of the block that they stand in.
    std::string rules(int level = 0) {
        constexpr int mostLevels = 10;
        std::string understood;
        for (;;) {
            const auto [text, end] = next();
            if (end == '{' && level == mostLevels) {
                skipBlock();
            } else if (end == '{') {
                const std::string opening = trim(text);
                const bool holdsRules = opening.starts_with('@');
                understood += (holdsRules ? atRuleForEngine(opening) : opening) + "{";
                const bool isOfElement = opening.find(":before") == opening.npos && opening.find(":after") == opening.npos;
                understood += (holdsRules ? rules(level + 1) : declarations(isOfElement)) + "}\n";
            } else if (end == ';') {
                understood += atRuleForEngine(trim(text)) + ";";
            } else if (end == '}' && level == 0) {
                continue;  // it closes nothing
            } else {
                return understood + text;
            }
        }
    }

    /// The engine would take a rule in a rule for the next one.
    std::string declarations(bool areOfElement) {
        std::string understood;
        for (;;) {
            const auto [text, end] = next();
            if (end == '{') {
                skipBlock();
                continue;
            }
            const std::string name = lowercaseAscii(trim(std::string_view(text).substr(0, text.find(':'))));
            const bool isColor = name == "color" || name == "background" || name == "background-color";
            const std::string declaration = name == "background" ? withColorLast(text, areOfElement) : text;
            if (isColor && areOfElement)
                understood += replaceAll(declaration, "var(", variableOfColor);
            else
                understood += isColor && declaration == text ? withPlainColor(text) : declaration;
            if (end != ';') return understood;
            understood += ';';
        }
    }

private:
    struct Statement {
        std::string text;  // without comments
        char end;          // '{', '}' or ';'; 0 at the end of the sheet
    };

    /// What stands in quotes ends nothing, nor does a semicolon in an address.
    Statement next() {
        std::string text;
        bool isInParentheses = false;
        while (at_ < sheet_.size()) {
            const char letter = sheet_[at_];
            const std::string_view piece = sheet_.substr(at_, lengthOfPiece());
            at_ += piece.size();
            if (letter == '{' || letter == '}' || (letter == ';' && !isInParentheses)) return {text, letter};
            if (letter == '(' || letter == ')') isInParentheses = letter == '(';
            if (!piece.starts_with("/*")) text += piece;
        }
        return {text, 0};
    }

    /// Of a comment, a text in quotes, a letter behind a backslash, or else any letter.
    size_t lengthOfPiece() const {
        const std::string_view rest = sheet_.substr(at_);
        const char letter = rest[0];
        if (letter == '\\') return std::min<size_t>(2, rest.size());
        if (rest.starts_with("/*")) return std::min(rest.find("*/", 2), rest.size() - 2) + 2;
        if (letter != '"' && letter != '\'') return 1;
        size_t end = 1;
        while (end < rest.size() && rest[end] != letter && rest[end] != '\n') end += rest[end] == '\\' ? 2 : 1;
        return std::min(end + 1, rest.size());
    }

    /// The engine takes the last word that it doesn't know for a background's colour, were it "none" or "cover".
    static std::string withColorLast(const std::string& declaration, bool isOfElement) {
        const size_t value = declaration.find(':') + 1, end = std::min(declaration.rfind("!important"), declaration.size());
        if (trim(std::string_view(declaration).substr(value, end - value)).find(' ') == std::string::npos) return declaration;
        std::string words = "any(";
        for (size_t at = value; at < end;) {
            const size_t address = std::min(declaration.find("url(", at), end);
            words += declaration.substr(at, address - at);
            at = std::min(declaration.find(')', address), end - 1) + 1;
        }
        words += ")";
        const bool isLater = isOfElement && (words.find("var(") != words.npos || words.find("gradient(") != words.npos);
        const size_t readable = declaration.find(';') < end ? value : end;  // at one in an address it would stop
        return declaration.substr(0, readable) + " " + (isLater ? words : colorForEngine(words)) + declaration.substr(end);
    }

    /// What stands before or after an element is the engine's own: nobody corrects its colours later.
    static std::string withPlainColor(const std::string& declaration) {
        const size_t value = declaration.find(':') + 1;
        const bool isMore = declaration.find("url(") != declaration.npos || declaration.find("var(") != declaration.npos;
        const std::string color = isMore ? "" : colorForEngine(std::string_view(declaration).substr(value));
        return color.empty() ? declaration : declaration.substr(0, value) + color;
    }

    void skipBlock() {
        for (int open = 1; open > 0;) {
            const char end = next().end;
            if (end == 0) return;
            open += end == '{' ? 1 : end == '}' ? -1 : 0;
        }
    }

    /// With what "@media", or "@import" behind its address, asks of the screen.
    static std::string atRuleForEngine(const std::string& rule) {
        constexpr std::string_view media = "@media", import = "@import";
        size_t question = rule.starts_with(media) ? media.size() : rule.size();
        if (const size_t open = rule.find_first_of("\"'(", import.size()); rule.starts_with(import) && open != rule.npos)
            question = std::min(rule.find(rule[open] == '(' ? ')' : rule[open], open + 1), rule.size() - 1) + 1;
        return rule.substr(0, question) + mediaForEngine(rule.substr(question));
    }

    const std::string_view sheet_;
    size_t at_ = 0;
};

}  // namespace

std::string sheetForEngine(std::string_view sheet) { return SheetReader(sheet).rules(); }
std::string styleForEngine(std::string_view style) { return SheetReader(style).declarations(true); }

}  // namespace dulm

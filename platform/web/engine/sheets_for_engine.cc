#include "platform/web/engine/sheets_for_engine.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/web/engine/page_colors.h"

namespace dulm {

/// Without its parentheses, such as "min-width: 40rem", or "20rem <= width < 40rem". What isn't about the size of the screen is false, but
/// for its being light.
static std::string featureForEngine(std::string_view asked) {
    constexpr size_t longest = 200;  // each comparison takes a call
    if (const size_t sign = asked.find_first_of("<>"); sign != asked.npos && asked.size() < longest) {
        const std::string left = trim(asked.substr(0, sign)), rest = trim(asked.substr(sign + 1), " \t\r\n=");
        const std::string right = trim(rest.substr(0, rest.find_first_of("<>")));
        const bool isNameFirst = std::isalpha(uint8_t(left[0])), isMost = (asked[sign] == '<') == isNameFirst;
        const std::string first = featureForEngine((isMost ? "max-" : "min-") + (isNameFirst ? left + ":" + right : right + ":" + left));
        return right == rest ? first : first + " and " + featureForEngine(rest);
    }
    const size_t colon = std::min(asked.find(':'), asked.size());
    const std::string name = trim(asked.substr(0, colon));
    std::string value = trim(asked.substr(colon), " \t\r\n:");
    const bool isOfSize = name.ends_with("width") || name.ends_with("height") || name == "orientation";
    if (!isOfSize) return name == "prefers-color-scheme" && value == "light" ? "(min-width:0px)" : "(max-width:0px)";
    if (value.ends_with("rem")) value.erase(value.size() - 3, 1);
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
                understood += (holdsRules ? atRuleForEngine(opening) : selectorForEngine(opening)) + "{";
                understood += (holdsRules ? rules(level + 1) : declarations()) + "}\n";
            } else if (end == ';') {
                understood += atRuleForEngine(replaceAll(trim(text), ";", "%3B")) + ";";  // at one in an address it would stop
            } else if (end == '}' && level == 0) {
                continue;  // it closes nothing
            } else {
                return understood + text;
            }
        }
    }

    /// The engine would take a rule in a rule for the next one. Colours are read later: see readColors.
    std::string declarations() {
        std::string understood;
        for (;;) {
            const auto [text, end] = next();
            if (end == '{') {
                skipBlock();
                continue;
            }
            const size_t colon = std::min(text.find(':'), text.size());
            const std::string name = lowercaseAscii(trim(std::string_view(text).substr(0, colon)));
            const bool isBackground = name == "background" || name == "background-color";
            understood += isBackground || name == "color" ? replaceAll(text, "var(", variableOfColor)
                          : name == "font-size"           ? fontSizeIn(text)
                                                          : text;
            if (name == "background") understood += ";" + colorIn(text);
            const std::string value = name == "inset" ? trim(text.substr(colon), " \t\r\n:") : "";
            if (!value.empty() && value.find(' ') == value.npos)
                for (const char* side : {";top:", ";right:", ";bottom:", ";left:"}) understood += side + value;
            if (end != ';') return understood;
            understood += ';';
        }
    }

private:
    struct Statement {
        std::string text;  // without comments
        char end;          // '{', '}' or ';'; 0 at the end of the sheet
    };

    Statement next() {
        std::string text;
        while (at_ < sheet_.size()) {
            const std::string_view piece = sheet_.substr(at_, lengthOfPiece());
            at_ += piece.size();
            if (piece == "{" || piece == "}" || piece == ";") return {text, piece[0]};
            if (piece.starts_with("/*") || piece == "<!--" || piece == "-->") continue;
            const bool isInSingleQuotes = piece[0] == '\'' && piece.find('"') == piece.npos;  // the engine reads no value in these
            const bool isAddress = piece.ends_with(')') && piece.size() > 1;                  // where it would stop at a semicolon
            text += isInSingleQuotes ? replaceAll(std::string(piece), "'", "\"")
                    : isAddress      ? replaceAll(std::string(piece), ";", "%3B")
                                     : piece;
        }
        return {text, 0};
    }

    /// Of a comment, a mark that hid the sheet from the first browsers, a text in quotes, an address without them, a letter behind a
    /// backslash, or else any letter.
    size_t lengthOfPiece() const {
        const std::string_view rest = sheet_.substr(at_);
        const char letter = rest[0];
        if (letter == '\\') return std::min<size_t>(2, rest.size());
        if (rest.starts_with("/*")) return std::min(rest.find("*/", 2), rest.size() - 2) + 2;
        if (rest.starts_with("<!--")) return 4;
        if (rest.starts_with("-->")) return 3;
        if (equalIgnoringAsciiCase(rest.substr(0, 4), "url(")) {
            const size_t begin = std::min(rest.find_first_not_of(" \t\r\n", 4), rest.size() - 1);
            return rest[begin] == '"' || rest[begin] == '\'' ? begin : std::min(rest.find(')', begin), rest.size() - 1) + 1;
        }
        if (letter != '"' && letter != '\'') return 1;
        size_t end = 1;
        while (end < rest.size() && rest[end] != letter && rest[end] != '\n') end += rest[end] == '\\' ? 2 : 1;
        return std::min(end + 1, rest.size());
    }

    /// Of a background, the engine would take the last word that it doesn't know for its colour, were it "none".
    static std::string colorIn(const std::string& background) {
        const size_t value = background.find(':') + 1, end = std::min(background.rfind('!'), background.size());
        const std::string words = replaceAll(background.substr(value, end - value), "var(", variableOfColor);
        return "background-color: any(" + words + ")" + background.substr(end);
    }

    /// The engine reads no sum, such as "calc(1.3rem + .6vw)". On a phone, its first part that doesn't go by the screen comes close.
    static std::string fontSizeIn(const std::string& text) {
        const size_t open = text.find('('), close = text.rfind(')');
        if (open == text.npos || close == text.npos) return text;
        for (const std::string& part : split(replaceAll(text.substr(open + 1, close - open - 1), ",", " "), " ")) {
            const bool isInPoints = part.ends_with("px");
            const bool isSize = realFromText(part) > (isInPoints ? 6 : 0);  // fewer are added to one, or taken from it
            if (isSize && (isInPoints || part.ends_with("em") || part.ends_with('%'))) return "font-size:" + part + text.substr(close + 1);
        }
        return text;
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

    /// The engine reads no backslash (see classesForEngine), and takes each comma for the end of a selector, also in ":not(a, b)".
    static std::string selectorForEngine(const std::string& selector) {
        std::string understood;
        int open = 0;
        for (size_t i = 0; i < selector.size(); i += selector[i] == '\\' ? 2 : 1) {
            const char letter = selector[i];
            open += letter == '(' ? 1 : letter == ')' ? -1 : 0;
            if (open > 0 && letter == ',')
                understood += "):not(";
            else if (open <= 0 || uint8_t(letter) > ' ')
                understood += letter == '\\' ? '_' : letter;
        }
        return understood;
    }

    const std::string_view sheet_;
    size_t at_ = 0;
};

}  // namespace

std::string sheetForEngine(std::string_view sheet) { return SheetReader(sheet).rules(); }
std::string styleForEngine(std::string_view style) { return SheetReader(style).declarations(); }
std::string classesForEngine(std::string names) {
    for (char& letter : names)
        if (std::ispunct(uint8_t(letter)) && letter != '-') letter = '_';
    return names;
}

}  // namespace dulm

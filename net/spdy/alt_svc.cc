/*
 * Converts between the text of an Alt-Svc header and a list of entries, each with a protocol, a
 * host, a port, a lifetime and a probability. The parser eats the text from the front: helpers
 * that get a pointer to the view shorten it by what they have used, so their order is the order of
 * the grammar. One malformed entry fails the whole value. The serializer writes the same form and
 * leaves out parameters that have their default value.
 */
#include "net/spdy/alt_svc.h"

#include <charconv>
#include <iterator>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {
namespace {

bool IsBlank(char c) { return c == ' ' || c == '\t'; }

/// Takes the text up to the first byte of `ends`, which stays.
std::string_view TakeUntil(std::string_view* text, std::string_view ends) {
    // If none of the bytes occurs, the whole text is taken and nothing is left.
    const std::string_view taken = text->substr(0, text->find_first_of(ends));
    text->remove_prefix(taken.size());
    return taken;
}

void SkipBlanks(std::string_view* text) {
    while (!text->empty() && IsBlank(text->front())) text->remove_prefix(1);
}

// Undoes percent escapes: "w%3D" gives "w=", since 3 * 16 + 13 is 61. Appends to `id`, which
// should be empty at the start. An empty result is a failure.
bool DecodeProtocolId(std::string_view text, std::string* id) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            *id += text[i];
            continue;
        }
        // A percent sign and two digits must still fit.
        if (text.size() - i < 3) return false;
        if (!IsHexDigit(text[i + 1]) || !IsHexDigit(text[i + 2])) return false;
        *id += char(HexDigitValue(text[i + 1]) * 16 + HexDigitValue(text[i + 2]));
        i += 2;
    }
    return !id->empty();
}

/// Digits only, from 1 to what the type holds.
template <class T>
bool ParsePositive(std::string_view text, T* value) {
    const char* end = text.data() + text.size();
    const auto [stopped, error] = std::from_chars(text.data(), end, *value);
    // Refuses "80x", where reading stops early, and "-5" or "0", which are not positive. A number
    // too large for the type sets the error.
    return error == std::errc() && stopped == end && *value > 0;
}

/// Takes what stands between double quotes. A backslash makes the next byte an ordinary one.
bool TakeQuotedAuthority(std::string_view* text, AltSvcEntry* entry) {
    if (text->empty() || text->front() != '"') return false;
    std::string port;
    bool in_port = false;
    for (size_t i = 1; i < text->size(); ++i) {
        char c = (*text)[i];
        if (c == '"') {
            text->remove_prefix(i + 1);
            // A colon is required but a host is not: ":443" gives an empty host and port 443.
            return in_port && ParsePositive(port, &entry->port);
        }
        if (c == ':' && !in_port) {
            in_port = true;
            continue;
        }
        // Comes after the tests for quote and colon, so an escaped quote does not end the text and
        // an escaped colon stays in the host.
        if (c == '\\') {
            if (++i == text->size()) return false;
            c = (*text)[i];
        }
        (in_port ? port : entry->host) += c;
    }
    return false;
}

/// "0", "1", "0.25", ".5", "1.0": at most 1.
bool ParseProbability(std::string_view text, double* probability) {
    if (text.empty() || text == ".") return false;
    *probability = text.front() == '1' ? 1 : 0;
    if (text.front() == '0' || text.front() == '1') text.remove_prefix(1);
    if (text.empty()) return true;
    if (text.front() != '.') return false;
    // For ".25" this adds 2 * 0.1 and then 5 * 0.01. "1.5" reads well but fails the final test
    // against 1.
    double place = 0.1;
    for (char digit : text.substr(1)) {
        if (!IsDecimalDigit(digit)) return false;
        *probability += (digit - '0') * place;
        place *= 0.1;
    }
    return *probability <= 1;
}

/// What follows the authority: "; ma=3600; p=0.5". Unknown names are left alone.
bool ParseParameters(std::string_view text, AltSvcEntry* entry) {
    while (true) {
        SkipBlanks(&text);
        if (text.empty()) return true;
        if (text.front() != ';') return false;
        text.remove_prefix(1);
        SkipBlanks(&text);
        // A semicolon at the end is allowed.
        if (text.empty()) return true;

        const std::string name = lowercaseAscii(TakeUntil(&text, " \t="));
        SkipBlanks(&text);
        // Even an unknown name needs an equals sign and a value.
        if (text.empty() || text.front() != '=') return false;
        text.remove_prefix(1);
        SkipBlanks(&text);
        // A value ends at a blank, after which the next round accepts only a semicolon or the end.
        const std::string_view value = TakeUntil(&text, " \t;");
        if (value.empty()) return false;
        if (name == "ma" && !ParsePositive(value, &entry->max_age)) return false;
        if (name == "p" && !ParseProbability(value, &entry->probability)) return false;
    }
}

// The percent sign is not among the plain characters, so it becomes "%25" and DecodeProtocolId
// gets it back unchanged.
void AppendProtocolId(std::string_view id, std::string* text) {
    static constexpr std::string_view plain = "!#$&'*+-.^_`|~";
    for (unsigned char c : id) {
        const bool letter_or_digit = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
        if (letter_or_digit || plain.find(char(c)) != plain.npos)
            *text += char(c);
        else
            *text += '%' + EncodeHexUpper({reinterpret_cast<const char*>(&c), 1});
    }
}

}  // namespace

// Empty text is valid and gives no entries. On failure the entries before the bad one remain in
// the list, so callers must heed the result.
bool ParseAltSvcValue(std::string_view text, std::vector<AltSvcEntry>* entries) {
    entries->clear();
    while (!text.empty()) {
        AltSvcEntry entry;
        if (!DecodeProtocolId(TakeUntil(&text, "="), &entry.protocol_id) || text.empty()) return false;
        text.remove_prefix(1);
        // The quoted part is taken before the search for a comma, so a comma within the quotes
        // does not split the entry.
        if (!TakeQuotedAuthority(&text, &entry) || !ParseParameters(TakeUntil(&text, ","), &entry)) return false;
        entries->push_back(std::move(entry));
        // The search gives npos when nothing follows; the minimum keeps the cut within the text.
        text.remove_prefix(std::min(text.find_first_not_of(" \t,"), text.size()));
    }
    return true;
}

std::string SerializeAltSvcValue(const std::vector<AltSvcEntry>& entries) {
    std::string text;
    for (const AltSvcEntry& entry : entries) {
        if (!text.empty()) text += ',';
        AppendProtocolId(entry.protocol_id, &text);
        text += "=\"";
        for (char c : entry.host) {
            if (c == '"' || c == '\\') text += '\\';
            text += c;
        }
        text += ":" + std::to_string(entry.port) + '"';
        // 86400 seconds, one day, is the header's standard lifetime and need not be written.
        if (entry.max_age != 86400) text += "; ma=" + std::to_string(entry.max_age);
        if (entry.probability != 1.0) {
            char digits[32];  // to_chars knows no locale, unlike printf
            // Two decimals are kept: 0.5 becomes "0.50" and 0.256 becomes "0.26".
            const auto end = std::to_chars(digits, std::end(digits), entry.probability, std::chars_format::fixed, 2).ptr;
            text += "; p=" + std::string(digits, end);
        }
    }
    return text;
}

}  // namespace net

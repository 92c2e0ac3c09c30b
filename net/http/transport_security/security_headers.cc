/*
 * Turns the text of two response headers into structures, or refuses it and leaves the caller's
 * output as it was. Strict-Transport-Security goes token by token through a small state machine,
 * while the pins header is cut at semicolons and then at equals signs. Both read max-age with the
 * same function and so share its cap. Rules about a header as a whole, such as how often max-age
 * may occur or which pins must be in the chain, are checked after the last directive.
 */
#include "net/http/transport_security/security_headers.h"

#include <algorithm>

#include "net/http/http_text.h"
#include "net/runtime/numbers.h"
#include "platform/base/encoding.h"

using namespace std::chrono_literals;

namespace net {

constexpr int64_t kLongestMaxAgeSeconds = 365 * 86400;

/// What is too large for a number is as good as the largest one.
static bool ParseMaxAgeSeconds(std::string_view text, Duration& max_age) {
    // Checking the digits beforehand makes a sign or trailing letters fail. Empty text needs its
    // own test, because all_of is true of no characters.
    if (text.empty() || !std::all_of(text.begin(), text.end(), IsDecimalDigit)) return false;
    int64_t seconds = 0;
    ParseInt64(text, seconds);
    // The cut comes before the result is stored: 999999999 becomes 31536000, which is 8760 hours.
    max_age = Duration(1s) * std::min(seconds, kLongestMaxAgeSeconds);
    return true;
}

namespace {

/// Reads the header token by token. White space may stand anywhere between them.
///
///     START, DIRECTIVE_END --max-age--> AFTER_MAX_AGE_LABEL --=--> AFTER_MAX_AGE_EQUALS --a number--> AFTER_MAX_AGE
///                          --includeSubDomains--> AFTER_INCLUDE_SUBDOMAINS
///                          --anything else--> AFTER_OTHER_LABEL, where all is passed over
///     AFTER_MAX_AGE, AFTER_INCLUDE_SUBDOMAINS, AFTER_OTHER_LABEL --;--> DIRECTIVE_END
class StrictTransportSecurityParser {
public:
    bool Parse(std::string_view text) {
        for (TextTokenizer tokens(text, " \t=;", "\"", TextTokenizer::Delimiters::kReturn); tokens.Next();) {
            const std::string_view token = tokens.Token();
            // Delimiters come back as tokens because = and ; drive the states. Blanks are dropped
            // here, so no state has to allow for them.
            if (kWhitespace.find(token.front()) == kWhitespace.npos && !Take(token)) return false;
        }
        // A lone "max-age" or "max-age=" stops halfway and is refused. A last semicolon is fine:
        // "max-age=0;" ends in DIRECTIVE_END.
        const bool ended_early = state_ == START || state_ == AFTER_MAX_AGE_LABEL || state_ == AFTER_MAX_AGE_EQUALS;
        return !ended_early && max_age_seen_ == 1 && include_subdomains_seen_ <= 1;
    }
    // Has a meaning only after Parse() returned true, since a failed parse may leave some fields
    // filled.
    StrictTransportSecurity Result() const { return {max_age_, include_subdomains_seen_ > 0}; }

private:
    enum State {
        START,
        DIRECTIVE_END,
        AFTER_MAX_AGE_LABEL,
        AFTER_MAX_AGE_EQUALS,
        AFTER_MAX_AGE,
        AFTER_INCLUDE_SUBDOMAINS,
        AFTER_OTHER_LABEL,
    };
    static constexpr std::string_view kWhitespace = " \t\r\n";

    bool Take(std::string_view token) {
        switch (state_) {
            case START:
            case DIRECTIVE_END:
                state_ = StateAfterLabel(token);
                return true;
            case AFTER_MAX_AGE_LABEL:
                // The state moves on before the token is judged. A wrong token ends the whole
                // parse, so the state isn't looked at again.
                state_ = AFTER_MAX_AGE_EQUALS;
                return token == "=";
            case AFTER_MAX_AGE_EQUALS:
                state_ = AFTER_MAX_AGE;
                return ParseMaxAgeSeconds(StripQuotes(token), max_age_);
            case AFTER_MAX_AGE:
            case AFTER_INCLUDE_SUBDOMAINS:
                // Only a semicolon may follow, which refuses "max-age=1 2" and
                // "includeSubDomains=a".
                state_ = DIRECTIVE_END;
                return token == ";";
            case AFTER_OTHER_LABEL:
                // A semicolon in quotes is inside a longer token and doesn't end the directive, so
                // other="a;includeSubDomains" sets nothing.
                if (token == ";") state_ = DIRECTIVE_END;
                return true;
        }
        return false;
    }

    State StateAfterLabel(std::string_view label) {
        if (label == ";") return DIRECTIVE_END;  // an empty directive
        if (EqualsIgnoringAsciiCase(label, "max-age")) {
            // Counted, not just noted, so that Parse() can refuse a header that says it twice.
            ++max_age_seen_;
            return AFTER_MAX_AGE_LABEL;
        }
        if (EqualsIgnoringAsciiCase(label, "includesubdomains")) {
            ++include_subdomains_seen_;
            return AFTER_INCLUDE_SUBDOMAINS;
        }
        return AFTER_OTHER_LABEL;
    }

    State state_ = START;
    Duration max_age_;
    int max_age_seen_ = 0, include_subdomains_seen_ = 0;
};

}  // namespace

bool ParseStrictTransportSecurityHeader(std::string_view text, StrictTransportSecurity& result) {
    StrictTransportSecurityParser parser;
    if (!parser.Parse(text)) return false;
    result = parser.Result();
    return true;
}

/// The parts before and after the first such character, without blanks around them.
static std::pair<std::string_view, std::string_view> SplitAtFirstCharacter(std::string_view text, char character) {
    // Without the character the first part is the whole text and the second is empty. Only the
    // first one splits, so the = signs that pad a base64 pin stay in its value.
    const size_t position = std::min(text.find(character), text.size());
    return {TrimLinearWhitespace(text.substr(0, position)), TrimLinearWhitespace(text.substr(std::min(position + 1, text.size())))};
}

static bool ParsePinDirective(std::string_view text, HashValueTag tag, HashValueVector& pins) {
    if (text.empty() || !IsQuoteChar(text.front())) return false;
    const std::string inside = StripQuotes(text);
    const auto digest = dulm::bytesFromBase64(inside);
    // Encoding the digest again and comparing admits a single spelling for each. The size must fit
    // the algorithm: 20 bytes for SHA-1, 32 for SHA-256.
    if (!digest || digest->size() != (tag == HASH_VALUE_SHA1 ? 20 : 32) || dulm::base64FromBytes(*digest) != inside) return false;
    pins.push_back({tag, *digest});
    return true;
}

bool ParsePublicKeyPinsHeader(std::string_view text, const HashValueVector& chain_hashes, PublicKeyPinning& result) {
    PublicKeyPinning parsed;
    bool has_max_age = false;
    while (!text.empty()) {
        const auto [directive, rest] = SplitAtFirstCharacter(text, ';');
        const auto [name, value] = SplitAtFirstCharacter(directive, '=');
        // Each round takes off at least one directive, so the loop ends. The names and values are
        // views of the caller's text and outlive this assignment.
        text = rest;
        if (EqualsIgnoringAsciiCase(name, "max-age")) {
            // The value keeps its quotes here, so max-age="10" is refused. Of several, the last
            // one counts.
            if (!ParseMaxAgeSeconds(value, parsed.max_age)) return false;
            has_max_age = true;
        } else if (EqualsIgnoringAsciiCase(name, "pin-sha1")) {
            if (!ParsePinDirective(value, HASH_VALUE_SHA1, parsed.pins)) return false;
        } else if (EqualsIgnoringAsciiCase(name, "pin-sha256")) {
            if (!ParsePinDirective(value, HASH_VALUE_SHA256, parsed.pins)) return false;
        } else if (EqualsIgnoringAsciiCase(name, "includesubdomains")) {
            parsed.include_subdomains = true;
        }
    }
    const auto is_in_chain = [&](const HashValue& pin) {
        return std::find(chain_hashes.begin(), chain_hashes.end(), pin) != chain_hashes.end();
    };
    const auto in_chain = std::count_if(parsed.pins.begin(), parsed.pins.end(), is_in_chain);
    // With pins a and c and a chain of a and b, one of two is in the chain, and that passes. Both
    // in it, or neither, fails; so does a header without pins, where the count is 0.
    if (!has_max_age || in_chain == 0 || size_t(in_chain) == parsed.pins.size()) return false;
    result = std::move(parsed);
    return true;
}

}  // namespace net

/*
 * Computes the four macros that turn text into text: encoding, hashing, joining and picking a
 * group of a regex match. Each reads its options from TAGArguments with a default for those left
 * out, converts the input, and wraps the result as a value. Whatever goes wrong ends in the
 * default value and not in an exception. A wrong option is logged as an error as well, while a
 * missing input gives the default value silently.
 */
#include "tag_manager/functions/text_macros.h"

#include <set>

#include "platform/base/text.h"
#include "platform/system/security.h"
#include "tag_manager/base/encodings.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/value_escape_util.h"

namespace dulm {

// Names are compared exactly, so "md5" is unknown. The functions return the raw digest, which the
// caller writes as base16.
constexpr std::pair<std::string_view, std::string (*)(std::string_view)> hashAlgorithms[] = {
    {"MD5", md5}, {"SHA-1", sha1}, {"SHA-256", sha256}, {"SHA-384", sha384}, {"SHA-512", sha512}};

static TAGValue macroFails(const std::string& why) {
    TAGLog::error(why);
    return TAGTypes::defaultValue();
}

// The decoder throws on an odd number of characters or an illegal one. The exception ends here,
// logged under the name of the macro that asked.
static std::optional<Data> bytesOfBase16Argument(const std::string& text, const char* macro) {
    try {
        return TAGBase16::decode(text);
    } catch (const NSException& exception) {
        TAGLog::error(format("%@: %@", macro, exception.reason()));
        return std::nullopt;
    }
}

static std::optional<Data> bytesToEncode(const std::string& text, const std::string& inputFormat) {
    if (inputFormat == "text") return Data(text);
    if (inputFormat == "base16") return bytesOfBase16Argument(text, "Encode");
    // Base64 that can't be decoded counts as no bytes, so the macro answers an empty text; bad
    // base16 gives the default value and a log line instead.
    if (inputFormat == "base64") return TAGBase64Encoder::decode(text).value_or(Data());
    if (inputFormat == "base64url") return TAGBase64Encoder::decodeWebSafe(text).value_or(Data());
    TAGLog::error(format("Encode: unknown input format: %@", inputFormat));
    return std::nullopt;
}

TAGValue TAGEncode(const TAGArguments& arguments) {
    const std::string text = arguments.string("arg0");
    // Decided before the formats are read, so an empty input with an unknown format logs nothing.
    if (text.empty()) return TAGTypes::defaultValue();
    const std::string outputFormat = arguments.string("output_format", "base16");
    const bool noPadding = arguments.boolean("no_padding");

    // The input is decoded before the output format is checked; if both are wrong, only the input
    // is logged.
    const auto bytes = bytesToEncode(text, arguments.string("input_format", "text"));
    if (!bytes) return TAGTypes::defaultValue();
    if (outputFormat == "base16") return TAGTypes::objectToValue(TAGBase16::encode(*bytes));
    if (outputFormat == "base64") return TAGTypes::objectToValue(TAGBase64Encoder::encode(*bytes, noPadding));
    if (outputFormat == "base64url") return TAGTypes::objectToValue(TAGBase64Encoder::encodeWebSafe(*bytes, noPadding));
    return macroFails(format("Encode: unknown output format: %@", outputFormat));
}

TAGValue TAGHashMacro(const TAGArguments& arguments) {
    // Asks whether there is a value, not whether it is empty: the empty text has a hash, with MD5
    // D41D8CD98F00B204E9800998ECF8427E.
    if (!arguments.hasValue("arg0")) return TAGTypes::defaultValue();
    const std::string text = arguments.string("arg0");
    const std::string algorithm = arguments.string("algorithm", "MD5");
    const std::string inputFormat = arguments.string("input_format", "text");
    // Checked here because the line below treats everything other than "text" as base16.
    if (inputFormat != "text" && inputFormat != "base16") return macroFails("Hash: unknown input format: " + inputFormat);

    const auto bytes = inputFormat == "text" ? Data(text) : bytesOfBase16Argument(text, "Hash");
    if (!bytes) return TAGTypes::defaultValue();
    for (const auto& [name, hashData] : hashAlgorithms) {
        if (name == algorithm) return TAGTypes::objectToValue(TAGBase16::encode(Data(hashData(bytes->view()))));
    }
    return macroFails("Hash: Unknown algorithm " + algorithm);
}

using JoinerEscape = std::function<std::string(const std::string&)>;

static JoinerEscape escapeWithBackslash(const std::string& separators) {
    std::set<char32_t> special{'\\'};
    // Works in code points, not bytes: "é" takes two bytes in UTF-8, and a backslash between them
    // would break it. nextCodePoint moves `at` past the character it returns.
    for (size_t at = 0; at < separators.size();) special.insert(nextCodePoint(separators, at));
    return [special = std::move(special)](const std::string& text) {
        std::string escaped;
        for (size_t at = 0; at < text.size();) {
            const size_t from = at;
            if (special.contains(nextCodePoint(text, at))) escaped += '\\';
            escaped.append(text, from, at - from);
        }
        return escaped;
    };
}

/// Null for a kind that nobody knows.
static JoinerEscape joinerEscape(const TAGArguments& arguments, const std::string& separators) {
    // Leaving the option out means no escaping, which isn't a failure; an unknown kind is.
    if (!arguments["escape"]) return [](const std::string& text) { return text; };
    const std::string kind = arguments.string("escape");
    if (kind == "url") return TAGValueEscapeUtil::urlEncode;
    return kind == "backslash" ? escapeWithBackslash(separators) : nullptr;
}

TAGValue TAGJoinerMacro(const TAGArguments& arguments) {
    const std::string itemSeparator = arguments.string("item_separator");
    const std::string keyValueSeparator = arguments.string("key_value_separator", "=");
    // Both separators are escaped in every item, also in a list, which uses only the first: "b=é"
    // with item separator ",é" becomes "b\=\é".
    const JoinerEscape escape = joinerEscape(arguments, itemSeparator + keyValueSeparator);
    if (!escape) return macroFails("Joiner: unsupported escape type");
    auto textOf = [&](const TAGValue& value) { return escape(TAGTypes::valueToString(value).value); };

    const TAGValue whole = arguments["arg0"];
    // A map keeps keys and values in two arrays; the shorter one decides, so that neither is read
    // past its end.
    const size_t entries = std::min(whole->mapKeyArray().size(), whole->mapValueArray().size());
    // An upper estimate made before anything is built: each item is charged for both separators.
    // 3000 items with separators of 3000 and 1 characters come to 9003000.
    const uint64_t separators = (whole->listItemArray().size() + entries) * (itemSeparator.size() + keyValueSeparator.size());
    if (separators > TAGWorkBudget::whole) return macroFails("Joiner: the result would be too long");

    std::vector<std::string> items;
    if (whole->type() == TAGPValue_Type::List) {
        for (auto&& item : whole->listItemArray()) items.push_back(textOf(item));
    } else if (whole->type() == TAGPValue_Type::Map) {
        for (size_t i = 0; i < entries; ++i)
            items.push_back(textOf(whole->mapKeyArray()[i]) + keyValueSeparator + textOf(whole->mapValueArray()[i]));
    } else {
        // A value that is neither list nor map is a single item: escaped, but without a separator.
        items.push_back(textOf(whole));
    }
    return TAGTypes::objectToValue(join(items, itemSeparator));
}

TAGValue TAGRegexGroup(const TAGArguments& arguments) {
    if (!arguments.hasValue("arg0") || !arguments.hasValue("arg1")) return TAGTypes::defaultValue();
    const bool ignoreCase = arguments.boolean("ignore_case");
    // Without the option it is group 1, the first pair of parentheses; group 0 is the whole match.
    const auto group = arguments["group"] ? TAGTypes::valueToInt64(arguments["group"]) : TAGConverted<int64_t>{1};
    // A group that isn't a number is logged, while one that is merely out of range, such as -1 or
    // 1e300, gives the default value silently.
    if (group.isDefault) return macroFails(format("Invalid group number: %@", arguments.string("group")));
    if (group.value < 0) return TAGTypes::defaultValue();

    const std::string text = arguments.string("arg0");
    const std::string pattern = arguments.string("arg1");
    const auto searched = TAGFirstMatch(pattern, ignoreCase, text, arguments.budget);
    if (!searched) return macroFails(format("Invalid regex pattern: %@", pattern));
    const auto& match = *searched;
    // For "a(b)" there are two ranges, so in "xab" group 0 is "ab", group 1 is "b", and group 2
    // ends here. The signed size keeps the comparison with the signed group number sound.
    if (!match || group.value >= std::ssize(match->ranges)) return TAGTypes::defaultValue();
    const NSRange range = match->ranges[group.value];
    // A group can exist in the pattern and still have no place in the match: "(a)|b" matches "b"
    // without group 1. This has to be ruled out before the range is used to cut the text.
    if (!range.found()) return macroFails(format("Group %ld took no part in the match of %@", group.value, pattern));
    return TAGTypes::objectToValue(range.in(text));
}

}  // namespace dulm

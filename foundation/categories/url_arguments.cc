#include "foundation/categories/url_arguments.h"

#include "foundation/categories/functional.h"
#include "net/url/percent_escape.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

static bool staysAsItIs(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '.' || c == '~';
}

std::string bvk_stringByEscapingForURLArgument(std::string_view text) {
    std::string escaped;
    for (const char c : text)
        if (staysAsItIs(c))
            escaped += c;
        else
            net::AppendPercentTriplet(uint8_t(c), escaped);
    return escaped;
}

std::optional<std::string> bvk_stringByUnescapingFromURLArgument(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        if (net::DecodePercentTripletAt(text, i, byte)) {
            plain += char(byte);
            i += 2;
        } else {
            plain += text[i] == '+' ? ' ' : text[i];
        }
    }
    return textFromUtf8(plain);
}

std::optional<std::string> urlDecode(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = uint8_t(text[i]);
        if (text[i] == '%') {
            if (!net::DecodePercentTripletAt(text, i, byte)) return std::nullopt;
            i += 2;
        }
        plain += char(byte);
    }
    return textFromUtf8(plain);
}

Dictionary bvk_dictionaryWithHttpArgumentsString(std::string_view text) {
    Dictionary arguments;
    for (auto& piece : split(text, "&")) {
        if (piece.empty()) continue;
        const size_t equals = std::min(piece.find('='), piece.size());
        auto unescaped = [&](size_t from, size_t to) {
            return bvk_stringByUnescapingFromURLArgument(std::string_view(piece).substr(from, to - from)).value_or("");
        };
        arguments.emplace(unescaped(0, equals), equals == piece.size() ? "" : unescaped(equals + 1, piece.size()));
    }
    return arguments;
}

std::string bvk_httpArgumentsString(const Dictionary& arguments) {
    std::vector<std::string> pieces;
    for (auto& [name, value] : arguments)
        pieces.push_back(bvk_stringByEscapingForURLArgument(name) + "=" + bvk_stringByEscapingForURLArgument(describe(value)));
    return join(pieces, "&");
}

}  // namespace dulm

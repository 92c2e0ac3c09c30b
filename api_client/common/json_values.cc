/*
 * Converts between JSON values and the texts that carry large numbers or bytes in them, and takes
 * dictionaries apart by key. No function here keeps state. One that meets a value of another type
 * hands it back, or gives none, false or an empty list.
 */
#include "api_client/common/json_values.h"

#include <charconv>

#include "platform/base/encoding.h"
#include "platform/url/request.h"

namespace dulm {

Value NumberFromJSONString(const Value& value) {
    auto* text = value.getIf<std::string>();
    if (!text) return value;
    const char* const end = text->data() + text->size();
    if (text->find('.') != std::string::npos) {
        double real = 0;
        const auto [rest, error] = std::from_chars(text->data(), end, real);
        return error == std::errc() && rest == end && std::isfinite(real) ? Value(real) : value;
    }
    if (text->starts_with('-')) return integerFromText(*text);
    uint64_t whole = 0;
    // Reading stops at the first character that is no digit: "12px" gives 12, and "none" leaves
    // `whole` at 0. A number beyond 64 bits becomes the largest one.
    return std::from_chars(text->data(), end, whole).ec == std::errc::result_out_of_range ? UINT64_MAX : whole;
}

std::string WebSafeBase64StringFromData(const Data& data) { return base64FromBytes(data.view(), Base64::webSafe); }

std::optional<Data> DataFromWebSafeBase64String(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    std::string digits(text);
    for (char& digit : digits) {
        if (digit & 0x80) return std::nullopt;
        // "=" turns into "A" as well, so "_w==" is decoded as "_wAA"; the extra zero bytes are cut
        // off below.
        if (!std::isalnum(digit) && digit != '-' && digit != '_') digit = 'A';
    }
    // "_w==" has 2 characters before its padding, and 2 * 3 / 4 keeps 1 byte of the 3. For "===="
    // the search gives npos, which plus 1 is 0.
    const size_t withoutPadding = text.find_last_not_of('=') + 1;
    return Data(bytesFromBase64(digits, Base64::webSafe)->substr(0, withoutPadding * 3 / 4));
}

bool hasMembers(const Value& json) {
    if (auto* array = json.getIf<Array>()) return !array->empty();
    return json.getIf<Dictionary>() && !json.getIf<Dictionary>()->empty();
}

bool isBareValue(const Value& json) { return json.getIf<std::string>() || json.getIf<Number>(); }

std::optional<Value> takeMember(Value& json, std::string_view key) {
    auto* members = json.getIf<Dictionary>();
    if (!members || !members->contains(key)) return std::nullopt;
    // The key stays in the dictionary, with a moved-from value.
    return std::move(members->find(key)->second);
}

std::vector<std::string> keysOf(const Value& json) {
    std::vector<std::string> keys;
    if (auto* members = json.getIf<Dictionary>())
        for (auto& member : *members) keys.push_back(member.first);
    return keys;
}

std::vector<std::string> keysIgnoringCase(const Value& json) {
    auto keys = keysOf(json);
    std::stable_sort(keys.begin(), keys.end(), IgnoringCase());
    return keys;
}

}  // namespace dulm

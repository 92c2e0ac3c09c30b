/*
 * Turns JSON text into a Value and back. In reading, the parser's events drive a stack of open
 * containers: each finished value goes into the one on top, and the last one closed is the result.
 * A text that fails is mended where a character was cut in half, then read once more. In writing,
 * a recursive walk builds the library's own tree, which is then printed. Both directions share a
 * depth limit and an error code.
 */
#include "platform/storage/json.h"

#include <charconv>

#include <nlohmann/json.hpp>

#include "platform/base/text.h"
#include "platform/storage/cocoa_error.h"

namespace dulm {

using Json = nlohmann::ordered_json;

static constexpr size_t deepest = 512;
static constexpr int64_t corrupt = 3840;  // the system's code for a text that can't be read

namespace {
/// Builds the Value while the parser reads, so that the depth is limited before anything piles up.
class Reader : public nlohmann::json_sax<Json> {
public:
    Value result;
    std::string error;

    bool null() override { return add(Value()); }
    bool boolean(bool v) override { return add(v); }
    bool number_integer(number_integer_t v) override { return add(int64_t(v)); }
    // Whole numbers without a minus sign come here. One that fits is made signed, so 5 and -5 are
    // of one kind; 9223372036854775808, one above INT64_MAX, stays unsigned.
    bool number_unsigned(number_unsigned_t v) override { return v <= uint64_t(INT64_MAX) ? add(int64_t(v)) : add(uint64_t(v)); }
    bool number_float(number_float_t v, const string_t&) override { return add(double(v)); }
    bool string(string_t& v) override { return add(std::move(v)); }
    bool binary(binary_t&) override { return false; }
    bool start_object(size_t) override { return open(Dictionary()); }
    bool start_array(size_t) override { return open(Array()); }
    // The key waits in its object's level until the value is complete: in {"a":[1]} the array is
    // opened, filled and closed before "a" is used.
    bool key(string_t& v) override {
        levels_.back().key = std::move(v);
        return true;
    }
    bool end_object() override { return close(); }
    bool end_array() override { return close(); }
    bool parse_error(size_t, const std::string&, const nlohmann::detail::exception& exception) override {
        const std::string_view what = exception.what();
        error = what.substr(std::min(what.find("] ") + 2, what.size()));  // without the library's own number
        return false;
    }

private:
    struct Level {
        Value container;
        std::string key;
    };
    bool add(Value value) {
        if (levels_.empty()) {
            result = std::move(value);
        } else if (auto* array = levels_.back().container.getIf<Array>()) {
            array->push_back(std::move(value));
        } else {
            levels_.back().container.getIf<Dictionary>()->insert_or_assign(std::move(levels_.back().key), std::move(value));
        }
        return true;
    }
    bool open(Value container) {
        // The 513th open container is refused. False stops the parser without a call of
        // parse_error(), so the message set here stays.
        levels_.push_back({std::move(container), {}});
        if (levels_.size() <= deepest) return true;
        error = "nested too deeply";
        return false;
    }
    // The level is popped before add(), so the container lands in the one around it. For [[1]] the
    // inner array goes into the outer, then the outer into `result`.
    bool close() {
        Value done = std::move(levels_.back().container);
        levels_.pop_back();
        return add(std::move(done));
    }
    std::vector<Level> levels_;
};
}  // namespace

/// Who cuts a text after so many units may leave half an emoji ("\ud83d"), which the parser refuses. Such halves become U+FFFD.
static std::string withoutHalfCharacters(std::string text) {
    const auto unitAt = [&](size_t at) {
        unsigned unit = 0;
        const char* end = text.data() + std::min(at + 6, text.size());
        const bool isUnit =
            text.compare(at, 2, "\\u") == 0 && std::from_chars(text.data() + at + 2, end, unit, 16).ptr == text.data() + at + 6;
        return isUnit ? unit : 0;
    };
    for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at + 2)) {
        // The upper six bits tell the halves apart: 0xD83D >> 10 is 0x36, a first half, and 0xDE00
        // >> 10 is 0x37, a second. A pair is stepped over whole; a half alone is replaced at equal
        // length.
        const unsigned kind = unitAt(at) >> 10;
        if (kind == 0xD800 >> 10 && unitAt(at + 6) >> 10 == 0xDC00 >> 10)
            at += 6;
        else if (kind == 0xD800 >> 10 || kind == 0xDC00 >> 10)
            text.replace(at + 2, 4, "fffd");
    }
    return text;
}

// Calls itself once at most: the mended text has no lone halves left, so a second failure changes
// nothing and is reported.
Result<Value> valueFromJson(std::string_view text) {
    Reader reader;
    if (!Json::sax_parse(text, &reader)) {
        const std::string whole = withoutHalfCharacters(std::string(text));
        return whole != text ? valueFromJson(whole) : cocoaError(corrupt, "The text isn’t JSON: " + reader.error);
    }
    if (!reader.result.getIf<Array>() && !reader.result.getIf<Dictionary>())
        return cocoaError(corrupt, "The text isn’t JSON: it begins with neither an array nor an object");
    return std::move(reader.result);
}

static Json toJson(const Value& value, size_t depth) {
    if (depth > deepest) throw std::invalid_argument("nested too deeply");
    if (value.isNull()) return nullptr;
    if (auto* text = value.getIf<std::string>()) return *text;
    if (auto* number = value.getIf<Number>()) {
        if (number->kind() == Number::Boolean) return number->boolean();
        if (number->kind() == Number::Signed) return number->int64();
        if (number->kind() == Number::Unsigned) return number->uint64();
        // The library would print null for these and report nothing.
        if (!std::isfinite(number->real())) throw std::invalid_argument("a number that isn’t finite");
        // The shortest digits: 0.1, also when the number was made from a single-precision one.
        return number->kind() == Number::Float ? realFromText(number->description()) : number->real();
    }
    if (auto* array = value.getIf<Array>()) {
        Json all = Json::array();
        for (auto& one : *array) all.push_back(toJson(one, depth + 1));
        return all;
    }
    if (auto* dictionary = value.getIf<Dictionary>()) {
        Json all = Json::object();
        for (auto& [key, one] : *dictionary) all.push_back({key, toJson(one, depth + 1)});
        return all;
    }
    throw std::invalid_argument("a value of a type that JSON doesn’t know");
}

Result<std::string> jsonFromValue(const Value& value, JsonStyle style) {
    if (!value.getIf<Array>() && !value.getIf<Dictionary>())
        return cocoaError(corrupt, "Not written as JSON: neither an array nor an object");
    try {
        // toJson() throws std::invalid_argument, dump() the library's own exception; the two
        // handlers below keep them apart.
        return toJson(value, 1).dump(style == JsonStyle::Pretty ? 2 : -1);
    } catch (const nlohmann::detail::exception&) {
        return cocoaError(corrupt, "Not written as JSON: a text that isn’t UTF-8");
    } catch (const std::invalid_argument& exception) {
        return cocoaError(corrupt, std::string("Not written as JSON: ") + exception.what());
    }
}

}  // namespace dulm

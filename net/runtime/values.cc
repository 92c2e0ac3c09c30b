/*
 * Keeps trees of values in nested ordered maps and turns them into JSON text. The path methods
 * split a path at its dots and go down one dictionary a dot: lookup and plain removal share Follow
 * for that, setting makes what is missing, and pruning recurses so that it can tidy up on its way
 * back. The writer walks the same tree, appending to one string that the whole recursion shares. A
 * false from deep inside rises to the top without stopping the output.
 */
#include "net/runtime/values.h"

#include "net/runtime/numbers.h"
#include "net/runtime/unicode.h"
#include "platform/base/format.h"

namespace net {

// ---- Dictionaries ----

DictValue::Map::const_iterator DictValue::begin() const { return values_.begin(); }
DictValue::Map::const_iterator DictValue::end() const { return values_.end(); }
bool operator==(const DictValue& a, const DictValue& b) { return a.values_ == b.values_; }

void DictValue::Set(std::string_view key, Value value) { values_.insert_or_assign(std::string(key), std::move(value)); }

Value* DictValue::Find(std::string_view key) {
    const auto found = values_.find(key);
    return found == values_.end() ? nullptr : &found->second;
}

// The cast only lets both forms share one lookup, which changes nothing; the result is const
// again.
const Value* DictValue::Find(std::string_view key) const { return const_cast<DictValue*>(this)->Find(key); }

bool DictValue::Remove(std::string_view key, Value* removed) {
    const auto found = values_.find(key);
    if (found == values_.end()) return false;
    // Moved out before the erase, which destroys the entry. When the key isn't there, the caller's
    // value stays as it was.
    if (removed) *removed = std::move(found->second);
    values_.erase(found);
    return true;
}

void DictValue::SetAtPath(std::string_view path, Value value) {
    DictValue* inner = this;
    for (size_t dot; (dot = path.find('.')) != std::string_view::npos; path.remove_prefix(dot + 1)) {
        // An entry that exists is left alone; a missing one starts as a null value, which the next
        // line turns into a dictionary like anything else of another kind.
        Value& next = inner->values_.try_emplace(std::string(path.substr(0, dot))).first->second;
        if (!next.GetIfDictionary()) next = DictValue();
        inner = next.GetIfDictionary();
    }
    // What remains of the path has no dot. For "a.b.c" the loop has passed "a" and "b", and "c" is
    // set in the inner one.
    inner->Set(path, std::move(value));
}

/// The dictionary that holds the last name of the path, which is all that remains of it; null when the way isn't there.
static DictValue* Follow(DictValue* inner, std::string_view& path) {
    // The test of the pointer comes first, so a missing name or a value of another kind ends the
    // walk. With "a.b.c" the caller gets the dictionary under "b" and a path of "c".
    for (size_t dot; inner && (dot = path.find('.')) != std::string_view::npos; path.remove_prefix(dot + 1)) {
        Value* next = inner->Find(path.substr(0, dot));
        inner = next ? next->GetIfDictionary() : nullptr;
    }
    return inner;
}

const Value* DictValue::FindAtPath(std::string_view path) const {
    const DictValue* inner = Follow(const_cast<DictValue*>(this), path);
    return inner ? inner->Find(path) : nullptr;
}

bool DictValue::RemoveAtPath(std::string_view path, Value* removed) {
    DictValue* inner = Follow(this, path);
    return inner && inner->Remove(path, removed);
}

// Each level handles one name and leaves the rest to the dictionary below. Taking "a.b.c" out of
// {"a":{"b":{"c":1}}} empties "b", then "a", and leaves {}.
bool DictValue::RemoveAtPathAndPrune(std::string_view path, Value* removed) {
    const size_t dot = path.find('.');
    if (dot == std::string_view::npos) return Remove(path, removed);
    Value* next = Find(path.substr(0, dot));
    DictValue* inner = next ? next->GetIfDictionary() : nullptr;
    if (!inner || !inner->RemoveAtPathAndPrune(path.substr(dot + 1), removed)) return false;
    // Reached only after a removal, so a path that isn't there prunes nothing. The inner
    // dictionary is destroyed here and must not be used afterwards.
    if (inner->empty()) Remove(path.substr(0, dot));
    return true;
}

bool Value::GetAsDouble(double& value) const {
    int32_t integer;
    // Integers are tried first, as every int32_t fits a double exactly. For other kinds Get
    // answers false and leaves the argument untouched.
    if (!GetAsInteger(integer)) return Get(value);
    value = integer;
    return true;
}

// ---- JSON ----

static bool EscapeJSONSpecialCharacter(char32_t c, std::string& output) {
    switch (c) {
        case '\b':
            output += "\\b";
            return true;
        case '\t':
            output += "\\t";
            return true;
        case '\n':
            output += "\\n";
            return true;
        case '\f':
            output += "\\f";
            return true;
        case '\r':
            output += "\\r";
            return true;
        case '"':
            output += "\\\"";
            return true;
        case '<':
            output += "\\u003C";
            return true;
        case '\\':
            output += "\\\\";
            return true;
        default:
            return false;
    }
}

template <class Text>
static bool AppendEscaped(Text text, bool put_in_quotes, std::string& output) {
    bool valid = true;
    if (put_in_quotes) output += '"';
    // There is no step in the loop header because ReadCodePoint moves the index itself, by one or
    // more units. Invalid input comes back as U+FFFD and is written like any other character,
    // while the flag remembers it.
    for (size_t i = 0; i < text.size();) {
        char32_t c;
        valid &= ReadCodePoint(text, i, c);
        if (EscapeJSONSpecialCharacter(c, output)) continue;
        if (c < ' ')
            output += dulm::format("\\u%04X", uint32_t(c));
        else
            AppendCodePoint(c, output);
    }
    if (put_in_quotes) output += '"';
    return valid;
}

bool AppendEscapedJSONString(std::string_view text, bool put_in_quotes, std::string& output) {
    return AppendEscaped(text, put_in_quotes, output);
}

bool AppendEscapedJSONString(std::u16string_view text, bool put_in_quotes, std::string& output) {
    return AppendEscaped(text, put_in_quotes, output);
}

/// With a mark that tells it from an integer, and a digit before the point.
static void AppendJSONDouble(double value, std::string& output) {
    // The sign goes first, so that a zero can still be put between it and a leading point. Testing
    // the sign bit rather than comparing with zero keeps the minus of -0.0.
    if (std::signbit(value)) output += '-';
    const std::string digits = FormatDouble(std::fabs(value));
    if (digits[0] == '.') output += '0';
    output += digits;
    // Digits such as "3" become "3.0"; "1e+21" has its mark already.
    if (digits.find_first_of(".eE") == std::string::npos) output += ".0";
}

static bool AppendJSON(const Value& value, std::string& output) {
    bool complete = true;
    switch (value.type()) {
        case Value::kNull:
            output += "null";
            break;
        case Value::kBoolean:
            output += value == Value(true) ? "true" : "false";
            break;
        case Value::kInteger: {
            int32_t number = 0;
            value.GetAsInteger(number);
            output += std::to_string(number);
            break;
        }
        case Value::kDouble: {
            double number = 0;
            value.GetAsDouble(number);
            AppendJSONDouble(number, output);
            break;
        }
        case Value::kString:
            return AppendEscapedJSONString(*value.GetIfString(), true, output);
        case Value::kBinary:
            // Nothing is written, but the separators around it are, so a list of binary data and 1
            // becomes [,1].
            return false;
        case Value::kDictionary: {
            const char* separator = "{";
            for (auto& [key, member] : *value.GetIfDictionary()) {
                // The first round writes the opening brace and later ones a comma. An empty
                // dictionary never gets here, which is why both braces are written after the loop.
                output += std::exchange(separator, ",");
                complete &= AppendEscapedJSONString(key, true, output);
                output += ':';
                // The call stands on the right of &=, so later members are written even after one
                // has failed.
                complete &= AppendJSON(member, output);
            }
            output += value.GetIfDictionary()->empty() ? "{}" : "}";
            break;
        }
        case Value::kList: {
            const char* separator = "[";
            for (auto& element : *value.GetIfList()) {
                output += std::exchange(separator, ",");
                complete &= AppendJSON(element, output);
            }
            output += value.GetIfList()->empty() ? "[]" : "]";
            break;
        }
    }
    return complete;
}

bool WriteValueAsJSON(const Value& value, std::string& output) {
    // Unlike the appending functions, this one replaces what the string held.
    output.clear();
    output.reserve(1024);
    return AppendJSON(value, output);
}

}  // namespace net

#pragma once
#include <optional>

#include "platform/base/value.h"

namespace dulm {

// What the APIs carry in JSON strings: numbers too large for JSON, and bytes.

/// "-12" is signed, "12" unsigned, "1.25" real. What is no text stays as it is, and so does a text with a "." that is no number.
Value NumberFromJSONString(const Value& value);

std::string WebSafeBase64StringFromData(const Data& data);
/// None unless the text is ASCII in groups of four. Characters outside the alphabet count as 0.
std::optional<Data> DataFromWebSafeBase64String(std::string_view text);

bool hasMembers(const Value& json);   // a dictionary or an array that isn't empty
bool isBareValue(const Value& json);  // a text or a number
/// Moves it out of the dictionary; none when it isn't there.
std::optional<Value> takeMember(Value& json, std::string_view key);

// Of a dictionary; anything else has no keys.
std::vector<std::string> keysOf(const Value& json);
std::vector<std::string> keysIgnoringCase(const Value& json);

/// The entries of both; where they have the same key, those of `over`.
template <class Map>
Map mergedOver(Map under, const Map& over) {
    for (auto& [key, value] : over) under.insert_or_assign(key, value);
    return under;
}

}  // namespace dulm

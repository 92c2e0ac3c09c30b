#pragma once
#include <string>

#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/base/value.h"

namespace dulm {

/// The dictionary or array that a JSON text holds; anything else at the top is an error, and so is a text nested deeper
/// than 512 levels. Whole numbers of up to 64 bits, with sign or without, stay exact; null reads as a null Value. Of two
/// members with one key the last counts.
Result<Value> valueFromJson(std::string_view text);
inline Result<Value> valueFromJsonData(const Data& data) { return valueFromJson(data.view()); }

enum class JsonStyle { Compact, Pretty };
/// JSON knows neither bytes nor dates nor objects: they are an error, as is a number that isn't finite.
Result<std::string> jsonFromValue(const Value& value, JsonStyle style = JsonStyle::Compact);

}  // namespace dulm

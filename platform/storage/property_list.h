#pragma once
#include <optional>

#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/base/value.h"

namespace dulm {

enum class PropertyListFormat { Xml, Binary };

/// What a property list holds, XML or binary. Booleans, whole numbers, reals, texts, bytes and dates keep their types, so
/// that what is written reads back equal. (XML cuts dates to whole seconds.)
Result<Value> valueFromPropertyList(const Data& data);
Result<Dictionary> dictionaryFromPropertyList(const Data& data);        // an error for any other content
std::optional<Dictionary> dictionaryFromFile(const std::string& path);  // none when it can't be read

/// Null values, errors, objects and texts with a zero byte have no place in a property list: they are an error.
Result<Data> propertyListFromValue(const Value& value, PropertyListFormat format = PropertyListFormat::Binary);

}  // namespace dulm

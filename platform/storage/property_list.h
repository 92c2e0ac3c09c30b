#pragma once
#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/base/value.h"

namespace dulm {

enum class PropertyListFormat { Xml, Binary };

/// What a property list holds, XML or binary. Booleans, whole numbers, reals, texts, bytes and dates keep their types, so
/// that what is written reads back equal. (XML cuts dates to whole seconds.)
Result<Value> valueFromPropertyList(const Data& data);

/// Null values, errors, objects and texts with a zero byte have no place in a property list: they are an error.
Result<Data> propertyListFromValue(const Value& value, PropertyListFormat format = PropertyListFormat::Binary);

}  // namespace dulm

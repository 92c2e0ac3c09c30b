#pragma once
#include "messages/tag_manager/type_system.proto.h"
#include "tag_manager/base/boolean.h"

namespace dulm {

/// What containers compute with. Nobody changes one once it is made, so any thread may read it. Null stands for none.
using TAGValue = std::shared_ptr<TAGPValue>;

/// The outcome of a conversion. One that failed gives the type's default (empty, zero, false), which is not the same as an empty text
/// or a zero that came from data.
template <class T>
struct TAGConverted {
    T value;
    bool isDefault = false;
};

/// Crossings between the values of containers and the objects of the application: texts, numbers, TAGBoolean, arrays and
/// dictionaries. What can't be converted is logged; nothing raises. For any thread.
namespace TAGTypes {

/// Stands for "no value". It looks like an empty text and is told from one by its address.
const TAGValue& defaultValue();

Value valueToObject(const TAGValue& value);  // null when it, or anything in it, can't be converted
TAGConverted<std::string> valueToString(const TAGValue& value);
TAGConverted<Number> valueToNumber(const TAGValue& value);
TAGConverted<int64_t> valueToInt64(const TAGValue& value);  // cut towards zero, and clamped
TAGConverted<double> valueToDouble(const TAGValue& value);
TAGConverted<bool> valueToBoolean(const TAGValue& value);

TAGValue objectToValue(const Value& object);  // the default value when it, or anything in it, can't be converted
TAGConverted<std::string> objectToString(const Value& object);
TAGConverted<Number> objectToNumber(const Value& object);
TAGConverted<bool> objectToBoolean(const Value& object);

/// A whole number, or else a floating one; none unless the text ends with it.
std::optional<Number> numberWithString(const std::string& text);

TAGValue valueOfType(TAGPValue_Type type);  // a new one, still to be filled
TAGValue functionIdToValue(std::string functionId);
TAGValue macroReferenceToValue(std::string macroName, const std::vector<TAGPValue_Escaping>& escapings = {});
TAGValue templateToValue(const std::vector<TAGValue>& tokens);

}  // namespace TAGTypes

/// A hash over the content, for collections of values.
struct TAGPValueHash {
    uint64_t operator()(const TAGValue& value) const;
};

}  // namespace dulm

/*
 * Turns a JSON dictionary into a resource whose macros are constants. The data is parsed, its
 * booleans and unsupported types are dealt with recursively, and each top-level entry then becomes
 * one "_c" macro. Unsupported values raise before the first macro is made.
 */
#include "tag_manager/runtime/serialization.h"

#include "platform/base/format.h"
#include "platform/storage/json.h"

namespace dulm::TAGSerialization {

// The last answer is a fallback, so dictionaries, numbers and strings must be dealt with before
// this is called.
static const char* kindOfUnsupported(const Value& object) {
    if (object.getIf<Array>()) return "NSArray";
    if (object.getIf<Date>()) return "NSDate";
    return object.getIf<Data>() ? "NSData" : "NSNull";
}

/// The readers give booleans as numbers, which would become the integers 0 and 1.
static Value deserializedObjectToNSObject(const Value& object) {
    if (const auto* entries = object.getIf<Dictionary>()) {
        Dictionary converted;
        for (const auto& [key, member] : *entries) converted[key] = deserializedObjectToNSObject(member);
        return converted;
    }
    const auto* number = object.getIf<Number>();
    if (number && number->kind() == Number::Boolean) return TAGBoolean::booleanWithBool(number->boolean());
    if (number || object.getIf<std::string>()) return object;
    throw NSException("NotSupportedException", format("Type %@ is not supported", kindOfUnsupported(object)));
}

std::shared_ptr<TAGExpandedResource> expandedResourceFromDeserializedObject(const Value& object) {
    // Null skips the conversion, which would raise for it, and ends as a resource without macros.
    const TAGValue map = TAGTypes::objectToValue(object.isNull() ? object : deserializedObjectToNSObject(object));
    auto resource = make<TAGExpandedResource>();
    // Keys and values are parallel arrays. {"on": true} gives one macro named "on" with the value
    // true.
    for (size_t i = 0; i < map->mapKeyArray().size(); ++i) {
        auto macro = make<TAGExpandedFunctionCall>();
        macro->properties = {{TAGExpandedFunctionCall::instanceNameKey, map->mapKeyArray()[i]},
                             {TAGExpandedFunctionCall::functionKey, TAGTypes::functionIdToValue("_c")},
                             {"value", map->mapValueArray()[i]}};
        resource->addMacro(std::move(macro));
    }
    return resource;
}

std::shared_ptr<TAGExpandedResource> expandResourceFromData(const Data& json) {
    // Unreadable JSON becomes a null value here, and so an empty resource instead of an exception.
    return expandedResourceFromDeserializedObject(valueFromJsonData(json).valueOr({}));
}

}  // namespace dulm::TAGSerialization

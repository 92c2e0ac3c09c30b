/*
 * Converts between the values that containers compute with and plain objects. Values become texts,
 * numbers and booleans by way of valueToObject and then the objectTo functions, so both sides
 * share one set of parsing rules. In valueToObject and objectToValue a failure travels upwards:
 * one bad member makes the whole list or map fail, as null in the one and as defaultValue() in the
 * other. Builders carry the containsReferences mark from members to the whole, and TAGPValueHash
 * folds that mark into the hash.
 */
#include "tag_manager/base/types.h"

#include "platform/base/text.h"
#include "platform/text/scanner.h"
#include "tag_manager/base/log.h"

namespace dulm {

namespace TAGTypes {

const TAGValue& defaultValue() {
    // Made once, on first use. The text branch of objectToValue returns before it would ask for
    // defaultValue(), so building it doesn't come back here.
    static const TAGValue value = objectToValue("");
    return value;
}

// From values to objects

static Value listToObject(const TAGPValue& list) {
    Array items;
    for (auto&& item : list.listItemArray()) {
        items.push_back(valueToObject(item));
        if (items.back().isNull()) return {};
    }
    return items;
}

static Value mapToObject(const TAGPValue& map) {
    const auto keys = map.mapKeyArray();
    const auto values = map.mapValueArray();
    if (keys.size() != values.size()) {
        TAGLog::error(format("Converting an invalid value to object: %@", map.description()));
        return {};
    }
    Dictionary entries;
    for (size_t i = 0; i < keys.size(); ++i) {
        const Value key = valueToObject(keys[i]);
        Value object = valueToObject(values[i]);
        if (key.isNull() || object.isNull()) return {};
        // Keys become texts, so the integer 1 and the text "1" are the same key, and the later
        // entry replaces the earlier.
        entries[objectToString(key).value] = std::move(object);
    }
    return entries;
}

static Value templateToObject(const TAGPValue& value) {
    std::string text;
    for (auto&& token : value.templateTokenArray()) {
        const auto piece = valueToString(token);
        // An empty text is a valid piece and adds nothing; only a failed conversion or
        // defaultValue() itself ends the template.
        if (piece.isDefault) return {};
        text += piece.value;
    }
    return text;
}

Value valueToObject(const TAGValue& value) {
    if (!value) return {};
    switch (value->type()) {
        case TAGPValue_Type::String:
            return value->string();
        case TAGPValue_Type::Integer:
            return value->integer();
        case TAGPValue_Type::Boolean:
            // Wrapped, because a plain true would become the number 1, and objectToString would
            // then give "1" and not "true".
            return TAGBoolean::booleanWithBool(value->boolean());
        case TAGPValue_Type::List:
            return listToObject(*value);
        case TAGPValue_Type::Map:
            return mapToObject(*value);
        case TAGPValue_Type::Template:
            return templateToObject(*value);
        case TAGPValue_Type::MacroReference:
            TAGLog::error("Trying to convert a macro reference to object");
            return {};
        case TAGPValue_Type::FunctionId:
            TAGLog::error("Trying to convert a function ID to object");
            return {};
        default:
            TAGLog::error(format("Failed to convert a value of type: %ld", value->type()));
            return {};
    }
}

TAGConverted<std::string> valueToString(const TAGValue& value) {
    // Compared by address and before the conversion: defaultValue() is a String value, so
    // valueToObject would give an ordinary empty text and the mark of a failure would be lost.
    if (value == defaultValue()) return {"", true};
    return objectToString(valueToObject(value));
}

TAGConverted<Number> valueToNumber(const TAGValue& value) { return objectToNumber(valueToObject(value)); }

TAGConverted<int64_t> valueToInt64(const TAGValue& value) {
    const auto number = valueToNumber(value);
    return {number.value.int64(), number.isDefault};
}

TAGConverted<double> valueToDouble(const TAGValue& value) {
    const auto number = valueToNumber(value);
    return {number.value.real(), number.isDefault};
}

TAGConverted<bool> valueToBoolean(const TAGValue& value) { return objectToBoolean(valueToObject(value)); }

// From objects to values

static TAGValue arrayToValue(const Array& items) {
    auto list = valueOfType(TAGPValue_Type::List);
    for (const auto& item : items) {
        const auto value = objectToValue(item);
        // The same pointer goes up through the callers, so one bad member at any depth makes the
        // outermost result defaultValue() too. A member that was defaultValue() to begin with has
        // the same effect, as objectToValue passes values through unchanged.
        if (value == defaultValue()) return value;
        list->listItemArray().add(value);
        if (value->containsReferences()) list->setContainsReferences(true);
    }
    return list;
}

static TAGValue dictionaryToValue(const Dictionary& entries) {
    auto map = valueOfType(TAGPValue_Type::Map);
    for (const auto& [key, object] : entries) {
        const auto value = objectToValue(object);
        if (value == defaultValue()) return value;
        map->mapKeyArray().add(objectToValue(key));
        map->mapValueArray().add(value);
        if (value->containsReferences()) map->setContainsReferences(true);
    }
    return map;
}

static std::string kindOfStrangeObject(const Value& object) {
    if (const auto* other = object.getIf<Value::Object>()) return (*other)->isa().name();
    if (object.getIf<Date>()) return "NSDate";
    if (object.getIf<Data>()) return "NSData";
    return object.isNull() ? "nil" : "NSError";
}

TAGValue objectToValue(const Value& object) {
    // An object that already is a value passes through, which is how macro references can sit
    // inside plain arrays and dictionaries.
    if (auto value = object.object<TAGPValue>()) return value;
    if (const auto* items = object.getIf<Array>()) return arrayToValue(*items);
    if (const auto* entries = object.getIf<Dictionary>()) return dictionaryToValue(*entries);

    const auto* number = object.getIf<Number>();
    // Integers keep their type, while any other number goes on to the next branch and becomes a
    // String that holds its description.
    if (number && number->isInteger()) {
        auto value = valueOfType(TAGPValue_Type::Integer);
        value->setInteger(number->int64());
        return value;
    }
    if (number || object.getIf<std::string>()) {
        auto value = valueOfType(TAGPValue_Type::String);
        value->setString(object.description());
        return value;
    }
    if (const auto boolean = object.object<TAGBoolean>()) {
        auto value = valueOfType(TAGPValue_Type::Boolean);
        value->setBoolean(boolean->boolValue());
        return value;
    }
    TAGLog::error(format("Converting to Value from unknown object type: %@", kindOfStrangeObject(object)));
    return defaultValue();
}

// From objects to texts, numbers and booleans

TAGConverted<std::string> objectToString(const Value& object) {
    if (object.isNull()) return {"", true};
    std::vector<std::string> members;
    if (const auto* items = object.getIf<Array>()) {
        // A member's isDefault is dropped here: "a", null and "b" give "[a, , b]", and the whole
        // still counts as converted.
        for (const auto& item : *items) members.push_back(objectToString(item).value);
        return {format("[%@]", join(members, ", "))};
    }
    if (const auto* entries = object.getIf<Dictionary>()) {
        for (const auto& [key, member] : *entries) members.push_back(format("%@=%@", key, objectToString(member).value));
        return {format("{%@}", join(members, ", "))};
    }
    return {object.description()};
}

TAGConverted<Number> objectToNumber(const Value& object) {
    if (const auto* number = object.getIf<Number>()) return {*number};
    const std::string text = objectToString(object).value;
    if (const auto number = numberWithString(text)) return {*number};
    TAGLog::error(format("Failed to convert %@ to a number.", text));
    return {0, true};
}

TAGConverted<bool> objectToBoolean(const Value& object) {
    const std::string text = objectToString(object).value;
    // The number 1 arrives as "1", which isn't a boolean text, so it fails like any other
    // unreadable text.
    if (const auto boolean = TAGBoolean::booleanWithString(text)) return {boolean->boolValue()};
    TAGLog::error(format("Failed to parse an invalid boolean: %@", text));
    return {false, true};
}

std::optional<Number> numberWithString(const std::string& text) {
    NSScanner scanner(text);
    const auto whole = scanner.scanLongLong();
    // Whole numbers go first to keep all 64 bits, which a double can't. For "1.5" this scan stops
    // after the 1, so the text is scanned again from the start as a double; for "12a" neither scan
    // reaches the end.
    if (whole && scanner.scanLocation() == text.size()) return *whole;
    scanner.setScanLocation(0);
    const auto real = scanner.scanDouble();
    if (real && scanner.scanLocation() == text.size()) return *real;
    return std::nullopt;
}

// Values that no object stands for

TAGValue valueOfType(TAGPValue_Type type) {
    auto value = make<TAGPValue>();
    value->setType(type);
    return value;
}

TAGValue functionIdToValue(std::string functionId) {
    auto value = valueOfType(TAGPValue_Type::FunctionId);
    value->setFunctionId(std::move(functionId));
    return value;
}

TAGValue macroReferenceToValue(std::string macroName, const std::vector<TAGPValue_Escaping>& escapings) {
    auto value = valueOfType(TAGPValue_Type::MacroReference);
    value->setMacroReference(std::move(macroName));
    // The mark starts here. Lists, maps and templates that are built around this value take it
    // over, so a reader can tell without a walk whether references are inside.
    value->setContainsReferences(true);
    for (const auto escaping : escapings) value->escapingArray().add(escaping);
    return value;
}

TAGValue templateToValue(const std::vector<TAGValue>& tokens) {
    auto value = valueOfType(TAGPValue_Type::Template);
    for (const auto& token : tokens) {
        value->templateTokenArray().add(token);
        if (token->containsReferences()) value->setContainsReferences(true);
    }
    return value;
}

}  // namespace TAGTypes

static uint64_t foldValueHashes(uint64_t hash, const PBArrayOf<TAGValue>& members) {
    // Order counts: from 1, members with hashes 2 and 3 give (1 * 31 + 2) * 31 + 3 = 1026, and in
    // the other order 1056.
    for (auto&& member : members) hash = hash * 31 + TAGPValueHash()(member);
    return hash;
}

static uint64_t hashOfValueContent(const TAGPValue& value) {
    const std::hash<std::string> hashOfText;
    switch (value.type()) {
        case TAGPValue_Type::String:
            return hashOfText(value.string()) + 31;
        case TAGPValue_Type::MacroReference:
            return hashOfText(value.macroReference()) + 31;
        case TAGPValue_Type::FunctionId:
            return hashOfText(value.functionId()) + 31;
        case TAGPValue_Type::Integer:
            return uint64_t(value.integer()) + 31;
        case TAGPValue_Type::Boolean:
            return value.boolean() ? 32 : 31;
        case TAGPValue_Type::List:
            return foldValueHashes(1, value.listItemArray());
        case TAGPValue_Type::Template:
            return foldValueHashes(1, value.templateTokenArray());
        case TAGPValue_Type::Map:
            return foldValueHashes(foldValueHashes(1, value.mapKeyArray()), value.mapValueArray());
        default:
            return 1;
    }
}

uint64_t TAGPValueHash::operator()(const TAGValue& value) const {
    // For true without references this is 32 * 31 + 0 = 992, and the integer 1 gives the same, so
    // equality has to tell them apart. Escapings take no part either. The value must not be null.
    return hashOfValueContent(*value) * 31 + (value->containsReferences() ? 1 : 0);
}

}  // namespace dulm

/*
 * Builds the flat arrays of a container, in which things refer to each other by position. addValue
 * stores a value after all its members; addCall makes a macro, tag or predicate out of properties,
 * which point to keys and values; and addRule ties the positions of such calls together. What
 * macro and joined return is a wrapped description that gets its place in the arrays when addValue
 * meets it.
 */
#include "simulator/services/container_writer.h"

namespace dulm::services {

namespace {
// Wrapped in a Value, this type and the next can stand wherever a property can, and addValue knows
// them by their type.
struct WrittenReference {
    std::string name;
    std::vector<TAGPValue_Escaping> escapings;
};
struct WrittenTemplate {
    Array tokens;
};
}  // namespace

Value ContainerWriter::macro(const std::string& name, std::vector<TAGPValue_Escaping> escapings) {
    return toValue(WrittenReference{name, std::move(escapings)});
}

Value ContainerWriter::joined(Array tokens) { return toValue(WrittenTemplate{std::move(tokens)}); }

// Things are only ever appended here, so a position stays right once it has been handed out.
int32_t ContainerWriter::store(std::shared_ptr<TAGPValue> value) {
    resource->valueArray().add(std::move(value));
    return int32_t(resource->valueArray().size()) - 1;
}

// Calls itself for the members first. In an empty resource, the array "a", 7 puts "a" at 0 and 7
// at 1, and the list itself at 2 with the items 0 and 1; the answer is 2.
int32_t ContainerWriter::addValue(const Value& value) {
    const auto stored = make<TAGPValue>();
    const auto links = make<TAGPServingValue>();
    auto member = [&](const Value& inner) {
        const int32_t position = addValue(inner);
        // Passes the mark upwards, so that a list knows of a macro reference at whatever depth
        // below it.
        if (resource->valueArray()[position]->containsReferences()) stored->setContainsReferences(true);
        return position;
    };
    auto composedAs = [&](TAGPValue_Type type) {
        stored->setType(type);
        stored->setExtension(TAGPServingValue::ext(), links);
    };

    if (const auto reference = value.object<Boxed<WrittenReference>>()) {
        composedAs(TAGPValue_Type::MacroReference);
        stored->setContainsReferences(true);
        stored->setEscapingArray(reference->value.escapings);
        // The reference goes by name, not by position, so the macro may be added later than the
        // value that uses it.
        links->setMacroNameReference(member(reference->value.name));
    } else if (const auto pattern = value.object<Boxed<WrittenTemplate>>()) {
        composedAs(TAGPValue_Type::Template);
        for (const auto& token : pattern->value.tokens) links->templateTokenArray().add(member(token));
    } else if (const auto* items = value.getIf<Array>()) {
        composedAs(TAGPValue_Type::List);
        for (const auto& item : *items) links->listItemArray().add(member(item));
    } else if (const auto* entries = value.getIf<Dictionary>()) {
        composedAs(TAGPValue_Type::Map);
        for (const auto& entry : *entries) {
            // A key and its value share one index in the two arrays, so both must be added in each
            // round.
            links->mapKeyArray().add(member(entry.first));
            links->mapValueArray().add(member(entry.second));
        }
    } else if (const auto* number = value.getIf<Number>(); number && number->kind() == Number::Boolean) {
        // Booleans are a kind of Number, so they are picked out before whole numbers.
        stored->setType(TAGPValue_Type::Boolean);
        stored->setBoolean(number->boolean());
    } else if (number && number->isInteger()) {
        stored->setType(TAGPValue_Type::Integer);
        stored->setInteger(number->int64());
    } else {
        // Everything else becomes text, a number with a fraction too.
        stored->setType(TAGPValue_Type::String);
        stored->setString(value.description());
    }
    return store(stored);
}

int32_t ContainerWriter::addCall(const PBArrayOf<std::shared_ptr<TAGPFunctionCall>>& calls, const std::string& function,
                                 const Dictionary& properties) {
    const auto call = make<TAGPFunctionCall>();
    auto addProperty = [&](const std::string& key, int32_t value) {
        const auto property = make<TAGPProperty>();
        // The size before adding is the position that the new key will get; the same goes for the
        // property below.
        property->setKey(int32_t(resource->keyArray().size()));
        property->setValue(value);
        resource->keyArray().add(key);
        call->propertyArray().add(int32_t(resource->propertyArray().size()));
        resource->propertyArray().add(property);
    };
    const auto functionId = make<TAGPValue>();
    functionId->setType(TAGPValue_Type::FunctionId);
    functionId->setFunctionId(function);
    call->setFunction(store(functionId));
    // The function is also a property, and points to the same stored value as the call does.
    addProperty("function", call->function());
    for (const auto& [key, value] : properties) addProperty(key, addValue(value));
    calls.add(call);
    return int32_t(calls.size()) - 1;
}

int32_t ContainerWriter::addMacro(const std::string& name, const std::string& function, Dictionary properties) {
    // Replaces an instance_name given by the caller; macro references look for this name.
    properties["instance_name"] = name;
    return addCall(resource->macroArray(), function, properties);
}

int32_t ContainerWriter::addTag(const std::string& function, const Dictionary& properties) {
    return addCall(resource->tagArray(), function, properties);
}

int32_t ContainerWriter::addPredicate(const std::string& function, const Dictionary& properties) {
    return addCall(resource->predicateArray(), function, properties);
}

// The positions have to come from this same writer: those of when and unless from addPredicate,
// the others from addTag and addMacro.
void ContainerWriter::addRule(const Rule& rule) {
    const auto stored = make<TAGPRule>();
    stored->setPositivePredicateArray(rule.when);
    stored->setNegativePredicateArray(rule.unless);
    stored->setAddTagArray(rule.addTags);
    stored->setRemoveTagArray(rule.removeTags);
    stored->setAddMacroArray(rule.addMacros);
    stored->setRemoveMacroArray(rule.removeMacros);
    resource->ruleArray().add(stored);
}

void ContainerWriter::fireOn(const std::string& event, int32_t tag) {
    addMacro("event", "_e");
    // The predicate compares what the macro "event" gives with the event's name; the rule adds the
    // tag when the two are equal.
    addRule({.when = {addPredicate("_eq", {{"arg0", macro("event")}, {"arg1", event}})}, .addTags = {tag}});
}

}  // namespace dulm::services

/*
 * Looks up properties of a container's calls, files its macros by name, and describes calls, rules
 * and the whole container as text. The descriptions nest, each formatting the objects it holds.
 */
#include "tag_manager/runtime/expanded_resource.h"

#include "platform/base/format.h"

namespace dulm {

TAGValue TAGExpandedFunctionCall::propertyForKey(std::string_view key) const {
    const auto found = properties.find(key);
    return found == properties.end() ? nullptr : found->second;
}

std::string TAGExpandedFunctionCall::description() const {
    return format("Properties: %@ pushAfterEvaluate: %@", Value(Dictionary(properties.begin(), properties.end())), pushAfterEvaluate);
}

std::string TAGExpandedRule::description() const {
    return format("Positive predicates: %@  Negative predicates: %@  Add tags: %@  Remove tags: %@  Add macros: %@  Remove macros: %@",
                  positivePredicates, negativePredicates, addTags, removeTags, addMacros, removeMacros);
}

void TAGExpandedResource::addMacro(std::shared_ptr<TAGExpandedFunctionCall> macro) {
    // Read before the next line moves the call away. Macros that share a name gather in one list
    // in the order they were added: two named "x" give macros["x"] two entries.
    const std::string name = TAGTypes::valueToString(macro->propertyForKey(TAGExpandedFunctionCall::instanceNameKey)).value;
    macros[name].push_back(std::move(macro));
}

std::string TAGExpandedResource::description() const {
    Dictionary byName;
    // Copied into a Dictionary of Arrays, the form that Value can hold and format.
    for (const auto& [name, calls] : macros) byName[name] = Array(calls.begin(), calls.end());
    return format("Rules: %@  Macros: %@  Version: %@ Format: %d", rules, Value(byName), version, resourceFormatVersion);
}

}  // namespace dulm

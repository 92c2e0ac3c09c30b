#pragma once
#include <map>
#include <vector>

#include "tag_manager/base/types.h"

namespace dulm {

// A container as the runtime works on it: whatever the wire names by position is held directly. Calls and rules are told apart by
// identity, so a call that several rules name is one object.

/// The properties of a call, by key.
using TAGParameters = std::map<std::string, TAGValue, std::less<>>;

/// One macro, predicate or tag.
struct TAGExpandedFunctionCall : NSObject {
    static constexpr const char* functionKey = "function";                  // what to run
    static constexpr const char* instanceNameKey = "instance_name";         // a macro's name
    static constexpr const char* notDefaultMacroKey = "not_default_macro";  // true: only a rule can choose this macro

    TAGParameters properties;    // the runtime replaces those that can't change by their evaluated values
    TAGValue pushAfterEvaluate;  // for the data layer, whenever the macro has been evaluated; may be null

    TAGValue propertyForKey(std::string_view key) const;  // null when there is none
    std::string description() const override;
};

using TAGFunctionCalls = std::vector<std::shared_ptr<TAGExpandedFunctionCall>>;

struct TAGExpandedRule : NSObject {
    TAGFunctionCalls positivePredicates, negativePredicates;
    TAGFunctionCalls addTags, removeTags;
    TAGFunctionCalls addMacros, removeMacros;

    std::string description() const override;
};

struct TAGExpandedResource : NSObject {
    std::vector<std::shared_ptr<TAGExpandedRule>> rules;
    std::map<std::string, TAGFunctionCalls> macros;  // by name
    std::string version;
    int32_t resourceFormatVersion = 0;

    void addMacro(std::shared_ptr<TAGExpandedFunctionCall> macro);
    std::string description() const override;
};

}  // namespace dulm

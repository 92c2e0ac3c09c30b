#include "tag_manager/functions/function_call.h"

#include "tag_manager/base/log.h"

namespace dulm {

constexpr int longestContainerMatchMs = 20;

TAGValue TAGArguments::operator[](std::string_view key) const {
    const auto found = all.find(key);
    return found == all.end() ? nullptr : found->second;
}

bool TAGArguments::hasValue(std::string_view key) const {
    const TAGValue value = (*this)[key];
    return value && value != TAGTypes::defaultValue();
}

std::string TAGArguments::string(std::string_view key, std::string_view whenAbsent) const {
    const TAGValue value = (*this)[key];
    return value ? TAGTypes::valueToString(value).value : std::string(whenAbsent);
}

bool TAGArguments::boolean(std::string_view key) const {
    const TAGValue value = (*this)[key];
    return value && TAGTypes::valueToBoolean(value).value;
}

bool TAGFunctionCallImplementation::hasRequiredKeys(const TAGParameters& parameters) const {
    return std::all_of(requiredKeys.begin(), requiredKeys.end(), [&](const auto& key) { return parameters.contains(key); });
}

TAGFunctionCallImplementation TAGCustomFunctionCall(TAGCustomEvaluator evaluator) {
    auto evaluate = [evaluator = std::move(evaluator)](const TAGArguments& arguments) {
        const TAGValue additional = arguments["additional_params"];
        const Value parameters = additional ? TAGTypes::valueToObject(additional) : Dictionary();
        if (!parameters.getIf<Dictionary>()) {
            TAGLog::warning("FunctionCallMacro: expected additional_params to be a map.");
            return TAGTypes::defaultValue();
        }
        return TAGTypes::objectToValue(evaluator(arguments.string("function_call_macro_name"), *parameters.getIf<Dictionary>()));
    };
    return {"_func", {"function_call_macro_name"}, false, std::move(evaluate)};
}

Result<NSRegularExpression> TAGCompilePattern(std::string_view pattern, bool ignoreCase) {
    auto compiled = NSRegularExpression::regularExpressionWithPattern(pattern, ignoreCase ? NSRegularExpressionCaseInsensitive : 0u);
    if (compiled) compiled->setLongestMatch(longestContainerMatchMs);
    return compiled;
}

}  // namespace dulm

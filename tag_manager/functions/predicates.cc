/*
 * Decides the nine conditions that compare arg0 with arg1, either as texts or as numbers. A
 * comparison is a plain function; overStrings or overNumbers converts both arguments for it, and
 * TAGPredicate wraps the result into a function with an id that answers a boolean value. An
 * argument that can't be converted makes the answer false, whichever comparison was asked for.
 */
#include <cstring>

#include "tag_manager/functions/function_call.h"

namespace dulm {

using TAGStringPredicate = bool (*)(const std::string& arg0, const std::string& arg1, const TAGArguments& arguments);
using TAGNumberPredicate = bool (*)(const Number& arg0, const Number& arg1);

// An empty part is contained in every text, the empty one included.
static bool TAGContains(const std::string& text, const std::string& part, const TAGArguments&) {
    return memmem(text.data(), text.size(), part.data(), part.size()) != nullptr;  // unlike find(), never quadratic
}
static bool TAGEndsWith(const std::string& text, const std::string& end, const TAGArguments&) { return text.ends_with(end); }
static bool TAGStartsWith(const std::string& text, const std::string& start, const TAGArguments&) { return text.starts_with(start); }
static bool TAGEquals(const std::string& a, const std::string& b, const TAGArguments&) { return a == b; }

static bool TAGRegex(const std::string& text, const std::string& pattern, const TAGArguments& arguments) {
    const bool ignoreCase = arguments.boolean("ignore_case");
    // An empty pattern matches at the start of whatever text there is, so no search is made and no
    // budget spent on one.
    if (pattern.empty()) return true;
    const auto match = TAGFirstMatch(pattern, ignoreCase, text, arguments.budget);
    // Two levels: the outer one is empty when the pattern is invalid, the inner one when nothing
    // matched. Both count as false here, so "(" against "a" is simply false.
    return match && match->has_value();
}

// This and the three below rest on Number's less-than alone, so 10 and 10.0 satisfy both "or
// equal" forms and neither strict one.
static bool TAGGreaterEquals(const Number& a, const Number& b) { return !(a < b); }
static bool TAGGreaterThan(const Number& a, const Number& b) { return b < a; }
static bool TAGLessEquals(const Number& a, const Number& b) { return !(b < a); }
static bool TAGLessThan(const Number& a, const Number& b) { return a < b; }

/// No comparison holds when any property, also one that isn't compared, has no value.
static TAGFunctionCallImplementation TAGPredicate(const char* functionId, std::function<bool(const TAGArguments&)> holds) {
    auto evaluate = [holds = std::move(holds)](const TAGArguments& arguments) {
        auto isDefault = [](const auto& parameter) { return parameter.second == TAGTypes::defaultValue(); };
        // The check runs over all parameters first, and the comparison isn't called if one is the
        // default value: arg0 = 1 and arg1 = 1 with a third, valueless parameter is false.
        const bool answer = std::none_of(arguments.all.begin(), arguments.all.end(), isDefault) && holds(arguments);
        return TAGTypes::objectToValue(TAGBoolean::booleanWithBool(answer));
    };
    // The true says that the answer may be kept: it depends on nothing but the arguments.
    return {functionId, {"arg0", "arg1"}, true, std::move(evaluate)};
}

static auto overStrings(TAGStringPredicate compare) {
    return [compare](const TAGArguments& arguments) {
        const auto arg0 = TAGTypes::valueToString(arguments["arg0"]);
        const auto arg1 = TAGTypes::valueToString(arguments["arg1"]);
        return !arg0.isDefault && !arg1.isDefault && compare(arg0.value, arg1.value, arguments);
    };
}

static auto overNumbers(TAGNumberPredicate compare) {
    return [compare](const TAGArguments& arguments) {
        const auto arg0 = TAGTypes::valueToNumber(arguments["arg0"]);
        const auto arg1 = TAGTypes::valueToNumber(arguments["arg1"]);
        // "x" has no number, so "x" <= 1 is false and "x" > 1 is false as well. One comparison
        // can't be replaced by the negation of its opposite.
        return !arg0.isDefault && !arg1.isDefault && compare(arg0.value, arg1.value);
    };
}

std::vector<TAGFunctionCallImplementation> TAGPredicates() {
    return {
        TAGPredicate("_cn", overStrings(TAGContains)),    TAGPredicate("_ew", overStrings(TAGEndsWith)),
        TAGPredicate("_eq", overStrings(TAGEquals)),      TAGPredicate("_re", overStrings(TAGRegex)),
        TAGPredicate("_sw", overStrings(TAGStartsWith)),  TAGPredicate("_ge", overNumbers(TAGGreaterEquals)),
        TAGPredicate("_gt", overNumbers(TAGGreaterThan)), TAGPredicate("_le", overNumbers(TAGLessEquals)),
        TAGPredicate("_lt", overNumbers(TAGLessThan)),
    };
}

}  // namespace dulm

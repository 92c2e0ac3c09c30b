/*
 * Gives the functions of a container their common tools: reading arguments by key, calling into
 * the application, and reading the data layer or searching a text at a cost. What a container can
 * make expensive, such as large values or slow patterns, is charged to the work budget here, so
 * callers of these helpers need not count it themselves.
 */
#include "tag_manager/functions/function_call.h"

#include "tag_manager/base/log.h"

namespace dulm {

constexpr uint64_t mostRoundsOfAContainersSearch = 20;
constexpr uint64_t leastWorkOfASearchRound = 1 << 10;
constexpr uint64_t workOfACharacterSet = 16 << 10;  // a large one takes milliseconds to compile when case is ignored

TAGValue TAGArguments::operator[](std::string_view key) const {
    const auto found = all.find(key);
    return found == all.end() ? nullptr : found->second;
}

bool TAGArguments::hasValue(std::string_view key) const {
    const TAGValue value = (*this)[key];
    return value && value != TAGTypes::defaultValue();
}

// The fallback serves for a missing key alone; a key that holds the default value is converted
// like another.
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
        // Without the parameter the handler gets an empty map; with something other than a map it
        // isn't called at all.
        const Value parameters = additional ? TAGTypes::valueToObject(additional) : Dictionary();
        if (!parameters.getIf<Dictionary>()) {
            TAGLog::warning("FunctionCallMacro: expected additional_params to be a map.");
            return TAGTypes::defaultValue();
        }
        return TAGTypes::objectToValue(evaluator(arguments.string("function_call_macro_name"), *parameters.getIf<Dictionary>()));
    };
    return {"_func", {"function_call_macro_name"}, false, std::move(evaluate)};
}

std::optional<Value> TAGReadDataLayer(const TAGDataLayer& dataLayer, std::string_view key, TAGWorkBudget& budget) {
    auto object = dataLayer.get(key);
    if (object) budget.spendOn(*object);
    return object;
}

static uint64_t workOfCompiling(std::string_view pattern) {
    // Counts characters and doesn't parse, so an escaped "[" costs too. "[a-z]\p{L}" has two sets
    // and costs 2 * 16384 = 32768.
    uint64_t sets = std::count(pattern.begin(), pattern.end(), '[');
    for (size_t at = 1; at < pattern.size(); ++at) sets += pattern[at - 1] == '\\' && (pattern[at] == 'p' || pattern[at] == 'P');
    return sets * workOfACharacterSet;
}

Result<std::optional<NSTextCheckingResult>> TAGFirstMatch(std::string_view pattern, bool ignoreCase, std::string_view text,
                                                          TAGWorkBudget& budget) {
    const uint64_t workOfARound = leastWorkOfASearchRound + TAGWorkBudget::workOfAStep * (pattern.size() + text.size());
    // Charged before compiling, which can itself be the costly part, and so paid even for a
    // pattern that turns out to be invalid.
    budget.spend(workOfCompiling(pattern) + workOfARound);
    const auto compiled = NSRegularExpression::regularExpressionWithPattern(pattern, ignoreCase ? NSRegularExpressionCaseInsensitive : 0u);
    if (!compiled) return compiled.error();

    uint64_t moreRounds = 0;
    // Asked as the search goes on: calls 1 to 19 may say yes and the 20th says no, or an earlier
    // one once the rounds counted cost more than the budget has left.
    auto mayGoOn = [&] { return ++moreRounds < mostRoundsOfAContainersSearch && moreRounds * workOfARound <= budget.left(); };
    auto match = compiled->firstMatchInString(text, mayGoOn);
    // The refused round is counted as well, so a search stopped for want of budget is charged more
    // than was left.
    budget.spend(moreRounds * workOfARound);
    return match;
}

}  // namespace dulm

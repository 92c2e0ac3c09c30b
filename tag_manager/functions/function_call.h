#pragma once
#include <functional>

#include "platform/text/regular_expression.h"
#include "tag_manager/data_layer/data_layer.h"
#include "tag_manager/runtime/expanded_resource.h"

namespace dulm {

// The functions that containers can call. Each is a line in one of three tables: macros.cc, predicates.cc, tags.cc. They run on the
// evaluating thread, and answer the default value for what they can't do.

/// How much one event, or one value that the application asks for, may cost: the bytes of all values that pass, and a little for each step.
inline constexpr uint64_t TAGMostWorkOfOneEvaluation = 8 << 20;
inline constexpr uint64_t TAGWorkOfAPattern = 8 << 10;

/// The evaluated properties of a call, as a function reads them.
class TAGArguments {
public:
    TAGArguments(const TAGParameters& parameters) : all(parameters) {}

    TAGValue operator[](std::string_view key) const;  // null when it is absent
    bool hasValue(std::string_view key) const;        // neither absent nor the default value
    std::string string(std::string_view key, std::string_view whenAbsent = "") const;
    bool boolean(std::string_view key) const;  // false when it is absent

    const TAGParameters& all;
};

struct TAGFunctionCallImplementation {
    std::string instanceFunctionId;
    std::vector<std::string> requiredKeys;
    bool isCacheable;  // the same arguments always give the same answer
    std::function<TAGValue(const TAGArguments&)> evaluate;
    uint64_t extraWork = 0;

    bool hasRequiredKeys(const TAGParameters& parameters) const;
};

/// Answers a container's call into the application, by the name of the handler; null for no answer.
using TAGCustomEvaluator = std::function<Value(const std::string& name, const Dictionary& parameters)>;

std::vector<TAGFunctionCallImplementation> TAGMacros(const std::shared_ptr<TAGDataLayer>& dataLayer, TAGCustomEvaluator evaluator,
                                                     const std::string& containerVersion,
                                                     std::function<std::optional<std::string>()> currentEventName);
std::vector<TAGFunctionCallImplementation> TAGPredicates();
std::vector<TAGFunctionCallImplementation> TAGTrackingTags(const std::shared_ptr<TAGDataLayer>& dataLayer, TAGCustomEvaluator evaluator);

/// "_func", which is both a macro and a tag.
TAGFunctionCallImplementation TAGCustomFunctionCall(TAGCustomEvaluator evaluator);

/// A container's pattern. A search that takes unreasonably long counts as no match.
Result<NSRegularExpression> TAGCompilePattern(std::string_view pattern, bool ignoreCase);

}  // namespace dulm

#pragma once
#include <functional>

#include "platform/text/regular_expression.h"
#include "tag_manager/data_layer/data_layer.h"
#include "tag_manager/runtime/expanded_resource.h"

namespace dulm {

// The functions that containers can call. Each is a line in one of three tables: macros.cc, predicates.cc, tags.cc. They run on the
// evaluating thread, and answer the default value for what they can't do.

/// The evaluated properties of a call, as a function reads them.
class TAGArguments {
public:
    TAGArguments(const TAGParameters& parameters, TAGWorkBudget& work) : all(parameters), budget(work) {}

    TAGValue operator[](std::string_view key) const;  // null when it is absent
    bool hasValue(std::string_view key) const;        // neither absent nor the default value
    std::string string(std::string_view key, std::string_view whenAbsent = "") const;
    bool boolean(std::string_view key) const;  // false when it is absent

    const TAGParameters& all;
    TAGWorkBudget& budget;  // the arguments have been paid for; a function pays for what costs more than reading them
};

struct TAGFunctionCallImplementation {
    std::string instanceFunctionId;
    std::vector<std::string> requiredKeys;
    bool isCacheable;  // the same arguments always give the same answer
    std::function<TAGValue(const TAGArguments&)> evaluate;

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

/// What the data layer has under a key, paid for.
std::optional<Value> TAGReadDataLayer(const TAGDataLayer& dataLayer, std::string_view key, TAGWorkBudget& budget);

/// The first match of a container's pattern, or an error when that doesn't compile. A search that takes unreasonably long finds none.
Result<std::optional<NSTextCheckingResult>> TAGFirstMatch(std::string_view pattern, bool ignoreCase, std::string_view text,
                                                          TAGWorkBudget& budget);

}  // namespace dulm

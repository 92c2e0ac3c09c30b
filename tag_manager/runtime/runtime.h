#pragma once
#include "messages/tag_manager/serving.proto.h"
#include "tag_manager/functions/function_call.h"
#include "tag_manager/runtime/cost_cache.h"

namespace dulm {

/// A result is static when nothing that it depends on can change while the container is loaded.
struct TAGPValueAndStatic {
    TAGValue value;
    bool isStatic;
    /// The runtime itself gave up, which fails whatever needs this result. A function that answers the default value hasn't failed.
    bool isDefaultResult = false;
};

/// Runs one version of a container: fires the tags that its rules choose for an event, and computes its macros. Failures are logged
/// and give the default result; only what the data layer raises passes through.
///
/// For any thread. Evaluations happen inside pushes and may push themselves, so the data layer's own lock is what guards them.
///
/// A container is a downloaded program. It may nest only so deep and do only what the TAGWorkBudget allows; then it is given up.
class TAGRuntime : public NSObject {
public:
    /// Null without a resource. The evaluators answer the container's calls into the application.
    static std::shared_ptr<TAGRuntime> runtimeWithResource(std::shared_ptr<TAGExpandedResource> resource,
                                                           std::shared_ptr<TAGDataLayer> dataLayer,
                                                           TAGCustomEvaluator functionCallMacroEvaluator,
                                                           TAGCustomEvaluator functionCallTagEvaluator);

    void evaluateTags(const std::string& eventName);
    TAGPValueAndStatic evaluateMacroReference(const std::string& macroName);
    /// Raises when the experiments among them start a loop of pushes or spend the budget.
    void setSupplementals(const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals);

    const std::shared_ptr<TAGExpandedResource>& resource() const { return resource_; }

private:
    using Call = TAGExpandedFunctionCall;
    using Implementations = std::map<std::string, TAGFunctionCallImplementation, std::less<>>;

    /// What one rule does to the tags, or to the macros of one name.
    struct Effect {
        const TAGExpandedRule* rule;
        std::vector<Call*> add, remove;
    };
    struct TAGMacroInfo {
        std::vector<Effect> rules;
        Call* defaultFunctionCall = nullptr;
    };
    struct TAGCachedMacro {
        TAGPValueAndStatic valueAndStatic;
        TAGValue pushAfterEvaluate;
    };
    class Evaluation;

    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    TAGRuntime(std::shared_ptr<TAGExpandedResource> resource, std::shared_ptr<TAGDataLayer> dataLayer, TAGCustomEvaluator macroEvaluator,
               TAGCustomEvaluator tagEvaluator);
    void collectEffectsOfRules();

    const std::shared_ptr<TAGExpandedResource> resource_;
    const std::shared_ptr<TAGDataLayer> dataLayer_;
    Implementations trackingTagMap_, predicateMap_, macroMap_;
    std::vector<Effect> tagRules_;
    std::map<std::string, TAGMacroInfo> macroLookup_;

    TAGCostCache<const Call*, TAGPValueAndStatic> functionCallCache_;
    TAGCostCache<std::string, TAGCachedMacro> macroEvaluationCache_;
    std::optional<std::string> currentEventName_;
};

}  // namespace dulm

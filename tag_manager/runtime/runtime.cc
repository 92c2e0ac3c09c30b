/*
 * Decides which tags a container fires for an event and what its macros evaluate to. On
 * construction the rules are regrouped into effects on tags and effects on each macro name. An
 * evaluation then tests the predicates of those rules, picks calls, expands their properties and
 * runs the functions behind them; a property may name a macro, which leads back to rules and
 * calls. Two caches keep static results between evaluations. The data layer's held pushes guard
 * the shared state and supply the budget that each step is charged to.
 */
#include "tag_manager/runtime/runtime.h"

#include <unordered_set>

#include "tag_manager/base/encodings.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/value_escape_util.h"
#include "tag_manager/runtime/experiments.h"

namespace dulm {

// Applies to each of the two caches on its own. The costs are the serialized sizes of values, plus
// the name for a macro.
constexpr uint64_t tagCacheCostLimit = 1'048'576;
constexpr int deepestTagEvaluation = 200;  // values inside values, and macros inside those
constexpr uint64_t workOfOneStep = TAGWorkBudget::workOfAStep;

// Marked static as well as failed: that lets computeMacro cache a failure, while isDefaultResult
// makes the callers give up on it.
static TAGPValueAndStatic defaultResult() { return {TAGTypes::defaultValue(), true, true}; }

/// One question to the runtime, from its start to its answer.
class TAGRuntime::Evaluation {
public:
    Evaluation(TAGRuntime& runtime, TAGWorkBudget& budget) : runtime_(runtime), budget_(budget) {}

    void fireTags();
    TAGPValueAndStatic evaluateMacroReferenceWithCycleDetection(const std::string& name);

private:
    struct TAGBooleanAndStatic {
        bool boolValue, isStatic;
    };
    struct TAGSetAndStatic {
        std::vector<Call*> set;
        // Speaks of the choice, not of the results of the chosen calls: it is false once a rule's
        // outcome may change.
        bool isStatic = true;
    };

    TAGBooleanAndStatic evaluatePredicatesInRule(const TAGExpandedRule& rule);
    TAGSetAndStatic calculateGenericToRunForRules(const std::vector<Effect>& effects);
    TAGCachedMacro computeMacro(const std::string& name);
    TAGPValueAndStatic executeFunction(Call& call, const Implementations& implementations);
    TAGPValueAndStatic runImplementation(Call& call, const TAGFunctionCallImplementation& implementation);
    TAGPValueAndStatic expandMacrosForValue(TAGValue value);
    TAGPValueAndStatic expandComposedValue(const TAGPValue& value);
    TAGPValueAndStatic expandMacroReferenceValue(const TAGPValue& value);
    void pushUnevaluatedValueToDataLayer(const TAGValue& value);
    void push(const Dictionary& update);
    void spend(uint64_t work) { budget_.spend(work); }

    TAGRuntime& runtime_;
    TAGWorkBudget& budget_;
    // Macro names being expanded, outermost first. After an exception the names stay behind, which
    // does no harm because the Evaluation is dropped with them.
    std::vector<std::string> pendingMacroExpansions_;
    int depth_ = 0;
};

// Rules

TAGRuntime::Evaluation::TAGBooleanAndStatic TAGRuntime::Evaluation::evaluatePredicatesInRule(const TAGExpandedRule& rule) {
    bool isStatic = true;
    // The negative predicates come first, and each has to be false; then each positive one has to
    // be true. A rule without predicates passes.
    for (const bool wanted : {false, true}) {
        for (const auto& predicate : wanted ? rule.positivePredicates : rule.negativePredicates) {
            const auto result = executeFunction(*predicate, runtime_.predicateMap_);
            // One failing predicate settles the rule, so its own flag is the answer: if it is
            // static, the rule can't pass later, even if an earlier predicate was not static. A
            // rule that passes depends on all its predicates, so there the flags are combined.
            if (TAGTypes::valueToBoolean(result.value).value != wanted) return {false, result.isStatic};
            isStatic = isStatic && result.isStatic;
        }
    }
    return {true, isStatic};
}

TAGRuntime::Evaluation::TAGSetAndStatic TAGRuntime::Evaluation::calculateGenericToRunForRules(const std::vector<Effect>& effects) {
    TAGSetAndStatic chosen;
    std::unordered_set<Call*> added, removed;
    for (const auto& effect : effects) {
        spend(workOfOneStep + effect.add.size() + effect.remove.size());
        const auto passes = evaluatePredicatesInRule(*effect.rule);
        // Counts rules that fail, too: a rule that may pass next time can change the choice.
        chosen.isStatic = chosen.isStatic && passes.isStatic;
        if (!passes.boolValue) continue;
        for (Call* call : effect.add) {
            // The list keeps the order of the first addition, which matters where computeMacro
            // takes the front one; the set only drops repeats.
            if (added.insert(call).second) chosen.set.push_back(call);
        }
        removed.insert(effect.remove.begin(), effect.remove.end());
    }
    // Removal waits until the last rule, so it wins whatever the order. If the first rule removes
    // a call and the second adds it, the call is still left out.
    std::erase_if(chosen.set, [&](Call* call) { return removed.contains(call); });
    return chosen;
}

void TAGRuntime::Evaluation::fireTags() {
    // The choice is complete before the first tag runs, so what a tag pushes can't alter this
    // list. A tag that fails gives a default result and the next one still runs.
    const auto chosen = calculateGenericToRunForRules(runtime_.tagRules_);
    for (Call* tag : chosen.set) executeFunction(*tag, runtime_.trackingTagMap_);
}

// Macros

TAGPValueAndStatic TAGRuntime::Evaluation::evaluateMacroReferenceWithCycleDetection(const std::string& name) {
    const auto* cached = runtime_.macroEvaluationCache_.find(name);
    // Copied out of the cache, because the push below evaluates further values, and that may add
    // entries to the cache while this result is still needed.
    const TAGCachedMacro macro = cached ? *cached : computeMacro(name);
    spend(macro.valueAndStatic.value->serializedSize());
    // Happens for a cached answer as well, so a macro's push doesn't depend on whether it was
    // computed just now.
    if (macro.pushAfterEvaluate) pushUnevaluatedValueToDataLayer(macro.pushAfterEvaluate);
    return macro.valueAndStatic;
}

TAGRuntime::TAGCachedMacro TAGRuntime::Evaluation::computeMacro(const std::string& name) {
    const auto info = runtime_.macroLookup_.find(name);
    if (info == runtime_.macroLookup_.end()) {
        TAGLog::error("Invalid macro: " + name);
        return {defaultResult(), nullptr};
    }
    const auto chosen = calculateGenericToRunForRules(info->second.rules);
    if (chosen.set.size() > 1) TAGLog::warning("Multiple macros active for macroName " + name);
    // A call that passing rules have chosen goes before the default. With several chosen, the
    // first one added wins after the warning.
    Call* const call = chosen.set.empty() ? info->second.defaultFunctionCall : chosen.set.front();
    if (!call) return {defaultResult(), nullptr};

    TAGCachedMacro macro{executeFunction(*call, runtime_.macroMap_), call->pushAfterEvaluate};
    auto& result = macro.valueAndStatic;
    // A static function is not enough: if the rules may choose another call next time, the result
    // can't be kept. A failure is left static on purpose, for the caching below.
    if (!result.isDefaultResult && !chosen.isStatic) result.isStatic = false;
    if (result.isStatic) {  // failures too: they aren't tried again
        const uint64_t pushCost = macro.pushAfterEvaluate ? macro.pushAfterEvaluate->serializedSize() : 0;
        runtime_.macroEvaluationCache_.add(name, macro, name.size() + result.value->serializedSize() + pushCost);
    }
    return macro;
}

void TAGRuntime::Evaluation::pushUnevaluatedValueToDataLayer(const TAGValue& value) {
    // Expanded anew for each push, since macros in it may have changed. When the macro was reached
    // through a reference, its name is still pending, so a push value that refers back to it ends
    // as a cycle.
    const auto evaluated = expandMacrosForValue(value);
    if (evaluated.isDefaultResult) return;
    const Value object = TAGTypes::valueToObject(evaluated.value);
    if (const auto* map = object.getIf<Dictionary>()) return push(*map);
    const auto* list = object.getIf<Array>();
    if (!list) return;
    // Each map in the list becomes a push of its own, in list order.
    for (const auto& member : *list) {
        if (const auto* map = member.getIf<Dictionary>())
            push(*map);
        else
            TAGLog::warning("pushAfterEvaluate: value not a Map or List");
    }
}

void TAGRuntime::Evaluation::push(const Dictionary& update) {
    budget_.spendOnPush(update);
    runtime_.dataLayer_->push(update);
}

// Function calls

TAGPValueAndStatic TAGRuntime::Evaluation::executeFunction(Call& call, const Implementations& implementations) {
    const TAGValue function = call.propertyForKey(Call::functionKey);
    // Charged before the lookup, so even calls without a usable function use up the budget.
    spend(workOfOneStep + (function ? function->functionId().size() : 0));
    if (!function) {
        TAGLog::error("No function id in properties");
        return defaultResult();
    }
    const auto found = implementations.find(function->functionId());
    if (found == implementations.end()) {
        TAGLog::error(function->functionId() + " has no backing implementation.");
        return defaultResult();
    }
    // The address can serve as the key because resource_ keeps the calls alive as long as the
    // runtime. A hit skips the function altogether, so one that has to act each time must not be
    // cacheable.
    if (const auto* cached = runtime_.functionCallCache_.find(&call)) return *cached;

    const auto result = runImplementation(call, found->second);
    // A failure is not kept here, though it is static; for macros, computeMacro keeps it under the
    // macro's name.
    if (result.isStatic && !result.isDefaultResult) runtime_.functionCallCache_.add(&call, result, result.value->serializedSize());
    return result;
}

TAGPValueAndStatic TAGRuntime::Evaluation::runImplementation(Call& call, const TAGFunctionCallImplementation& implementation) {
    TAGParameters parameters;
    bool inputsAreStatic = true;
    for (auto& [key, property] : call.properties) {
        spend(key.size());
        const auto evaluated = expandMacrosForValue(property);
        // The first failed property ends the call: the function doesn't run, and the failure
        // passes to whoever asked.
        if (evaluated.isDefaultResult) return evaluated;
        // Replaces the reference in this call for good. If a macro gave a static "abc", later runs
        // find "abc" here and don't look the macro up again. The entry changes for this call
        // alone, not for others that share the old value.
        if (evaluated.isStatic) property = evaluated.value;
        inputsAreStatic = inputsAreStatic && evaluated.isStatic;
        parameters[key] = evaluated.value;
    }
    if (!implementation.hasRequiredKeys(parameters)) {
        std::vector<std::string> keys;
        for (const auto& parameter : parameters) keys.push_back(parameter.first);
        TAGLog::error(format("Incorrect keys for function %@ required %@ had %@", implementation.instanceFunctionId,
                             implementation.requiredKeys, keys));
        return defaultResult();
    }
    // Static takes both: the same inputs each time, and a function that declares its answer
    // cacheable. A value the function returns doesn't count as a failure, so isDefaultResult stays
    // false.
    return {implementation.evaluate({parameters, budget_}), inputsAreStatic && implementation.isCacheable};
}

// Values

TAGPValueAndStatic TAGRuntime::Evaluation::expandMacrosForValue(TAGValue value) {
    // A value without references is its own expansion and is handed back uncopied, so callers must
    // not modify it.
    if (!value->containsReferences()) {
        spend(value->serializedSize());
        return {value, true};
    }
    // depth_ runs on through lists, macros and the properties of their calls, because one
    // Evaluation handles them all. Level 200 is still expanded; level 201 gives up.
    if (++depth_ > deepestTagEvaluation) budget_.giveUp();
    spend(workOfOneStep + value->macroReference().size() + value->escapingArray().size());
    const auto result = value->type() == TAGPValue_Type::MacroReference ? expandMacroReferenceValue(*value) : expandComposedValue(*value);
    --depth_;
    return result;
}

TAGPValueAndStatic TAGRuntime::Evaluation::expandComposedValue(const TAGPValue& value) {
    // Works on a new value because the stored one is a template for later evaluations, whose
    // macros may answer differently.
    const TAGValue expanded = TAGTypes::valueOfType(value.type());
    for (const auto escaping : value.escapingArray()) expanded->escapingArray().add(escaping);
    expanded->setContainsReferences(true);
    auto expandInto = [this](const PBArrayOf<TAGValue>& members, const TAGValue& member) {
        const auto result = expandMacrosForValue(member);
        // A failed member is added too, but the callers then drop the whole copy.
        members.add(result.value);
        return !result.isDefaultResult;
    };

    if (value.type() == TAGPValue_Type::List) {
        for (auto&& item : value.listItemArray()) {
            if (!expandInto(expanded->listItemArray(), item)) return defaultResult();
        }
    } else if (value.type() == TAGPValue_Type::Template) {
        for (auto&& token : value.templateTokenArray()) {
            if (!expandInto(expanded->templateTokenArray(), token)) return defaultResult();
        }
    } else if (value.type() != TAGPValue_Type::Map) {
        TAGLog::error(format("Unknown type: %ld", value.type()));
        return defaultResult();
    } else if (value.mapKeyArray().size() != value.mapValueArray().size()) {
        TAGLog::error("Invalid serving value" + value.description());
        return defaultResult();
    } else {
        // Keys and values take turns: key 0, value 0, key 1, value 1. The order shows from
        // outside, because a macro in any of them may push.
        for (size_t i = 0; i < value.mapKeyArray().size(); ++i) {
            if (!expandInto(expanded->mapKeyArray(), value.mapKeyArray()[i])) return defaultResult();
            if (!expandInto(expanded->mapValueArray(), value.mapValueArray()[i])) return defaultResult();
        }
    }
    // Reported as not static even if the members were, so runImplementation keeps the original
    // property and expands it again next time.
    return {expanded, false};
}

TAGPValueAndStatic TAGRuntime::Evaluation::expandMacroReferenceValue(const TAGPValue& value) {
    const std::string& name = value.macroReference();
    // If macro "a" needs "b" and "b" needs "a", the second request for "a" finds it pending and
    // fails, and that failure travels back through "b".
    if (std::count(pendingMacroExpansions_.begin(), pendingMacroExpansions_.end(), name)) {
        // Pays for the message below, which writes out the pending names.
        for (const auto& pending : pendingMacroExpansions_) spend(pending.size());
        TAGLog::error(
            format("Macro cycle detected.  Current macro reference: %@.  Previous macro reference: %@.", name, pendingMacroExpansions_));
        return defaultResult();
    }
    pendingMacroExpansions_.push_back(name);
    auto result = evaluateMacroReferenceWithCycleDetection(name);
    pendingMacroExpansions_.pop_back();

    for (const auto escaping : value.escapingArray()) {
        // Escapings build on each other: the second one works on the output of the first, so their
        // order matters.
        const TAGValue escaped = TAGValueEscapeUtil::applyEscaping(escaping, result.value);
        spend(workOfOneStep + escaped->string().size());
        // Building the result anew leaves isDefaultResult at false, which is how a failed macro
        // stops being a failure once an escaping changes its value. If the escaping returns the
        // same value, the failure stands.
        if (escaped != result.value) result = {escaped, result.isStatic};  // an escaped failure is an empty text like any other
    }
    return result;
}

// The runtime

static std::map<std::string, TAGFunctionCallImplementation, std::less<>> byFunctionId(std::vector<TAGFunctionCallImplementation> all) {
    std::map<std::string, TAGFunctionCallImplementation, std::less<>> map;
    for (auto& implementation : all) {
        // Copied first, because the implementation is moved into the map in the same call, and the
        // id is still needed for the message.
        const std::string id = implementation.instanceFunctionId;
        if (id.empty()) throw NSException(TAGIllegalArgumentException, "instanceFunctionId should be set");
        if (!map.emplace(id, std::move(implementation)).second)
            throw NSException(TAGIllegalArgumentException, "Duplicate function type name: " + id);
    }
    return map;
}

std::shared_ptr<TAGRuntime> TAGRuntime::runtimeWithResource(std::shared_ptr<TAGExpandedResource> resource,
                                                            std::shared_ptr<TAGDataLayer> dataLayer,
                                                            TAGCustomEvaluator functionCallMacroEvaluator,
                                                            TAGCustomEvaluator functionCallTagEvaluator) {
    if (!resource) {
        TAGLog::error("resource cannot be nil");
        return nullptr;
    }
    return make<TAGRuntime>(std::move(resource), std::move(dataLayer), std::move(functionCallMacroEvaluator),
                            std::move(functionCallTagEvaluator));
}

// The maps are built from the members dataLayer_ and resource_, not from the parameters, which
// have been moved from by then; this relies on the order of declaration in the class. The lambda
// keeps a bare pointer to this runtime and reads the event name when called, not now. It must not
// be called during construction, as currentEventName_ is declared last.
TAGRuntime::TAGRuntime(std::shared_ptr<TAGExpandedResource> resource, std::shared_ptr<TAGDataLayer> dataLayer,
                       TAGCustomEvaluator macroEvaluator, TAGCustomEvaluator tagEvaluator)
    : resource_(std::move(resource)),
      dataLayer_(std::move(dataLayer)),
      trackingTagMap_(byFunctionId(TAGTrackingTags(dataLayer_, std::move(tagEvaluator)))),
      predicateMap_(byFunctionId(TAGPredicates())),
      macroMap_(byFunctionId(TAGMacros(dataLayer_, std::move(macroEvaluator), resource_->version, [this] { return currentEventName_; }))),
      functionCallCache_(tagCacheCostLimit),
      macroEvaluationCache_(tagCacheCostLimit) {
    collectEffectsOfRules();
}

void TAGRuntime::collectEffectsOfRules() {
    std::unordered_map<const Call*, TAGMacroInfo*> infoOfMacro;
    for (const auto& [name, macros] : resource_->macros) {
        for (const auto& macro : macros) {
            TAGMacroInfo& info = macroLookup_[name];
            // The pointer stays valid while macroLookup_ grows, because a std::map doesn't move
            // its elements.
            infoOfMacro[macro.get()] = &info;
            const TAGValue notDefault = macro->propertyForKey(Call::notDefaultMacroKey);
            // A call without the flag, or with a false one, can be the default. If several
            // qualify, the last one stands.
            if (!notDefault || !TAGTypes::valueToBoolean(notDefault).value) info.defaultFunctionCall = macro.get();
        }
    }
    for (const auto& rule : resource_->rules) {
        auto effectAmong = [&](std::vector<Effect>& effects) -> Effect& {
            // Rules are handled one after another, so looking at the last entry is enough. A rule
            // that adds two macros of one name gets a single effect with both, and its predicates
            // are tested once for that name.
            if (effects.empty() || effects.back().rule != rule.get()) effects.push_back({rule.get(), {}, {}});
            return effects.back();
        };
        Effect& onTags = effectAmong(tagRules_);  // also without any: its predicates' macros may push
        for (const auto& tag : rule->addTags) onTags.add.push_back(tag.get());
        for (const auto& tag : rule->removeTags) onTags.remove.push_back(tag.get());
        // The effect goes to the macro's own name, so asking for one macro tests just the rules
        // that touch it. at() raises for a macro that is not among the resource's macros.
        for (const auto& macro : rule->addMacros) effectAmong(infoOfMacro.at(macro.get())->rules).add.push_back(macro.get());
        for (const auto& macro : rule->removeMacros) effectAmong(infoOfMacro.at(macro.get())->rules).remove.push_back(macro.get());
    }
}

void TAGRuntime::evaluateTags(const std::string& eventName) {
    const auto held = dataLayer_->holdPushes();
    // Puts the former name back even when an exception passes. If an evaluation for "b" starts
    // while "a" is under way, the macros see "b", then "a" again, and no name once both are done.
    struct DuringEvent {
        std::optional<std::string>& name;
        std::optional<std::string> before;
        ~DuringEvent() { name = std::move(before); }
    } during{currentEventName_, std::exchange(currentEventName_, eventName)};
    try {
        Evaluation(*this, held.budget()).fireTags();
    } catch (const TAGWorkBudget::GivenUp&) {
        // It has been logged; the tags that have fired can't be taken back.
    }
}

TAGPValueAndStatic TAGRuntime::evaluateMacroReference(const std::string& macroName) {
    const auto held = dataLayer_->holdPushes();
    try {
        // Sets no event name, so a macro that asks for it gets that of the evaluation under way,
        // or none.
        return Evaluation(*this, held.budget()).evaluateMacroReferenceWithCycleDetection(macroName);
    } catch (const TAGWorkBudget::GivenUp&) { return defaultResult(); }
}

void TAGRuntime::setSupplementals(const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals) {
    // A copy of the list, but not of the supplementals, so that filtering leaves the caller's list
    // as it was.
    auto experiments = supplementals;
    std::erase_if(experiments, [](const auto& supplemental) { return !supplemental->name().starts_with("dzExperiment:"); });
    if (experiments.empty()) return;  // the main thread calls, and has nothing to wait for

    const auto held = dataLayer_->holdPushes();  // waits for the saved values, too: the user must stay in the group drawn last time
    // One budget covers all the experiments. If it runs out during the second, the third is not
    // started, and what the first has pushed remains.
    try {
        for (const auto& experiment : experiments)
            TAGExperimentMacroHelper::handleExperimentSupplemental(*dataLayer_, *experiment, held.budget());
    } catch (const TAGWorkBudget::GivenUp&) {
        // The tags that an experiment fires may spend the budget as well.
    }
    // Asks the budget instead of relying on the catch above, because evaluateTags catches GivenUp
    // itself: a budget spent by a fired tag may never show up here as an exception.
    if (held.budget().isSpent()) throw NSException("TAGTooMuchWork", "The experiments take too much work.");
}

}  // namespace dulm

/*
 * Applies the experiment data of a supplemental to the data layer in a fixed order: persistent
 * keys are cleared first, ready-made maps are pushed next, and random variables are set last. Each
 * change is charged to the caller's work budget before it is made. An entry that can't be used is
 * logged and skipped, and the entries after it still get their turn.
 */
#include "tag_manager/runtime/experiments.h"

#include "platform/dispatch/engine.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/types.h"

namespace dulm::TAGExperimentMacroHelper {

static void clearKeys(TAGDataLayer& dataLayer, const TAGPDzExperimentSupplemental& experiment, TAGWorkBudget& budget) {
    for (auto&& key : experiment.valueToClearArray()) {
        budget.spend(TAGWorkBudget::workOfAnEffect);
        dataLayer.clearPersistentKeysWithPrefix(TAGTypes::valueToString(key).value);
    }
}

static void pushValues(TAGDataLayer& dataLayer, const TAGPDzExperimentSupplemental& experiment, TAGWorkBudget& budget) {
    for (auto&& value : experiment.valueToPushArray()) {
        const Value object = TAGTypes::valueToObject(value);
        if (const auto* map = object.getIf<Dictionary>()) {
            budget.spendOnPush(*map);
            dataLayer.push(*map);
        } else {
            TAGLog::warning(format("value: %@ is not a map value, ignored.", object));
        }
    }
}

static std::optional<Number> keepOrDraw(const Value& current, const TAGPDzExperimentRandom& random) {
    const int64_t least = random.minRandom();
    const int64_t most = random.maxRandom();
    const auto* number = current.getIf<Number>();
    // A kept number comes back as it is, not as a fresh draw. With a range of 0 to 100, a current
    // 42 stays when retainOriginalValue is set, while 101 or a text leads to a draw. An inverted
    // range can't pass this test, so it ends at the warning below.
    if (number && random.retainOriginalValue() && least <= number->int64() && number->int64() <= most) return *number;
    if (most < least) {
        TAGLog::warning("DzExperimentRandom: random range invalid");
        return std::nullopt;
    }
    return least + int64_t(randomBelow(uint32_t(uint64_t(most) - uint64_t(least))));
}

static void addLifetime(Dictionary& update, int64_t milliseconds) {
    // try_emplace leaves an entry alone that the expanded key has already made, so the lifetime
    // joins its members. If that entry is not a map, the update is still pushed, but without a
    // lifetime.
    if (auto* own = update.try_emplace("bvk", Dictionary()).first->second.getIf<Dictionary>())
        (*own)["lifetime"] = milliseconds;
    else
        TAGLog::warning("DzExperimentRandom: bvk not a map");
}

static void setRandomValue(TAGDataLayer& dataLayer, const TAGPDzExperimentRandom& random, TAGWorkBudget& budget) {
    if (!random.hasKey()) return TAGLog::warning("DzExperimentRandom: No key");
    // The old value has to be read before the clearing below, or there might be nothing left to
    // keep.
    const Value current = dataLayer.get(random.key()).value_or(Value());
    budget.spendOn(current);
    const auto value = keepOrDraw(current, random);
    if (!value) return;
    Dictionary update = TAGDataLayer::expandKey(random.key(), *value);
    if (random.lifetimeInMilliseconds() > 0) addLifetime(update, random.lifetimeInMilliseconds());
    budget.spendOnPush(update);
    // Clearing waits until a value is settled, so an invalid range leaves the old one in place. It
    // comes before the push because it aims at the very key that the push writes.
    dataLayer.clearPersistentKeysWithPrefix(random.key());
    dataLayer.push(std::move(update));
}

void handleExperimentSupplemental(TAGDataLayer& dataLayer, const TAGPSupplemental& supplemental, TAGWorkBudget& budget) {
    if (!supplemental.hasExperimentSupplemental()) return TAGLog::warning("supplemental missing experimentSupplemental");
    const auto experiment = supplemental.experimentSupplemental();
    clearKeys(dataLayer, *experiment, budget);
    pushValues(dataLayer, *experiment, budget);
    for (auto&& random : experiment->experimentRandomArray()) setRandomValue(dataLayer, *random, budget);
}

}  // namespace dulm::TAGExperimentMacroHelper

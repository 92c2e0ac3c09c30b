#include "tag_manager/runtime/experiments.h"

#include "platform/dispatch/engine.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/types.h"

namespace dulm::TAGExperimentMacroHelper {

static void clearKeys(TAGDataLayer& dataLayer, const TAGPDzExperimentSupplemental& experiment) {
    for (auto&& key : experiment.valueToClearArray()) dataLayer.clearPersistentKeysWithPrefix(TAGTypes::valueToString(key).value);
}

static void pushValues(TAGDataLayer& dataLayer, const TAGPDzExperimentSupplemental& experiment) {
    for (auto&& value : experiment.valueToPushArray()) {
        const Value object = TAGTypes::valueToObject(value);
        if (const auto* map = object.getIf<Dictionary>())
            dataLayer.push(*map);
        else
            TAGLog::warning(format("value: %@ is not a map value, ignored.", object));
    }
}

static std::optional<Number> keepOrDraw(const Value& current, const TAGPDzExperimentRandom& random) {
    const int64_t least = random.minRandom();
    const int64_t most = random.maxRandom();
    const auto* number = current.getIf<Number>();
    if (number && random.retainOriginalValue() && least <= number->int64() && number->int64() <= most) return *number;
    if (most < least) {
        TAGLog::warning("DzExperimentRandom: random range invalid");
        return std::nullopt;
    }
    return least + int64_t(randomBelow(uint32_t(uint64_t(most) - uint64_t(least))));
}

static void addLifetime(Dictionary& update, int64_t milliseconds) {
    if (auto* own = update.try_emplace("bvk", Dictionary()).first->second.getIf<Dictionary>())
        (*own)["lifetime"] = milliseconds;
    else
        TAGLog::warning("DzExperimentRandom: bvk not a map");
}

static void setRandomValue(TAGDataLayer& dataLayer, const TAGPDzExperimentRandom& random) {
    if (!random.hasKey()) return TAGLog::warning("DzExperimentRandom: No key");
    const auto value = keepOrDraw(dataLayer.get(random.key()).value_or(Value()), random);
    if (!value) return;
    dataLayer.clearPersistentKeysWithPrefix(random.key());
    Dictionary update = TAGDataLayer::expandKey(random.key(), *value);
    if (random.lifetimeInMilliseconds() > 0) addLifetime(update, random.lifetimeInMilliseconds());
    dataLayer.push(std::move(update));
}

void handleExperimentSupplemental(TAGDataLayer& dataLayer, const TAGPSupplemental& supplemental) {
    if (!supplemental.hasExperimentSupplemental()) return TAGLog::warning("supplemental missing experimentSupplemental");
    const auto experiment = supplemental.experimentSupplemental();
    const auto held = dataLayer.holdPushes();  // waits for the saved values, too: the user must stay in the group drawn last time
    clearKeys(dataLayer, *experiment);
    pushValues(dataLayer, *experiment);
    for (auto&& random : experiment->experimentRandomArray()) setRandomValue(dataLayer, *random);
}

}  // namespace dulm::TAGExperimentMacroHelper

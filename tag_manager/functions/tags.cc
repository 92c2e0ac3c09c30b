/*
 * Carries out the tags, functions evaluated for their effect: sending a pixel, writing to the data
 * layer or reporting to analytics. TAGTrackingTags wraps each so that it pays from the budget,
 * acts, and answers the default value. A pixel first gets its complete URL and then goes to the
 * dispatcher, directly or, if it is unrepeatable, through FiredPixels, which the whole process
 * shares and which remembers identifiers in a file.
 */
#include "platform/base/text.h"
#include "platform/storage/kept_file.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/value_escape_util.h"
#include "tag_manager/functions/analytics_tag.h"
#include "tag_manager/hits/dispatcher.h"

namespace dulm {

// Installations find their fired pixels under this name; with another one they would start from an
// empty record and fire them again.
constexpr const char* firedPixelsFileName = "bvk_img_unrepeatable";

namespace {
/// The pixels that may fire only once in the life of the installation, and have. One counts only when its hit is safe on the disk: whatever
/// ends the program before that, the pixel fires again, and finds the hit if that still waits.
class FiredPixels : public NSObject {
public:
    // Claims the identifier, hands over the hit, and lets settle() finish when the dispatcher
    // reports whether it was stored. The callback holds its own copy of the identifier because it
    // may run after this call has returned.
    void fire(const std::string& identifier, const std::string& url, TAGWorkBudget& budget) {
        if (!claim(identifier, budget)) return;
        const auto stored = weakly(this, [this, identifier](bool isStored) { settle(identifier, isStored); });
        TAGDispatcher::instance().sendHitToUrl(url, identifier, stored);
    }

private:
    bool claim(const std::string& identifier, TAGWorkBudget& budget) {
        // Comes before the guard, since takeIn() locks the same lock_ to add what the file holds.
        file_.read();
        std::lock_guard guard(lock_);
        // Looked up and inserted under one guard, so that of two threads with the same identifier
        // only one gets true.
        if (fired_.contains(identifier) || onTheirWay_.contains(identifier)) return false;
        budget.spendOn(fired_);  // all are written again
        return onTheirWay_.insert(identifier).second;
    }
    void settle(const std::string& identifier, bool isStored) {
        {
            std::lock_guard guard(lock_);
            // Erased also on failure, which lets a later call claim the identifier again. On
            // success it moves to fired_ under the same guard, so no other thread finds it in
            // neither set.
            onTheirWay_.erase(identifier);
            if (!isStored) return;
            fired_.emplace(identifier, "true");
        }
        // Outside the guard, because content() takes lock_ when the file asks for what to write.
        file_.saveChange();
    }
    // Adds to fired_ instead of replacing it: keys already there stay. Answers false for anything
    // that isn't a dictionary.
    bool takeIn(const Value& saved) {
        std::lock_guard guard(lock_);
        if (const auto* identifiers = saved.getIf<Dictionary>()) fired_.insert(identifiers->begin(), identifiers->end());
        return saved.getIf<Dictionary>();
    }
    Value content() {
        std::lock_guard guard(lock_);
        return fired_;
    }

    // Guards fired_ and onTheirWay_.
    Lock lock_;
    // Only the keys count; the value "true" is there because the dictionary is written to the file
    // as it is.
    Dictionary fired_;
    // Claimed, but not yet known to be stored. Kept in memory only, so that a claim ends with the
    // process.
    std::set<std::string> onTheirWay_;
    // Declared last, so that the members its callbacks use exist before it and are destroyed after
    // it.
    KeptFile file_{*this,
                   pathAppending(NSFileManager::defaultManager().documentsFolder(), firedPixelsFileName),
                   {.takeIn = [this](const Value& saved) { return takeIn(saved); }, .content = [this] { return content(); }}};
};
}  // namespace

// Returns the URL with all parameters, or nothing as soon as one member isn't a map; the pairs are
// gathered first, so no half-built URL gets out.
static std::optional<std::string> pixelUrlWithParameters(const std::string& url, const Value& additional) {
    const auto* maps = additional.getIf<Array>();
    if (!maps) {
        TAGLog::warning(format("ArbitraryPixel: additional params not a list: not sending partial hit: %@", url));
        return std::nullopt;
    }
    std::vector<std::string> pairs;
    for (const auto& member : *maps) {
        const auto* map = member.getIf<Dictionary>();
        if (!map) {
            TAGLog::warning(format("ArbitraryPixel: additional params contains non-map: not sending partial hit: %@", url));
            return std::nullopt;
        }
        for (const auto& [key, value] : *map)
            pairs.push_back(TAGValueEscapeUtil::urlEncode(key) + "=" +
                            TAGValueEscapeUtil::urlEncode(TAGTypes::objectToString(value).value));
    }
    // A URL that ends in "?a=1" with {"b c": "2&3"} becomes "?a=1&b%20c=2%263": the escaping keeps
    // the & of a value from starting a new parameter.
    return url + (url.find('?') == url.npos ? "?" : "&") + join(pairs, "&");
}

static void TAGArbitraryPixel(TAGDataLayer&, const TAGArguments& arguments) {
    std::optional<std::string> url = arguments.string("url");
    // Done before the identifier is claimed, so that a pixel refused for bad parameters doesn't
    // use it up.
    if (const TAGValue additional = arguments["additional_params"]) url = pixelUrlWithParameters(*url, TAGTypes::valueToObject(additional));
    if (!url) return;
    if (arguments["unrepeatable"])
        shared<FiredPixels>().fire(arguments.string("unrepeatable"), *url, arguments.budget);
    else
        TAGDispatcher::instance().sendHitToUrl(*url);
}

static void TAGDataLayerWrite(TAGDataLayer& dataLayer, const TAGArguments& arguments) {
    const Value value = TAGTypes::valueToObject(arguments["value"]);
    // A value that isn't a list pushes nothing, but the clearing below still takes place.
    if (const auto* members = value.getIf<Array>()) {
        for (const auto& member : *members) {
            const auto* map = member.getIf<Dictionary>();
            if (!map) continue;
            // Paid map by map, each before its own push.
            arguments.budget.spendOnPush(*map);
            dataLayer.push(*map);
        }
    }
    // After the pushes, so keys that this call has just written are cleared too if they match.
    // Without a usable prefix nothing is cleared.
    const auto prefix = TAGTypes::valueToString(arguments["clear_data_layer_prefix"]);
    if (!prefix.isDefault) dataLayer.clearPersistentKeysWithPrefix(prefix.value);
}

std::vector<TAGFunctionCallImplementation> TAGTrackingTags(const std::shared_ptr<TAGDataLayer>& dataLayer, TAGCustomEvaluator evaluator) {
    auto TAGTrackingTag = [&](const char* functionId, std::vector<std::string> requiredKeys,
                              void (*evaluateTrackingTag)(TAGDataLayer&, const TAGArguments&)) {
        // Copies the pointer to the data layer and the function pointer, because this closure
        // outlives the call; the surrounding lambda may capture by reference since it is used only
        // here.
        auto evaluate = [dataLayer, evaluateTrackingTag](const TAGArguments& arguments) {
            arguments.budget.spend(TAGWorkBudget::workOfAnEffect);
            evaluateTrackingTag(*dataLayer, arguments);
            return TAGTypes::defaultValue();
        };
        // The false keeps the answer from being reused: a second evaluation has to have its effect
        // again.
        return TAGFunctionCallImplementation{functionId, std::move(requiredKeys), false, evaluate};
    };
    return {
        TAGTrackingTag("_img", {"url"}, TAGArbitraryPixel),
        TAGTrackingTag("_dlw", {"value"}, TAGDataLayerWrite),
        TAGTrackingTag("_ta", {}, TAGTravenorAnalytics),
        TAGCustomFunctionCall(std::move(evaluator)),
    };
}

}  // namespace dulm

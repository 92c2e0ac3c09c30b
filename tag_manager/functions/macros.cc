/*
 * Answers questions about the phone, the application, the data layer and chance, and assembles the
 * list in which a container finds its macros by id. Each row of TAGMacros joins an id with the
 * keys it requires, whether its answer may be kept, and the function that computes it from
 * TAGArguments. A macro without an answer gives the default value, not an error. What belongs to
 * one container (its data layer, version, current event and custom evaluator) is handed to
 * TAGMacros and held by the functions it returns; the others read the system or their arguments.
 */
#include <cmath>

#include "platform/base/text.h"
#include "platform/dispatch/engine.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/locale.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/version.h"
#include "tag_manager/data_layer/click_referrer.h"
#include "tag_manager/functions/ad_id_access.h"
#include "tag_manager/functions/text_macros.h"

namespace dulm {

// Only a missing text becomes the default value; an empty one that is present stays an empty text.
static TAGValue textOrDefaultValue(const std::optional<std::string>& text) {
    return text ? TAGTypes::objectToValue(*text) : TAGTypes::defaultValue();
}

// The phone and the application

static TAGValue TAGAdvertiserId(const TAGArguments&) {
    // An empty identifier means that there is none, and is answered with the default value so that
    // it can't pass for an id.
    const std::string identifier = TAGAdIdAccess::retrieveId();
    return identifier.empty() ? TAGTypes::defaultValue() : TAGTypes::objectToValue(identifier);
}

static TAGValue TAGAdvertisingTrackingEnabledMacro(const TAGArguments&) {
    return TAGTypes::objectToValue(TAGBoolean::booleanWithBool(TAGAdIdAccess::retrieveTrackingFlag()));
}

// Falls back from the bundle's name to its identifier, and logs an error only when both are empty.
static TAGValue TAGAppName(const TAGArguments&) {
    const auto& bundle = NSBundle::mainBundle();
    const std::string& name = bundle.bundleName.empty() ? bundle.bundleIdentifier : bundle.bundleName;
    if (!name.empty()) return TAGTypes::objectToValue(name);
    TAGLog::error("Application name cannot be retrieved.");
    return TAGTypes::defaultValue();
}

// Takes the first language in the user's order of preference, in lower case: "en-US" gives
// "en-us".
static TAGValue TAGLanguage(const TAGArguments&) {
    const auto languages = NSLocale::preferredLanguages();
    return languages.empty() ? TAGTypes::defaultValue() : TAGTypes::objectToValue(lowercaseAscii(languages.front()));
}

// Points times scale gives pixels: 375 x 667 at scale 2 is "750x1334". The product is narrowed to
// float before it is rounded up, so that a tiny excess from the multiplication in double doesn't
// add a pixel.
static TAGValue TAGResolution(const TAGArguments&) {
    const auto& device = UIDevice::current();
    auto pixels = [&](double points) { return int(std::ceil(float(points * device.screenScale))); };
    return TAGTypes::objectToValue(format("%dx%d", pixels(device.screenWidth), pixels(device.screenHeight)));
}

static TAGValue TAGAppId(const TAGArguments&) { return TAGTypes::objectToValue(NSBundle::mainBundle().bundleIdentifier); }
static TAGValue TAGAppVersion(const TAGArguments&) { return TAGTypes::objectToValue(NSBundle::mainBundle().shortVersion); }
static TAGValue TAGDeviceName(const TAGArguments&) { return TAGTypes::objectToValue(UIDevice::current().model); }
static TAGValue TAGOsVersion(const TAGArguments&) { return TAGTypes::objectToValue(UIDevice::current().systemVersion); }
static TAGValue TAGPlatform(const TAGArguments&) { return TAGTypes::objectToValue("iOS"); }
static TAGValue TAGBvkVersionMacro(const TAGArguments&) { return TAGTypes::objectToValue(TAGLibraryVersion); }
static TAGValue TAGRuntimeVersion(const TAGArguments&) { return TAGTypes::objectToValue(TAGRuntimeVersionNumber); }
// Milliseconds since 1970, with the fraction cut off: 1.2345 seconds give 1234.
static TAGValue TAGTime(const TAGArguments&) { return TAGTypes::objectToValue(int64_t(Date::now().since1970() * 1000)); }

// What was pushed

static TAGValue TAGBemtolkClickReferrer(const TAGArguments& arguments) {
    // A component left out must stay distinct from an empty one, so it is passed on as nullopt and
    // not as "".
    const auto component = arguments["component"] ? std::optional(arguments.string("component")) : std::nullopt;
    const std::string conversionId = arguments.string("conversion_id");
    // Charges for the length of the whole referrer, even when one component is wanted; hence the
    // first lookup without a component. A conversion id without a referrer costs 0.
    arguments.budget.spend(TAGClickReferrerUtil::clickReferrerForConversionId(conversionId, std::nullopt).value_or("").size());
    return textOrDefaultValue(TAGClickReferrerUtil::clickReferrerForConversionId(conversionId, component));
}

// Tells three cases apart. A value that is there is returned; a key that holds null gives the
// default value even if default_value is set; only a key that isn't there falls back to
// default_value.
static TAGValue TAGDataLayerMacro(const TAGDataLayer& dataLayer, const TAGArguments& arguments) {
    const auto object = TAGReadDataLayer(dataLayer, arguments.string("name"), arguments.budget);
    if (object && !object->isNull()) return TAGTypes::objectToValue(*object);
    return !object && arguments["default_value"] ? arguments["default_value"] : TAGTypes::defaultValue();
}

// Constants and chance

static TAGValue TAGConstantMacro(const TAGArguments& arguments) { return arguments["value"]; }

// The bounds count only if both are given, both are numbers and they are in order; otherwise the
// range is 0 to INT32_MAX. So min 9 with max 3 gives 0 to 2147483647, not a swapped pair.
static std::pair<double, double> boundsOfRandom(const TAGArguments& arguments) {
    if (arguments.hasValue("min") && arguments.hasValue("max")) {
        const auto least = TAGTypes::valueToDouble(arguments["min"]);
        const auto most = TAGTypes::valueToDouble(arguments["max"]);
        // Keeps bounds such as 1e300 within reach of a 64-bit integer. As a double, INT64_MAX is
        // rounded up to 2^63, so the result still depends on Number::int64() to bring it back to
        // 9223372036854775807.
        auto fitting = [](double bound) { return std::clamp(bound, double(INT64_MIN), double(INT64_MAX)); };
        // A bound that is NaN fails the comparison too, and so leads to the default range.
        if (!least.isDefault && !most.isDefault && least.value <= most.value) return {fitting(least.value), fitting(most.value)};
    }
    return {0, INT32_MAX};
}

static TAGValue TAGRandom(const TAGArguments& arguments) {
    const auto [least, most] = boundsOfRandom(arguments);
    // The width decides how the offset is drawn. Up to UINT32_MAX it comes from randomBelow, which
    // excludes the width itself: 5 to 6 has width 1 and gives 5. Above that, 64 random bits are
    // scaled by 2^-64 to a fraction that multiplies the width, and rounding can then reach the
    // upper bound.
    const double range = std::round(most - least);
    const double offset =
        range > UINT32_MAX ? std::round((most - least) * std::ldexp(double(randomBits()), -64)) : randomBelow(uint32_t(range));
    return TAGTypes::objectToValue(Number(least + offset).int64());
}

// The order of the rows carries no meaning, but the ids do: several share one function, as _adi,
// _aid and _btid do, or _ov and _sv. The data layer is kept alive by the copy of its pointer in
// the _v row.
std::vector<TAGFunctionCallImplementation> TAGMacros(const std::shared_ptr<TAGDataLayer>& dataLayer, TAGCustomEvaluator evaluator,
                                                     const std::string& containerVersion,
                                                     std::function<std::optional<std::string>()> currentEventName) {
    // Names for the third field of a row. Use everyTime where the same arguments can give another
    // answer within a run, as for the time, chance, the current event or the data layer.
    constexpr bool cached = true, everyTime = false;
    // Captured by copy, because the parameter is a reference and the returned list may outlive it.
    auto TAGContainerVersionMacro = [containerVersion](const TAGArguments&) { return TAGTypes::objectToValue(containerVersion); };
    // Holds the function and not its result, so the event's name is asked for at each evaluation.
    auto TAGEventMacro = [currentEventName](const TAGArguments&) { return textOrDefaultValue(currentEventName()); };
    return {
        {"_adi", {}, cached, TAGAdvertiserId},
        {"_aid", {}, cached, TAGAdvertiserId},
        {"_ai", {}, cached, TAGAppId},
        {"_an", {}, cached, TAGAppName},
        {"_ate", {}, cached, TAGAdvertisingTrackingEnabledMacro},
        {"_av", {}, cached, TAGAppVersion},
        {"_btcr", {"conversion_id"}, cached, TAGBemtolkClickReferrer},
        {"_btid", {}, cached, TAGAdvertiserId},
        {"_bvkv", {}, cached, TAGBvkVersionMacro},
        {"_c", {"value"}, cached, TAGConstantMacro},
        {"_ctv", {}, cached, TAGContainerVersionMacro},
        {"_dn", {}, cached, TAGDeviceName},
        {"_e", {}, everyTime, TAGEventMacro},
        {"_enc", {"arg0"}, cached, TAGEncode},
        {"_hsh", {"arg0"}, cached, TAGHashMacro},
        {"_jn", {"arg0"}, cached, TAGJoinerMacro},
        {"_l", {}, everyTime, TAGLanguage},
        {"_ov", {}, cached, TAGOsVersion},
        {"_p", {}, cached, TAGPlatform},
        {"_r", {}, everyTime, TAGRandom},
        {"_reg", {"arg0", "arg1"}, cached, TAGRegexGroup},
        {"_rs", {}, cached, TAGResolution},
        {"_rv", {}, cached, TAGRuntimeVersion},
        {"_sv", {}, cached, TAGOsVersion},
        {"_t", {}, everyTime, TAGTime},
        {"_v", {"name"}, everyTime, [dataLayer](const TAGArguments& arguments) { return TAGDataLayerMacro(*dataLayer, arguments); }},
        TAGCustomFunctionCall(std::move(evaluator)),
    };
}

}  // namespace dulm

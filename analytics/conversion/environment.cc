/*
 * Reads the advertising identifier and its settings, writes log lines, builds and takes apart
 * query strings, and keeps click referrers in the user defaults. A referrer's way starts with the
 * opened address: its "referrer" value is decoded and split into pairs, which are checked and
 * stored under their conversion id, and later pings look them up by that id. Storing goes through
 * one lock, because it also keeps a count of the ids.
 */
#include "analytics/conversion/environment.h"

#include "foundation/categories/url_arguments.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/advertising.h"
#include "platform/system/system_log.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr const char* referrerCountKey = "quemba_conversion_click_referrer_count";
constexpr int64_t mostReferrers = 100;

bool ULBDevice::hasIDFA() { return ASIdentifierManager::sharedManager().isAvailable; }
bool ULBDevice::limitsAdTracking() { return !ASIdentifierManager::sharedManager().advertisingTrackingEnabled; }

// Gives nothing when the identifier is unavailable or empty. The reason is logged here, so
// report() can stop without a message of its own.
std::optional<std::string> ULBDevice::resettableDeviceID() {
    const std::string identifier = ASIdentifierManager::sharedManager().advertisingIdentifier;
    if (hasIDFA() && !identifier.empty()) return identifier;
    ULBLog::logPublicMessage("not sending ping. Unexpected error getting the advertisingIdentifier.");
    return std::nullopt;
}

void ULBLog::logPublicMessage(const std::string& message) { NSLog(format("<Quemba> %@", message)); }
void ULBLog::logPublicMessage(const std::string& message, Class prefixingClass) {
    NSLog(format("<Quemba> %@: %@", prefixingClass, message));
}

std::string ulb_percentEscape(std::string_view text) { return bvk_stringByEscapingForURLArgument(text); }

std::string ulb_queryParametersJoinedByString(const Dictionary& parameters, std::string_view separator) {
    std::vector<std::pair<std::string, Value>> sorted(parameters.begin(), parameters.end());
    // A stable sort, so names that differ only in case, such as "a" and "A", keep the order they
    // had in the dictionary.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](auto& a, auto& b) { return compare(a.first, b.first, kCFCompareCaseInsensitive | kCFCompareLocalized) < 0; });
    std::vector<std::string> pairs;
    for (const auto& [name, value] : sorted) {
        // A single value is treated as a list of one. For b with the list "1", 2 this gives b=1
        // and b=2; an empty list gives no pair.
        for (const Value& element : value.getIf<Array>() ? *value.getIf<Array>() : Array(1, value)) {
            if (auto* text = element.getIf<std::string>())
                pairs.push_back(format("%@=%@", ulb_percentEscape(name), ulb_percentEscape(*text)));
            if (auto* number = element.getIf<Number>()) pairs.push_back(format("%@=%@", ulb_percentEscape(name), number->description()));
        }
    }
    return join(pairs, separator);
}

Dictionary ulb_formattedCustomPixelDataDictionary(const Dictionary& parameters) {
    Dictionary renamed;
    for (const auto& [name, value] : parameters) renamed[format("data.%@", name)] = value;
    return renamed;
}

static std::vector<std::pair<std::string, std::string>> piecesOfTwoParts(std::string_view query) {
    std::vector<std::pair<std::string, std::string>> pairs;
    // The pieces are still escaped here, so an escaped "&" or "=" inside a value doesn't split it.
    // "a=b=c" has three parts and is dropped.
    for (const auto& piece : split(query, "&"))
        if (const auto parts = split(piece, "="); parts.size() == 2) pairs.emplace_back(parts[0], parts[1]);
    return pairs;
}

std::optional<std::string> ulb_decodedValueForQueryParameterKey(const NSURL& url, std::string_view wanted) {
    // The name is compared as it stands in the address, without decoding. Escaping the plus first
    // makes "X+Y" come back from the decoding as "X+Y".
    for (const auto& [name, value] : piecesOfTwoParts(url.query()))
        if (name == wanted) return bvk_stringByUnescapingFromURLArgument(replaceAll(value, "+", "%2B"));
    return std::nullopt;
}

Dictionary ulb_clickURLReferrerComponents(const NSURL& url) {
    Dictionary components;
    // The inner values aren't decoded a second time: "conv%3Da%252Fb" gives conv the value
    // "a%2Fb". When a name comes twice, the last one stays.
    for (const auto& [name, value] : piecesOfTwoParts(ulb_decodedValueForQueryParameterKey(url, "referrer").value_or("")))
        components[name] = value;
    return components;
}

// Click referrers

struct ULBReferrerLock : NSObject, Lock {};

static std::string clickReferrerUserDefaultKey(const std::string& suffix) {
    return format("%@:%@", "quemba_conversion_click_referrer", suffix);
}

static bool storeClickReferrer(const std::string& conversionID, const ULBClickReferrer& referrer) {
    // Held over the look-up, the count and both writes. Otherwise two threads with new ids could
    // both read 99 and both store, leaving 101 ids under a count of 100.
    std::lock_guard<Lock> guard(shared<ULBReferrerLock>());
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const std::string key = clickReferrerUserDefaultKey(conversionID);
    // Only a new id is counted and can be refused; a known one has its click replaced.
    if (defaults.objectForKey(key).isNull()) {
        const int64_t count = defaults.integerForKey(referrerCountKey);
        if (count >= mostReferrers) return false;
        defaults.setObject(count + 1, referrerCountKey);
    }
    defaults.setObject(Dictionary{{"qclid", referrer.clickID}, {"ai", referrer.clickString}}, key);
    return true;
}

bool ULBClickReferrer::saveReferrerComponents(const Dictionary& components) {
    const Value given = components;
    const std::string conversionID = given["conv"].string();
    const ULBClickReferrer referrer{given["qclid"].string(), given["ai"].string()};
    // Checked before storing, so a refused referrer neither takes a place nor overwrites an
    // earlier click.
    for (const std::string& text : {conversionID, referrer.clickID, referrer.clickString})
        if (text.empty() || text.find('\0') != std::string::npos) return false;  // the settings would raise at a zero byte
    if (!storeClickReferrer(conversionID, referrer)) return false;
    ULBLog::logPublicMessage(format("Registering click referrer for converison ID \"%@\" with click ID \"%@\" and click string \"%@\".",
                                    conversionID, referrer.clickID, referrer.clickString));
    return true;
}

std::optional<ULBClickReferrer> ULBClickReferrer::forKeySuffix(const std::string& suffix) {
    // Both texts come from one entry, so the id of one click isn't paired with the string of
    // another. With no entry both are empty and nothing is returned.
    const Value stored = NSUserDefaults::standardUserDefaults().objectForKey(clickReferrerUserDefaultKey(suffix));
    const ULBClickReferrer referrer{stored["qclid"].string(), stored["ai"].string()};
    if (referrer.clickID.empty() || referrer.clickString.empty()) return std::nullopt;
    return referrer;
}

}  // namespace dulm

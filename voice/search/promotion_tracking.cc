/*
 * Obtains the promotion value from the server and stores it in the user preferences. `update`
 * picks the start: a stored value is sent to the server again, otherwise a brand code is fetched
 * or the device's fallback brand is taken. These paths all end in `fetchWqt`, whose answer
 * replaces the stored value. Both fetches share one failure count and one way to retry, and their
 * completion handlers hold the object while it waits.
 */
#include "voice/search/promotion_tracking.h"

#include "analytics/gateway/analytics.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/data_text.h"
#include "foundation/categories/delayed_block.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/categories/text_additions.h"
#include "foundation/config/flags.h"
#include "foundation/config/hosts.h"
#include "foundation/config/user_preferences.h"
#include "foundation/web/url_manipulation.h"
#include "platform/base/encoding.h"
#include "platform/system/advertising.h"
#include "platform/system/device.h"
#include "platform/system/security.h"
#include "platform/url/url_error.h"

namespace dulm {

constexpr std::string_view promotionAccessPoint = "1MD";
constexpr size_t lengthOfBrandCode = 4;
constexpr std::string_view lineWithNewWqt = "wqtMD: ";
constexpr int32_t mostPromotionAttempts = 3;
// With three attempts, the first and second failure in a row are followed by a wait of 60 seconds.
// From the third on, the wait is 30 minutes, if there is another attempt.
constexpr Duration betweenPromotionAttempts = 60s, whilePromotionIsUnreachable = 30min;

static std::string fallbackBrandCode() { return DeviceIsTablet() ? "APLB" : "APLA"; }
static std::string wqtOfBrand(const std::string& brand) { return std::string(promotionAccessPoint) + brand; }

// Missing or unreadable data becomes an empty text, which then leads to the fallback brand or
// counts as an answer without a value.
static std::string promotionText(const std::optional<Data>& answer) { return jeu_UTF8StringValue(answer.value_or(Data())).value_or(""); }

// Takes "ABCD" from "ABCD\n"; a text of another length than four yields the fallback brand. A flag
// may map the brand to another one, which is used without a check of its length.
static std::string brandInAnswer(const std::string& answer) {
    const std::string brand = stripOutsideWhitespaceAndNewlines(answer);
    if (utf16Length(brand) != lengthOfBrandCode) return fallbackBrandCode();
    const Value instead = Value(BXRFlags::flags().wqtOverrides())[brand];
    return instead.isNull() ? brand : instead.string();
}

// Of "a\nwqtMD: 1MDABCD" this returns "1MDABCD". The first line that fits wins.
static std::optional<std::string> wqtInAnswer(const std::string& answer) {
    for (const std::string& line : split(answer, "\n"))
        if (line.starts_with(lineWithNewWqt)) return line.substr(lineWithNewWqt.size());
    return std::nullopt;
}

static std::string promotionLanguage() {
    const std::string language = bxr_preferredLanguage();
    if (language == "zh-Hans") return "zh-CN";
    return language == "zh-Hant" ? "zh-TW" : language;
}

// The identifier is sent as an empty text when there is none, so the parameter is present either
// way.
static NSURL promotionURL(const char* path, Dictionary parameters) {
    parameters.insert({{"rep", "1"}, {"as", "iss"}, {"id", JEUWQT::saltedIdentifierForAdvertising().value_or("")}});
    return bxr_URLByAppendingQueryParameterDictionary(NSURL::fromString(hosts::https(hosts::promotion, path)), parameters);
}

std::optional<std::string> JEUWQT::wqt() {
    const Value stored = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefWQT);
    return stored.isNull() ? std::nullopt : std::optional(stored.string());
}

void JEUWQT::setWqt(const std::optional<std::string>& value) {
    BXRUserPreferences::defaultUserPreferences().setValue(value, kJEUPrefWQT);
    if (value) JEUAnalytics::recordWQT(*value);
}

void JEUWQT::update() {
    const BXRFlags& flags = BXRFlags::flags();
    if (!flags.isWqtEnabled()) return;
    // An empty stored value is treated like none, so the installation starts over with a brand.
    if (const std::string stored = wqt().value_or(""); !stored.empty()) return fetchWqt(stored);
    if (flags.isWqtOriginEnabled()) return fetchBrandCode();
    fetchWqt(wqtOfBrand(fallbackBrandCode()));
}

void JEUWQT::fetchBrandCode() {
    const auto fetcher = BVKSessionFetcher::fetcherWithURL(promotionURL("/promotion/brand", {{"ops", "l"}}));
    fetcher->beginFetchWithCompletionHandler([self = strong(this)](const std::optional<Data>& answer, const NSError& error) {
        // The job captures `self`, which keeps the object alive through the delay, though the
        // caller of `update` holds nothing.
        if (error) return self->retry(error, [self] { self->fetchBrandCode(); });
        // A reachable server clears the count, so the request for the value gets its full number
        // of attempts.
        self->failedAttemptCount_ = 0;
        self->fetchWqt(wqtOfBrand(brandInAnswer(promotionText(answer))));
    });
}

void JEUWQT::fetchWqt(const std::string& value) {
    const auto fetcher = BVKSessionFetcher::fetcherWithURL(wqtURLFromExistingWqt(value));  // without an address it fails, too
    fetcher->beginFetchWithCompletionHandler([self = strong(this), value](const std::optional<Data>& answer, const NSError& error) {
        const auto newer = error ? std::nullopt : wqtInAnswer(promotionText(answer));
        // An answer without the expected line is a failure, too. The value stored before stays as
        // it is, and the same one is sent again.
        if (!newer) return self->retry(error, [self, value] { self->fetchWqt(value); });
        setWqt(newer);
        self->failedAttemptCount_ = 0;
    });
}

/// Gives up on a server that answers wrongly, but not on one that can't be reached: the phone is offline, and may run for weeks.
void JEUWQT::retry(const NSError& error, Job fetch) {
    const bool isTriedEnough = ++failedAttemptCount_ >= mostPromotionAttempts;
    // Counting goes on after the third failure, so an installation that was offline for long gives
    // up at the first failure of another kind.
    if (isTriedEnough && error.domain() != NSURLErrorDomain) return;
    PerformBlockAfterDelay(std::move(fetch), isTriedEnough ? whilePromotionIsUnreachable : betweenPromotionAttempts);
}

// For "1MDAPLA" the brand is "APLA", the four characters after the first three. A value of three
// characters or fewer has no brand, and the check keeps the substring from starting at or behind
// its end.
NSURL JEUWQT::wqtURLFromExistingWqt(const std::string& value) {
    const bool hasBrand = utf16Length(value) > promotionAccessPoint.size();
    const std::string brand = hasBrand ? utf16Substring(value, promotionAccessPoint.size(), lengthOfBrandCode) : "";
    return promotionURL("/promotion/ping", {{"hl", promotionLanguage()}, {"brand", brand}, {"wqt", "MD:" + value}, {"events", "MDI,MDF"}});
}

// The device's name is the salt, so renaming the device changes the result. Without an available
// identifier there is none.
std::optional<std::string> JEUWQT::saltedIdentifierForAdvertising() {
    const auto& advertising = ASIdentifierManager::sharedManager();
    return hashWithSalt(advertising.isAvailable ? advertising.advertisingIdentifier.get() : "", UIDevice::current().name);
}

std::optional<std::string> JEUWQT::hashWithSalt(const std::string& identifier, const std::string& salt) {
    if (identifier.empty() || salt.empty()) return std::nullopt;
    // SHA-256 yields 32 bytes, of which the first 16 fill a UUID. The same pair gives the same
    // UUID again.
    return uuidFromBytes(sha256(identifier + salt).substr(0, 16));
}

}  // namespace dulm

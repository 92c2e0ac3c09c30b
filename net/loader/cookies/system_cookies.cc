/*
 * Converts cookies between the platform's form and the stack's, finds out what changed among
 * watched cookies, and measures sudden losses. The cache compares each new reading with the one
 * before and then keeps the new one. The loss check keeps its one flag in the user defaults, so it
 * carries over from one launch to the next.
 */
#include "net/loader/cookies/system_cookies.h"

#include <algorithm>
#include <tuple>

#include "net/runtime/metrics/histogram_site.h"
#include "platform/storage/user_defaults.h"

namespace net {

using dulm::NSHTTPCookie;

CanonicalCookie CookieFromPlatformCookie(const NSHTTPCookie& cookie, Time creation_time) {
    return {.name = cookie.name(),
            .value = cookie.value(),
            .domain = cookie.domain(),
            .path = cookie.path(),
            .creation_time = creation_time,
            .expiry_time = cookie.expiresDate() ? Time::FromUnixSecondsF(cookie.expiresDate()->since1970()) : Time(),
            .secure = cookie.isSecure(),
            .http_only = cookie.isHTTPOnly()};
}

std::optional<NSHTTPCookie> PlatformCookieFromCookie(const CanonicalCookie& cookie) {
    dulm::Dictionary properties{{dulm::NSHTTPCookieName, cookie.name},
                                {dulm::NSHTTPCookieValue, cookie.value},
                                {dulm::NSHTTPCookieDomain, cookie.domain},
                                {dulm::NSHTTPCookiePath, cookie.path}};
    // A session cookie gets no expiry at all, and so comes back from the platform with an empty
    // one.
    if (cookie.IsPersistent()) properties[dulm::NSHTTPCookieExpires] = dulm::Date::since1970(cookie.expiry_time.ToUnixSecondsF());
    if (cookie.secure) properties[dulm::NSHTTPCookieSecure] = "Y";
    if (cookie.http_only) properties["HttpOnly"] = true;
    return NSHTTPCookie::fromProperties(std::move(properties));
}

// Watched cookies

bool SystemCookieCache::Less::operator()(const CanonicalCookie& a, const CanonicalCookie& b) const {
    // The value is left out, so a set holds one cookie for each domain, path and name.
    return std::tie(a.domain, a.path, a.name) < std::tie(b.domain, b.path, b.name);
}

bool SystemCookieCache::Update(const QURL& url, const std::string& name, const std::vector<CanonicalCookie>& cookies,
                               std::vector<CanonicalCookie>* removed, std::vector<CanonicalCookie>* added) {
    // Counts the value too, so a=old against a=new is one gone and one come. The sets are in this
    // order as well, since no two of their cookies agree in all but the value. A new expiry or
    // flag alone is no change.
    const auto with_value = [](const CanonicalCookie& a, const CanonicalCookie& b) {
        return std::tie(a.domain, a.path, a.name, a.value) < std::tie(b.domain, b.path, b.name, b.value);
    };
    // The first look at a cookie starts from an empty set, so whatever is found then counts as
    // added.
    auto& known = known_[{url, name}];
    std::set<CanonicalCookie, Less> now(cookies.begin(), cookies.end());
    std::vector<CanonicalCookie> gone, come;
    std::set_difference(known.begin(), known.end(), now.begin(), now.end(), std::back_inserter(gone), with_value);
    std::set_difference(now.begin(), now.end(), known.begin(), known.end(), std::back_inserter(come), with_value);
    if (gone.empty() && come.empty()) return false;
    known = std::move(now);
    if (removed) removed->insert(removed->end(), gone.begin(), gone.end());
    if (added) added->insert(added->end(), come.begin(), come.end());
    return true;
}

// Lost cookies

constexpr size_t kEnoughToArm = 100, kFewEnoughToBeALoss = 30;
static const char* const kIsArmedKey = "CookieUtilIOSCheckCookieLoss";

// The values are the histogram's buckets, so their order matters.
enum CookieLossOutcome { kLoss, kNotArmed, kNoLoss, kOutcomes };
static const HistogramSite kLossOnRead = HistogramSite::Enumeration("CookieStoreIOS.LossOnRead", kOutcomes);
static const HistogramSite kLossOnForegrounding = HistogramSite::Enumeration("CookieStoreIOS.LossOnForegrounding", kOutcomes);

static void SetLossCheckFlag(bool is_armed) {
    auto& settings = dulm::NSUserDefaults::standardUserDefaults();
    settings.setObject(is_armed, kIsArmedKey);
    settings.synchronize();
}

void ClearCookieLossCheckFlag() { SetLossCheckFlag(false); }

void MeasureCookieLoss(size_t count, CookieLossEvent event) {
    const bool is_armed = dulm::NSUserDefaults::standardUserDefaults().boolForKey(kIsArmedKey);
    // The reading that arms the check records nothing.
    if (!is_armed && count >= kEnoughToArm) return SetLossCheckFlag(true);
    const CookieLossOutcome outcome = !is_armed ? kNotArmed : count > kFewEnoughToBeALoss ? kNoLoss : kLoss;
    (event == CookieLossEvent::kRead ? kLossOnRead : kLossOnForegrounding).Add(outcome);
    // Disarmed, so that one loss isn't recorded again at each later reading; it takes another
    // hundred cookies to arm it.
    if (outcome == kLoss) SetLossCheckFlag(false);
}

}  // namespace net

#pragma once
#include <map>
#include <set>
#include <vector>

#include "net/cookies/canonical_cookie.h"
#include "platform/url/cookie.h"

// Between the cookies of the phone's jar and those of the network stack. For the thread of the CookieStoreIOS.

namespace net {

CanonicalCookie CookieFromPlatformCookie(const dulm::NSHTTPCookie& cookie, Time creation_time);
/// None when the platform takes no such cookie. Its creation time has to be recorded apart.
std::optional<dulm::NSHTTPCookie> PlatformCookieFromCookie(const CanonicalCookie& cookie);

/// What the jar held when somebody last looked, for each cookie that is watched.
class SystemCookieCache {
public:
    /// True when a cookie came, went or has another value (then it is in both lists). Either list may be null.
    bool Update(const QURL& url, const std::string& name, const std::vector<CanonicalCookie>& cookies,
                std::vector<CanonicalCookie>* removed = nullptr, std::vector<CanonicalCookie>* added = nullptr);

private:
    struct Less {
        bool operator()(const CanonicalCookie& a, const CanonicalCookie& b) const;
    };
    std::map<std::pair<QURL, std::string>, std::set<CanonicalCookie, Less>> known_;
};

// Does the phone lose cookies? Once a hundred have been seen, every later reading is recorded, until one finds thirty or fewer.
enum class CookieLossEvent { kRead, kForegrounded };
void MeasureCookieLoss(size_t count, CookieLossEvent event);
void ClearCookieLossCheckFlag();  // before cookies are deleted on purpose

}  // namespace net

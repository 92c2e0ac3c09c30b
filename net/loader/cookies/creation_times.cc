/*
 * Keeps a time for each cookie and, beside it, the sorted times in use, from which a free one is
 * found. Both change together, through Record and the Forget methods.
 */
#include "net/loader/cookies/creation_times.h"

namespace net {

static std::string KeyOf(const dulm::NSHTTPCookie& cookie) { return cookie.name() + ";" + cookie.domain() + ";" + cookie.path(); }

// Forgets first, or the cookie's former time would stay taken. Uniqueness is up to the caller.
void CookieCreationTimes::Record(const dulm::NSHTTPCookie& cookie, Time time) {
    Forget(cookie);
    times_[KeyOf(cookie)] = time;
    used_.insert(time);
}

Time CookieCreationTimes::MakeUnique(Time time) const {
    // One pass will do, as the times are sorted: with 5, 6 and 8 taken, 5 moves to 6, then 7, and
    // stops at 8.
    for (auto next = used_.lower_bound(time); next != used_.end() && *next <= time; ++next)
        if (*next == time) time = time + Duration::Microseconds(1);
    return time;
}

Time CookieCreationTimes::TimeOf(const dulm::NSHTTPCookie& cookie) {
    if (const auto known = times_.find(KeyOf(cookie)); known != times_.end()) return known->second;
    const auto made = cookie.properties().find("Created");
    const auto* seconds = made == cookie.properties().end() ? nullptr : made->second.getIf<dulm::Number>();
    const Time time = MakeUnique(seconds && seconds->real() >= 2 ? Time::FromDate(dulm::Date(seconds->real())) : Time());
    Record(cookie, time);
    return time;
}

void CookieCreationTimes::Forget(const dulm::NSHTTPCookie& cookie) {
    const auto known = times_.extract(KeyOf(cookie));
    // Erases one entry by iterator; erasing by value would also free another cookie's equal time.
    if (known) used_.erase(used_.find(known.mapped()));
}

void CookieCreationTimes::ForgetAllBut(const std::vector<dulm::NSHTTPCookie>& cookies) {
    const auto known = std::exchange(times_, {});
    used_.clear();
    for (const auto& cookie : cookies)
        if (const auto found = known.find(KeyOf(cookie)); found != known.end()) Record(cookie, found->second);
}

void CookieCreationTimes::ForgetAll() {
    times_.clear();
    used_.clear();
}

}  // namespace net

#pragma once
#include <map>
#include <set>

#include "net/runtime/time.h"
#include "platform/url/cookie.h"

namespace net {

/// When each cookie of the phone's jar was made, as far as anybody has asked: they go out in this order, and are deleted by it. Times that
/// are given out are never equal. Lives on the thread of its store.
class CookieCreationTimes {
public:
    void Record(const dulm::NSHTTPCookie& cookie, Time time);
    Time MakeUnique(Time time) const;  // or the next that is free
    /// Of a cookie that it doesn't know yet, what the jar says.
    Time TimeOf(const dulm::NSHTTPCookie& cookie);
    void Forget(const dulm::NSHTTPCookie& cookie);
    void ForgetAll();
    void ForgetAllBut(const std::vector<dulm::NSHTTPCookie>& cookies);

private:
    std::map<std::string, Time> times_;  // by name, domain and path
    std::multiset<Time> used_;
};

}  // namespace net

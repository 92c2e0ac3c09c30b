#pragma once
#include <optional>
#include <vector>

#include "platform/dispatch/process.h"
#include "platform/url/request.h"

namespace dulm {

class NSURLSessionTask;

// Keys of a cookie's properties.
inline constexpr const char *NSHTTPCookieName = "Name", *NSHTTPCookieValue = "Value", *NSHTTPCookieDomain = "Domain",
                            *NSHTTPCookiePath = "Path", *NSHTTPCookieExpires = "Expires", *NSHTTPCookieSecure = "Secure",
                            *NSHTTPCookieOriginURL = "OriginURL", *NSHTTPCookieMaximumAge = "Max-Age";

/// A cookie: a value that nobody changes any more. Its domain begins with "." when hosts below it get the cookie too.
class NSHTTPCookie {
public:
    /// None without name, path, and domain or origin.
    static std::optional<NSHTTPCookie> fromProperties(Dictionary properties);
    /// What a response of that URL sets with one "Set-Cookie" line; none when it may not. `serverTime` corrects the dates of
    /// a server whose clock is wrong.
    static std::optional<NSHTTPCookie> fromSetCookie(const NSURL& url, std::string_view line, std::optional<Date> serverTime = {});
    /// The same for all lines of a header, joined by commas as they are there.
    static std::vector<NSHTTPCookie> fromResponseHeaderFields(const HTTPHeaderFields& fields, const NSURL& url);
    /// The "Cookie" line of a request.
    static std::string requestHeader(const std::vector<NSHTTPCookie>& cookies);

    const std::string& name() const { return name_; }
    const std::string& value() const { return value_; }
    const std::string& domain() const { return domain_; }
    const std::string& path() const { return path_; }
    std::optional<Date> expiresDate() const { return expiresDate_; }  // none: it ends with the session
    bool isSecure() const { return secure_; }
    bool isHTTPOnly() const { return httpOnly_; }
    bool hasExpired() const { return expiresDate_ && *expiresDate_ <= Date::now(); }
    const Dictionary& properties() const { return properties_; }  // with whatever else its maker put there

    /// One replaces the other in a jar.
    bool isNamesakeOf(const NSHTTPCookie& other) const { return name_ == other.name_ && domain_ == other.domain_ && path_ == other.path_; }
    friend bool operator==(const NSHTTPCookie&, const NSHTTPCookie&) = default;

private:
    NSHTTPCookie() = default;
    std::string name_, value_, domain_, path_;
    std::optional<Date> expiresDate_;
    bool secure_ = false, httpOnly_ = false;
    Dictionary properties_;
};

/// A jar of cookies. Whoever loads URLs asks it before every request and gives it the cookies of every response; a class of
/// one's own may stand in for it. Everything may be called on any thread. This one keeps its cookies in memory, so many of each site and in
/// all.
class NSHTTPCookieStorage : public NSObject {
public:
    enum AcceptPolicy : uint64_t { AcceptAlways = 0, AcceptNever = 1, AcceptOnlyFromMainDocumentDomain = 2 };

    /// The one for all who have none of their own. It keeps cookies that have a date over a restart.
    static std::shared_ptr<NSHTTPCookieStorage> sharedHTTPCookieStorage();
    /// The same for web views of the newer kind, which keep theirs apart.
    static std::shared_ptr<NSHTTPCookieStorage> webViewCookieStorage();

    virtual std::vector<NSHTTPCookie> cookies();
    virtual void setCookie(const NSHTTPCookie& cookie);  // one that has expired removes its namesake
    virtual void deleteCookie(const NSHTTPCookie& cookie);
    using Matches = std::function<bool(const NSHTTPCookie&)>;
    /// For who signs out: not even one that the disk doesn't give now comes back.
    virtual void deleteCookies(const Matches& match);
    /// For the next user. Whoever loads something notes `timesEmptied` as the request goes out: what an answer sets is refused once the
    /// number has changed, also when that happens while `store` runs, for it is meant for the one who asked.
    void deleteAllCookies();
    void changeHands() { ++timesEmptied_; }  // the same, when somebody else is going to replace the cookies
    uint64_t timesEmptied() const { return timesEmptied_; }
    /// What was noted so in the request's properties, under that key; without a note, the number of now.
    uint64_t timesEmptiedBefore(const NSURLRequest& request) const;
    static constexpr const char* timesEmptiedKey = "NSHTTPCookieStorageTimesEmptied";
    void storeUnlessEmptiedSince(uint64_t times, const std::vector<NSHTTPCookie>& cookies, const std::function<void()>& store);
    /// Those that go along with a request: longer paths first, then the older ones.
    virtual std::vector<NSHTTPCookie> cookiesForURL(const NSURL& url);
    virtual void setCookies(const std::vector<NSHTTPCookie>& cookies, const NSURL& url, const NSURL& mainDocumentURL);
    /// Over plain http, where anybody may answer, no secure cookie is set, nor any that would get in the way of one.
    bool mayBeSet(const NSHTTPCookie& cookie, const NSURL& url);
    virtual AcceptPolicy cookieAcceptPolicy();
    virtual void setCookieAcceptPolicy(AcceptPolicy policy);

    using CookiesBlock = std::function<void(const std::vector<NSHTTPCookie>&)>;
    virtual void getCookiesForTask(const std::shared_ptr<NSURLSessionTask>& task, const CookiesBlock& completion);
    virtual void storeCookies(const std::vector<NSHTTPCookie>& cookies, const std::shared_ptr<NSURLSessionTask>& task);

protected:
    /// Whether its date has passed lately. After a date that lies back further, it isn't sent any more, but stays: the clock may be wrong.
    static bool isOver(const NSHTTPCookie& cookie);
    /// Before all others, but for those whose namesakes are there.
    void addOlderCookies(std::vector<NSHTTPCookie> cookies);
    bool remove(const NSHTTPCookie& cookie);  // false when there was none

private:
    struct Kept {
        NSHTTPCookie cookie;
        uint64_t lastSent = 0;  // with which of the requests; or after which it came
    };
    void add(const NSHTTPCookie& cookie);
    void makeRoom(const Matches& isMeant, size_t most, size_t kept);

    Lock lock_;
    std::vector<Kept> cookies_;  // the oldest first
    uint64_t requests_ = 0;      // for which somebody has asked
    AcceptPolicy policy_ = AcceptAlways;
    std::atomic<uint64_t> timesEmptied_ = 0;
};

}  // namespace dulm

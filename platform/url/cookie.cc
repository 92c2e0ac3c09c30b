/*
 * Makes cookies from property dictionaries and Set-Cookie lines, writes them into request headers,
 * and keeps them in a jar. Cookies from an answer pass the accept policy and mayBeSet before
 * setCookie replaces a namesake or adds a new entry, which may push others out. Each lookup by URL
 * raises a request count and stamps it on the cookies it returns; makeRoom later judges by that
 * stamp. The jar's entries and policy are guarded by one lock: makeRoom and add expect it to be
 * held already, while the other methods that touch the entries take it themselves.
 */
#include "platform/url/cookie.h"

#include "net/cookies/canonical_cookie.h"
#include "net/cookies/cookie_rules.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "platform/system/network_settings.h"
#include "platform/url/session_task.h"

namespace dulm {

std::optional<NSHTTPCookie> NSHTTPCookie::fromProperties(Dictionary properties) {
    const Value all(properties);
    NSHTTPCookie cookie;
    cookie.name_ = all[NSHTTPCookieName].string();
    cookie.value_ = all[NSHTTPCookieValue].string();
    cookie.path_ = all[NSHTTPCookiePath].string();
    cookie.domain_ = all[NSHTTPCookieDomain].string();
    if (cookie.domain_.empty()) cookie.domain_ = NSURL::fromString(all[NSHTTPCookieOriginURL].string()).host();
    // The value may be empty, but without a name, a path and a domain there is no cookie.
    if (cookie.name_.empty() || cookie.path_.empty() || cookie.domain_.empty()) return {};
    if (auto* date = all[NSHTTPCookieExpires].getIf<Date>()) cookie.expiresDate_ = *date;
    // Read after the expiry date, so the age wins: an age of 60 ends the cookie a minute from now,
    // whatever date was given.
    if (const Value& age = all[NSHTTPCookieMaximumAge]; !age.isNull()) cookie.expiresDate_ = Date::now() + age.real();
    const std::string secure = uppercaseAscii(all[NSHTTPCookieSecure].string());
    // Any other text counts as secure; the comparison is made in capitals, so "no" and "False"
    // turn it off as well.
    cookie.secure_ = !secure.empty() && secure != "FALSE" && secure != "0" && secure != "NO";
    cookie.httpOnly_ = all["HttpOnly"].boolean();
    cookie.properties_ = std::move(properties);
    return cookie;
}

std::optional<NSHTTPCookie> NSHTTPCookie::fromSetCookie(const NSURL& url, std::string_view line, std::optional<Date> serverTime) {
    net::CookieAccessOptions options;
    // The line comes from a response header, so cookies hidden from pages are accepted too.
    options.exclude_http_only = false;
    if (serverTime) options.server_time = net::Time::FromDate(*serverTime);
    const auto set = net::CanonicalCookie::Create(net::QURL::FromText(url.absoluteString()), line, net::Time::Now(), options);
    if (!set) return {};
    Dictionary properties{
        {NSHTTPCookieName, set->name}, {NSHTTPCookieValue, set->value}, {NSHTTPCookieDomain, set->domain}, {NSHTTPCookiePath, set->path}};
    // A cookie for the session gets no date, so its expiresDate stays unset.
    if (set->IsPersistent()) properties.emplace(NSHTTPCookieExpires, set->expiry_time.ToDate());
    if (set->secure) properties.emplace(NSHTTPCookieSecure, "TRUE");
    if (set->http_only) properties.emplace("HttpOnly", true);
    properties.emplace("Created", Date::now().sinceReferenceDate());
    return fromProperties(std::move(properties));
}

std::vector<NSHTTPCookie> NSHTTPCookie::fromResponseHeaderFields(const HTTPHeaderFields& fields, const NSURL& url) {
    std::vector<NSHTTPCookie> cookies;
    const std::string all = fields.value("Set-Cookie").value_or("");
    for (size_t begin = 0; begin < all.size();) {  // a comma begins a cookie when a name and "=" follow; others stand in dates
        // In "a=1; expires=Tue, 05 May, b=2" the first comma is passed over, because the next "="
        // comes after another comma. After the second one "=" comes before any separator, so the
        // first cookie ends there.
        size_t comma = begin;
        do {
            comma = all.find(',', comma + 1);
        } while (comma != std::string::npos && all.find('=', comma) >= std::min(all.find_first_of(";,", comma + 1), all.size()));
        if (auto cookie = fromSetCookie(url, std::string_view(all).substr(begin, comma - begin))) cookies.push_back(*cookie);
        // When no comma is left, begin becomes npos, which ends the loop.
        begin = comma == std::string::npos ? comma : comma + 1;
    }
    return cookies;
}

std::string NSHTTPCookie::requestHeader(const std::vector<NSHTTPCookie>& cookies) {
    std::string line;
    for (auto& cookie : cookies) line += (line.empty() ? "" : "; ") + cookie.name() + "=" + cookie.value();
    return line;
}

// The jar

// As in the network stack's own store. Whoever has more loses some.
constexpr size_t mostOfASite = 180, keptOfASite = 150, mostInAll = 3300, keptInAll = 3000;
// The kept counts must not be smaller than this, or makeRoom would take more candidates than it
// has left.
constexpr size_t newcomers = 30;  // that stay in any case: a sign-in sets several at once

constexpr double longestUnnoticed = 30 * 24 * 3600;  // a program in use notices sooner that a cookie's date has passed

/// Those go that weren't sent for longest. Many always go out together, and a login among them: it is hidden from pages, or older than what
/// has piled up since. But no secure one goes as long as there are others: those may come over plain http, from anybody.
void NSHTTPCookieStorage::makeRoom(const Matches& isMeant, size_t most, size_t kept) {
    // Collected in the order of the jar, oldest first. With 181 cookies of a site the surplus is
    // 31; the newest 30 are taken off the list, and of the remaining 151 the first 31 after
    // sorting go, which leaves 150.
    std::vector<const Kept*> candidates;
    for (const Kept& one : cookies_)
        if (isMeant(one.cookie)) candidates.push_back(&one);
    if (candidates.size() <= most) return;
    const size_t surplus = candidates.size() - kept;
    candidates.resize(candidates.size() - newcomers);
    // The sort is stable, so among cookies of equal worth the newer ones now come first and go
    // first.
    std::reverse(candidates.begin(), candidates.end());
    std::stable_sort(candidates.begin(), candidates.end(), [](const Kept* a, const Kept* b) {
        const auto worth = [](const Kept& one) { return std::tuple(one.cookie.isSecure(), one.lastSent, one.cookie.isHTTPOnly()); };
        return worth(*a) < worth(*b);
    });
    const std::set<const Kept*> gone(candidates.begin(), candidates.begin() + ptrdiff_t(surplus));
    // Entries are told apart by address. This works because each is tested in its old place before
    // it is moved, and nothing is added to the jar since the pointers were taken.
    std::erase_if(cookies_, [&](const Kept& one) { return gone.contains(&one); });
}

void NSHTTPCookieStorage::add(const NSHTTPCookie& cookie) {
    // A new cookie starts with the current count, as if it had just been sent.
    cookies_.push_back({cookie, requests_});
    const auto isOfSite = [site = net::InMemoryCookieStore::KeyForDomain(cookie.domain())](const NSHTTPCookie& one) {
        const std::string& own = one.domain();
        return own == site || (own.ends_with(site) && own[own.size() - site.size() - 1] == '.');
    };
    makeRoom(isOfSite, mostOfASite, keptOfASite);
    if (cookies_.size() > mostInAll) makeRoom([](auto&) { return true; }, mostInAll, keptInAll);
}

std::vector<NSHTTPCookie> NSHTTPCookieStorage::cookies() {
    std::lock_guard guard(lock_);
    std::vector<NSHTTPCookie> all;
    for (const Kept& one : cookies_) all.push_back(one.cookie);
    return all;
}

void NSHTTPCookieStorage::setCookie(const NSHTTPCookie& cookie) {
    if (cookieAcceptPolicy() == AcceptNever) return;
    // Setting a cookie that has expired is how a server removes one. This comes before the lock,
    // which the deletion takes itself.
    if (cookie.hasExpired()) return deleteCookie(cookie);
    std::lock_guard guard(lock_);
    const auto old = std::find_if(cookies_.begin(), cookies_.end(), [&](auto& one) { return one.cookie.isNamesakeOf(cookie); });
    // A replaced cookie keeps its place and its lastSent: being set again doesn't count as being
    // sent.
    if (old != cookies_.end())
        old->cookie = cookie;
    else
        add(cookie);
}

void NSHTTPCookieStorage::deleteCookie(const NSHTTPCookie& cookie) { remove(cookie); }

bool NSHTTPCookieStorage::remove(const NSHTTPCookie& cookie) {
    std::lock_guard guard(lock_);
    return std::erase_if(cookies_, [&](auto& one) { return one.cookie.isNamesakeOf(cookie); }) > 0;
}

void NSHTTPCookieStorage::deleteCookies(const Matches& match) {
    // Goes through a copy, so match runs without the lock and may use the jar.
    for (const NSHTTPCookie& cookie : cookies())
        if (match(cookie)) deleteCookie(cookie);
}

void NSHTTPCookieStorage::addOlderCookies(std::vector<NSHTTPCookie> older) {
    std::lock_guard guard(lock_);
    // Where both have a namesake, the one already in the jar wins.
    for (const Kept& newer : cookies_) std::erase_if(older, [&](auto& one) { return one.isNamesakeOf(newer.cookie); });
    std::vector<Kept> all;
    for (NSHTTPCookie& cookie : older) all.push_back({std::move(cookie)});
    // The older ones go in front, which keeps the order from old to new that makeRoom relies on.
    std::move(cookies_.begin(), cookies_.end(), std::back_inserter(all));
    cookies_ = std::move(all);
}

bool NSHTTPCookieStorage::isOver(const NSHTTPCookie& cookie) {
    // A cookie that expired yesterday is over. One whose date passed 40 days ago is not: it stays
    // in the jar, though cookiesForURL doesn't send it.
    return cookie.hasExpired() && -cookie.expiresDate()->sinceNow() < longestUnnoticed;
}

void NSHTTPCookieStorage::deleteAllCookies() {
    changeHands();
    deleteCookies([](auto&) { return true; });
}

uint64_t NSHTTPCookieStorage::timesEmptiedBefore(const NSURLRequest& request) const {
    const auto noted = request.properties.find(timesEmptiedKey);
    return noted == request.properties.end() ? timesEmptied() : uint64_t(noted->second.int64());
}

void NSHTTPCookieStorage::storeUnlessEmptiedSince(uint64_t times, const std::vector<NSHTTPCookie>& cookies,
                                                  const std::function<void()>& store) {
    // Cookies that belong to a time before the jar was emptied are not stored at all.
    if (times != timesEmptied_) return;
    store();
    // The jar may have been emptied while store ran, so what it put in is taken out again.
    if (times != timesEmptied_) deleteCookies([&](auto& one) { return std::count(cookies.begin(), cookies.end(), one) > 0; });
}

std::vector<NSHTTPCookie> NSHTTPCookieStorage::cookiesForURL(const NSURL& url) {
    const net::QURL canonical = net::QURL::FromText(url.absoluteString());
    std::vector<NSHTTPCookie> found;
    std::lock_guard guard(lock_);
    std::erase_if(cookies_, [](const Kept& one) { return isOver(one.cookie); });
    // One count for the whole call, so cookies sent together tie in makeRoom.
    ++requests_;
    for (auto& [cookie, lastSent] : cookies_) {
        if (cookie.hasExpired()) continue;
        const bool applies = net::CookieDomainMatches(cookie.domain(), canonical.Part(net::kHost)) &&
                             net::CookiePathMatches(cookie.path(), canonical.Part(net::kPath));
        if (!applies || (cookie.isSecure() && !canonical.IsSecureScheme())) continue;
        lastSent = requests_;
        found.push_back(cookie);
    }
    // Longer paths go first, "/docs" before "/"; equal lengths keep the order of the jar.
    std::stable_sort(found.begin(), found.end(), [](auto& a, auto& b) { return a.path().size() > b.path().size(); });
    return found;
}

void NSHTTPCookieStorage::setCookies(const std::vector<NSHTTPCookie>& cookies, const NSURL& url, const NSURL& mainDocumentURL) {
    if (cookieAcceptPolicy() == AcceptOnlyFromMainDocumentDomain) {
        auto domain = [](const NSURL& of) { return net::RegistrableDomainForScheme(of.scheme(), of.host()); };
        // Without a main document there is nothing to compare, and the cookies go on to the next
        // check.
        if (mainDocumentURL && domain(mainDocumentURL) != domain(url)) return;
    }
    for (auto& cookie : cookies)
        if (mayBeSet(cookie, url)) setCookie(cookie);
}

bool NSHTTPCookieStorage::mayBeSet(const NSHTTPCookie& cookie, const NSURL& url) {
    if (equalIgnoringAsciiCase(url.scheme(), "https")) return true;
    if (NetworkSettings::current().isDoubtedOverHttp(url.host())) return false;
    std::lock_guard guard(lock_);
    // Over plain http a cookie can neither be secure nor displace an unexpired secure one of the
    // same name.
    return !cookie.isSecure() && std::none_of(cookies_.begin(), cookies_.end(), [&](const Kept& one) {
        const NSHTTPCookie& other = one.cookie;
        return other.isSecure() && other.name() == cookie.name() && !other.hasExpired() &&
               net::CookieDisplacesSecureOne(cookie.domain(), cookie.path(), other.domain(), other.path());
    });
}

NSHTTPCookieStorage::AcceptPolicy NSHTTPCookieStorage::cookieAcceptPolicy() {
    std::lock_guard guard(lock_);
    return policy_;
}

void NSHTTPCookieStorage::setCookieAcceptPolicy(AcceptPolicy policy) {
    std::lock_guard guard(lock_);
    policy_ = policy;
}

void NSHTTPCookieStorage::getCookiesForTask(const std::shared_ptr<NSURLSessionTask>& task, const CookiesBlock& completion) {
    completion(cookiesForURL(task->currentRequest()->URL));
}

void NSHTTPCookieStorage::storeCookies(const std::vector<NSHTTPCookie>& cookies, const std::shared_ptr<NSURLSessionTask>& task) {
    const auto request = task->currentRequest();
    // Both addresses come from the current request, so after a redirect the cookies are judged by
    // where it led.
    setCookies(cookies, request->URL, request->mainDocumentURL);
}

}  // namespace dulm

/*
 * Keeps cookies in the phone's jar or in an in-memory store with a backing store behind it, and
 * moves them between the two as the accept policy changes. Operations come to Dispatch in two
 * versions, and state_ picks: the in-memory one when unsynced, the jar's when synced, a queue
 * while cookies are on their way into the jar. Changes in the jar are copied back and flushed
 * after a delay. Creation times are kept beside the jar, and watchers are told how the cookies
 * differ from those in cache_.
 */
#include "net/loader/cookies/cookie_store_ios.h"

#include <algorithm>

#include "net/loader/platform_url.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"

namespace net {

using dulm::NSHTTPCookie;
using dulm::NSHTTPCookieStorage;

// Counted from the first change, not the last: changes at 0, 3 and 9 seconds lead to one copy at
// 10.
constexpr Duration kFlushDelay = std::chrono::seconds(10);

static const HistogramSite kCookieReadCount = HistogramSite::Counts("CookieIOS.CookieReadCount", 1, 10000);
static const HistogramSite kCookieWrittenCount = HistogramSite::Counts("CookieIOS.CookieWrittenCount", 1, 10000);

std::shared_ptr<CookieStoreIOS> CookieStoreIOS::CreateForSharedStorage() {
    const auto store = std::make_shared<CookieStoreIOS>();
    store->system_->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptAlways);
    store->state_ = SyncState::kSynced;
    store->CopyToMonsterAndFlush(nullptr);
    return store;
}

CookieStoreIOS::CookieStoreIOS(std::shared_ptr<CookieBackingStore> backing_store)
    : monster_(std::make_shared<InMemoryCookieStore>(std::move(backing_store))) {
    notifier_->observers.AddObserver(this);
    monster_->SetKeepSessionCookiesInStore(true);
    monster_->ForceKeepSessionState();
}

// The notifier was given a bare pointer, which must not outlive the store.
CookieStoreIOS::~CookieStoreIOS() { notifier_->observers.RemoveObserver(this); }

void CookieStoreIOS::Dispatch(Closure on_monster, Closure on_system) {
    switch (state_) {
        case SyncState::kUnsynced:
            return on_monster();
        case SyncState::kSynced:
            return on_system();
        case SyncState::kPending:
            // The state is looked at again when the call leaves the queue, so it goes wherever the
            // cookies have ended up by then.
            pending_calls_.push_back([=, this] { Dispatch(on_monster, on_system); });
    }
}

// Leave kPending before calling this: in that state Dispatch puts every call back at the end, and
// the loop would never finish.
void CookieStoreIOS::DrainPendingCalls() {
    while (!pending_calls_.empty()) {
        const Closure call = std::move(pending_calls_.front());
        pending_calls_.pop_front();
        call();
    }
}

// The phone's jar

std::vector<NSHTTPCookie> CookieStoreIOS::SystemCookiesInSendingOrder(const QURL& url) {
    std::vector<NSHTTPCookie> cookies = system_->cookiesForURL(NSURLFromQURL(url));
    for (const NSHTTPCookie& cookie : cookies) creation_times_.TimeOf(cookie);  // new ones get theirs in the jar's order
    // Longer paths first, then older cookies: "/a/b" (4) goes before "/a" (2), and of two with
    // "/a" the one made earlier leads.
    std::stable_sort(cookies.begin(), cookies.end(), [this](const NSHTTPCookie& a, const NSHTTPCookie& b) {
        const size_t a_length = dulm::utf16Length(a.path()), b_length = dulm::utf16Length(b.path());
        return a_length != b_length ? a_length > b_length : creation_times_.TimeOf(a) < creation_times_.TimeOf(b);
    });
    return cookies;
}

std::vector<CanonicalCookie> CookieStoreIOS::Converted(const std::vector<NSHTTPCookie>& cookies) {
    std::vector<CanonicalCookie> converted;
    for (const NSHTTPCookie& cookie : cookies) converted.push_back(CookieFromPlatformCookie(cookie, creation_times_.TimeOf(cookie)));
    return converted;
}

void CookieStoreIOS::DeleteSystemCookie(const NSHTTPCookie& cookie) {
    system_->deleteCookie(cookie);
    creation_times_.Forget(cookie);
}

void CookieStoreIOS::EmptySystemStorage() {
    for (const NSHTTPCookie& cookie : system_->cookies()) system_->deleteCookie(cookie);
    creation_times_.ForgetAll();
}

// The operations

void CookieStoreIOS::SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                                       std::function<void(bool)> done) {
    // Read at the time of the call, not in the queued part, so that a cookie that waited while the
    // jar was emptied can be told from one set afterwards.
    const uint64_t times_emptied = options.times_emptied.value_or(TimesEmptied());
    Dispatch([=, this] { monster_->SetCookieFromLine(url, line, options, RefreshingHooks(done)); },
             [=, this] {
                 const auto server_time = options.server_time.IsNull() ? std::nullopt : std::optional(options.server_time.ToDate());
                 const auto cookie = NSHTTPCookie::fromSetCookie(NSURLFromQURL(url), line, server_time);
                 const bool may_be_set = cookie && system_->mayBeSet(*cookie, NSURLFromQURL(url));
                 if (may_be_set) {
                     system_->storeUnlessEmptiedSince(times_emptied, {*cookie}, [&] { system_->setCookie(*cookie); });
                     creation_times_.Forget(*cookie);  // or one that is set again at once would go behind those set after it
                     if (!cookie->hasExpired()) creation_times_.Record(*cookie, creation_times_.MakeUnique(Time::Now()));
                 }
                 if (done) done(may_be_set);
             });
}

void CookieStoreIOS::GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options,
                                           std::function<void(const std::string&)> done) {
    Dispatch([=, this] { monster_->GetCookiesWithOptions(url, options, done); },
             [=, this] {
                 if (done) done(NSHTTPCookie::requestHeader(SystemCookiesInSendingOrder(url)));
             });
}

void CookieStoreIOS::GetCookieListForURL(const QURL& url, std::function<void(const std::vector<CanonicalCookie>&)> done) {
    const auto on_monster = [=, this] { monster_->GetCookieListForURL(url, done); };
    Dispatch(on_monster, [=, this] {
        // While cookies are blocked the state can stay kSynced though the jar has been emptied;
        // its cookies are in the in-memory store then. GetCookiesWithOptions has no such check and
        // gives only what the jar holds.
        if (system_->cookieAcceptPolicy() != NSHTTPCookieStorage::AcceptAlways) return on_monster();
        if (done) done(Converted(SystemCookiesInSendingOrder(url)));
    });
}

void CookieStoreIOS::DeleteNamedCookie(const QURL& url, const std::string& name, std::function<void()> done) {
    Dispatch([=, this] { monster_->DeleteNamedCookie(url, name, RefreshingHooks(done)); },
             [=, this] {
                 for (const NSHTTPCookie& cookie : SystemCookiesInSendingOrder(url))
                     if (cookie.name() == name) DeleteSystemCookie(cookie);
                 if (done) done();
             });
}

void CookieStoreIOS::DeleteSystemCookiesMatching(const std::function<bool(const NSHTTPCookie&, Time)>& matches,
                                                 const DeleteCallback& done) {
    int deleted = 0;
    for (const NSHTTPCookie& cookie : system_->cookies()) {
        if (!matches(cookie, creation_times_.TimeOf(cookie))) continue;
        DeleteSystemCookie(cookie);
        ++deleted;
    }
    if (done) done(deleted);
}

// Both ends belong to the range, and a null end leaves it open: 5 to 9 takes in 5 and 9, 5 to null
// everything from 5 on.
static bool LiesInRange(Time time, Time begin, Time end) { return begin <= time && (end.IsNull() || time <= end); }

void CookieStoreIOS::DeleteCreatedInRange(Time begin, Time end, DeleteCallback done) {
    if (metrics_on_) ClearCookieLossCheckFlag();
    Dispatch([=, this] { monster_->DeleteCreatedInRange(begin, end, RefreshingHooks(done)); },
             [=, this] {
                 DeleteSystemCookiesMatching([=](const NSHTTPCookie&, Time created) { return LiesInRange(created, begin, end); }, done);
             });
}

void CookieStoreIOS::DeleteCreatedInRangeForHost(Time begin, Time end, const QURL& url, DeleteCallback done) {
    if (metrics_on_) ClearCookieLossCheckFlag();
    const auto is_hosts_own = [=](const NSHTTPCookie& cookie, Time created) {
        const bool has_domain = cookie.domain().starts_with('.');
        return !has_domain && EqualsIgnoringAsciiCase(cookie.domain(), url.Part(kHost)) && LiesInRange(created, begin, end);
    };
    Dispatch([=, this] { monster_->DeleteCreatedInRangeForHost(begin, end, url, RefreshingHooks(done)); },
             [=, this] { DeleteSystemCookiesMatching(is_hosts_own, done); });
}

void CookieStoreIOS::DeleteSessionOnlyCookies(DeleteCallback done) {
    if (metrics_on_) ClearCookieLossCheckFlag();
    Dispatch([=, this] { monster_->DeleteSessionOnlyCookies(RefreshingHooks(done)); },
             [=, this] { DeleteSystemCookiesMatching([](const NSHTTPCookie& cookie, Time) { return !cookie.expiresDate(); }, done); });
}

// Those who watch

std::unique_ptr<CookieHookSubscription> CookieStoreIOS::AddCookieChangedCallback(const QURL& url, const std::string& name,
                                                                                 ChangeCallback callback) {
    const CookieKey key(url, name);
    // Only the first watcher of a key fills the cache. Doing it for later ones would swallow
    // changes that the earlier ones haven't been told of.
    if (!hooks_.contains(key)) cache_.Update(url, name, SystemCookiesNamed(key));  // what is there already is no news
    return hooks_[key].Add(std::move(callback));
}

std::vector<CanonicalCookie> CookieStoreIOS::SystemCookiesNamed(const CookieKey& key) {
    std::vector<NSHTTPCookie> cookies = system_->cookiesForURL(NSURLFromQURL(key.first));
    std::erase_if(cookies, [&](const NSHTTPCookie& cookie) { return cookie.name() != key.second; });
    return Converted(cookies);
}

void CookieStoreIOS::UpdateHooks(const CookieKey& key, const std::vector<CanonicalCookie>& cookies) {
    std::vector<CanonicalCookie> removed, added;
    if (!cache_.Update(key.first, key.second, cookies, &removed, &added)) return;
    for (const CanonicalCookie& cookie : removed) hooks_[key].Notify(cookie, true);
    for (const CanonicalCookie& cookie : added) hooks_[key].Notify(cookie, false);
}

void CookieStoreIOS::RefreshHooksFromMonster() {
    for (const auto& [key, hooks] : hooks_) {
        // The answer may come later, so it holds the store and its own copy of the key rather than
        // a reference into hooks_.
        monster_->GetCookieListForURL(key.first, [self = shared_from_this(), key = key](std::vector<CanonicalCookie> cookies) {
            std::erase_if(cookies, [&](const CanonicalCookie& cookie) { return cookie.name != key.second; });
            self->UpdateHooks(key, cookies);
        });
    }
}

// Changes in the jar are heard through OnSystemCookiesChanged. For the in-memory store, each
// changing call wraps its callback in this instead, which asks for the watched cookies again and
// then runs done.
template <class... Result>
std::function<void(Result...)> CookieStoreIOS::RefreshingHooks(std::function<void(Result...)> done) {
    return [self = shared_from_this(), done = std::move(done)](Result... result) {
        self->RefreshHooksFromMonster();
        if (done) done(result...);
    };
}

// Between the jar and the in-memory store

void CookieStoreIOS::CopyToMonsterAndFlush(Closure done) {
    // With cookies blocked the jar has been emptied, and copying it would wipe what the in-memory
    // store keeps for later.
    if (system_->cookieAcceptPolicy() == NSHTTPCookieStorage::AcceptAlways) CopySystemCookiesToMonster();
    monster_->FlushStore(std::move(done));
    pending_flush_.Stop();
}

void CookieStoreIOS::CopySystemCookiesToMonster() {
    if (state_ != SyncState::kSynced) return;
    const auto cookies = system_->cookies();
    creation_times_.ForgetAllBut(cookies);  // some have expired, or had to make room
    monster_->ReplaceAllCookies(Converted(cookies), nullptr);
    if (metrics_on_) kCookieWrittenCount.Add(int64_t(cookies.size()));
}

void CookieStoreIOS::OnSystemCookiesChanged() {
    // While cookies are still being moved into the jar it is only partly filled, and must not be
    // copied back over its source.
    if (state_ != SyncState::kSynced) return;
    const auto self = shared_from_this();
    for (const auto& [key, hooks] : hooks_) UpdateHooks(key, SystemCookiesNamed(key));
    if (!pending_flush_.IsRunning()) pending_flush_.Start(kFlushDelay, [this] { CopyToMonsterAndFlush(nullptr); });
}

void CookieStoreIOS::OnSystemAcceptPolicyChanged() {
    if (state_ == SyncState::kUnsynced) return;
    const auto self = shared_from_this();
    if (system_->cookieAcceptPolicy() == NSHTTPCookieStorage::AcceptAlways) {
        // From now on calls wait in the queue, or they would find a jar that isn't filled yet.
        state_ = SyncState::kPending;
        return monster_->ListAllCookies([self](const std::vector<CanonicalCookie>& cookies) { self->MonsterCookiesArrived(cookies); });
    }
    // The order matters: copy the jar while it is full, write the copy out, then empty the jar.
    // CopyToMonsterAndFlush alone would not copy, as cookies are blocked now.
    CopySystemCookiesToMonster();
    CopyToMonsterAndFlush(nullptr);
    EmptySystemStorage();
    if (state_ != SyncState::kPending) return;
    // The move was broken off before the jar got its cookies. The waiting calls run on the
    // in-memory store, which still has them; afterwards the state is kSynced with an emptied jar,
    // as when blocking interrupts no move.
    state_ = SyncState::kUnsynced;
    DrainPendingCalls();
    state_ = SyncState::kSynced;
}

void CookieStoreIOS::MonsterCookiesArrived(const std::vector<CanonicalCookie>& cookies) {
    // The policy may have changed since the cookies were asked for. After on, off and on again,
    // the first answer fills the jar, and the second finds kSynced and is ignored.
    if (system_->cookieAcceptPolicy() != NSHTTPCookieStorage::AcceptAlways || state_ != SyncState::kPending) return;
    if (metrics_on_) {
        kCookieReadCount.Add(int64_t(cookies.size()));
        MeasureCookieLoss(cookies.size(), CookieLossEvent::kRead);
    }
    for (const CanonicalCookie& cookie : cookies) {
        const auto system_cookie = PlatformCookieFromCookie(cookie);
        if (!system_cookie) continue;
        system_->setCookie(*system_cookie);
        // The old creation time goes along, or sending order and deletion by range would treat
        // these cookies as new.
        creation_times_.Record(*system_cookie, cookie.creation_time);
    }
    state_ = SyncState::kSynced;
    DrainPendingCalls();
}

}  // namespace net

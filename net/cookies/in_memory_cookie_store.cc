/*
 * Turns each public call into a task that takes the lock, does its work on the map and answers on
 * the thread that asked. Calls that need loaded cookies first pass through the queues for loading;
 * deletions answer only after a flush. Cookies enter and leave the map through one insertion and
 * one deletion method, which keep the backing store, the observer, the subscribers and the
 * statistics in step. The map groups cookies by registrable domain, so whatever concerns one site
 * lies in one range.
 */
#include "net/cookies/in_memory_cookie_store.h"

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

static const HistogramSite kDeletionCause = HistogramSite::Linear("Cookie.DeletionCause", 1, 11, 12);
static const HistogramSite kCookieType = HistogramSite::Linear("Cookie.Type", 1, 7, 8);

// Both may be null. Without a backing store the cookies live in memory alone and tasks run at
// once.
InMemoryCookieStore::InMemoryCookieStore(std::shared_ptr<CookieBackingStore> backing_store,
                                         std::shared_ptr<CookieChangeObserver> change_observer)
    : backing_store_(std::move(backing_store)), change_observer_(std::move(change_observer)) {}

// Empties the map without touching the backing store, so persistent cookies are there for the next
// load. Subscribers still hear of each removal, but the observer does not.
InMemoryCookieStore::~InMemoryCookieStore() {
    while (!cookies_.empty()) InternalDeleteCookie(cookies_.begin(), false, DeletionCause::kStoreEnds);
}

void InMemoryCookieStore::SetAcceptedSchemes(std::vector<std::string> schemes) {
    AutoLock guard(lock_);
    accepted_schemes_ = std::move(schemes);
}

void InMemoryCookieStore::ForceKeepSessionState() {
    if (backing_store_) backing_store_->KeepSessionStateOnExit();
}

// The way in and back

static void InvokeCallback(const std::shared_ptr<ThreadTaskRunner>& origin, Closure callback) {
    // A callback already on its own thread runs before this returns; otherwise it is posted there.
    if (origin->RunsTasksOnCurrentThread()) return callback();
    origin->PostTask(std::move(callback));
}

// Wraps a body that needs lock_ into a task that hands its result to done. An empty done is
// allowed: the body still runs.
template <class Body, class Callback>
Closure InMemoryCookieStore::Answering(Body body, Callback done) {
    // The thread is noted now, while the caller is on it. The task may run later on the thread
    // that delivers the loaded cookies.
    return [this, body = std::move(body), done = std::move(done), origin = GetCurrentThreadTaskRunner()] {
        std::unique_lock guard(lock_);
        auto result = body();
        // Let go before the answer, so that the callback can call the store again.
        guard.unlock();
        if (done) InvokeCallback(origin, [done, result = std::move(result)] { done(result); });
    };
}

// Like Answering, for deletions: done gets the number deleted, but only once the backing store has
// been flushed.
template <class Body>
Closure InMemoryCookieStore::AnsweringOnceFlushed(Body body, DeleteCallback done) {
    return [this, body = std::move(body), done = std::move(done), origin = GetCurrentThreadTaskRunner()] {
        std::unique_lock guard(lock_);
        const int deleted = body();
        guard.unlock();
        // The lock must be free here, because FlushStore takes it. The flush happens even without
        // a callback.
        FlushStore([done, deleted, origin] {
            if (done) InvokeCallback(origin, [done, deleted] { done(deleted); });
        });
    };
}

void InMemoryCookieStore::SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                                            std::function<void(bool)> done) {
    // The capture copies the URL, line and options, since the task may run long after the caller's
    // references are gone.
    RunOrQueueTaskForURL(url, Answering([=, this] { return SetCookie(url, line, options); }, std::move(done)));
}

void InMemoryCookieStore::GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options,
                                                std::function<void(const std::string&)> done) {
    RunOrQueueTaskForURL(url, Answering([=, this] { return GetCookies(url, options); }, std::move(done)));
}

void InMemoryCookieStore::GetCookieListForURL(const QURL& url, ListCallback done) {
    // Without a callback nobody would get the list, so nothing is queued and no load begins.
    if (done) RunOrQueueTaskForURL(url, Answering([=, this] { return CookieListForURL(url); }, std::move(done)));
}

void InMemoryCookieStore::ListAllCookies(ListCallback done) {
    if (done) RunOrQueueTask(Answering([this] { return AllCookies(); }, std::move(done)));
}

void InMemoryCookieStore::ReplaceAllCookies(std::vector<CanonicalCookie> cookies, std::function<void(bool)> done) {
    // The task keeps the list and ReplaceWith gets a copy of its own, which it sorts.
    RunOrQueueTask(Answering([this, cookies = std::move(cookies)] { return ReplaceWith(cookies); }, std::move(done)));
}

void InMemoryCookieStore::DeleteNamedCookie(const QURL& url, const std::string& name, std::function<void()> done) {
    // An empty done has to stay empty. Wrapped in a lambda it would pass the later test and throw
    // when called.
    DeleteCallback tell = done ? [done](int) { done(); } : DeleteCallback();
    RunOrQueueTaskForURL(url, AnsweringOnceFlushed([=, this] { return RemoveNamedCookie(url, name); }, std::move(tell)));
}

void InMemoryCookieStore::DeleteCreatedInRange(Time begin, Time end, DeleteCallback done) {
    // A range of times can concern any key, so this waits for the full load, while the variant for
    // one host waits only for its key.
    RunOrQueueTask(AnsweringOnceFlushed([=, this] { return RemoveCreatedInRange(begin, end); }, std::move(done)));
}

void InMemoryCookieStore::DeleteCreatedInRangeForHost(Time begin, Time end, const QURL& url, DeleteCallback done) {
    RunOrQueueTaskForURL(url,
                         AnsweringOnceFlushed([=, this] { return RemoveHostCookiesCreatedInRange(begin, end, url); }, std::move(done)));
}

void InMemoryCookieStore::DeleteSessionOnlyCookies(DeleteCallback done) {
    RunOrQueueTask(AnsweringOnceFlushed([this] { return RemoveSessionOnlyCookies(); }, std::move(done)));
}

// Before the first task, or without a backing store, there is nothing to write, and done is simply
// posted. Posting rather than calling keeps it from running while lock_ is held here.
void InMemoryCookieStore::FlushStore(Closure done) {
    AutoLock guard(lock_);
    if (initialized_ && backing_store_) return backing_store_->FlushAll(std::move(done));
    if (done) GetCurrentThreadTaskRunner()->PostTask(std::move(done));
}

// Watching

std::unique_ptr<CookieHookSubscription> InMemoryCookieStore::AddCookieChangedCallback(const QURL& url, const std::string& name,
                                                                                      ChangeCallback callback) {
    AutoLock guard(lock_);
    // Callbacks for the same URL and name share one entry. The subscriber's thread is noted along
    // with the callback.
    return subscriptions_[{url, name}].Add(std::move(callback), GetCurrentThreadTaskRunner());
}

// Tells those who watch this exact name at a URL to which the cookie would go.
void InMemoryCookieStore::NotifySubscribers(const CanonicalCookie& cookie, bool removed) {
    for (auto& [watched, hooks] : subscriptions_) {
        const auto& [url, name] = watched;
        if (cookie.name == name && cookie.AppliesToURL(url, CookieAccessOptions::Everything())) hooks.Notify(cookie, removed);
    }
}

// The map

std::string InMemoryCookieStore::KeyForDomain(const std::string& domain) {
    // "w.bank.com" and ".bank.com" both give "bank.com". A host without a registrable domain, such
    // as "localhost" or an IP address, is its own key. The leading dot is cut so that host and
    // domain cookies meet under one key.
    std::string key = GetRegistrableDomainOfHost(domain, PrivateRegistryFilter::kInclude);
    if (key.empty()) key = domain;
    return key.substr(key.starts_with('.') ? 1 : 0);
}

// With an empty list of schemes no URL is accepted.
bool InMemoryCookieStore::AcceptsScheme(const QURL& url) const {
    for (const std::string& scheme : accepted_schemes_)
        if (url.HasScheme(scheme)) return true;
    LogRecord(LogSeverity(-1)) << "WARNING: Unsupported cookie scheme: " << url.Part(kScheme);
    return false;
}

// If the clock stands still or is set back, the result is one microsecond past the last issued
// time. It is only computed here; the caller that uses it as a creation time has to record it.
Time InMemoryCookieStore::NextUniqueTime() const { return std::max(Time::Now(), latest_issued_time_ + Duration::Microseconds(1)); }

// Session cookies are written only if the store is set to keep them.
bool InMemoryCookieStore::IsWrittenThrough(const CanonicalCookie& cookie) const {
    return backing_store_ && (cookie.IsPersistent() || keep_session_cookies_in_store_);
}

// Adds without looking for an equivalent cookie, so callers must have removed that one before, or
// clear up duplicates afterwards as loading does.
InMemoryCookieStore::Position InMemoryCookieStore::InternalInsertCookie(const std::string& key, CanonicalCookie cookie,
                                                                        bool sync_to_store) {
    // Saved before the next line moves the cookie into the map.
    if (sync_to_store && IsWrittenThrough(cookie)) backing_store_->SaveCookie(cookie);
    const Position position = cookies_.emplace(key, std::move(cookie));
    const CanonicalCookie& inserted = position->second;
    if (change_observer_) change_observer_->CookieChanged(inserted, false, CookieChangeCause::kExplicit);
    // Three flags make a number from 0 to 7: a cookie that is secure and http-only counts as 4 + 2
    // = 6.
    kCookieType.Add(inserted.secure * 4 + inserted.http_only * 2 + inserted.first_party_only);
    NotifySubscribers(inserted, false);
    return position;
}

// Removes one cookie and returns the position after it, so a loop can go on from there. With
// sync_to_store false the backing store keeps its record.
InMemoryCookieStore::Position InMemoryCookieStore::InternalDeleteCookie(Position position, bool sync_to_store, DeletionCause cause) {
    const CanonicalCookie& cookie = position->second;
    if (cause != DeletionCause::kStoreEnds) kDeletionCause.Add(int(cause));
    LogRecord(LogSeverity(-7)) << "InternalDeleteCookie(), cause:" << int(cause) << ", cc: " << cookie.DescribeForLog();
    if (sync_to_store && IsWrittenThrough(cookie)) backing_store_->EraseCookie(cookie);
    if (const auto change = ChangeCauseOf(cause); change && change_observer_) change_observer_->CookieChanged(cookie, true, *change);
    NotifySubscribers(cookie, true);
    // Comes last, because the reference used above points into the map.
    return cookies_.erase(position);
}

// An empty result means that the observer is not told: for a duplicate, an equivalent cookie
// remains, and at the store's end nothing was really deleted.
std::optional<CookieChangeCause> InMemoryCookieStore::ChangeCauseOf(DeletionCause cause) {
    switch (cause) {
        case DeletionCause::kExplicit:
            return CookieChangeCause::kExplicit;
        case DeletionCause::kOverwritten:
            return CookieChangeCause::kOverwrite;
        case DeletionCause::kExpired:
            return CookieChangeCause::kExpired;
        case DeletionCause::kExpiredOverwrite:
            return CookieChangeCause::kExpiredOverwrite;
        case DeletionCause::kDuplicate:
        case DeletionCause::kStoreEnds:
            return {};
        // Covers the evictions and cookies with control characters. A cause added later is
        // reported as eviction too unless it gets a case of its own.
        default:
            return CookieChangeCause::kEvicted;
    }
}

}  // namespace net

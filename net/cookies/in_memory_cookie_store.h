#pragma once
#include <deque>
#include <map>
#include <set>

#include "net/cookies/cookie_backing_store.h"
#include "net/cookies/cookie_hook_list.h"
#include "net/runtime/threading/lock.h"

namespace net {

/// Keeps cookies in memory: 180 for a registrable domain and 3300 in all, beyond which those go that nobody has read for long. In front of
/// a backing store it loads from there only what is asked for, and writes every change through.
///
/// For any thread that has a message loop, which then gets the answers: at once, unless cookies have to be loaded first; after deletions,
/// once the backing store is flushed.
class InMemoryCookieStore final : public CookieStore, public std::enable_shared_from_this<InMemoryCookieStore> {
public:
    using ListCallback = std::function<void(const std::vector<CanonicalCookie>& cookies)>;

    explicit InMemoryCookieStore(std::shared_ptr<CookieBackingStore> backing_store = nullptr,
                                 std::shared_ptr<CookieChangeObserver> change_observer = nullptr);
    ~InMemoryCookieStore() override;

    // Before anything else is called.
    void SetAcceptedSchemes(std::vector<std::string> schemes);
    void SetKeepSessionCookiesInStore(bool keep) { keep_session_cookies_in_store_ = keep; }
    void ForceKeepSessionState();

    void SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                           std::function<void(bool stored)> done) override;
    void GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options,
                               std::function<void(const std::string& line)> done) override;
    void GetCookieListForURL(const QURL& url, ListCallback done) override;
    void DeleteNamedCookie(const QURL& url, const std::string& name, std::function<void()> done) override;
    void DeleteCreatedInRange(Time begin, Time end, DeleteCallback done) override;
    void DeleteCreatedInRangeForHost(Time begin, Time end, const QURL& url, DeleteCallback done) override;
    void DeleteSessionOnlyCookies(DeleteCallback done) override;
    InMemoryCookieStore* AsInMemoryCookieStore() override { return this; }
    std::unique_ptr<CookieHookSubscription> AddCookieChangedCallback(const QURL& url, const std::string& name,
                                                                     ChangeCallback callback) override;

    void ListAllCookies(ListCallback done);
    /// Leaves exactly these. False when one was refused; those after it are missing then.
    void ReplaceAllCookies(std::vector<CanonicalCookie> cookies, std::function<void(bool stored)> done);
    void FlushStore(Closure done);

    /// What a cookie's domain is counted under, when there are too many: the registrable part, or all of it.
    static std::string KeyForDomain(const std::string& domain);

private:
    // By registrable domain, which a host's cookies share with those of its whole domain; the oldest insertion first.
    using CookieMap = std::multimap<std::string, CanonicalCookie>;
    using Position = CookieMap::iterator;
    using Candidates = std::vector<Position>;

    // What histograms record; the numbers are theirs.
    enum class DeletionCause {
        kExplicit = 0,
        kOverwritten = 1,
        kExpired = 2,
        kDuplicate = 4,
        kStoreEnds = 5,  // not recorded
        kEvictedFromAll = 7,
        kEvictedUnusedForLong = 8,
        kEvictedStillInUse = 9,
        kExpiredOverwrite = 10,
        kControlCharacter = 11
    };
    static std::optional<CookieChangeCause> ChangeCauseOf(DeletionCause cause);  // none: the observer isn't told

    // A task that brings what the body gives to the calling thread; after a deletion, once that has reached the backing store.
    template <class Body, class Callback>
    Closure Answering(Body body, Callback done);
    template <class Body>
    Closure AnsweringOnceFlushed(Body body, DeleteCallback done);

    // Loading: these take the lock themselves.
    void RunOrQueueTask(Closure task);
    void RunOrQueueTaskForURL(const QURL& url, Closure task);
    void FullLoadDone(TimeTicks start, std::vector<CanonicalCookie> cookies);
    void KeyLoadDone(const std::string& key, std::vector<CanonicalCookie> cookies);

    // All that follow run with the lock held.
    bool WantsFullLoad();
    void StartFullLoadOnce();
    void StoreLoadedCookies(std::vector<CanonicalCookie> cookies);
    int RemoveDuplicatesForKey(const std::string& key);

    bool AcceptsScheme(const QURL& url) const;
    Time NextUniqueTime() const;
    bool IsWrittenThrough(const CanonicalCookie& cookie) const;
    Position InternalInsertCookie(const std::string& key, CanonicalCookie cookie, bool sync_to_store);
    Position InternalDeleteCookie(Position position, bool sync_to_store, DeletionCause cause);
    void NotifySubscribers(const CanonicalCookie& cookie, bool removed);

    bool SetCookie(const QURL& url, const std::string& line, const CookieAccessOptions& options);
    bool IsForSecureOrigins(const CanonicalCookie& cookie);
    bool SetParsedCookie(CanonicalCookie cookie, const CookieAccessOptions& options);
    bool EvictEquivalentCookie(const std::string& key, const CanonicalCookie& cookie, bool skip_http_only, bool already_expired);
    std::string GetCookies(const QURL& url, const CookieAccessOptions& options);
    std::vector<CanonicalCookie> CookieListForURL(const QURL& url);
    std::vector<CanonicalCookie> AllCookies();
    Candidates CollectCookiesForURL(const QURL& url, const CookieAccessOptions& options, bool touch);
    void TouchCookie(CanonicalCookie& cookie, Time now);
    bool ReplaceWith(std::vector<CanonicalCookie> cookies);

    template <class Matches>
    int RemoveWhere(Position first, Position last, DeletionCause cause, Matches matches);
    int RemoveNamedCookie(const QURL& url, const std::string& name);
    int RemoveCreatedInRange(Time begin, Time end);
    int RemoveHostCookiesCreatedInRange(Time begin, Time end, const QURL& url);
    int RemoveSessionOnlyCookies();

    Candidates RemoveExpired(Time now, Position first, Position last);  // gives those that are left
    void GarbageCollect(Time now, const std::string& key);
    void EvictFromKey(Time now, Time safe_date, Candidates candidates);
    void EvictFromAll(Time now, Time safe_date, Candidates candidates);
    void EvictRange(Time now, DeletionCause cause, Candidates::iterator first, Candidates::iterator last);
    void RecordStatsIfDue(Time now);

    const std::shared_ptr<CookieBackingStore> backing_store_;
    const std::shared_ptr<CookieChangeObserver> change_observer_;

    Lock lock_;
    std::vector<std::string> accepted_schemes_{"http", "https", "ws", "wss"};
    bool keep_session_cookies_in_store_ = false;
    CookieMap cookies_;
    std::map<std::pair<QURL, std::string>, CookieHookList> subscriptions_;  // by what they watch: a URL and a cookie's name
    Time latest_issued_time_;                                               // creation times are never equal
    Time oldest_access_hint_;                                               // no cookie was last accessed earlier
    Time last_stats_time_ = Time::Now();

    bool initialized_ = false, full_load_started_ = false, full_load_finished_ = false;
    std::optional<bool> loads_all_at_first_access_;
    std::set<std::string> loaded_keys_;
    std::set<Time> loaded_creation_times_;
    std::map<std::string, std::deque<Closure>> tasks_waiting_for_key_;
    std::deque<Closure> tasks_waiting_for_load_;
};

}  // namespace net

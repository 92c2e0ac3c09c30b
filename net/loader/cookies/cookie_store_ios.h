#pragma once
#include <deque>
#include <map>

#include "net/cookies/in_memory_cookie_store.h"
#include "net/loader/cookies/creation_times.h"
#include "net/loader/cookies/system_cookies.h"
#include "net/runtime/observer_list.h"
#include "net/runtime/timer.h"

namespace net {

class SystemCookieObserver {
public:
    virtual ~SystemCookieObserver() = default;
    virtual void OnSystemCookiesChanged() = 0;
    virtual void OnSystemAcceptPolicyChanged() = 0;
};

/// Where whoever changes the phone's jar behind the network stack's back can say so, on the stack's thread. Nobody does yet.
struct SystemCookieNotifier : dulm::NSObject {
    ObserverList<SystemCookieObserver> observers;
};

/// The network stack's cookies are the phone's: one jar for the stack, the older fetcher and the web views. While the phone's jar accepts
/// none, an in-memory store takes its place. Lives on the thread that makes it.
///
///     unsynced ──(made for the shared jar)──> synced ──(the jar accepts cookies again)──> pending ──(they are copied)──> synced
class CookieStoreIOS final : public CookieStore, public std::enable_shared_from_this<CookieStoreIOS>, private SystemCookieObserver {
public:
    /// On the phone's jar, which from now on takes all cookies.
    static std::shared_ptr<CookieStoreIOS> CreateForSharedStorage();
    /// On memory, until the phone's jar is said to be in charge.
    explicit CookieStoreIOS(std::shared_ptr<CookieBackingStore> backing_store = nullptr);
    ~CookieStoreIOS() override;

    /// Keeps a copy of the phone's cookies in the in-memory store, for the time when the jar accepts none.
    void CopyToMonsterAndFlush(Closure done);
    void set_metrics_on(bool on) { metrics_on_ = on; }

    // On the phone's jar, the options count for nothing but the server's time.
    void SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                           std::function<void(bool stored)> done) override;
    void GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options,
                               std::function<void(const std::string& line)> done) override;
    void GetCookieListForURL(const QURL& url, std::function<void(const std::vector<CanonicalCookie>& cookies)> done) override;
    void DeleteNamedCookie(const QURL& url, const std::string& name, std::function<void()> done) override;
    void DeleteCreatedInRange(Time begin, Time end, DeleteCallback done) override;  // both included
    void DeleteCreatedInRangeForHost(Time begin, Time end, const QURL& url, DeleteCallback done) override;
    void DeleteSessionOnlyCookies(DeleteCallback done) override;
    uint64_t TimesEmptied() const override { return system_->timesEmptied(); }
    InMemoryCookieStore* AsInMemoryCookieStore() override { return nullptr; }
    std::unique_ptr<CookieHookSubscription> AddCookieChangedCallback(const QURL& url, const std::string& name,
                                                                     ChangeCallback callback) override;

private:
    enum class SyncState { kUnsynced, kPending, kSynced };
    using CookieKey = std::pair<QURL, std::string>;

    void OnSystemCookiesChanged() override;
    void OnSystemAcceptPolicyChanged() override;

    /// What to do in each state: where the cookies are being copied, later.
    void Dispatch(Closure on_monster, Closure on_system);
    void DrainPendingCalls();

    std::vector<dulm::NSHTTPCookie> SystemCookiesInSendingOrder(const QURL& url);
    std::vector<CanonicalCookie> Converted(const std::vector<dulm::NSHTTPCookie>& cookies);
    void DeleteSystemCookie(const dulm::NSHTTPCookie& cookie);
    void DeleteSystemCookiesMatching(const std::function<bool(const dulm::NSHTTPCookie& cookie, Time created)>& matches,
                                     const DeleteCallback& done);
    void EmptySystemStorage();

    void CopySystemCookiesToMonster();
    void MonsterCookiesArrived(const std::vector<CanonicalCookie>& cookies);

    std::vector<CanonicalCookie> SystemCookiesNamed(const CookieKey& key);
    void UpdateHooks(const CookieKey& key, const std::vector<CanonicalCookie>& cookies);
    void RefreshHooksFromMonster();
    /// Tells those who watch before it tells the caller.
    template <class... Result>
    std::function<void(Result...)> RefreshingHooks(std::function<void(Result...)> done);

    const std::shared_ptr<dulm::NSHTTPCookieStorage> system_ = dulm::NSHTTPCookieStorage::sharedHTTPCookieStorage();
    const std::shared_ptr<SystemCookieNotifier> notifier_ = dulm::strong(&dulm::shared<SystemCookieNotifier>());
    const std::shared_ptr<InMemoryCookieStore> monster_;
    SyncState state_ = SyncState::kUnsynced;
    std::deque<Closure> pending_calls_;
    CookieCreationTimes creation_times_;
    SystemCookieCache cache_;
    std::map<CookieKey, CookieHookList> hooks_;
    OneShotTimer pending_flush_;
    bool metrics_on_ = false;
};

}  // namespace net

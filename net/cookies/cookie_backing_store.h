#pragma once
#include <functional>
#include <string>
#include <vector>

#include "net/cookies/canonical_cookie.h"

namespace net {

/// Keeps the cookies of an InMemoryCookieStore over a restart. It is called with the store's lock held, on any thread: it never calls back
/// from within a call, only later. It delivers each cookie once, and answers the loads of single keys before the load of all.
class CookieBackingStore {
public:
    using LoadedCallback = std::function<void(std::vector<CanonicalCookie> cookies)>;

    virtual ~CookieBackingStore() = default;
    virtual void LoadAll(LoadedCallback done) = 0;
    /// Those of one registrable domain, as RegistrableDomainForScheme gives it.
    virtual void LoadForKey(const std::string& key, LoadedCallback done) = 0;

    virtual void SaveCookie(const CanonicalCookie& cookie) = 0;
    virtual void SaveAccessTime(const CanonicalCookie& cookie) = 0;
    virtual void EraseCookie(const CanonicalCookie& cookie) = 0;
    virtual void KeepSessionStateOnExit() = 0;
    virtual void FlushAll(std::function<void()> done) = 0;  // writes what is pending; nobody may want to know
};

enum class CookieChangeCause { kExplicit, kOverwrite, kExpired, kEvicted, kExpiredOverwrite };

/// Learns of every change. Called with the store's lock held: it may not call the store.
class CookieChangeObserver {
public:
    virtual ~CookieChangeObserver() = default;
    virtual void CookieChanged(const CanonicalCookie& cookie, bool removed, CookieChangeCause cause) = 0;
};

}  // namespace net

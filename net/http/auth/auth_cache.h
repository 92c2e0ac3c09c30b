#pragma once
#include <list>
#include <string>
#include <vector>

#include "net/http/auth/auth_scheme_handler.h"
#include "net/runtime/time.h"

namespace net {

/// One realm that the user has signed in to.
struct HttpAuthCacheEntry {
    QURL origin;
    std::string realm;
    AuthScheme scheme = AuthScheme::kNone;
    std::string challenge;  // the last one
    AuthCredentials credentials;
    int nonce_count = 1;             // which use of a digest challenge the next one is
    std::vector<std::string> paths;  // directories that belong to the realm, the newest first; none lies in another
    TimeTicks creation_time, last_use_time;

    int IncrementNonceCount() { return ++nonce_count; }
    void AddProtectedPath(std::string_view path);
};

/// What the user has signed in to since the start: by realm for a challenge, by path for a request that hasn't been challenged yet. Small:
/// the realm that was added first makes room for the eleventh. Entries stay where they are until they are removed. Lives on the network
/// thread.
class HttpAuthCache {
public:
    HttpAuthCacheEntry* LookupByRealm(const QURL& origin, std::string_view realm, AuthScheme scheme);  // null for none
    /// The entry whose directory is nearest. A proxy's path is empty.
    HttpAuthCacheEntry* LookupByPath(const QURL& origin, std::string_view path);

    /// Or changes the one that is there.
    HttpAuthCacheEntry& Add(const QURL& origin, const std::string& realm, AuthScheme scheme, const std::string& challenge,
                            const AuthCredentials& credentials, std::string_view path);
    /// Only with these credentials: others may have come since.
    bool Remove(const QURL& origin, std::string_view realm, AuthScheme scheme, const AuthCredentials& credentials);
    /// False when there is no such entry.
    bool RefreshStaleChallenge(const QURL& origin, std::string_view realm, AuthScheme scheme, const std::string& challenge);

private:
    std::list<HttpAuthCacheEntry> entries_;  // the newest first
};

}  // namespace net

/*
 * Clears one account's cookies, stored data and cached pages when another takes over, and signs
 * its web sessions out at the accounts service. becomes() starts this; lent cookies or a cache
 * that won't clear hold its end back, and nowTheyAreTheirs() writes the new owner's mark to the
 * user defaults once both flags are down. Cookie headers read from the jars queue up in
 * formerSessions_, are kept in a file, and are sent one at a time by endFormerSessions().
 */
#include "accounts/web/web_pages_owner.h"

#include "accounts/web/private_data_manager.h"
#include "accounts/web/search_cookie_authorization.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/logging/log.h"
#include "net/base/net_errors.h"
#include "net/loader/vidud.h"
#include "platform/storage/user_defaults.h"
#include "platform/url/sealed.h"
#include "platform/url/shared_cookies.h"
#include "sso/oauth2/sign_in_internal.h"

namespace dulm {

using Owner = JEUWebPagesOwner;

constexpr const char* ownerOfPagesKey = "kJEUWebPagesOwner";

static NSURL webSignOutPage() { return NSURL::fromString(format("https://%@/logout", BVKOAuth2SignInInternal::accountsHost())); }

static void rememberOwnerOfPages(const Value& identityID) {
    NSUserDefaults::standardUserDefaults().setObject(identityID, ownerOfPagesKey);
    NSUserDefaults::standardUserDefaults().synchronize();
}

Owner::JEUWebPagesOwner()
    : formerSessionsFile_(*this, pathAppending(NSFileManager::defaultManager().libraryFolder(), "Cookies/Former sessions"),
                          {.takeIn =
                               [this](const Value& saved) {
                                   const auto* earlier = saved.getIf<Array>();
                                   // What the file held goes in front of sessions added before it
                                   // was read, so neither replaces the other and the older ones
                                   // are ended first.
                                   if (earlier) formerSessions_.insert(formerSessions_.begin(), earlier->begin(), earlier->end());
                                   return earlier != nullptr;
                               },
                           .content = [this] { return formerSessions_.empty() ? Value() : Value(formerSessions_); },
                           .format = sealedPropertyList(),
                           .queue = mainQueue()}) {}

// A change

void Owner::didMake() {
    formerSessionsFile_.whenRead(weakly(this, [this] { endFormerSessions(); }));
    NSNotificationCenter::defaultCenter().addObserver(this, kBVKOAuth2CookiesDidSwapIn, nullptr, [this](auto&) {
        // Without a change of owner waiting, the cookies that came back are the present owner's
        // and must stay.
        if (!cookiesAreLent_ || areSharedCookiesLent()) return;
        cookiesAreLent_ = false;
        empty(*NSHTTPCookieStorage::sharedHTTPCookieStorage());
        nowTheyAreTheirs();
    });
}

void Owner::becomes(const std::string& identityID) {
    identityID_ = identityID;
    const auto before = NSUserDefaults::standardUserDefaults().stringForKey(ownerOfPagesKey);
    if (before == identityID) return endFormerSessions();
    // The old mark goes before the emptying starts. Going from account A to B and back to A before
    // B's emptying is done then finds no A here, and empties again instead of taking half-cleared
    // pages for intact ones.
    rememberOwnerOfPages({});
    // While a sign-in page has the shared jar for its own cookies, ours lie elsewhere, and come back when it closes.
    cookiesAreLent_ = areSharedCookiesLent();
    if (!cookiesAreLent_) empty(*NSHTTPCookieStorage::sharedHTTPCookieStorage());
    empty(*NSHTTPCookieStorage::webViewCookieStorage());
    JEUPrivateDataManager::sharedPrivateDataManager().clearSessionData();
    emptyCacheOfPages();
    nowTheyAreTheirs();
}

void Owner::empty(NSHTTPCookieStorage& jar) {
    // Has to be read before the jar is emptied, since these cookies are what the sign-out request
    // is later sent with.
    const std::string session = NSHTTPCookie::requestHeader(jar.cookiesForURL(webSignOutPage()));
    if (!session.empty()) {
        formerSessions_.push_back(session);
        formerSessionsFile_.saveChange();
    }
    jar.deleteAllCookies();
}

void Owner::emptyCacheOfPages() {
    NSURLCache::sharedURLCache()->removeAllCachedResponses();
    pagesAreCached_ = net::ViDud::userAgent().has_value();  // else there is no stack
    const std::function<void(int)> emptied = weakly(this, [this, change = ++changes_](int result) {
        // Another change of account or a retry has started a newer clearing, and its answer is the
        // one that counts.
        if (change != changes_) return;
        if (result != net::OK) {
            logError("The pages of the former account are still cached: %d", result);
            return cacheRetry_.later(mainQueue(), weakly(this, [this] { emptyCacheOfPages(); }));
        }
        cacheRetry_.stop();
        pagesAreCached_ = false;
        nowTheyAreTheirs();
    });
    // The flags and the retry belong to the main thread, so the answer goes there before it
    // touches them.
    net::ViDud::clearCacheWithCompletionCallback([emptied](int result) { mainQueue()->async([=] { emptied(result); }); });
}

/// Until the last of the former owner's has gone, a new launch begins by emptying everything once more.
void Owner::nowTheyAreTheirs() {
    if (!pagesAreCached_ && !cookiesAreLent_) rememberOwnerOfPages(identityID_);
    endFormerSessions();
}

// What the service is to hear

/// In a request of its own: in a web view the late answer would sign out whoever is there by then.
void Owner::endFormerSessions() {
    if (ending_ || formerSessions_.empty()) return;
    const auto request = make<NSMutableURLRequest>(webSignOutPage());
    request->setValue(formerSessions_.front().string(), "Cookie");
    ending_ = BVKSessionFetcher::fetcherWithRequest(request);
    // The session is held by value, because reading the file meanwhile may put others in front of
    // it. Erasing by value also removes a second copy, as when both jars held the same cookies.
    ending_->beginFetchWithCompletionHandler(weakly(this, [this, session = formerSessions_.front()](auto&, const NSError& error) {
        ending_ = nullptr;
        // A status below 500 counts as heard: a 404 drops the session, while a 503 or a lost
        // connection leaves it in the list for a later try.
        const bool wasHeard = !error || (error.domain() == BVKSessionFetcherStatusDomain && error.code() < 500);
        if (!wasHeard) return retry_.later(mainQueue(), weakly(this, [this] { endFormerSessions(); }));
        retry_.stop();
        std::erase(formerSessions_, session);
        formerSessionsFile_.saveChange();
        endFormerSessions();
    }));
}

}  // namespace dulm

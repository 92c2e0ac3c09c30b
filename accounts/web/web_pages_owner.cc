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

constexpr const char *ownerOfPagesKey = "kJEUWebPagesOwner", *formerSessionsKey = "kJEUFormerWebSessions";

static NSURL webSignOutPage() { return NSURL::fromString(format("https://%@/logout", BVKOAuth2SignInInternal::accountsHost())); }

static void rememberAboutPages(const Value& value, const char* key) {
    NSUserDefaults::standardUserDefaults().setObject(value, key);
    NSUserDefaults::standardUserDefaults().synchronize();
}

// Their cookies, by which the service knows them: as good as a login, so the disk has them sealed.

static Array formerWebSessions() {
    const auto sealed = NSUserDefaults::standardUserDefaults().dataForKey(formerSessionsKey);
    const Value sessions = sealed ? sealedPropertyList().decode(*sealed).valueOr({}) : Value();
    return sessions.getIf<Array>() ? *sessions.getIf<Array>() : Array();
}

static void rememberFormerWebSessions(const Array& sessions) {
    const auto sealed = sealedPropertyList().encode(sessions);
    if (sealed) rememberAboutPages(sessions.empty() ? Value() : Value(*sealed), formerSessionsKey);  // else the earlier ones stay
}

// A change

void Owner::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, kBVKOAuth2CookiesDidSwapIn, nullptr, [this](auto&) {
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
    if (before == "") return nowTheyAreTheirs();
    rememberAboutPages({}, ownerOfPagesKey);
    // While a sign-in page has the shared jar for its own cookies, ours lie elsewhere, and come back when it closes.
    cookiesAreLent_ = areSharedCookiesLent();
    if (!cookiesAreLent_) empty(*NSHTTPCookieStorage::sharedHTTPCookieStorage());
    empty(*NSHTTPCookieStorage::webViewCookieStorage());
    JEUPrivateDataManager::sharedPrivateDataManager().clearSessionData();
    emptyCacheOfPages();
    nowTheyAreTheirs();
}

void Owner::empty(NSHTTPCookieStorage& jar) {
    const std::string session = NSHTTPCookie::requestHeader(jar.cookiesForURL(webSignOutPage()));
    if (!session.empty()) {
        Array sessions = formerWebSessions();
        sessions.push_back(session);
        rememberFormerWebSessions(sessions);
    }
    jar.deleteAllCookies();
}

void Owner::emptyCacheOfPages() {
    NSURLCache::sharedURLCache()->removeAllCachedResponses();
    pagesAreCached_ = net::ViDud::userAgent().has_value();  // else there is no stack
    const std::function<void(int)> emptied = weakly(this, [this, change = ++changes_](int result) {
        if (change != changes_) return;
        if (result != net::OK) {
            logError("The pages of the former account are still cached: %d", result);
            return cacheRetry_.later(mainQueue(), weakly(this, [this] { emptyCacheOfPages(); }));
        }
        cacheRetry_.stop();
        pagesAreCached_ = false;
        nowTheyAreTheirs();
    });
    net::ViDud::clearCacheWithCompletionCallback([emptied](int result) { mainQueue()->async([=] { emptied(result); }); });
}

/// Until the last of the former owner's has gone, a new launch begins by emptying everything once more.
void Owner::nowTheyAreTheirs() {
    if (!pagesAreCached_ && !cookiesAreLent_) rememberAboutPages(identityID_, ownerOfPagesKey);
    endFormerSessions();
}

// What the service is to hear

/// In a request of its own: in a web view the late answer would sign out whoever is there by then.
void Owner::endFormerSessions() {
    const Array sessions = formerWebSessions();
    if (ending_ || sessions.empty()) return;
    const auto request = make<NSMutableURLRequest>(webSignOutPage());
    request->HTTPShouldHandleCookies = false;
    request->setValue(sessions.front().string(), "Cookie");
    ending_ = BVKSessionFetcher::fetcherWithRequest(request);
    ending_->beginFetchWithCompletionHandler(weakly(this, [this, session = sessions.front()](auto&, const NSError& error) {
        ending_ = nullptr;
        const bool wasHeard = !error || (error.domain() == BVKSessionFetcherStatusDomain && error.code() < 500);
        if (!wasHeard) return retry_.later(mainQueue(), weakly(this, [this] { endFormerSessions(); }));
        retry_.stop();
        Array others = formerWebSessions();
        std::erase(others, session);
        rememberFormerWebSessions(others);
        endFormerSessions();
    }));
}

}  // namespace dulm

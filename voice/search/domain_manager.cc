/*
 * Keeps the user's search domain and refreshes it from the service. A check sends one request or
 * two, turns the answer into a response object, and hands it to a common ending that stores a new
 * domain, tells observers and calls the completion. The domain is cached in memory under a lock
 * and saved in the user defaults, so it outlives a restart. Checks are put off while the shared
 * cookies are lent out, and taken up when they are swapped back in.
 */
#include "voice/search/domain_manager.h"

#include "accounts/account.h"
#include "accounts/web/search_cookie_authorization.h"
#include "accounts/web/token_auth_url_authorizer.h"
#include "analytics/gateway/analytics.h"
#include "foundation/categories/errors.h"
#include "foundation/config/flags.h"
#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/web/url_manipulation.h"
#include "platform/storage/json.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "platform/url/shared_cookies.h"

namespace dulm {

NSError searchDomainCheckErrorWithType(SearchDomainCheckError type, const NSError& underlyingError) {
    Dictionary details;
    if (underlyingError) details[NSError::underlyingErrorKey] = underlyingError;
    return NSError(kSearchDomainCheckErrorDomain, int64_t(type), std::move(details));
}

// Fails if the data isn't JSON, or if "searchAuthority" is missing, isn't a string or can't be
// read as a URL. "userIds" may be missing: the list is then empty, which a check for a signed-in
// user takes to mean that the service doesn't know them.
Result<std::shared_ptr<JEUSearchDomainCheckResponse>> parseResponseFromData(const Data& data) {
    const auto json = valueFromJsonData(data);
    if (!json) return json.error();
    const auto* authority = (*json)["searchAuthority"].getIf<std::string>();
    const NSURL url = authority ? NSURL::fromString(*authority) : NSURL();
    if (!url) return jeu_errorWithDescription("No domain in search parameters response.");

    std::vector<std::string> userIDs;
    if (const auto* listed = (*json)["userIds"].getIf<Array>())
        for (const Value& userID : *listed) userIDs.push_back(userID.string());
    return make<JEUSearchDomainCheckResponse>(url, std::move(userIDs));
}

// With the shared cookie storage, a cookie gained by a signed-in check goes along with the next
// plain one, which then needs no second request.
JEUSearchDomainManager::JEUSearchDomainManager() { fetcherService->setCookieStorage(NSHTTPCookieStorage::sharedHTTPCookieStorage()); }

void JEUSearchDomainManager::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, kBVKOAuth2CookiesDidSwapIn, nullptr, [this](auto&) {
        // The flag needs no reset here, because the method called sets it afresh.
        if (isCheckPutOff_) checkSearchDomainIfNecessary();
    });
}

// The domain

std::string JEUSearchDomainManager::quembaSearchDomain() {
    std::lock_guard guard(lock_);
    // The saved domain goes before the default from the flags. The default is cached but not
    // saved, so a later launch can pick up another one.
    if (!searchDomain_) searchDomain_ = NSUserDefaults::standardUserDefaults().stringForKey(kJEUPrefSearchDomain);
    if (!searchDomain_) searchDomain_ = BXRFlags::flags().quembaSearchDefaultDomain();
    return *searchDomain_;
}

std::string JEUSearchDomainManager::quembaSearchHost() { return std::string(NSURL::fromString(quembaSearchBaseURLString()).host()); }

std::string JEUSearchDomainManager::normalizeBaseURLString(const std::string& domain) {
    const NSURL url = NSURL::fromString(domain.starts_with("http") ? domain : "http://" + domain);
    const std::string base = bxr_baseURL(url).absoluteString() + "/";
    return url.query().empty() ? base : format("%@?%@", base, url.query());
}

void JEUSearchDomainManager::updateSearchDomainFromResponse(const JEUSearchDomainCheckResponse& response) {
    const std::string& domain = response.searchURL.absoluteString();
    // This read also loads the saved domain after a restart, so an unchanged answer isn't
    // announced again.
    const std::string before = quembaSearchDomain();
    if (domain.empty() || domain == before) return;

    NSUserDefaults::standardUserDefaults().setObject(domain, kJEUPrefSearchDomain);
    JEUAnalytics::searchDomainChangedFrom(before, domain);
    {
        // The lock is released before the notification is posted, because an observer that asks
        // for the domain takes the same lock.
        std::lock_guard guard(lock_);
        searchDomain_ = domain;
    }
    NSNotificationCenter::defaultCenter().post(kSearchDomainChangedNotification, make<Boxed<std::string>>(domain));
}

// The check

void JEUSearchDomainManager::checkSearchDomainIfNecessary() {
    // A sign-in page has the shared cookies: the check would sign the current account in among those of whoever is about to be added.
    isCheckPutOff_ = areSharedCookiesLent();
    if (!isCheckPutOff_ && !currentCheckSearchDomainFetcher_) checkSearchDomainWithCompletion(nullptr);
}

static std::string hostOfLastDomainCheck() {
    const auto account = JEUAccount::currentAccount();
    const std::string host = account ? std::string(account->searchDomainCheckURL().host()) : "";
    return host.empty() ? hosts::search : host;
}

// The first request goes without an authorizer. If it succeeds but lists no user IDs although
// somebody is signed in, a second one signs in, and its answer is final even if it lists none
// either. A failed first request is not repeated.
void JEUSearchDomainManager::checkSearchDomainWithCompletion(Job completion) {
    if (currentCheckSearchDomainFetcher_) currentCheckSearchDomainFetcher_->stopFetching();
    const std::string host = hostOfLastDomainCheck();
    const auto finish = weakly(this, [this, completion, asker = JEUAccount::currentAccount()](const Result<Response>& last) {
        // The account is noted when the check starts. If another is current by the end, the answer
        // is dropped and the check starts anew with the same completion.
        if (JEUAccount::currentAccount() != asker) return checkSearchDomainWithCompletion(completion);  // each has their own
        finishCheck(last, completion);
    });
    const auto answered = weakly(this, [this, host, finish = finish](const Result<Response>& first) mutable {
        const bool userIsUnknown = first && JEUAccount::isSignedIn() && (*first)->userIDs.empty();
        if (!userIsUnknown) return finish(first);
        const auto signingIn = JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount();
        currentCheckSearchDomainFetcher_ = fetchSearchDomainCheckWithHost(host, signingIn, finish);
    });
    currentCheckSearchDomainFetcher_ = fetchSearchDomainCheckWithHost(host, nullptr, answered);
}

std::shared_ptr<BVKSessionFetcher> JEUSearchDomainManager::fetchSearchDomainCheckWithHost(const std::string& host, Authorizer authorizer,
                                                                                          ResultCallback<Response> completion) {
    const NSURL url = NSURL::fromString(hosts::https(host.empty() ? hosts::search : host, "/searchdomain?format=tlmsearchparameters"));
    const auto request =
        make<NSMutableURLRequest>(bxr_URLByAppendingQueryParameterDictionary(url, BXRFlags::flags().quembaTextSearchParameters()));
    // A locally cached answer could hide that the domain has changed.
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;

    const auto fetcher = fetcherService->fetcherWithRequest(request);
    fetcher->setAuthorizer(std::move(authorizer));
    fetcher->beginFetchWithCompletionHandler([completion](const std::optional<Data>& data, const NSError& error) {
        // The two error types matter to finishCheck, which reports them as different events; the
        // original error travels inside.
        if (error) return completion(searchDomainCheckErrorWithType(SearchDomainCheckError::FetchFailed, error));
        const auto response = parseResponseFromData(data.value_or(Data()));
        if (!response) return completion(searchDomainCheckErrorWithType(SearchDomainCheckError::ParseFailed, response.error()));
        completion(response);
    });
    return fetcher;
}

void JEUSearchDomainManager::finishCheck(const Result<Response>& response, const Job& completion) {
    // Cleared before observers and the completion run, so that a check started by one of them
    // isn't forgotten.
    currentCheckSearchDomainFetcher_ = nullptr;
    if (response) {
        // The domain is updated first, so whoever hears of the response already reads the new one.
        updateSearchDomainFromResponse(**response);
        NSNotificationCenter::defaultCenter().post(kSearchDomainCheckResponseNotification, strong(this),
                                                   {{kSearchDomainCheckResponseUserInfoKey, *response}});
    } else if (response.error().code() == int64_t(SearchDomainCheckError::FetchFailed)) {
        JEUAnalytics::searchDomainUpdateError(response.error());
    } else {
        JEUAnalytics::searchDomainUpdateParseError(response.error());
    }
    if (completion) completion();
}

}  // namespace dulm

#include "sso/service.h"

#include "fetcher/session/user_agent.h"
#include "foundation/categories/collections.h"
#include "platform/system/process_info.h"
#include "platform/text/date_formatter.h"
#include "sso/error.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/profile_source.h"
#include "sso/revocations.h"

namespace dulm {

constexpr const char* ssoFetcherKey = "SSOFetcher";

std::vector<std::string> userIDsRemoved(const NSNotification& listChange) {
    std::vector<std::string> userIDs;
    for (auto& userID : arrayForKey(listChange.userInfo, kSSOUserIDsRemovedKey).value_or(Array())) userIDs.push_back(userID.string());
    return userIDs;
}

SSOService::SSOService(std::shared_ptr<SSOConfiguration> configuration)
    : configuration(std::move(configuration)), dateFormatter_(make<NSDateFormatter>()) {
    dateFormatter_->setDateFormat("yyyy-MM-dd HH:mm:ssZ");
    dateFormatter_->setLocale(NSLocale("en_US_POSIX"));  // what is stored must not follow the user's calendar and digits
}

void SSOService::didMake() {
    profileSource_ = make<SSOProfileSource>(strong(this));
    revocations_ = make<SSORevocations>(
        configuration, weakly(this, [this](const std::string& userID, const std::string& token) { finishForgetting(userID, token); }));
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { setAreIdentitiesStale(true); });
    center.addObserver(this, kBVKOAuth2RefreshTokenChanged, nullptr, [this](auto& notice) { refreshTokenChanged(notice); });
    center.addObserver(this, kBVKOAuth2AccessTokenRefreshed, nullptr, [this](auto& notice) { accessTokenRefreshed(notice); });
    center.addObserver(this, kBVKOAuth2AccessTokenRefreshFailed, nullptr, [this](auto& notice) { accessTokenRefreshFailed(notice); });
    center.addObserver(this, kSSOAuthIdentityListDidChange, nullptr, [this](const NSNotification& notice) {
        if (notice.object.get() != this) setAreIdentitiesStale(true);
    });
    NSUserDefaults::standardUserDefaults().removeObject("SSOAuthAdviceCleared");  // older versions wrote it
    (void)refreshIfStale();
}

void SSOService::clearFileCache() { profileSource_->removeProfileFileCache(); }

Dictionary SSOService::appDictionary() const {
    const std::string name = SSOConfiguration::bundleDisplayName();
    return {{"name", name.empty() ? processName() : name}, {"identifier", NSBundle::mainBundle().bundleIdentifier}};
}

std::string SSOService::deviceIdentifier() { return SSOKeychain::generatedDeviceIdentifier(); }

// The list

bool SSOService::isOutOfSight() const {
    return configuration->isAppExtension || UIApplication::sharedApplication().applicationState() == UIApplication::Background;
}

Result<SSOService::List> SSOService::storedIdentities() const {
    const auto stored = SSOKeychain::identitiesForConfiguration(configuration);
    if (!stored && stored.error().code() == errSecItemNotFound) return List();
    return stored;
}

Result<> SSOService::refreshIfStale() {
    ListChange change;
    {
        std::lock_guard guard(lock_);
        if (!areIdentitiesStale()) return {};
        areIdentitiesStale_ = false;  // before the reading: who says otherwise meanwhile is right
        const auto stored = storedIdentities();
        if (!stored) {
            areIdentitiesStale_ = true;
            return stored.error();
        }
        change = reconcileWith(*stored);
    }
    postIdentityListChangedNotification(change);
    return {};
}

/// Listed objects stay, so that whoever holds one sees its new credentials.
SSOService::ListChange SSOService::reconcileWith(const List& stored) {
    ListChange change;
    for (auto& [userID, listed] : List(identities_)) {
        const auto found = stored.find(userID);
        if (found == stored.end() || !found->second->hasValidAuth()) {
            identities_.erase(userID);
            change.removed.push_back(userID);
            continue;
        }
        if (listed->hasValidAuth() && listed->hasOutlived(*found->second)) {
            (void)SSOKeychain::writeIdentity(*listed);  // else the next reading tries again
            continue;
        }
        if (!listed->isEqual(*found->second) || listed->userEmail() != found->second->userEmail())
            listed->setAuth(found->second->auth());  // the same credentials stay the same object: a refresh may be under way
        listed->setTokenInKeychain(found->second->refreshToken());
    }
    for (auto& [userID, identity] : stored)
        if (identity->hasValidAuth() && identities_.emplace(userID, identity).second) change.added.push_back(userID);
    return change;
}

void SSOService::postIdentityListChangedNotification(const ListChange& change) {
    Dictionary userInfo;
    if (!change.added.empty()) userInfo.emplace(kSSOUserIDsAddedKey, change.added);
    if (!change.removed.empty()) userInfo.emplace(kSSOUserIDsRemovedKey, change.removed);
    if (userInfo.empty()) return;
    mainQueue()->perform(
        [self = strong(this), userInfo] { NSNotificationCenter::defaultCenter().post(kSSOAuthIdentityListDidChange, self, userInfo); });
}

SSOService::List SSOService::snapshot() {
    std::lock_guard guard(lock_);
    return identities_;
}

Result<SSOService::Identities> SSOService::identitiesWithError() {
    if (const auto read = refreshIfStale(); !read) return read.error();
    const List list = snapshot();
    return Identities(list.begin(), list.end());
}

SSOService::Identities SSOService::identities() {
    (void)refreshIfStale();
    const List list = snapshot();
    return Identities(list.begin(), list.end());
}

/// By ascending key.
template <class KeyOf>
static std::vector<SSOIdentity::Ref> identitiesSortedBy(const SSOService::Identities& identities, KeyOf keyOf) {
    std::multimap<std::invoke_result_t<KeyOf, SSOIdentity::Ref>, SSOIdentity::Ref> byKey;
    for (auto& entry : identities) byKey.emplace(keyOf(entry.second), entry.second);
    std::vector<SSOIdentity::Ref> sorted;
    for (auto& entry : byKey) sorted.push_back(entry.second);
    return sorted;
}

std::vector<SSOIdentity::Ref> SSOService::identitiesSortedForDisplay() {
    return identitiesSortedBy(identities(), [](const SSOIdentity::Ref& one) { return SSOIdentityPrivate::of(one)->displayIndex(); });
}

std::vector<SSOIdentity::Ref> SSOService::identitiesSortedBySelectionDate() {
    return identitiesSortedBy(identities(), [this](const SSOIdentity::Ref& one) {
        return -lastUsedDateForIdentity(*one).value_or(Date::distantPast()).sinceReferenceDate();
    });
}

SSOIdentity::Ref SSOService::recentlySelectedIdentity() {
    const auto sorted = identitiesSortedBySelectionDate();
    return sorted.empty() ? nullptr : sorted.front();
}

SSOIdentity::Ref SSOService::identityForUserID(const std::string& userID) { return identities()[userID]; }

SSOIdentity::Ref SSOService::identityForHashedUserID(const std::string& hashedUserID) {
    for (auto& entry : identities())
        if (entry.second->hashedUserID() == hashedUserID) return entry.second;
    return nullptr;
}

bool SSOService::isValidUserID(const std::string& userID) {
    if (userID.empty()) return false;
    const bool couldRead = bool(refreshIfStale());
    return snapshot().contains(userID) || (!couldRead && isOutOfSight());  // a locked phone's keychain says nothing
}

void SSOService::markIdentityAsSelected(const SSOIdentity& identity) {
    (void)SSOKeychain::setOptionalData(Data(dateFormatter_->stringFromDate(Date::now())), kSSOOptionalDataLastUsed, identity);
    SSOKeychain::removeOptionalDataForKey(kSSOOptionalDataAppTable, identity);
}

std::optional<Date> SSOService::lastUsedDateForIdentity(const SSOIdentity& identity) {
    const auto stored = SSOKeychain::optionalDataForKey(kSSOOptionalDataLastUsed, identity);
    return stored ? dateFormatter_->dateFromString(stored->view()) : std::nullopt;
}

// Joining and leaving the list

Result<SSOIdentity::Ref> SSOService::writeAndAuthorizeIdentity(const Listed& identity) {
    {
        std::lock_guard guard(lock_);  // else a reader could list its own copy of the item first
        if (const auto written = SSOKeychain::writeIdentity(*identity); !written) return written.error();
        identity->writeLibraryAccessToken();
        if (const auto listed = identities_.find(identity->userID()); listed != identities_.end()) {
            listed->second->setAuth(identity->auth());
            listed->second->setTokenInKeychain(identity->tokenInKeychain());
            return SSOIdentity::Ref(listed->second);
        }
        int64_t lastPlace = 0;
        for (auto& entry : identities_)
            if (const int64_t place = entry.second->displayIndex(); place != SSOIdentityPrivate::noDisplayIndex)
                lastPlace = std::max(lastPlace, place);
        if (identity->displayIndex() == SSOIdentityPrivate::noDisplayIndex) identity->setDisplayIndex(lastPlace + 1);
        identities_.emplace(identity->userID(), identity);
    }
    postIdentityListChangedNotification({.added = {identity->userID()}});
    return SSOIdentity::Ref(identity);
}

void SSOService::forgetIdentity(const SSOIdentity::Ref& forgotten, ErrorCallback callback) {
    const auto answer = [callback](const NSError& error) {
        if (callback) mainQueue()->async([callback, error] { callback(error); });
    };
    const Listed identity = SSOIdentityPrivate::of(forgotten);
    if (!identity || identity->userID().empty()) return answer({});
    removeCachedAuthorizersForIdentity(*identity);
    const std::string token = identity->refreshToken();
    // First, so that a new start knows what was to be done. Its answer can only come later.
    mainQueue()->perform([self = strong(this), token, userID = identity->userID()] { self->revocations_->revoke(token, userID); });
    ListChange change;
    const auto removed = removeForgottenIdentity(*identity, token, change);
    identity->setAuth(nullptr);
    postIdentityListChangedNotification(change);
    if (!removed) mainQueue()->perform([self = strong(this), identity, token] { self->forgetAgainLater(identity, token); });
    answer(removed.error());
}

void SSOService::handOverLastWords(const std::string& userID, const std::function<void(const std::string& word)>& take) {
    revocations_->handOverLastWords(userID, take);
}

/// The program has ended before the keychain had let go of somebody, or before all had heard of it, or only before the server had answered.
void SSOService::finishForgetting(const std::string& userID, const std::string& forgottenToken) {
    const auto listed = identitiesWithError();
    if (!listed) return;
    const auto found = listed->find(userID);
    if (found == listed->end()) return postIdentityListChangedNotification({.removed = {userID}});
    if (SSOIdentityPrivate::of(found->second)->refreshToken() == forgottenToken) forgetIdentity(found->second);
}

/// The keychain can't let go of it now. Unless the user signs in again until then.
void SSOService::forgetAgainLater(const Listed& identity, const std::string& forgottenToken) {
    const ErrorCallback answered = weakly(this, [this, identity, forgottenToken](const NSError& error) {
        if (error) forgetAgainLater(identity, forgottenToken);
    });
    const Job again = weakly(this, [this, identity, forgottenToken, answered] {
        if (!identity->auth() || identity->refreshToken() == forgottenToken) forgetIdentity(identity, answered);
    });
    Retry& retry = forgettingAgain_.try_emplace(identity->userID(), Retry::disk).first->second;
    retry.stop();  // what waits may be for an earlier sign-in
    retry.later(mainQueue(), again);
}

/// Only what still has that token goes: the user may have signed in again meanwhile, here or elsewhere.
Result<> SSOService::removeForgottenIdentity(SSOIdentityPrivate& identity, const std::string& forgottenToken, ListChange& change) {
    const std::string userID = identity.userID();
    auto holdsOnlyTheForgotten = [&](const List& list) {
        const auto found = list.find(userID);
        return found != list.end() &&
               (!found->second->auth() || found->second->refreshToken() == forgottenToken || identity.hasOutlived(*found->second));
    };
    std::lock_guard guard(lock_);
    const auto stored = storedIdentities();
    if (!stored) return stored.error();
    if (holdsOnlyTheForgotten(*stored)) {
        profileSource_->removeCachedDataForIdentity(identity);  // first: once the identity has gone, the next launch knows of none
        SSOKeychain::removeAllOptionalDataForIdentity(identity);
        const NSError error = SSOKeychain::removeIdentity(identity).error();
        if (error && error.code() != errSecItemNotFound && error.code() != errSecParam) return error;
    }
    if (!holdsOnlyTheForgotten(identities_)) return {};
    identity.setDisplayIndex(SSOIdentityPrivate::noDisplayIndex);
    identities_.erase(userID);
    removeCachedAuthorizersForIdentity(identity);
    profileSource_->removeCachedDataForIdentity(identity);
    change.removed.push_back(userID);
    return {};
}

// Authorisers and tokens

std::shared_ptr<SSOAuthorization> SSOService::authorizationForIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes) {
    if (!identity) return make<SSOAuthorizationImpl>(nullptr, scopes);
    Scopes sorted = scopes;
    std::sort(sorted.begin(), sorted.end());
    const std::string userID = identity->userID();
    std::lock_guard guard(lock_);
    auto& cached = authorizerCache_[format("%@:%@", userID, join(sorted, " "))];
    const bool isListed = identities_.contains(userID) && identities_.at(userID) == identity;
    if (!cached || (isListed && cached->identity() != identity)) {  // then it is left from before the user signed in again
        cached = make<SSOAuthorizationImpl>(identity, scopes);
        cached->setFetcherService(configuration->fetcherService);
    }
    return cached;
}

void SSOService::removeCachedAuthorizersForIdentity(const SSOIdentity& identity) {
    const std::string prefix = identity.userID() + ":";
    std::lock_guard guard(lock_);
    std::erase_if(authorizerCache_, [&](auto& entry) { return entry.first.starts_with(prefix); });
}

/// Null when there is no identity to ask, and then the callback hears of it.
template <class T>
static SSOIdentityPrivate::Ref identityToAsk(const SSOIdentity::Ref& identity, const ResultCallback<T>& callback) {
    const auto asked = SSOIdentityPrivate::of(identity);
    if (!asked) mainQueue()->async([callback] { callback(SSOError::error(SSOErrorCode::IdentityMissing)); });
    return asked;
}

void SSOService::requestAuthenticationWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes,
                                                   const ResultCallback<std::shared_ptr<SSOAuthorization>>& callback) {
    if (identityToAsk(identity, callback)) callback(authorizationForIdentity(identity, scopes));
}

void SSOService::requestAccessTokenWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes,
                                                ResultCallback<SSOAccessToken> callback) {
    if (const auto asked = identityToAsk(identity, callback)) asked->requestAccessTokenForScopes(scopes, std::move(callback));
}

void SSOService::requestServiceTokenWithIdentity(const SSOIdentity::Ref& identity, const std::string& service,
                                                 ResultCallback<std::string> callback) {
    if (const auto asked = identityToAsk(identity, callback)) asked->requestTokenForService(service, std::move(callback));
}

void SSOService::requestTokenAuthURLForIdentity(const SSOIdentity::Ref& identity, const NSURL& targetURL, const std::string& service,
                                                const std::string& source, ResultCallback<NSURL> callback) {
    if (const auto asked = identityToAsk(identity, callback)) asked->requestTokenAuthURL(targetURL, service, source, std::move(callback));
}

void SSOService::requestAuthorizationCodeWithIdentity(const SSOIdentity::Ref& identity, const Scopes& scopes, const std::string& audience,
                                                      const std::string& verifier, Dictionary extraParameters,
                                                      ResultCallback<SSOAuthorizationCode> callback) {
    const auto asked = identityToAsk(identity, callback);
    if (!asked) return;
    if (!audience.empty()) extraParameters.insert_or_assign("audience", audience);
    if (!verifier.empty()) extraParameters.insert_or_assign("verifier", verifier);
    asked->requestAuthorizationCodeForScopesString(join(scopes, " "), nullptr, configuration->clientID,
                                                   configuration->applicationIdentifier, extraParameters, std::move(callback));
}

void SSOService::requestAuthorizationCodeWithIdentityForClient(const SSOIdentity::Ref& identity, const std::string& scopes,
                                                               const std::string& clientID, const std::string& applicationID,
                                                               const Dictionary& extraParameters,
                                                               ResultCallback<SSOAuthorizationCode> callback) {
    const auto asked = identityToAsk(identity, callback);
    if (!asked) return;
    asked->requestAuthorizationCodeForScopesString(scopes, authorizationForIdentity(identity, {legacyLoginScope()}), clientID,
                                                   applicationID, extraParameters, std::move(callback));
}

void SSOService::signInIdentity(const SSOIdentity::Ref& identity, SignInCallback callback) {
    if (callback && identityToAsk(identity, callback)) mainQueue()->perform([identity, callback] { callback(identity); });
}

// What the token requests bring to light

std::optional<Dictionary> SSOService::profileDictionaryFromIDToken(const std::string& token) { return claimsOfIDToken(token); }

void SSOService::refreshTokenChanged(const NSNotification& notification) {
    for (auto& entry : snapshot())
        if (entry.second->auth() && entry.second->auth() == notification.object) saveNewRefreshTokens();
}

/// The server no longer takes the ones that the keychain has, from no application. Each reading of the keychain brings them up to date.
void SSOService::saveNewRefreshTokens() {
    setAreIdentitiesStale(true);
    (void)refreshIfStale();
    std::lock_guard guard(lock_);
    const bool allSaved = std::all_of(identities_.begin(), identities_.end(), [](auto& entry) {
        return !entry.second->hasValidAuth() || entry.second->refreshToken() == entry.second->tokenInKeychain();
    });
    if (allSaved) return savingRefreshTokens_.stop();
    savingRefreshTokens_.later(mainQueue(), weakly(this, [this] { saveNewRefreshTokens(); }));
}

void SSOService::accessTokenRefreshed(const NSNotification& notification) {
    const auto authentication = std::dynamic_pointer_cast<BVKOAuth2Authentication>(notification.object);
    if (!authentication) return;
    const Listed identity = SSOIdentityPrivate::of(identityForUserID(authentication->userID()));
    const auto credentials = identity ? identity->auth() : nullptr;
    if (!credentials) return;
    identity->writeLibraryAccessToken();

    const Value profile = profileDictionaryFromIDToken(authentication->parameterForKey("id_token").string());
    identity->saveServiceBits(profile["services"]);
    const std::string email = profile["email"].string();
    if (email.empty() || email == identity->userEmail()) return;
    {
        std::lock_guard guard(lock_);  // else a reader could bring the old address back
        credentials->setUserEmail(email);
        if (!SSOKeychain::writeIdentity(*identity)) return;
    }
    profileSource_->fetchProfileForIdentity(identity, false, nullptr);
}

SSOIdentity::Ref SSOService::refusedIdentity(const NSNotification& refreshFailed) {
    if (stringForKey(refreshFailed.userInfo, kBVKOAuth2ErrorMessageKey) != kBVKOAuth2InvalidGrant) return nullptr;
    const auto authorization = std::dynamic_pointer_cast<SSOAuthorization>(refreshFailed.object);
    for (auto& [userID, listed] : snapshot())
        if (authorization ? authorization->identity() == listed : refreshFailed.object && listed->auth() == refreshFailed.object)
            return listed;
    return nullptr;  // the user has left, and perhaps signed in again since
}

void SSOService::accessTokenRefreshFailed(const NSNotification& notification) {
    const Listed refused = SSOIdentityPrivate::of(refusedIdentity(notification));
    if (!refused) return;
    mainQueue()->async(weakly(this, [this, refused, token = refused->refreshToken()] {
        if (refused->refreshToken() == token) forgetIdentity(refused);  // else the user has just signed in again
    }));
}

// The library's own requests

std::shared_ptr<BVKSessionFetcher> SSOService::fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                  const SSOConfiguration& configuration) {
    const auto fetcher = unsignedFetcher(request, configuration.fetcherService);
    fetcher->setProperty(true, ssoFetcherKey);
    fetcher->setRetryEnabled(true);
    const std::string agent = format("%@ eVK/1.0 %@ (gzip)", configuration.applicationIdentifier, UserAgentSystemToken());
    fetcher->mutableRequest()->setValue(agent, "User-Agent");
    return fetcher;
}

bool SSOService::isSSOFetcher(const BVKSessionFetcher& fetcher) { return fetcher.propertyForKey(ssoFetcherKey).boolean(); }

}  // namespace dulm

/*
 * Holds an account's credentials in memory and moves them to and from the keychain. The
 * constructor that takes a keychain item restores the refresh token, email and user ID, then a
 * library access token that has not expired; keychainItem and writeLibraryAccessToken produce what
 * it reads back. Credentials can be replaced or set to null through setAuth, so methods take their
 * own reference with auth() and test it, while the user ID is cached to outlast them.
 */
#include "sso/identity_private.h"

#include "platform/storage/keyed_archive.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"

namespace dulm {

constexpr size_t hashedDigitsOfUserID = 8;

static Value readArchived(const std::string& key, const SSOIdentity& identity) {
    const auto data = SSOKeychain::optionalDataForKey(key, identity);
    return data ? NSKeyedUnarchiver::unarchivedObject(*data).valueOr({}) : Value();
}

// A failure to archive or store is dropped: the readers here treat an entry that isn't there as
// not known.
static void writeArchived(const Value& value, const std::string& key, const SSOIdentity& identity) {
    if (const auto data = NSKeyedArchiver::archivedData(value)) (void)SSOKeychain::setOptionalData(*data, key, identity);
}

SSOIdentityPrivate::SSOIdentityPrivate(std::shared_ptr<SSOConfiguration> configuration)
    : configuration(std::move(configuration)), auth_(newAuthentication()) {}

SSOIdentityPrivate::SSOIdentityPrivate(std::shared_ptr<SSOConfiguration> configuration, const Value& keychainItem)
    : SSOIdentityPrivate(std::move(configuration)) {
    const auto* data = keychainItem[kSecValueData].getIf<Data>();
    const Value stored = data ? dictionaryWithResponseData(*data) : Dictionary();
    const std::string token = stored["refreshToken"].string();
    const std::string email = stored["userEmail"].string();
    cachedUserID_ = stored["userID"].string();
    // Unless all three parts are there, none goes into auth_; the user ID stays cached even so.
    if (!token.empty() && !email.empty() && !cachedUserID_.empty()) {
        auth_->setRefreshToken(token);
        tokenInKeychain_ = token;
        auth_->setUserEmail(email);
        auth_->setUserID(cachedUserID_);
        restoreLibraryAccessToken();
    }
    if (const auto name = SSOKeychain::optionalDataForKey(kSSOOptionalDataFullName, *this))
        userFullName_ = textFromUtf8(name->view()).value_or("");
}

BVKOAuth2Authentication::Ref SSOIdentityPrivate::newAuthentication() const {
    auto authentication = BVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope(
        legacyLoginScope(), configuration->libraryClientID(), configuration->libraryClientSecret());
    authentication->setFetcherService(configuration->fetcherService);
    return authentication;
}

// The ID has to be copied out of the old credentials first: after setAuth(nullptr) there would be
// nothing left to read it from.
void SSOIdentityPrivate::setAuth(BVKOAuth2Authentication::Ref auth) {
    userID();  // remembers it
    write(auth_, std::move(auth));
}

std::string SSOIdentityPrivate::userEmail() const {
    const auto credentials = auth();
    return credentials ? credentials->userEmail() : "";
}

std::string SSOIdentityPrivate::refreshToken() const {
    const auto credentials = auth();
    return credentials ? credentials->refreshToken() : "";
}

// With A in the keychain and A in tokenInKeychain_, the answer is true once this identity holds B
// or nothing. If another writer has stored C, it is false, so C is not taken for stale.
bool SSOIdentityPrivate::hasOutlived(const SSOIdentityPrivate& stored) const {
    const std::string token = stored.refreshToken();
    return token == tokenInKeychain() && token != refreshToken();
}

std::string SSOIdentityPrivate::userID() const {
    std::lock_guard guard(lock_);
    if (auth_ && !auth_->userID().empty()) cachedUserID_ = auth_->userID();
    return cachedUserID_;
}

bool SSOIdentityPrivate::isEqual(const NSObject& other) const {
    const auto* identity = dynamic_cast<const SSOIdentityPrivate*>(&other);
    if (!identity || identity == this) return identity == this;
    // Two separate identities without a user ID are never equal.
    return !userID().empty() && userID() == identity->userID() && refreshToken() == identity->refreshToken();
}

// Takes at most eight leading digits and never the last one: "12345" gives 1234, "1234567890"
// gives 12345678. The empty ID is handled first because size() - 1 would wrap around. The refresh
// token stays out, so renewing it keeps the hash; IDs that share those digits collide, and isEqual
// tells them apart.
size_t SSOIdentityPrivate::hash() const {
    const std::string id = userID();
    return id.empty() ? 0 : size_t(integerFromText(id.substr(0, std::min(id.size() - 1, hashedDigitsOfUserID))));
}

std::string SSOIdentityPrivate::description() const { return format("<%@ %p: %@ %@>", isa(), this, userEmail(), userID()); }

// In the keychain

std::optional<Dictionary> SSOIdentityPrivate::keychainItem() const {
    const auto credentials = auth();
    if (!credentials) return std::nullopt;
    const Dictionary kept{
        {"refreshToken", credentials->refreshToken()}, {"userEmail", credentials->userEmail()}, {"userID", credentials->userID()}};
    // hasValidAuth rests on this: a single empty part means no item at all.
    if (std::any_of(kept.begin(), kept.end(), [](auto& one) { return one.second.string().empty(); })) return std::nullopt;
    return Dictionary{{kSecAttrAccount, kept.at("userID")}, {kSecValueData, Data(encodedQueryParametersForDictionary(kept))}};
}

void SSOIdentityPrivate::writeLibraryAccessToken() const {
    const auto credentials = auth();
    if (!credentials) return;
    const std::string token = credentials->accessToken();
    const auto expires = credentials->expirationDate();
    if (token.empty() || !expires || expires->sinceNow() <= 0) return;
    writeArchived(Dictionary{{"accessToken", token}, {"expirationDate", *expires}}, kSSOOptionalDataAccessToken, *this);
}

// Runs from the constructor, before the object is shared, hence auth_ is used without the lock.
void SSOIdentityPrivate::restoreLibraryAccessToken() {
    const Value stored = readArchived(kSSOOptionalDataAccessToken, *this);
    const std::string token = stored["accessToken"].string();
    const auto* expires = stored["expirationDate"].getIf<Date>();
    if (token.empty() || !expires || expires->sinceNow() <= 0) return;
    auth_->setAccessToken(token);
    auth_->setExpirationDate(*expires);
}

std::optional<Array> SSOIdentityPrivate::serviceBits() const {
    const Value stored = readArchived(kSSOOptionalDataServices, *this);
    const auto* bits = stored.getIf<Array>();
    return bits ? std::optional(*bits) : std::nullopt;
}

void SSOIdentityPrivate::saveServiceBits(const Value& bits) const {
    if (bits.getIf<Array>()) writeArchived(bits, kSSOOptionalDataServices, *this);
}

std::optional<bool> SSOIdentityPrivate::identityPropertyForKey(const std::string& key) const {
    const auto bits = serviceBits();
    // No stored list means not known yet; a stored list without the key means false.
    if (!bits) return std::nullopt;
    return std::find(bits->begin(), bits->end(), Value(key)) != bits->end();
}

}  // namespace dulm

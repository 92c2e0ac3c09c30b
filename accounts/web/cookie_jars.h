#pragma once
#include "accounts/account.h"
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* kJEUCookieJarErrorDomain = "com.quemba.QuembaMobile";  // its codes are the keychain's

/// The shared cookie storage is the live jar, and belongs to whoever is current. This parks it in the keychain for an account, brings it
/// back, and wipes it. A jar's key is the account's user ID, in old versions its user name; without a key nothing is done.
///
/// Lives on the main thread. The keychain is used in the order of the calls, on a queue of its own: reading and wiping wait for their
/// turn there, parking doesn't. Failures are logged.
class JEUCookieJars : public NSObject {
public:
    static JEUCookieJars& jars() { return shared<JEUCookieJars>(); }

    void persistCookiesForAccount(const JEUAccount::Ref& account);  // the live jar stays as it is
    void restoreCookiesForAccount(const JEUAccount::Ref& account);  // adds to the live jar; the parked one goes
    /// The properties of each cookie; null when nothing is parked.
    Result<Value> persistedCookiesForAccountKey(const std::string& key);
    Result<Value> persistedCookiesForAccount(const JEUAccount& account) { return persistedCookiesForAccountKey(account.identityUserID()); }

    // The live jar, and parked ones.
    void clearAllCookiesFromGlobalCookieJar();
    void clearAllCookiesFromDevice();
    void clearAllCookiesForCurrentAccount();
    void clearAllCookiesForIdentityID(const std::string& identityID);  // the live jar only if it is that account's

    // Parked ones alone.
    void clearAllPersistentCookies();
    void clearPersistentCookiesForAccountKey(const std::string& key);
    void clearPersistentCookiesForAccount(const JEUAccount& account);

    /// After JEUCurrentAccountManager's upgrade, which gives old accounts their user IDs.
    void performUpgradeTasksFromPreviousVersion(const std::string& previousVersion);

private:
    const QueueRef cookieJarBackgroundQueue_ = Queue::serial("com.quemba.QuembaMobile.CookieJars");
};

}  // namespace dulm

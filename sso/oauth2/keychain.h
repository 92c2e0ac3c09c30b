#pragma once
#include "sso/oauth2/authentication.h"

namespace dulm {

inline constexpr const char* kBVKOAuthKeychainErrorDomain = "com.quemba.BVKOAuthKeychain";  // its codes are the keychain's, and this one
inline constexpr int64_t BVKOAuthKeychainErrorBadArguments = -1301;

/// Keeps credentials as generic passwords, each under a service and an account. Any thread. A test may put another in its place.
class BVKOAuth2Keychain : public NSObject {
public:
    static std::shared_ptr<BVKOAuth2Keychain> defaultKeychain();
    static void setDefaultKeychain(std::shared_ptr<BVKOAuth2Keychain> keychain);  // null: the usual one

    virtual Result<std::string> passwordForService(const std::string& service, const std::string& account);
    virtual Result<> removePasswordForService(const std::string& service, const std::string& account);
    /// No accessibility: the system's own. When this fails, the old password is still there.
    virtual Result<> setPassword(const std::string& password, const std::string& forService, const std::string& accessibility,
                                 const std::string& account);

    static Dictionary keychainQueryForService(const std::string& service, const std::string& account);
};

// What a sign-in leaves behind under the name of its item.

/// Credentials for that client, also when nothing is stored; then they can't authorise.
BVKOAuth2Authentication::Ref authForQuembaFromKeychainForName(const std::string& itemName, std::string clientID, std::string clientSecret);
Result<> authorizeFromKeychainForName(const std::string& itemName, BVKOAuth2Authentication& authentication);
Result<> removeAuthFromKeychainForName(const std::string& itemName);
/// Credentials that can't authorise are refused, and the stored ones go. No accessibility: after the first unlock, on this phone only.
Result<> saveParamsToKeychainForName(const std::string& itemName, BVKOAuth2Authentication& authentication,
                                     const std::string& accessibility = "");

}  // namespace dulm

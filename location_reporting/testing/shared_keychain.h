#pragma once
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "platform/system/application.h"

namespace dulm {

/// An account that is signed in, without a sign-in service.
class SampleSSOIdentity : public SSOIdentity {
public:
    explicit SampleSSOIdentity(std::string userID) : userID_(std::move(userID)) {}
    std::string userEmail() const override { return userID_ + "@example.com"; }
    std::string userID() const override { return userID_; }
    std::string hashedUserID() const override { return userID_; }
    bool isSignedIn() const override { return true; }
    bool hasValidAuth() const override { return true; }
    std::string userFullName() const override { return "Sample"; }
    bool canSelect() const override { return true; }
    std::optional<bool> identityPropertyForKey(const std::string&) const override { return std::nullopt; }

private:
    const std::string userID_;
};

/// Makes the running process one of the maker's applications on a phone whose keychain lies in that folder. To be called before anything
/// uses the keychain.
inline std::shared_ptr<ULRKeychain> becomeApplication(const std::string& scheme, const std::string& keychainFolder) {
    auto& keychain = Keychain::keychain();
    keychain.folder = keychainFolder;
    keychain.accessGroups = {"P." + scheme};
    ULRKeychainAccess::joinSharedAccessGroup();
    return ULRKeychain::create(scheme);
}

inline std::shared_ptr<ULRWexdalSettings> settingsFromJSON(Dictionary json) {
    return ULRWexdalSettings::create(PWXObject::objectWithJSON<PWXUserlocationApiSettings>(std::move(json)));
}

}  // namespace dulm

#pragma once
#include "location_reporting/records/device.h"
#include "location_reporting/records/server_settings.h"
#include "location_reporting/rules/country.h"
#include "sso/identity.h"

namespace dulm {

/// An account on this phone as the location library sees it, as it stood in the shared keychain when it was read. Only `ULRKeychain` makes
/// them. It never changes: who wants news reads it again. For any thread.
class ULRIdentity : public NSObject {
public:
    struct Fields {
        SSOIdentity::Ref ssoIdentity;
        std::shared_ptr<ULRDevice> device;
        std::shared_ptr<ULRWexdalSettings> serverSettings = {};  // null until the server has told them
        std::optional<Date> lastModifiedDate;
        int64_t lastModifiedLibraryLevel = 0;
        std::optional<std::string> lastModifiedIdentifyingURLScheme = {};  // of the application that wrote it
        Dictionary keychainMetadata, keychainEntry;
    };
    static std::shared_ptr<ULRIdentity> create(Fields fields);

    std::string userID() const { return ssoIdentity->userID(); }
    std::string userEmail() const { return ssoIdentity->userEmail(); }
    int32_t deviceID() const { return device->deviceID; }
    std::string cacheIdentifier() const;  // tells apart what is cached per account

    bool restrictionsAvailable() const { return serverSettings != nullptr; }
    bool isRestricted() const;
    ULRServerReportingRestriction serverRestriction() const;
    ULRLocalReportingRestriction localRestriction() const;

    bool isEqual(const NSObject& other) const override;  // whatever the keychain entry
    size_t hash() const override;
    std::string description() const override;

    const SSOIdentity::Ref ssoIdentity;
    const std::shared_ptr<ULRDevice> device;
    const std::shared_ptr<ULRWexdalSettings> serverSettings;
    const std::shared_ptr<ULRCountry> legalCountry;  // null without server settings
    const Date lastModifiedDate;
    const int64_t lastModifiedLibraryLevel;
    const std::optional<std::string> lastModifiedIdentifyingURLScheme;
    const Dictionary keychainMetadata, keychainEntry;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRIdentity(Fields fields);
};

}  // namespace dulm

#pragma once
#include "location_reporting/records/device_restriction.h"
#include "location_reporting/records/reporting_kill_request.h"
#include "location_reporting/records/reporting_responsibility.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/shared_keychain/access.h"
#include "sso/service.h"

namespace dulm {

/// What a look through the items of all applications has brought. One that can't be read stops nobody: the others count, and it is told
/// here.
template <class Found>
struct ULRLookThrough {
    Found found = {};
    NSError firstError = {};
    /// Whether `found` is an answer: with an error and nothing found, nobody knows.
    explicit operator bool() const { return !found.empty() || !firstError; }
};

/// What the maker's applications on this phone agree on, through the keychain alone: each account's device number and settings, who
/// reports it, who wants it reported, who may not, and whether that has to stop. Nothing is remembered here, so each answer is what the
/// keychain says now; who changes a record hands in what was read, and fails when another application was faster.
///
/// For any thread. Other applications read these records: their names and contents must stay as they are.
class ULRKeychain : public NSObject, public ULRKeychainAccess {
public:
    using Identity = std::shared_ptr<ULRIdentity>;
    using Identities = std::vector<Identity>;
    using Device = std::shared_ptr<ULRDevice>;
    using Responsibility = std::shared_ptr<ULRReportingResponsibility>;
    using KillRequest = std::shared_ptr<ULRReportingKillRequest>;
    using Restriction = std::shared_ptr<ULRDeviceRestriction>;

    /// For the application with that scheme. Null for a scheme or a level that is none.
    static std::shared_ptr<ULRKeychain> create(const std::string& identifyingURLScheme, int64_t libraryLevel = ULRLibraryLevel);

    // Identities and devices (identities.cc)

    /// Both are made when there is none yet. An identity that can't be understood is null.
    Result<Device> deviceForSSOIdentity(const SSOIdentity::Ref& ssoIdentity);
    Result<Identity> identityForSSOIdentity(const SSOIdentity::Ref& ssoIdentity);
    /// Makes none, for those who would bring an account back that another application has signed out: then it is null.
    Result<Identity> existingIdentityForSSOIdentity(const SSOIdentity::Ref& ssoIdentity);
    Result<> updateIdentity(const Identity& identity, const std::shared_ptr<ULRWexdalSettings>& serverSettings);
    Result<> removeIdentity(const Identity& identity);
    Result<> scrubIdentitiesMissingFromSSOService(const std::shared_ptr<SSOService>& ssoService);

    // Who reports (responsibilities.cc)

    Result<Responsibility> currentResponsibilityForIdentity(const Identity& identity);  // null when nobody does
    /// To take it when nobody has it, to take it over, and to say that we still have it.
    Result<> assumeResponsibilityForIdentity(const Identity& identity, const Responsibility& priorResponsibility);
    Result<> removeResponsibility(const Responsibility& responsibility);  // only our own
    Result<> scrubResponsibilitiesMissingFromDevice();
    Result<> disavowResponsibilitiesOtherThanIdentities(const Identities& identities);
    Result<> disavowAllResponsibilities() { return disavowResponsibilitiesOtherThanIdentities({}); }

    // Who may not (device_restrictions.cc)

    Result<> updateDeviceRestrictionForIdentity(const Identity& identity, ULRLocalReportingRestriction restriction);
    Result<Restriction> deviceRestrictionForIdentity(const Identity& identity);  // our own; null when there is none
    ULRLookThrough<ULRSet<ULRDeviceRestriction>> allDeviceRestrictionsForIdentity(const Identity& identity);
    Result<> removeDeviceRestrictionForIdentity(const Identity& identity);
    Result<> scrubDeviceRestrictionsMissingFromDevice();

    // Whether it has to stop (kill_requests.cc)

    Result<> killReportingForIdentity(const Identity& identity);
    Result<KillRequest> reportingKillRequestForIdentity(const Identity& identity);  // null when there is none
    Result<> removeReportingKillRequest(const KillRequest& killRequest);            // fails when it is gone or was renewed
    Result<> scrubKillRequestsMissingFromSSOService(SSOService& ssoService);

    // Who wants it reported (interests.cc)

    Result<> registerReportingInterestForIdentities(const Identities& identities);  // in these and no others
    Result<> removeReportingInterest() { return removeReportingInterestForIdentifyingURLScheme(identifyingURLScheme_); }
    Result<> removeReportingInterestForIdentifyingURLScheme(const std::string& scheme);
    ULRLookThrough<std::set<std::string>> identifyingURLSchemesInterestedInReportingIdentity(const Identity& identity);
    Result<> scrubReportingInterestsMissingFromDevice();

    /// For tests: called where another application could get in between, before an identity is added, and before a restriction or an
    /// interest is written over.
    void setTestingContentionBlock(Job block);

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRKeychain(std::string identifyingURLScheme, int64_t libraryLevel)
        : identifyingURLScheme_(std::move(identifyingURLScheme)), libraryLevel_(libraryLevel) {}

    static Result<std::string> accountForUser(const std::string& userID);
    static Result<std::string> accountForUserID(const std::string& userID, const Device& device);
    Result<std::string> accountOfRestriction(const Identity& identity) const;
    Result<Data> identityMetadataPlistForServerSettings(const std::shared_ptr<ULRWexdalSettings>& serverSettings, Dictionary metadata);
    Result<Data> reportingInterestMetadataPlistForIdentities(const Identities& identities);

    Result<Device> deviceFromEntry(const Value& entry);
    Result<Identity> identityFromEntry(const Value& entry, const SSOIdentity::Ref& ssoIdentity, const Device& device);
    bool isOfMissingApplication(const std::string& scheme) const;
    void letOthersIn();

    const std::string identifyingURLScheme_;
    const int64_t libraryLevel_;
    Lock lock_;  // guards the next one
    Job testingContentionBlock_;
};

}  // namespace dulm

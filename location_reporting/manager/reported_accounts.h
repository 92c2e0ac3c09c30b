#pragma once
#include "location_reporting/records/location.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "location_reporting/stores/reported_since_cache.h"

namespace dulm {

/// Who is reported, and whose a location is. It only answers, and remembers what it is told: whatever follows from an answer is for the
/// manager to do. For any thread.
class ULRReportedAccounts : public NSObject {
public:
    using Identities = std::map<std::string, SSOIdentity::Ref>;  // by user ID
    using Account = std::shared_ptr<ULRIdentity>;                // as the shared keychain knows it
    using Accounts = ULRKeychain::Identities;
    enum class Standing {
        MayBeReported,
        Off,         // by its settings, or these are too old to say
        Killed,      // somebody on this phone has switched it off, and the server hasn't confirmed that
        Ineligible,  // it is restricted, or nobody knows
        Unknown,     // the keychain doesn't say
    };

    ULRReportedAccounts(std::shared_ptr<ULRKeychain> keychain, std::shared_ptr<SSOService> ssoService,
                        const std::shared_ptr<ULRBackgroundObserver>& observer, std::shared_ptr<ULRErrorTracker> analyticsManager)
        : keychain_(std::move(keychain)),
          ssoService_(std::move(ssoService)),
          analyticsManager_(std::move(analyticsManager)),
          reportedSince_(
              ULRPersistentCache::create<ULRReportedSinceCache>({ULRAllIdentitiesCacheIdentifier, observer, analyticsManager_})) {}

    Identities chosenByHost() const;
    void setChosenByHost(Identities identities);
    void setSwitchedOff(const std::string& userID, bool isOff);  // for a no that the shared keychain has no room for

    bool isSignedIn(const SSOIdentity::Ref& identity) const { return ssoService_->isValidIdentity(identity) && identity->hasValidAuth(); }
    Standing standingOf(const Account& account) const;
    Accounts thatMayBeReported() const;                          // whichever application does it
    Account thatMayBeReported(const std::string& userID) const;  // null when it may not

    /// Exactly these, from now on. The undecided, by user ID, stay as they are.
    void setReportedHere(const Accounts& accounts, const std::set<std::string>& undecided = {});
    /// Those that were collected while this application was reporting the account, without a break since.
    ULRLocations locationsOf(const ULRIdentity& account, ULRLocations collected) const;

private:
    const std::shared_ptr<ULRKeychain> keychain_;
    const std::shared_ptr<SSOService> ssoService_;
    const std::shared_ptr<ULRErrorTracker> analyticsManager_;
    const std::shared_ptr<ULRReportedSinceCache> reportedSince_;
    mutable Lock lock_;  // a leaf
    Identities chosenByHost_;
    std::set<std::string> switchedOff_;  // by user ID
};

std::set<std::string> ULRCacheIdentifiersOf(const ULRReportedAccounts::Accounts& accounts);

}  // namespace dulm

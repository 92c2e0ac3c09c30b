#include "location_reporting/manager/manager.h"
#include "location_reporting/rules/identifying_url_scheme.h"
#include "platform/system/bundle.h"

namespace dulm {

// Seconds
constexpr double settingsAreRefreshedAfter = 28'800, settingsAreGoodFor = 1'209'600;
constexpr double responsibilityAgesOutAfter = 86'400;

bool ULRManager::appHasLocationBackgroundMode() { return NSBundle::mainBundle().backgroundModes.contains("location"); }

// Which accounts may report

/// With all the upkeep of the accounts on the way.
ULRManager::Accounts ULRManager::currentReportingIdentities() {
    if (!isOnManagerThread("current reporting identities")) return {};
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints(); !may) {
        report(may.error());
        return {};
    }
    std::lock_guard guard(lock_);
    const Accounts accounts = convertReportableIdentities();
    for (auto& account : accounts) {
        const double age = -account->lastModifiedDate.sinceNow();
        if (age < 0 || age > settingsAreRefreshedAfter || !account->serverSettings) refreshSettingsForIdentity(account);
    }
    for (auto& account : accounts) exportDeviceRestrictionsForIdentity(account);
    Accounts reporting;
    std::copy_if(accounts.begin(), accounts.end(), std::back_inserter(reporting), [&](auto& account) { return mayReportNow(account); });
    return reporting;
}

ULRManager::Accounts ULRManager::convertReportableIdentities() {
    Accounts accounts;
    for (auto& [userID, identity] : reportableSSOIdentities_) {
        if (!isSignedIn(identity)) {
            report(ULRErrorAccountUnavailable, format("%@ SSO identity must be valid and signed in to report.", isa()));
            cleanupApplicationStateForSSOIdentity(identity);
            continue;
        }
        const auto account = keychain_->identityForSSOIdentity(identity);
        if (!account)
            report(ULRErrorAccountUnavailable, format("%@ could not convert SSO identity to ULR identity for reporting.", isa()),
                   account.error());
        else if (*account)
            accounts.push_back(*account);
        else
            cleanupApplicationStateForSSOIdentity(identity);
    }
    return accounts;
}

bool ULRManager::mayReportNow(const Account& account) {
    const auto killRequest = keychain_->reportingKillRequestForIdentity(account);
    if (!killRequest) {
        report(ULRErrorAccountUnavailable, format("%@ could not retrieve kill request information during reporting.", isa()),
               killRequest.error());
        return false;
    }
    if (*killRequest) {
        honorOutstandingKillRequest(account);
        return false;
    }
    if (!account->restrictionsAvailable() || account->isRestricted()) {
        cleanupApplicationStateForIdentity(account);
        return false;
    }
    const double age = -account->lastModifiedDate.sinceNow();
    return age >= 0 && age <= settingsAreGoodFor && account->serverSettings->isReportingEnabled() &&
           account->serverSettings->isHistoryEnabled();
}

ULRManager::Account ULRManager::reportableIdentityForUserID(const std::string& userID) {
    for (auto& account : currentReportingIdentities())
        if (account->userID() == userID) return account;
    return nullptr;
}

// Which application reports them

/// Why an account changes hands.
struct ULRManager::TakeOver {
    void (ULRAnalyticsManager::*track)();  // null: it was ours already
    std::string done, failed;              // after the name of the class
};

/// Each account is reported by one application alone. The first to ask gets it, and keeps it as long as it is there, wants it, shows itself
/// once a day, and is no older than the others. True when that is this one.
bool ULRManager::assumeResponsibilityForIdentity(const Account& account, bool force) {
    if (!isOnManagerThread("assuming responsibility") || !appHasLocationBackgroundMode()) return false;
    const std::string userID = account->userID();
    const auto current = keychain_->currentResponsibilityForIdentity(account);
    if (!current) {
        report(ULRErrorResponsibility, format("%@ could not read reporting responsibility for \"%@\".", isa(), userID), current.error());
        return false;
    }
    if (!*current)
        return takeOver(account, *current,
                        {&ULRAnalyticsManager::trackAssumeInitialReportingResponsibility,
                         format("assumed initial reporting responsibility for \"%@\".", userID),
                         format("assume initial reporting responsibility for \"%@\".", userID)});
    if ((*current)->identifyingURLScheme == identifyingURLScheme_) {
        takeOver(account, *current,
                 {nullptr, format("reasserted reporting responsibility for \"%@\".", userID),
                  format("reassert reporting responsibility for \"%@\".", userID)});
        return true;  // the record names us either way
    }
    const auto reason = reasonToTakeOver(account, **current, force);
    return reason && takeOver(account, *current, *reason);
}

bool ULRManager::takeOver(const Account& account, const std::shared_ptr<ULRReportingResponsibility>& current, const TakeOver& reason) {
    const auto taken = keychain_->assumeResponsibilityForIdentity(account, current);
    if (!taken) {
        report(ULRErrorResponsibility, format("%@ failed to %@", isa(), reason.failed), taken.error());
        return false;
    }
    ULRLog(ULRLogLevel::Trace, "%@ %@", isa(), reason.done);
    if (reason.track) (analyticsManager_.get()->*reason.track)();
    return true;
}

/// None while another application reports the account and may keep it.
std::optional<ULRManager::TakeOver> ULRManager::reasonToTakeOver(const Account& account, const ULRReportingResponsibility& current,
                                                                 bool force) {
    using Hits = ULRAnalyticsManager;
    const std::string userID = account->userID(), &scheme = current.identifyingURLScheme;
    const int64_t level = current.libraryLevel;
    const auto from = [&](void (Hits::*track)(), const char* what, const char* whom, const std::string& detail = "") {
        return TakeOver{track, format("assumed %@ for \"%@\" from %@ \"%@\"%@.", what, userID, whom, scheme, detail),
                        format("assume %@ for \"%@\" from %@ \"%@\"%@.", what, userID, whom, scheme, detail)};
    };
    constexpr const char* responsibility = "reporting responsibility";

    const auto installState = ulrAppInstallStateForIdentifyingURLScheme(scheme);
    if (installState == ULRAppInstallState::NotInstalled)
        return from(&Hits::trackAssumeReportingResponsibilityFromMissingURLScheme, responsibility, "missing identifying URL scheme");

    const auto interested = keychain_->identifyingURLSchemesInterestedInReportingIdentity(account);
    if (!interested)
        report(ULRErrorReportingInterests, format("%@ failed to read reporting interests during responsibility check.", isa()),
               interested.firstError);
    else if (!interested.found.contains(scheme))
        return TakeOver{
            &Hits::trackAssumeReportingResponsibilityFromUninterestedURLScheme,
            format("assumed reporting responsibility for \"%@\" from uninterested URL scheme \"%@\".", userID, scheme),
            format("assume reporting responsibility for \"%@\" from uninterested identifying URL scheme \"%@\".", userID, scheme)};

    if (level < ULRLibraryLevel)
        return TakeOver{
            &Hits::trackAssumeReportingResponsibilityFromOlderLibraryLevel,
            format("assumed reporting responsibility for \"%@\" from older library level of identifying URL scheme \"%@\" (%ld).", userID,
                   scheme, level),
            format("assume reporting responsibility for \"%@\" from from older library level of identifying URL scheme \"%@\" (%ld).",
                   userID, scheme, level)};
    if (installState == ULRAppInstallState::Installed && level > ULRLibraryLevel) {
        ULRLog(ULRLogLevel::Trace, "%@ not a candidate to assume reporting responsibility for \"%@\", library level too old.", isa(),
               userID);
        return std::nullopt;
    }
    if (level <= ULRLibraryLevel && !burstRequests().empty())
        return from(&Hits::trackAssumeReportingResponsibilityBurstInProgress, "burst reporting responsibility", "identifying URL scheme");
    const double sinceLastActivity = current.lastActivity.sinceNow();
    if (sinceLastActivity < -responsibilityAgesOutAfter)
        return from(&Hits::trackAssumeReportingResponsibilityFromAgedOutURLScheme, responsibility, "aged out identifying URL scheme",
                    format(" (%0.2f)", sinceLastActivity));
    if (force)
        return TakeOver{&Hits::trackAssumeReportingResponsibilityForced,
                        format("stole reporting responsibility for \"%@\" from identifying URL scheme \"%@\".", userID, scheme),
                        format("steal reporting responsibility for \"%@\" from identifying URL scheme \"%@\".", userID, scheme)};
    ULRLog(ULRLogLevel::Trace, "%@ no need to assume reporting responsibility for \"%@\", handled by identifying URL scheme \"%@\".", isa(),
           userID, scheme);
    return std::nullopt;
}

// What the host application asks

static std::vector<SSOIdentity::Ref> ssoIdentitiesOf(const ULRKeychain::Identities& accounts) {
    std::vector<SSOIdentity::Ref> identities;
    for (auto& account : accounts) identities.push_back(account->ssoIdentity);
    return identities;
}

std::optional<std::vector<SSOIdentity::Ref>> ULRManager::reportingEnabledSSOIdentities() {
    std::optional<std::vector<Identity>> enabled;
    (void)managerThreadAndQueue_->performSynchronousBlock([&] { enabled = ssoIdentitiesOf(currentReportingIdentities()); });
    return enabled;
}

std::optional<std::vector<SSOIdentity::Ref>> ULRManager::reportingSSOIdentities() {
    std::optional<std::vector<Identity>> reporting;
    (void)managerThreadAndQueue_->performSynchronousBlock([&] { reporting = ssoIdentitiesOf(updateReportingState()); });
    return reporting;
}

bool ULRManager::couldBeResponsibleForSSOIdentity(const Identity& identity) {
    const auto could = [&] {
        const auto status = ULRLocationManager::authorizationStatus();
        return ULRKeychain::appMeetsKeychainConstraints() && appHasLocationBackgroundMode() &&
               CLLocationManager::locationServicesEnabled() &&
               (status == kCLAuthorizationStatusNotDetermined || status == kCLAuthorizationStatusAuthorizedAlways) &&
               mayRunInBackground() && ULRTriggerManager::triggersSupported() && reportableIdentityForUserID(identity->userID());
    };
    bool answer = false;
    return identity && managerThreadAndQueue_->performSynchronousBlock([&] { answer = could(); }) && answer;
}

bool ULRManager::isResponsibleForReportingSSOIdentity(const Identity& identity) {
    Accounts reporting;
    if (!identity || !managerThreadAndQueue_->performSynchronousBlock([&] { reporting = updateReportingState(); })) return false;
    return std::any_of(reporting.begin(), reporting.end(), [&](auto& account) {
        if (account->userID() != identity->userID()) return false;
        const auto current = keychain_->currentResponsibilityForIdentity(account).valueOr(nullptr);
        return current && current->identifyingURLScheme == identifyingURLScheme_;
    });
}

bool ULRManager::takeReportingResponsibilityForSSOIdentity(const Identity& identity) {
    const auto take = [&] {
        if (!couldBeResponsibleForSSOIdentity(identity)) return false;
        if (isResponsibleForReportingSSOIdentity(identity)) return true;
        const Account account = reportableIdentityForUserID(identity->userID());
        if (!account || !assumeResponsibilityForIdentity(account, true)) return false;
        updateReportingStateSoon();  // which starts to collect
        return true;
    };
    bool answer = false;
    return managerThreadAndQueue_->performSynchronousBlock([&] { answer = take(); }) && answer;
}

Result<int32_t> ULRManager::currentDeviceIDForSSOIdentity(const Identity& identity) {
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints(); !may) return report(may.error());
    if (!ssoService_->isValidIdentity(identity))
        return report(ULRErrorNotAllowed, format("%@ SSO identity must be valid to obtain device identifier.", isa()));
    const auto device = keychain_->deviceForSSOIdentity(identity);
    if (device && *device) return (*device)->deviceID;
    return report(ULRErrorAccountUnavailable, format("%@ could not obtain device identifier for SSO identity.", isa()), device.error());
}

}  // namespace dulm

#include "location_reporting/manager/manager.h"
#include "location_reporting/rules/identifying_url_scheme.h"
#include "platform/system/bundle.h"

namespace dulm {

// Seconds
constexpr double settingsAreRefreshedAfter = 28'800;
constexpr double responsibilityAgesOutAfter = 86'400;

bool ULRManager::appHasLocationBackgroundMode() { return NSBundle::mainBundle().backgroundModes.contains("location"); }

/// What each account needs, whoever reports it. Gives those that may be reported.
ULRManager::Accounts ULRManager::lookAfterAccounts() {
    std::lock_guard guard(lock_);
    Accounts reportable;
    for (auto& [userID, identity] : accounts_->chosenByHost()) {
        const Account account = accountToLookAfter(identity);
        if (!account) continue;
        const double age = -account->lastModifiedDate.sinceNow();
        if (age < 0 || age > settingsAreRefreshedAfter || !account->serverSettings) refreshSettingsForIdentity(account);
        exportDeviceRestrictionsForIdentity(account);

        using Standing = ULRReportedAccounts::Standing;
        const Standing standing = accounts_->standingOf(account);
        if (standing == Standing::MayBeReported) reportable.push_back(account);
        if (standing == Standing::Killed) honorOutstandingKillRequest(account);
        if (standing == Standing::Ineligible) cleanupApplicationStateForIdentity(account);
        if (standing == Standing::Unknown) undecided_.insert(userID);
    }
    return reportable;
}

/// Null when there is nothing to look after.
ULRManager::Account ULRManager::accountToLookAfter(const Identity& identity) {
    const bool isSignedIn = accounts_->isSignedIn(identity);
    const auto account = isSignedIn ? keychain_->identityForSSOIdentity(identity) : Account();
    if (account && *account) return *account;
    if (!isSignedIn) report(ULRErrorAccountUnavailable, format("%@ SSO identity must be valid and signed in to report.", isa()));
    if (account) {
        cleanupApplicationStateForSSOIdentity(identity);
    } else {
        undecided_.insert(identity->userID());
        report(ULRErrorAccountUnavailable, format("%@ could not convert SSO identity to ULR identity for reporting.", isa()),
               account.error());
    }
    return nullptr;
}

// Which application reports them

/// Why an account changes hands.
struct ULRManager::TakeOver {
    const char* reason;  // for the usage hits; empty: it was ours already
    std::string what;    // for the log, after the verb
    const char *verb = "assume", *past = "assumed";
};

/// Each account is reported by one application alone. The first to ask gets it, and keeps it as long as it is there, wants it, shows itself
/// once a day, and is no older than the others. True when that is this one.
bool ULRManager::assumeResponsibilityForIdentity(const Account& account, bool force) {
    if (!isOnManagerThread("assuming responsibility") || !appHasLocationBackgroundMode()) return false;
    const std::string userID = account->userID();
    const auto current = keychain_->currentResponsibilityForIdentity(account);
    if (!current) {
        undecided_.insert(userID);
        report(ULRErrorResponsibility, format("%@ could not read reporting responsibility for \"%@\".", isa(), userID), current.error());
        return false;
    }
    if (!*current) return takeOver(account, *current, {"initial", format("initial reporting responsibility for \"%@\".", userID)});
    if ((*current)->identifyingURLScheme == identifyingURLScheme_) {
        takeOver(account, *current, {"", format("reporting responsibility for \"%@\".", userID), "reassert", "reasserted"});
        return true;  // the record names us either way
    }
    const auto reason = reasonToTakeOver(account, **current, force);
    return reason && takeOver(account, *current, *reason);
}

bool ULRManager::takeOver(const Account& account, const std::shared_ptr<ULRReportingResponsibility>& current, const TakeOver& reason) {
    const auto taken = keychain_->assumeResponsibilityForIdentity(account, current);
    if (!taken) {
        report(ULRErrorResponsibility, format("%@ failed to %@ %@", isa(), reason.verb, reason.what), taken.error());
        return false;
    }
    ULRLog(ULRLogLevel::Trace, "%@ %@ %@", isa(), reason.past, reason.what);
    analyticsManager_->trackAssumeReportingResponsibilityWithReason(reason.reason);
    return true;
}

/// None while another application reports the account and may keep it.
std::optional<ULRManager::TakeOver> ULRManager::reasonToTakeOver(const Account& account, const ULRReportingResponsibility& current,
                                                                 bool force) {
    const std::string userID = account->userID(), &scheme = current.identifyingURLScheme;
    const int64_t level = current.libraryLevel;
    const auto from = [&](const char* reason, const char* what, const char* whom, const std::string& detail = "") {
        return TakeOver{reason, format("%@ for \"%@\" from %@ \"%@\"%@.", what, userID, whom, scheme, detail)};
    };
    constexpr const char* responsibility = "reporting responsibility";

    const auto installState = ulrAppInstallStateForIdentifyingURLScheme(scheme);
    if (installState == ULRAppInstallState::NotInstalled) return from("missingURLScheme", responsibility, "missing identifying URL scheme");

    const auto interested = keychain_->identifyingURLSchemesInterestedInReportingIdentity(account);
    if (!interested)
        report(ULRErrorReportingInterests, format("%@ failed to read reporting interests during responsibility check.", isa()),
               interested.firstError);
    else if (!interested.found.contains(scheme))
        return from("uninterestedURLScheme", responsibility, "uninterested identifying URL scheme");

    if (level < ULRLibraryLevel)
        return from("olderLibraryLevel", responsibility, "older library level of identifying URL scheme", format(" (%ld)", level));
    if (installState == ULRAppInstallState::Installed && level > ULRLibraryLevel) {
        ULRLog(ULRLogLevel::Trace, "%@ not a candidate to assume reporting responsibility for \"%@\", library level too old.", isa(),
               userID);
        return std::nullopt;
    }
    if (level <= ULRLibraryLevel && !burstRequests().empty())
        return from("burstInProgress", "burst reporting responsibility", "identifying URL scheme");
    const double sinceLastActivity = current.lastActivity.sinceNow();
    if (isTimeAgain(current.lastActivity, responsibilityAgesOutAfter))
        return from("agedOutURLScheme", responsibility, "aged out identifying URL scheme", format(" (%0.2f)", sinceLastActivity));
    if (force) {
        TakeOver theft = from("forced", responsibility, "identifying URL scheme");
        theft.verb = "steal", theft.past = "stole";
        return theft;
    }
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
    (void)managerThread_->performSynchronousBlock([&] { enabled = ssoIdentitiesOf(accounts_->thatMayBeReported()); });
    return enabled;
}

std::optional<std::vector<SSOIdentity::Ref>> ULRManager::reportingSSOIdentities() {
    std::optional<std::vector<Identity>> reporting;
    (void)managerThread_->performSynchronousBlock([&] { reporting = ssoIdentitiesOf(collectedFor_); });
    return reporting;
}

bool ULRManager::couldBeResponsibleForSSOIdentity(const Identity& identity) {
    const auto could = [&] {
        const auto status = ULRLocationManager::authorizationStatus();
        return ULRKeychain::appMeetsKeychainConstraints() && appHasLocationBackgroundMode() &&
               CLLocationManager::locationServicesEnabled() &&
               (status == kCLAuthorizationStatusNotDetermined || status == kCLAuthorizationStatusAuthorizedAlways) &&
               mayRunInBackground() && ULRTriggerManager::triggersSupported() && accounts_->thatMayBeReported(identity->userID());
    };
    bool answer = false;
    return identity && managerThread_->performSynchronousBlock([&] { answer = could(); }) && answer;
}

bool ULRManager::isResponsibleForReportingSSOIdentity(const Identity& identity) {
    Accounts reporting;
    if (!identity || !managerThread_->performSynchronousBlock([&] { reporting = collectedFor_; })) return false;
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
        const Account account = accounts_->thatMayBeReported(identity->userID());
        if (!account || !assumeResponsibilityForIdentity(account, true)) return false;
        updateReportingState();  // which starts to collect
        return true;
    };
    bool answer = false;
    return managerThread_->performSynchronousBlock([&] { answer = take(); }) && answer;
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

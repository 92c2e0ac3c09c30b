#include "location_reporting/manager/states.h"

#include "location_reporting/manager/manager.h"

namespace dulm {

// What the host application asks

void ULRManager::requestReportingStateForSSOIdentity(const Identity& identity, StateCompletion completion) {
    const auto call = begin<int64_t, int64_t>(std::move(completion));
    const auto found = accountForSSOIdentity(identity, "request state");
    if (!found) return call->fail(found.error());
    const Account account = *found;
    onManagerThread([this, account, call] {
        const auto reporting = immediateReportingStateForIdentity(account);
        const auto history = immediateHistoryStateForIdentity(account);
        if (reporting.state && history.state && reporting.isFresh() && history.isFresh()) {
            exportDeviceRestrictionsForIdentity(account);
            return call->answer(reporting.state, history.state, {});
        }
        const auto answered = [this, account, call](const Settings& settings, const NSError& error) {
            const auto stored = storeAnswer(account, settings, error, "%@ failed to retrieve reporting state from the server.");
            const auto [reporting, history] = confirmedStates(account);
            call->answer(reporting, history, stored.error());
            updateReportingState();
        };
        ulrServer_->requestServerSettingsForIdentity(account, weakly(this, answered));
    });
}

/// After the server has been asked. What is old by then is told only as far as the network explains it.
std::pair<ULRLocationReportingState, ULRLocationHistoryState> ULRManager::confirmedStates(const Account& account) {
    const auto reporting = immediateReportingStateForIdentity(account);
    const auto history = immediateHistoryStateForIdentity(account);
    const bool isOffline = (reporting.state == ULRLocationReportingStateDisabledNetworkUnavailable ||
                            reporting.state == ULRLocationReportingStateEnabledNetworkUnavailable) &&
                           (history.state == ULRLocationHistoryStateDisabledNetworkUnavailable ||
                            history.state == ULRLocationHistoryStateEnabledNetworkUnavailable);
    if (isOffline || (reporting.isFresh() && history.isFresh())) return {reporting.state, history.state};
    if (reporting.state >= ULRLocationReportingStateEnabledUnconfirmed)
        return {ULRLocationReportingStateEnabledUnconfirmed, ULRLocationHistoryStateUnknown};
    const bool isRestricted = reporting.state == ULRLocationReportingStateRestricted;
    return {isRestricted ? reporting.state : ULRLocationReportingStateUnknown, ULRLocationHistoryStateUnknown};
}

void ULRManager::requestReportingEligibilityForSSOIdentity(const Identity& identity, EligibilityCompletion completion) {
    using Answer = std::optional<ULRLocationReportingEligibility>;
    const auto call = begin<Answer>([completion](const Answer& eligibility, const NSError& error) {
        if (completion) completion(eligibility.value_or(ULRLocationReportingEligibilityUnknown), error);
    });
    const auto found = accountForSSOIdentity(identity, "request reporting eligibility");
    if (!found) return call->fail(found.error());
    const Account account = *found;
    onManagerThread([this, account, call] {
        const auto known = immediateReportingEligibilityForIdentity(account);
        if (known.state != ULRLocationReportingEligibilityUnknown && known.isFresh()) {
            exportDeviceRestrictionsForIdentity(account);
            return call->answer(known.state, {});
        }
        const auto answered = [this, account, call](const Settings& settings, const NSError& error) {
            const auto stored = storeAnswer(account, settings, error,
                                            "%@ failed to retrieve reporting eligibility from the server or received restricted settings.");
            const auto eligibility = immediateReportingEligibilityForIdentity(account);
            call->answer(eligibility.isFresh() ? Answer(eligibility.state) : Answer(), stored.error());
            updateReportingState();
        };
        ulrServer_->requestServerSettingsForIdentity(account, weakly(this, answered));
    });
}

Result<> ULRManager::storeAnswer(const Account& account, const Settings& settings, const NSError& error, const char* failure) {
    if (!settings) exportDeviceRestrictionsForIdentity(account);
    const auto stored = settings ? updateKeychainForIdentity(account, settings) : Result<>();
    if (error || !settings) return report(ULRErrorStateUnavailable, format(failure, isa()), error);
    if (stored) return {};
    return report(ULRErrorEnablingReporting, format("%@ failed to update identity with refreshed settings.", isa()), stored.error());
}

// From what the keychain has

ULRManager::Account ULRManager::immediateIdentityForIdentity(const Account& account) {
    const auto read = keychain_->existingIdentityForSSOIdentity(account->ssoIdentity);
    if (!read) report(ULRErrorAccountUnavailable, format("%@ failure fetching immediate identity.", isa()), read.error());
    const Account stored = read.valueOr(nullptr);
    if (!stored) return account;
    const auto &known = account->serverSettings, &kept = stored->serverSettings;
    const bool isNewer = (kept && !known) || (kept && known && kept->lastModifiedTimestampMS() >= known->lastModifiedTimestampMS()) ||
                         account->lastModifiedDate <= stored->lastModifiedDate;
    return isNewer ? stored : account;
}

static bool isLocationUnusable(bool isReportingOn) {
    if (!CLLocationManager::locationServicesEnabled()) return true;
    const auto status = ULRLocationManager::authorizationStatus();
    if (status == kCLAuthorizationStatusNotDetermined) return isReportingOn && !ULRLocationManager::isLocationServicesPromptAllowed();
    return status != kCLAuthorizationStatusAuthorizedAlways;
}

ULRAged<ULRLocationReportingState> ULRManager::immediateReportingStateForIdentity(const Account& original) {
    const Account account = immediateIdentityForIdentity(original);
    const auto killRequest = keychain_->reportingKillRequestForIdentity(original);
    if (!killRequest) {
        report(ULRErrorAccountUnavailable, format("%@ failure fetching kill request for immediate location reporting state.", isa()),
               killRequest.error());
        return {ULRLocationReportingStateUnknown};
    }
    if (account->isRestricted()) return {ULRLocationReportingStateRestricted, account->lastModifiedDate};

    const auto& settings = account->serverSettings;
    const Date date = *killRequest ? Date::now() : account->lastModifiedDate;
    const bool isOn = !*killRequest && settings && settings->isReportingEnabled();
    const auto either = [&](ULRLocationReportingState on, ULRLocationReportingState off) {
        return ULRAged<ULRLocationReportingState>{isOn ? on : off, date};
    };
    if (!ULRConnection::networkAvailable())
        return either(ULRLocationReportingStateEnabledNetworkUnavailable, ULRLocationReportingStateDisabledNetworkUnavailable);
    if (isLocationUnusable(isOn))
        return either(ULRLocationReportingStateEnabledLocationServicesUnavailable,
                      ULRLocationReportingStateDisabledLocationServicesUnavailable);
    if (!mayRunInBackground())
        return either(ULRLocationReportingStateEnabledBackgroundAppRefreshUnavailable,
                      ULRLocationReportingStateDisabledBackgroundAppRefreshUnavailable);
    const bool hasHistory = settings && settings->isHistoryEnabled();
    return either(hasHistory ? ULRLocationReportingStateActive : ULRLocationReportingStateEnabledHistoryDisabled,
                  ULRLocationReportingStateDisabled);
}

ULRAged<ULRLocationHistoryState> ULRManager::immediateHistoryStateForIdentity(const Account& original) {
    const Account account = immediateIdentityForIdentity(original);
    const auto& settings = account->serverSettings;
    if (!settings) return {ULRLocationHistoryStateUnknown};
    const Date date = account->lastModifiedDate;
    if (account->isRestricted()) return {ULRLocationHistoryStateRestricted, date};
    if (!ULRConnection::networkAvailable())
        return {settings->isHistoryEnabled() ? ULRLocationHistoryStateEnabledNetworkUnavailable
                                             : ULRLocationHistoryStateDisabledNetworkUnavailable,
                date};
    if (!settings->isHistoryEnabled()) return {ULRLocationHistoryStateDisabled, date};
    const auto reporting = immediateReportingStateForIdentity(account).state;
    const bool isReportingOff =
        reporting >= ULRLocationReportingStateDisabledNetworkUnavailable && reporting <= ULRLocationReportingStateDisabled;
    return {isReportingOff ? ULRLocationHistoryStateEnabledReportingDisabled : ULRLocationHistoryStateEnabled, date};
}

static ULRLocationReportingEligibility eligibilityOf(const ULRIdentity& account) {
    using Server = ULRServerReportingRestriction;
    if (!account.isRestricted()) return ULRLocationReportingEligibilityEligible;
    if (account.serverRestriction() == Server::LegalCountry || account.localRestriction() > ULRLocalReportingRestriction::None)
        return ULRLocationReportingEligibilityIneligibleCountry;
    switch (account.serverRestriction()) {
        case Server::MolbixPolicy:
            return ULRLocationReportingEligibilityIneligibleAccountPolicy;
        case Server::AgeUnder13:
            return ULRLocationReportingEligibilityIneligibleAge;
        case Server::AccountDeleted:
        case Server::AccountPurged:
        case Server::AccountDisabled:
            return ULRLocationReportingEligibilityIneligibleAccount;
        default:
            return ULRLocationReportingEligibilityIneligible;
    }
}

ULRAged<ULRLocationReportingEligibility> ULRManager::immediateReportingEligibilityForIdentity(const Account& original) {
    const Account account = immediateIdentityForIdentity(original);
    if (!account->serverSettings) return {ULRLocationReportingEligibilityUnknown};
    return {eligibilityOf(*account), account->lastModifiedDate};
}

}  // namespace dulm

#include "location_reporting/manager/manager.h"

namespace dulm {

/// What differs between the changes that the host application can ask for. The texts of all errors follow from the name.
struct ULRManager::Switch {
    const char* name;             // "enable history"
    const char* done;             // "enabled history"
    const char* needsConsentFor;  // null: for nothing
    const char* restricted;       // what a restricted account can't do; null: it may
    bool switchesReportingOn;     // only for accounts that the host lets report
    ULRErrorCode failure;
    Decision::Switches switches;
    Ask ask;
};

void ULRManager::enableLocationReportingForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) {
    static constexpr Switch change{.name = "enable reporting",
                                   .done = "enabled reporting",
                                   .needsConsentFor = "ULR",
                                   .restricted = "enable location reporting",
                                   .switchesReportingOn = true,
                                   .failure = ULRErrorEnablingReporting,
                                   .switches = Decision::Reporting,
                                   .ask = &ULRServer::enableReportingForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

void ULRManager::enableLocationHistoryForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) {
    static constexpr Switch change{.name = "enable history",
                                   .done = "enabled history",
                                   .needsConsentFor = "history",
                                   .restricted = "enable location history",
                                   .failure = ULRErrorEnablingHistory,
                                   .switches = Decision::History,
                                   .ask = &ULRServer::enableHistoryForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

void ULRManager::disableLocationHistoryForSSOIdentity(const Identity& identity, ErrorCallback completion) {
    static constexpr Switch change{.name = "disable history",
                                   .done = "disabled history",
                                   .failure = ULRErrorDisablingHistory,
                                   .switches = Decision::History,
                                   .ask = &ULRServer::disableHistoryForIdentity};
    run(change, identity, false, begin<>(std::move(completion)));
}

void ULRManager::onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity& identity, bool userConsented,
                                                                       ErrorCallback completion) {
    static constexpr Switch change{.name = "enable history and reporting",
                                   .done = "enabled history and reporting",
                                   .needsConsentFor = "history and reporting",
                                   .restricted = "enable location history and reporting",
                                   .switchesReportingOn = true,
                                   .failure = ULRErrorEnablingBoth,
                                   .switches = Decision::Switches(Decision::Reporting | Decision::History),
                                   .ask = &ULRServer::enableHistoryAndReportingForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

/// A repeated call tells how often its switches had been decided at the first: a later word may have been faster.
void ULRManager::run(const Switch& change, const Identity& identity, bool userConsented, const SwitchCall& call,
                     std::optional<int> timesDecidedBefore) {
    if (change.needsConsentFor && !userConsented && ULRKeychain::appMeetsKeychainConstraints())
        return call->fail(
            report(ULRErrorNotAllowed, format("%@ cannot enable %@, user has not seen consent.", isa(), change.needsConsentFor)));
    const auto found = accountForSSOIdentity(identity, change.name);
    if (!found) return call->fail(found.error());
    const Account account = *found;
    if (change.switchesReportingOn && !isReportable(*account))
        return call->fail(report(ULRErrorNotAllowed, format("%@ can only %@ for reportable identities.", isa(), change.name)));
    const int times = timesDecided(*account, change.switches, !timesDecidedBefore);
    if (times != timesDecidedBefore.value_or(times))
        return call->fail(report(change.failure, format("%@ did not %@, it has been decided again since.", isa(), change.name)));

    onManagerThread([this, account] { exportDeviceRestrictionsForIdentity(account); });
    if (!account->restrictionsAvailable()) {
        const auto runAgain = [this, &change, identity, userConsented, call, times](const NSError& error) {
            if (error) return call->fail(error);
            run(change, identity, userConsented, call, times);
        };
        return refreshRestrictionsForIdentity(account, weakly(this, runAgain));
    }
    if (change.restricted && account->isRestricted())
        return call->fail(report(ULRErrorRestricted, format("%@ cannot %@ for a restricted user.", isa(), change.restricted)));
    const auto killRequest =
        change.switchesReportingOn ? keychain_->reportingKillRequestForIdentity(account).valueOr(nullptr) : ULRKeychain::KillRequest();
    askServerFor(change, account, killRequest, call);
}

int ULRManager::timesDecided(const ULRIdentity& account, Decision::Switches switches, bool isNew) {
    std::lock_guard guard(lock_);
    int times = 0;
    for (const auto one : {Decision::Reporting, Decision::History})
        if (switches & one) times += timesDecided_[{account.userID(), one}] += isNew;
    return times;
}

void ULRManager::askServerFor(const Switch& change, const Account& account, const ULRKeychain::KillRequest& killRequest,
                              const SwitchCall& call) {
    const auto answered = [this, &change, account, killRequest, call](const Settings& settings, const NSError& error) {
        const auto stored = settings ? updateKeychainForIdentity(account, settings) : Result<>();
        NSError failure;
        if (error || !settings)
            failure = report(change.failure, format("%@ failed to %@ on the server.", isa(), change.name), error);
        else if (!stored)
            failure = report(change.failure, format("%@ %@ but did not update identity.", isa(), change.done), stored.error());
        else if (killRequest)
            failure = withdraw(killRequest).error();
        if (!failure && change.switchesReportingOn) accounts_->setSwitchedOff(account->userID(), false);
        call->answer(failure);
    };
    onManagerThread([this, &change, account, answered] { decide(account, change.switches, change.ask, answered); });
}

void ULRManager::decide(const Account& account, Decision::Switches switches, Ask ask, ULRServer::SettingsCallback answered) {
    const std::string userID = account->userID();
    const auto decision = std::make_shared<Decision>(Decision{switches});
    const auto done = [this, userID, decision, answered](const Settings& settings, const NSError& error) {
        answered(settings, error);
        {
            std::lock_guard guard(lock_);
            std::erase(decisions_[userID], decision);
        }
        updateReportingState();
    };
    std::lock_guard guard(lock_);
    for (auto& earlier : decisions_[userID])
        if (const auto request = earlier->request.lock(); request && (earlier->switches & switches)) request->cancel();
    decisions_[userID].push_back(decision);
    decision->request = ((*ulrServer_).*ask)(account, weakly(this, done));
}

/// It has been carried out, or reporting has been switched on since.
Result<> ULRManager::withdraw(const ULRKeychain::KillRequest& killRequest) {
    const auto removed = keychain_->removeReportingKillRequest(killRequest);
    if (removed) return {};
    const auto left = keychain_->reportingKillRequestForIdentity(killRequest->identity);
    if (left && !equal(*left, killRequest)) return {};  // somebody was faster; another one is from somebody who wants it off again
    return report(ULRErrorKillRequest, format("%@ could not clean up a reporting kill request.", isa()), removed.error());
}

// Off

/// The request in the shared keychain stops all applications on this phone at once, whatever becomes of the question to the server.
void ULRManager::disableLocationReportingForSSOIdentity(const Identity& identity, ErrorCallback completion) {
    const auto call = begin<>(std::move(completion));
    const auto found = accountForSSOIdentity(identity, "disable reporting");
    if (!found) return call->fail(found.error());
    const Account account = *found;

    std::lock_guard guard(lock_);  // or an upload could begin in between, or a look at the accounts carry the request out as well
    timesDecided(*account, Decision::Reporting, true);
    const auto killRequest = killReporting(account);
    if (!killRequest) accounts_->setSwitchedOff(account->userID(), true);
    cleanupApplicationStateForIdentity(account);
    const auto answered = [this, account, killRequest, call](const Settings& settings, const NSError& error) {
        call->answer(reportingDisabled(account, killRequest, settings, error).error());
        backgroundWorkEnded(kills_, account);
    };
    onManagerThread([this, account, answered] {
        decide(account, Decision::Reporting, &ULRServer::disableReportingForIdentity, answered);
        updateReportingState();
    });
}

/// Null, and reported, when it couldn't be recorded.
ULRKeychain::KillRequest ULRManager::killReporting(const Account& account) {
    const auto recorded = keychain_->killReportingForIdentity(account);
    const auto killRequest = recorded ? keychain_->reportingKillRequestForIdentity(account) : recorded.error();
    if (killRequest && *killRequest) return *killRequest;
    report(ULRErrorKillRequest, format("%@ could not record a reporting kill request for ULR identity.", isa()), killRequest.error());
    return nullptr;
}

Result<> ULRManager::reportingDisabled(const Account& account, const ULRKeychain::KillRequest& killRequest, const Settings& settings,
                                       const NSError& error) {
    const auto stored = settings ? updateKeychainForIdentity(account, settings) : Result<>();
    if (!error && stored) accounts_->setSwitchedOff(account->userID(), false);
    const auto cleanedUp = !error && stored && killRequest ? withdraw(killRequest) : Result<>();
    if (error || !settings) return report(ULRErrorStateUnavailable, format("%@ failed to disable reporting on the server.", isa()), error);
    if (!cleanedUp || stored) return cleanedUp;
    return report(ULRErrorEnablingReporting, format("%@ disabled reporting but did not update identity.", isa()), stored.error());
}

}  // namespace dulm

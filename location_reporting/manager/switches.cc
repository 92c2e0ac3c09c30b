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
    void (ULRServer::*ask)(const ULRServer::Identity&, ULRServer::SettingsCallback);
};

void ULRManager::enableLocationReportingForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) {
    static constexpr Switch change{.name = "enable reporting",
                                   .done = "enabled reporting",
                                   .needsConsentFor = "ULR",
                                   .restricted = "enable location reporting",
                                   .switchesReportingOn = true,
                                   .failure = ULRErrorEnablingReporting,
                                   .ask = &ULRServer::enableReportingForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

void ULRManager::enableLocationHistoryForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) {
    static constexpr Switch change{.name = "enable history",
                                   .done = "enabled history",
                                   .needsConsentFor = "history",
                                   .restricted = "enable location history",
                                   .failure = ULRErrorEnablingHistory,
                                   .ask = &ULRServer::enableHistoryForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

void ULRManager::disableLocationHistoryForSSOIdentity(const Identity& identity, ErrorCallback completion) {
    static constexpr Switch change{.name = "disable history",
                                   .done = "disabled history",
                                   .failure = ULRErrorDisablingHistory,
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
                                   .ask = &ULRServer::enableHistoryAndReportingForIdentity};
    run(change, identity, userConsented, begin<>(std::move(completion)));
}

/// A repeated call tells how often reporting had been switched off at the first.
void ULRManager::run(const Switch& change, const Identity& identity, bool userConsented, const SwitchCall& call,
                     std::optional<int> timesSwitchedOffBefore) {
    if (change.needsConsentFor && !userConsented && ULRKeychain::appMeetsKeychainConstraints())
        return call->fail(
            report(ULRErrorNotAllowed, format("%@ cannot enable %@, user has not seen consent.", isa(), change.needsConsentFor)));
    const auto found = accountForSSOIdentity(identity, change.name);
    if (!found) return call->fail(found.error());
    const Account account = *found;
    if (change.switchesReportingOn && !isReportable(*account))
        return call->fail(report(ULRErrorNotAllowed, format("%@ can only %@ for reportable identities.", isa(), change.name)));
    const int timesSwitchedOff = timesReportingWasSwitchedOff(*account);
    if (change.switchesReportingOn && timesSwitchedOff != timesSwitchedOffBefore.value_or(timesSwitchedOff))
        return call->fail(report(change.failure, format("%@ did not %@, it has been switched off since.", isa(), change.name)));

    managerThreadAndQueue_->performBlock(weakly(this, [this, account] { exportDeviceRestrictionsForIdentity(account); }));
    if (!account->restrictionsAvailable()) {
        const auto runAgain = [this, &change, identity, userConsented, call, timesSwitchedOff](const NSError& error) {
            if (error) return call->fail(error);
            run(change, identity, userConsented, call, timesSwitchedOff);
        };
        return refreshRestrictionsForIdentity(account, weakly(this, runAgain));
    }
    if (change.restricted && account->isRestricted())
        return call->fail(report(ULRErrorRestricted, format("%@ cannot %@ for a restricted user.", isa(), change.restricted)));
    const auto killRequest =
        change.switchesReportingOn ? keychain_->reportingKillRequestForIdentity(account).valueOr(nullptr) : ULRKeychain::KillRequest();
    askServerFor(change, account, killRequest, call);
}

int ULRManager::timesReportingWasSwitchedOff(const ULRIdentity& account) {
    std::lock_guard guard(lock_);
    return timesSwitchedOff_[account.userID()];
}

void ULRManager::askServerFor(const Switch& change, const Account& account, const ULRKeychain::KillRequest& killRequest,
                              const SwitchCall& call) {
    enqueue(purpose(*account, change.name), [this, &change, account, killRequest, call](const Operation& operation) {
        const auto answered = [this, &change, account, killRequest, call, operation](const Settings& settings, const NSError& error) {
            const NSError notStored = settings ? updateKeychainForIdentity(account, settings) : NSError();
            NSError failure;
            if (error || !settings)
                failure = report(change.failure, format("%@ failed to %@ on the server.", isa(), change.name), error);
            else if (notStored)
                failure = report(change.failure, format("%@ %@ but did not update identity.", isa(), change.done), notStored);
            else if (killRequest)
                failure = withdraw(killRequest);
            call->answer(failure);
            operation->markFinished();
            updateReportingState();
        };
        (ulrServer_.get()->*change.ask)(account, weakly(this, answered));
    });
}

/// What was switched off before, and is still to be carried out, mustn't undo what has been switched on since.
NSError ULRManager::withdraw(const ULRKeychain::KillRequest& killRequest) {
    const auto removed = keychain_->removeReportingKillRequest(killRequest);
    if (removed) return {};
    const auto left = keychain_->reportingKillRequestForIdentity(killRequest->identity);
    if (left && !equal(*left, killRequest)) return {};  // carried out meanwhile; another one is from somebody who wants it off again
    return report(ULRErrorKillRequest, format("%@ could not clean up a reporting kill request.", isa()), removed.error());
}

// Off

/// The request in the shared keychain stops all applications on this phone at once, whatever becomes of the question to the server.
void ULRManager::disableLocationReportingForSSOIdentity(const Identity& identity, ErrorCallback completion) {
    const auto call = begin<>(std::move(completion));
    const auto found = accountForSSOIdentity(identity, "disable reporting");
    if (!found) return call->fail(found.error());
    const Account account = *found;

    std::lock_guard guard(lock_);  // or a look at the accounts in between would carry the request out as well
    ++timesSwitchedOff_[account->userID()];
    const auto killRequest = killReporting(account);
    updateReportingStateSoon();
    const auto disabling = enqueue(purpose(*account), [this, account, killRequest, call](const Operation& operation) {
        const auto answered = [this, account, killRequest, call, operation](const Settings& settings, const NSError& error) {
            call->answer(reportingDisabled(account, killRequest, settings, error));
            backgroundWorkEnded(kills_, account, operation);
            updateReportingState();
        };
        ulrServer_->disableReportingForIdentity(account, weakly(this, answered));
    });
    if (killRequest) kills_.began(account->userID(), disabling);
}

/// Null, and reported, when it couldn't be recorded.
ULRKeychain::KillRequest ULRManager::killReporting(const Account& account) {
    const auto recorded = keychain_->killReportingForIdentity(account);
    const auto killRequest = recorded ? keychain_->reportingKillRequestForIdentity(account) : recorded.error();
    if (killRequest && *killRequest) return *killRequest;
    report(ULRErrorKillRequest, format("%@ could not record a reporting kill request for ULR identity.", isa()), killRequest.error());
    return nullptr;
}

NSError ULRManager::reportingDisabled(const Account& account, const ULRKeychain::KillRequest& killRequest, const Settings& settings,
                                      const NSError& error) {
    const NSError notStored = settings ? updateKeychainForIdentity(account, settings) : NSError();
    NSError notCleanedUp;
    if (!error && !notStored && killRequest)
        if (const auto removed = keychain_->removeReportingKillRequest(killRequest); !removed)
            notCleanedUp = report(ULRErrorKillRequest, format("%@ could not clean up a reporting kill request.", isa()), removed.error());
    if (error || !settings) return report(ULRErrorStateUnavailable, format("%@ failed to disable reporting on the server.", isa()), error);
    if (notCleanedUp || !notStored) return notCleanedUp;
    return report(ULRErrorEnablingReporting, format("%@ disabled reporting but did not update identity.", isa()), notStored);
}

}  // namespace dulm

#include "location_reporting/manager/manager.h"

namespace dulm {

constexpr int mostWritesOfSettings = 250;  // that others get in the way of

/// Never puts older settings over newer ones, for another application may have asked the server, too.
NSError ULRManager::updateKeychainForIdentity(const Account& account, const Settings& serverSettings) {
    if (!isOnManagerThread("keychain identity update"))
        return ULRError(ULRErrorMisuse, format("%@ keychain identity update not on manager thread.", isa()));
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints(); !may)
        return report(ULRErrorMisuse, format("%@ Keychain constraints prevent updating identity settings.", isa()), may.error());

    std::lock_guard guard(lock_);
    NSError failure;
    for (int pass = 0; pass < mostWritesOfSettings; ++pass) {
        const auto read = keychain_->existingIdentityForSSOIdentity(account->ssoIdentity);
        const Account current = read.valueOr(nullptr);
        if (!current) {
            if (read) forgetAccountThatIsGone(account);
            return report(ULRErrorAccountUnavailable,
                          format("%@ cannot update identity server settings, identity \"%@\" went missing.", isa(), account->userID()),
                          read.error());
        }
        const auto& known = current->serverSettings;
        const bool isOvertaken =
            known && serverSettings->lastModifiedTimestampMS() < known->lastModifiedTimestampMS() && !equal(serverSettings, known);
        const auto written = isOvertaken ? Result<>() : keychain_->updateIdentity(current, serverSettings);
        if (written) {
            exportDeviceRestrictionsForIdentity(current);
            return {};
        }
        failure = written.error();
        if (failure.domain() != ULRErrorDomain || failure.code() != ULRErrorKeychainItemChanged) break;
    }
    return report(ULRErrorAccountUnavailable, format("%@ failed to update keychain server settings for identity.", isa()), failure);
}

void ULRManager::refreshSettingsForIdentity(const Account& account) {
    std::lock_guard guard(lock_);
    const std::string userID = account->userID();
    if (!settingsRefreshes_.mayBegin(userID)) return;
    const auto refresh = enqueue(purpose(*account), [this, account](const Operation& operation) {
        const auto answered = [this, account, operation](const Settings& settings, const NSError& error) {
            backgroundWorkAnswered(settingsRefreshes_, account, settings, error, operation);
        };
        ulrServer_->requestServerSettingsForIdentity(account, weakly(this, answered));
    });
    settingsRefreshes_.began(userID, refresh);
}

/// Some application on this phone wants the account's reporting to end, and the server doesn't know yet.
void ULRManager::honorOutstandingKillRequest(const ULRKeychain::KillRequest& killRequest) {
    std::lock_guard guard(lock_);
    const Account account = killRequest->identity;
    if (!kills_.mayBegin(account->userID())) return;
    cleanupApplicationStateForIdentity(account);  // first, for the next operation holds up the queue until the server has answered
    const auto kill = enqueue(purpose(*account), [this, account, killRequest](const Operation& operation) {
        const auto answered = [this, account, killRequest, operation](const Settings& settings, const NSError& error) {
            if (!error)
                if (const auto removed = keychain_->removeReportingKillRequest(killRequest); !removed)
                    report(ULRErrorKillRequest, format("%@ could not clean up an honored reporting kill request.", isa()), removed.error());
            backgroundWorkAnswered(kills_, account, settings, error, operation);
        };
        ulrServer_->disableReportingForIdentity(account, weakly(this, answered));
    });
    kills_.began(account->userID(), kill);
}

void ULRManager::backgroundWorkAnswered(ULRAccountWork& work, const Account& account, const Settings& settings, const NSError& error,
                                        const Operation& operation) {
    if (!settings) exportDeviceRestrictionsForIdentity(account);
    const NSError notStored = settings ? updateKeychainForIdentity(account, settings) : NSError();
    operation->markFinished();
    if (error || notStored) return;
    {
        std::lock_guard guard(lock_);
        work.ended(account->userID());
    }
    updateReportingState();
}

}  // namespace dulm

#include "location_reporting/manager/manager.h"

namespace dulm {

constexpr int mostWritesOfSettings = 250;   // that others get in the way of
constexpr double clocksMayDiffer = 86'400;  // seconds

/// What bears a time that hasn't come yet would else stay for good. Where both do, it is this phone's clock that is wrong.
static bool isOvertaken(const ULRWexdalSettings& settings, const ULRWexdalSettings& known) {
    if (!settings.hasData()) return known.hasData();  // the server has lost them
    const double latest = (Date::now().since1970() + clocksMayDiffer) * 1000;
    const auto hasCome = [&](const ULRWexdalSettings& one) { return double(one.lastModifiedTimestampMS()) < latest; };
    return settings.lastModifiedTimestampMS() < known.lastModifiedTimestampMS() && hasCome(settings) == hasCome(known);
}

/// Never puts older settings over newer ones, for another application may have asked the server, too.
Result<> ULRManager::updateKeychainForIdentity(const Account& account, const Settings& serverSettings) {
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
        const bool comesTooLate = known && isOvertaken(*serverSettings, *known) && !equal(serverSettings, known);
        const auto written = comesTooLate ? Result<>() : keychain_->updateIdentity(current, serverSettings);
        if (written) {
            exportDeviceRestrictionsForIdentity(current);
            if (!comesTooLate) announce(*account, *serverSettings);
            return {};
        }
        failure = written.error();
        if (failure.domain() != ULRErrorDomain || failure.code() != ULRErrorKeychainItemChanged) break;
    }
    return report(ULRErrorAccountUnavailable, format("%@ failed to update keychain server settings for identity.", isa()), failure);
}

void ULRManager::announce(const ULRIdentity& account, const ULRWexdalSettings& settings) {
    const bool isRestricted = settings.serverReportingRestriction() != ULRServerReportingRestriction::None;
    if (isRestricted || !settings.hasData()) return;  // nobody has switched anything
    const Dictionary news{{ULRManagerUserIDKey, account.userID()},
                          {ULRManagerReportingKey, settings.isReportingEnabled()},
                          {ULRManagerHistoryKey, settings.isHistoryEnabled()}};
    ULRThread::mainThread()->performBlock(weakly(this, [this, news] {
        NSNotificationCenter::defaultCenter().post(ULRManagerServerSettingsDidChangeNotification, strong(this), news);
    }));
}

void ULRManager::refreshSettingsForIdentity(const Account& account) {
    std::lock_guard guard(lock_);
    if (!mayBegin(settingsRefreshes_, account)) return;
    settingsRefreshes_.began(account->userID());
    onManagerThread([this, account] {
        const auto answered = [this, account](const Settings& settings, const NSError& error) {
            const bool areKnown = storeBackgroundAnswer(account, settings, error) && settings && settings->hasData();
            backgroundWorkEnded(settingsRefreshes_, account);
            if (!areKnown) return settingsRetry_.later(mainQueue(), weakly(this, [this] { updateReportingStateSoon(); }));
            settingsRetry_.stop();
            updateReportingState();
        };
        ulrServer_->requestServerSettingsForIdentity(account, weakly(this, answered));
    });
}

/// Some application on this phone wants the account's reporting to end, and the server doesn't know yet.
void ULRManager::honorOutstandingKillRequest(const Account& account) {
    std::lock_guard guard(lock_);
    ulrServer_->cancelReportsForIdentity(*account);
    const auto& decisions = decisions_[account->userID()];
    const bool isBeingDecided =
        std::any_of(decisions.begin(), decisions.end(), [](auto& one) { return one->switches & Decision::Reporting; });
    if (isBeingDecided || !mayBegin(kills_, account)) return;
    cleanupApplicationStateForIdentity(account);
    const auto killRequest = keychain_->reportingKillRequestForIdentity(account).valueOr(nullptr);
    if (!killRequest) return;  // others were faster
    const auto answered = [this, account, killRequest](const Settings& settings, const NSError& error) {
        // And not before: the stored settings still say "on". One that stays is reported, and carried out again.
        if (storeBackgroundAnswer(account, settings, error)) (void)withdraw(killRequest);
        backgroundWorkEnded(kills_, account);
    };
    kills_.began(account->userID());
    decide(account, Decision::Reporting, &ULRServer::disableReportingForIdentity, answered);
}

// Work that nobody has asked for

/// Whoever wants it while it rests has the accounts looked at again when that is over.
bool ULRManager::mayBegin(const ULRAccountWork& work, const Account& account) {
    const double rest = work.restOf(account->userID());
    if (rest > 0) nextLookTimer_.start(durationFromSeconds(rest) + 1ms, weakly(this, [this] { updateReportingState(); }));
    return rest <= 0 && !work.isUnderWay(account->userID());
}

/// Whether all went well.
bool ULRManager::storeBackgroundAnswer(const Account& account, const Settings& settings, const NSError& error) {
    if (!settings) exportDeviceRestrictionsForIdentity(account);
    const auto stored = settings ? updateKeychainForIdentity(account, settings) : Result<>();
    return !error && stored;
}

void ULRManager::backgroundWorkEnded(ULRAccountWork& work, const Account& account) {
    std::lock_guard guard(lock_);
    work.ended(account->userID());
}

}  // namespace dulm

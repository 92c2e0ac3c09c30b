/*
 * Removes what is kept for accounts that have gone or may no longer be reported. Uploads are
 * cancelled directly through ulrServer_, while clearing an account's cached locations is left to
 * the manager's thread. The scrubs compare the keychain and the cache files with what is still
 * wanted and report a failure without stopping. Clearing whole kinds of caches returns an error to
 * the caller instead.
 */
#include "location_reporting/manager/manager.h"

namespace dulm {

void ULRManager::cleanupApplicationStateForSSOIdentity(const Identity& identity) {
    const auto account = keychain_->existingIdentityForSSOIdentity(identity);
    // The lookup may fail or succeed without an account; in both cases there is nothing to clean
    // up.
    if (account && *account) cleanupApplicationStateForIdentity(*account);
}

/// Its locations that wait for their upload, or are on their way. The shared records aren't ours alone.
void ULRManager::cleanupApplicationStateForIdentity(const Account& account) {
    ulrServer_->cancelReportsForIdentity(*account);  // at once; the files may take a moment
    // The block holds its own copy of account, which lasts until the manager's thread gets to it.
    onManagerThread([this, account] { ulrServer_->clearLocationCacheForIdentity(*account); });
}

/// Another application has removed it from the phone.
void ULRManager::forgetAccountThatIsGone(const Account& account) {
    cleanupApplicationStateForIdentity(account);
    (void)keychain_->removeDeviceRestrictionForIdentity(account);
}

void ULRManager::scrubKeychain() {
    // Reports a failure and returns normally, so one scrub that fails doesn't keep the next ones
    // from running.
    const auto check = [this](const Result<>& scrubbed, const char* failure) {
        if (!scrubbed) report(ULRErrorScrubFailed, format(failure, isa()), scrubbed.error());
    };
    check(keychain_->scrubIdentitiesMissingFromSSOService(ssoService_), "%@ failed to scrub stale identities.");
    check(keychain_->scrubKillRequestsMissingFromSSOService(*ssoService_), "%@ failed to scrub stale reporting kill requests.");
    check(keychain_->scrubReportingInterestsMissingFromDevice(), "%@ failed to scrub reporting interests.");
    check(keychain_->scrubResponsibilitiesMissingFromDevice(), "%@ failed to scrub reporting responsibilities.");
    check(keychain_->scrubDeviceRestrictionsMissingFromDevice(), "%@ failed to scrub device restrictions.");
}

void ULRManager::scrubCachesMissingFromReportingIdentities(const Accounts& accounts) {
    const auto kept = ULRCacheIdentifiersOf(accounts);
    // This comes before the return below: while accounts are undecided their uploads are cancelled
    // too, but their files stay.
    ulrServer_->cancelReportsExceptFor(kept);
    if (!undecided_.empty()) return;  // theirs still wait for their upload
    const auto scrub = [&](Class cache, const char* failure) {
        const auto scrubbed = ULRPersistentCache::scrubCachesMissingFromCacheIdentifiers(cache, kept);
        if (!scrubbed) report(ULRErrorScrubFailed, format(failure, isa()), scrubbed.error());
    };
    scrub(typeid(ULRLocationUploadCache), "%@ failed to scrub stale location upload caches.");
    scrub(typeid(ULRLastReportedLocationCache), "%@ failed to scrub stale last location report caches.");
}

Result<> ULRManager::clearCaches(std::initializer_list<Class> kinds) {
    ULRFirstError failure;
    // Goes on after a failure, so that one kind that can't be cleared doesn't save the others.
    for (const Class kind : kinds) failure.remember(ULRPersistentCache::clearAllCaches(kind).error());
    return failure.error;
}

Result<> ULRManager::clearAllLocationCaches() {
    return clearCaches({typeid(ULRLocationUploadCache), typeid(ULRLastReportedLocationCache), typeid(ULRLastVisitArrivalCache),
                        typeid(ULRBeaconTriggerCache), typeid(ULRLastSLCLocationCache), typeid(ULRTriggerRegionCreateLocationCache)});
}

}  // namespace dulm

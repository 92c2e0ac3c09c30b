/*
 * Decides which accounts may be reported and which collected locations belong to them. The host's
 * choice is narrowed down by sign-in, then by what the keychain says, then by standingOf.
 * Separately, reportedSince_ records from when on each account is reported here, and locationsOf
 * cuts collected locations by that date. The lock covers just the host's choice and the
 * switched-off users, and is not held during keychain calls.
 */
#include "location_reporting/manager/reported_accounts.h"

namespace dulm {

// 14 days of 86,400 seconds.
constexpr double settingsAreGoodFor = 1'209'600;  // seconds

ULRReportedAccounts::Identities ULRReportedAccounts::chosenByHost() const {
    std::lock_guard guard(lock_);
    return chosenByHost_;
}

void ULRReportedAccounts::setChosenByHost(Identities identities) {
    std::lock_guard guard(lock_);
    chosenByHost_ = std::move(identities);
}

// Kept in memory only, so it lasts no longer than this object. Repeating the same call changes
// nothing.
void ULRReportedAccounts::setSwitchedOff(const std::string& userID, bool isOff) {
    std::lock_guard guard(lock_);
    if (isOff)
        switchedOff_.insert(userID);
    else
        switchedOff_.erase(userID);
}

// The first reason found wins, so a pending kill request hides a restriction, and a restriction
// hides old settings.
ULRReportedAccounts::Standing ULRReportedAccounts::standingOf(const Account& account) const {
    const auto killRequest = keychain_->reportingKillRequestForIdentity(account);
    if (!killRequest) {
        const std::string text = format("%@ could not retrieve kill request information during reporting.", isa());
        ULRLogAndTrackError(analyticsManager_.get(), ULRError(ULRErrorAccountUnavailable, text, killRequest.error()));
        return Standing::Unknown;
    }
    if (*killRequest) return Standing::Killed;
    if (!account->restrictionsAvailable() || account->isRestricted()) return Standing::Ineligible;
    // Settings changed 13 days ago still count, those from 15 days ago give Off, and so does a
    // date in the future, where the age is negative.
    const double age = -account->lastModifiedDate.sinceNow();
    const bool isOn = age >= 0 && age <= settingsAreGoodFor && account->serverSettings->isReportingEnabled() &&
                      account->serverSettings->isHistoryEnabled();
    std::lock_guard guard(lock_);
    return isOn && !switchedOff_.contains(account->userID()) ? Standing::MayBeReported : Standing::Off;
}

ULRReportedAccounts::Accounts ULRReportedAccounts::thatMayBeReported() const {
    Accounts accounts;
    if (!ULRKeychain::appMeetsKeychainConstraints()) return accounts;
    // Works on a copy of the host's choice, so the lock is free when standingOf takes it. An
    // account whose lookup fails is passed over without holding up the others.
    for (auto& [userID, identity] : chosenByHost()) {
        const auto account = isSignedIn(identity) ? keychain_->existingIdentityForSSOIdentity(identity).valueOr(nullptr) : nullptr;
        if (account && standingOf(account) == Standing::MayBeReported) accounts.push_back(account);
    }
    return accounts;
}

// Goes through the whole list so that the same rules apply; an ID the host hasn't chosen gives
// null. Each call repeats the keychain lookups for the chosen accounts.
ULRReportedAccounts::Account ULRReportedAccounts::thatMayBeReported(const std::string& userID) const {
    for (auto& account : thatMayBeReported())
        if (account->userID() == userID) return account;
    return nullptr;
}

void ULRReportedAccounts::setReportedHere(const Accounts& accounts, const std::set<std::string>& undecided) {
    auto identifiers = ULRCacheIdentifiersOf(accounts);
    // An identifier "42-7" belongs to user "42". An undecided user's identifier is kept if it is
    // already recorded, but none is added for one who has no record.
    for (auto& [identifier, since] : reportedSince_->dates())  // "<user ID>-<device ID>"
        if (undecided.contains(identifier.substr(0, identifier.find('-')))) identifiers.insert(identifier);
    reportedSince_->setReported(identifiers);
}

ULRLocations ULRReportedAccounts::locationsOf(const ULRIdentity& account, ULRLocations collected) const {
    const auto dates = reportedSince_->dates();
    const auto since = dates.find(account.cacheIdentifier());
    // Without a starting date the account isn't reported here, so none of the locations are its
    // own.
    if (since == dates.end()) return {};
    ulrRemoveLocationsOlderThanDate(collected, since->second);
    return collected;
}

std::set<std::string> ULRCacheIdentifiersOf(const ULRReportedAccounts::Accounts& accounts) {
    std::set<std::string> identifiers;
    for (auto& account : accounts) identifiers.insert(account->cacheIdentifier());
    return identifiers;
}

}  // namespace dulm

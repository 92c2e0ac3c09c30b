#include "location_reporting/manager/manager.h"

namespace dulm {

/// Lets the maker's other applications know what this one thinks of the account's country.
void ULRManager::exportDeviceRestrictionsForIdentity(const Account& original) {
    if (!isOnManagerThread("export device restrictions")) return;
    const auto read = keychain_->existingIdentityForSSOIdentity(original->ssoIdentity);
    if (!read) report(read.error());
    if (read && !*read) return forgetAccountThatIsGone(original);
    const Account account = read.valueOr(original);
    if (!account->restrictionsAvailable()) return;  // the server hasn't told the country

    const auto ownItem = keychain_->deviceRestrictionForIdentity(account);
    if (!ownItem) report(ownItem.error());
    const auto own = ownItem.valueOr(nullptr);
    const auto restriction = account->localRestriction();
    if (own && own->localReportingRestriction == restriction &&
        own->wexdalDeviceRestriction() == ULRWexdalDeviceRestrictionForLocalReportingRestriction(restriction) &&
        own->libraryLevel == ULRLibraryLevel)
        return;
    const auto written = keychain_->updateDeviceRestrictionForIdentity(account, restriction);
    if (written)
        ULRLog(ULRLogLevel::Event, "%@ exported device restrictions for ULR identity \"%@\".", isa(), account->userID());
    else
        report(ULRErrorDeviceRestriction,
               format("%@ could not export device restriction for ULR identity \"%@\".", isa(), account->userID()), written.error());
}

/// What the server is told. The newest library knows the countries best; among equals a restriction counts for more than none, and our own
/// view for more than another's.
Result<ULRKeychain::Restriction> ULRManager::controllingDeviceRestrictionForIdentity(const Account& original) {
    const Account account = immediateIdentityForIdentity(original);
    const auto restrictions = keychain_->allDeviceRestrictionsForIdentity(account);
    if (!restrictions)
        return ULRError(ULRErrorDeviceRestriction, format("%@ cannot read existing device restrictions.", isa()), restrictions.firstError);
    const auto interested = keychain_->identifyingURLSchemesInterestedInReportingIdentity(account);
    if (!interested)
        return ULRError(ULRErrorReportingInterests, format("%@ cannot read existing reporting interests.", isa()), interested.firstError);

    ULRKeychain::Restriction other;
    for (auto& one : restrictions.found) {
        if (one->identifyingURLScheme == identifyingURLScheme_ || !interested.found.contains(one->identifyingURLScheme)) continue;
        const bool isBetter =
            !other || (one->isRestricted() != other->isRestricted() ? one->isRestricted() : one->libraryLevel > other->libraryLevel);
        if (isBetter) other = one;
    }
    const auto restriction = account->localRestriction();
    const auto own =
        ULRDeviceRestriction::create({.identity = account,
                                      .identifyingURLScheme = identifyingURLScheme_,
                                      .libraryLevel = ULRLibraryLevel,
                                      .lastUpdateDate = account->lastModifiedDate,
                                      .localReportingRestriction = restriction,
                                      .wexdalDeviceRestriction = ULRWexdalDeviceRestrictionForLocalReportingRestriction(restriction)});
    const bool othersCounts = other && other->isRestricted() && (other->libraryLevel > ULRLibraryLevel || !own->isRestricted());
    return othersCounts ? other : own;
}

std::optional<std::string> ULRManager::connectionDeviceRestrictionForIdentity(ULRConnection&, const ULRIdentity& identity) {
    const auto restriction = controllingDeviceRestrictionForIdentity(std::const_pointer_cast<ULRIdentity>(strong(&identity)));
    if (restriction) return (*restriction)->wexdalDeviceRestriction();
    report(restriction.error());
    return std::nullopt;
}

/// For an account of which the server has told nothing yet.
void ULRManager::refreshRestrictionsForIdentity(const Account& account, ErrorCallback done) {
    const auto tell = [done, caller = ULRThread::currentThread()](const NSError& error) {
        caller->performBlock([done, error] { done(error); });
    };
    const auto refreshed = [this, account, tell](int64_t, int64_t, const NSError& error) {
        const auto read = keychain_->existingIdentityForSSOIdentity(account->ssoIdentity);
        const Account current = read.valueOr(nullptr);
        const bool isKnown = current && current->restrictionsAvailable();  // also with an error, which a restriction is to the server
        if (error && !isKnown) return tell(error);
        if (!isKnown)
            return tell(report(ULRErrorAccountUnavailable,
                               format(current ? "%@ could not refresh ULR identity restriction information."
                                              : "%@ could not reload refreshed ULR identity for restriction determination.",
                                      isa()),
                               read.error()));
        refreshSettingsForIdentity(current);
        tell({});
    };
    onManagerThread([this, account, refreshed] {
        exportDeviceRestrictionsForIdentity(account);
        requestReportingStateForSSOIdentity(account->ssoIdentity, weakly(this, refreshed));
    });
}

}  // namespace dulm

#include "location_reporting/manager/manager.h"

namespace dulm {

constexpr double accurateEnoughForPlace = 20;  // metres

Result<std::shared_ptr<ULRPlaceReport>> ULRManager::placeReport(ULRPlaceReport::Fields fields, const std::shared_ptr<CLRegion>& region) {
    if (fields.placeID.empty() || !ULRPlaceReport::isValidPlaceReportType(fields.reportType) ||
        !ULRPlaceReport::isValidPlaceReportSource(fields.reportSource))
        return report(ULRErrorInvalidPlaceReport, format("%@ requires place reports to have a valid ID, type and source.", isa()));
    if (region) {
        fields.region = std::dynamic_pointer_cast<ULRCircularRegion>(ULRRegion::regionWithCLRegion(*region));
        if (!fields.region) return report(ULRErrorInvalidPlaceReport, format("%@ place reports regions must be circular.", isa()));
    }
    return ULRPlaceReport::create(std::move(fields));
}

Result<> ULRManager::reportPlaces(const PlaceReports& all, const std::shared_ptr<CLLocation>& location, const Identity& identity) {
    if (!isSignedIn(identity))
        return report(ULRErrorInvalidPlaceReport, format("%@ SSO identity must be valid and signed in to make place reports.", isa()));
    const auto found = keychain_->identityForSSOIdentity(identity);
    if (!found || !*found)
        return report(ULRErrorAccountUnavailable, format("%@ could not convert SSO identity to ULR identity for place report.", isa()),
                      found.error());
    const Account account = *found;
    if (!isReportable(*account))
        return report(ULRErrorInvalidPlaceReport, format("%@ can only make place reports for reportable identities.", isa()));

    PlaceReports reports;
    for (auto& one : all)
        if (!location || !one->region || one->region->containsCoordinate(location->coordinate)) reports.insert(one);
    if (reports.empty()) return {};
    if (!location) {
        managerThreadAndQueue_->performBlock(weakly(this, [this, account, reports] {
            pendingPlaceReports_.add(account->userID(), reports);
            if (pendingPlaceReports_.has(account->userID())) startCollection();
        }));
        return {};
    }
    if (!ULRCLLocationReportable(location) || location->horizontalAccuracy > accurateEnoughForPlace)
        return report(ULRErrorInvalidPlaceReport, format("%@ can only make place reports for reportable accurate locations.", isa()));
    reportKnownPlace(ULRLocation::create({.location = location, .placeReports = reports}), account);
    return {};
}

void ULRManager::reportKnownPlace(const std::shared_ptr<ULRLocation>& location, const Account& account) {
    enqueue(format("%@-%@", isa(), __func__), [this, location, userID = account->userID()](const Operation& operation) {
        const Account current = reportableIdentityForUserID(userID);
        if (!current) return operation->markFinished();
        const auto answered = [this, current, operation](bool wasPostponed, const Settings& settings, const NSError& error) {
            uploadAnswered(current, wasPostponed, settings);
            if (!settings || error) report(ULRErrorUploadFailed, format("%@ failed to report known place.", isa()), error);
            operation->markFinished();
        };
        ulrServer_->reportLocations({location}, current, false, weakly(this, answered));
    });
}

void ULRManager::keepPlaceReportsOnlyOf(const Accounts& accounts) {
    std::set<std::string> userIDs;
    for (auto& account : accounts) userIDs.insert(account->userID());
    pendingPlaceReports_.keepOnly(userIDs);
}

}  // namespace dulm

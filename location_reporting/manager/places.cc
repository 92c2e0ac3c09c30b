/*
 * Checks place reports handed in by the host and sends them on one of two ways. With a location
 * they are uploaded at once as part of it; without one they wait in pendingPlaceReports_ while a
 * collection is started to find one. The checks run on the caller's thread and their failures are
 * returned, whereas the rest is posted to the manager's thread, so success means accepted, not
 * uploaded.
 */
#include "location_reporting/manager/manager.h"

namespace dulm {

constexpr double accurateEnoughForPlace = 20;  // metres

Result<std::shared_ptr<ULRPlaceReport>> ULRManager::placeReport(ULRPlaceReport::Fields fields, const std::shared_ptr<CLRegion>& region) {
    if (fields.placeID.empty() || !ULRPlaceReport::isValidPlaceReportType(fields.reportType) ||
        !ULRPlaceReport::isValidPlaceReportSource(fields.reportSource))
        return report(ULRErrorInvalidPlaceReport, format("%@ requires place reports to have a valid ID, type and source.", isa()));
    if (region) {
        // The cast gives null for a region of any other shape, which is refused below. Without a
        // region the report counts as fitting everywhere.
        fields.region = std::dynamic_pointer_cast<ULRCircularRegion>(ULRRegion::regionWithCLRegion(*region));
        if (!fields.region) return report(ULRErrorInvalidPlaceReport, format("%@ place reports regions must be circular.", isa()));
    }
    return ULRPlaceReport::create(std::move(fields));
}

Result<> ULRManager::reportPlaces(const PlaceReports& all, const std::shared_ptr<CLLocation>& location, const Identity& identity) {
    if (!accounts_->isSignedIn(identity))
        return report(ULRErrorInvalidPlaceReport, format("%@ SSO identity must be valid and signed in to make place reports.", isa()));
    const auto found = keychain_->identityForSSOIdentity(identity);
    if (!found || !*found)
        return report(ULRErrorAccountUnavailable, format("%@ could not convert SSO identity to ULR identity for place report.", isa()),
                      found.error());
    const Account account = *found;
    if (!isReportable(*account))
        return report(ULRErrorInvalidPlaceReport, format("%@ can only make place reports for reportable identities.", isa()));

    PlaceReports reports;
    // Reports whose region doesn't contain the given location are left out silently. If none
    // remain the call succeeds without doing anything, even when the location itself would be
    // refused below.
    for (auto& one : all)
        if (!location || !one->region || one->region->containsCoordinate(location->coordinate)) reports.insert(one);
    if (reports.empty()) return {};
    if (!location) {
        onManagerThread([this, account, reports] {
            pendingPlaceReports_.add(account->userID(), reports);
            // Adding comes first because startCollection looks for waiting reports when it decides
            // whom to collect for. Reports already too old, or dated in the future, are expired by
            // has and start nothing.
            if (pendingPlaceReports_.has(account->userID())) startCollection();
        });
        return {};
    }
    if (!ULRCLLocationReportable(location) || location->horizontalAccuracy > accurateEnoughForPlace)
        return report(ULRErrorInvalidPlaceReport, format("%@ can only make place reports for reportable accurate locations.", isa()));
    reportKnownPlace(ULRLocation::create({.location = location, .placeReports = reports}), account);
    return {};
}

void ULRManager::reportKnownPlace(const std::shared_ptr<ULRLocation>& location, const Account& account) {
    onManagerThread([this, location, userID = account->userID()] {
        std::lock_guard guard(lock_);
        // Asked anew, since the account may have been switched off or given up between the posting
        // and the running of this block.
        const Account current = accounts_->thatMayBeReported(userID);
        if (current) ulrServer_->reportLocations({location}, current, false, afterUpload(current, false, nullptr));
    });
}

void ULRManager::keepPlaceReportsOnlyOf(const Accounts& accounts) {
    // An account that could not be decided about this time keeps its waiting reports until a later
    // pass.
    std::set<std::string> userIDs = undecided_;
    for (auto& account : accounts) userIDs.insert(account->userID());
    pendingPlaceReports_.keepOnly(userIDs);
}

}  // namespace dulm

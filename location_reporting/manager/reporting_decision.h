#pragma once
#include "location_reporting/manager/reported_accounts.h"
#include "platform/location/location_manager.h"

namespace dulm {

/// A reason to report nothing. A passing obstacle leaves the triggers, so that the application is woken again, and what waits for its
/// upload; without any account that may report, all of it goes.
struct ULRReportingObstacle {
    enum Ends : unsigned {
        Triggers = 1,
        Bursts = 2,
        BurstRequests = 4,
        Collection = 8,      // also for places that wait for a location
        UnsentReports = 16,  // else they are sent now
        Responsibility = 32,
        AccountsCaches = 64,
        OtherCaches = 128,
        Everything = 255
    };
    const char* line;    // in the log; null: an error has been logged
    const char* reason;  // for the usage hits; empty: nobody counts it
    unsigned ends;

    static const ULRReportingObstacle keychainUnusable, waiting, noReportingIdentities, identitiesNotSet, notResponsible,
        locationServicesUnavailable, backgroundRefreshDenied, noTriggers, triggersFailed;
};

/// All that the decision whom to report hangs on.
struct ULRReportingFacts {
    struct Candidate {
        ULRReportedAccounts::Account account;
        bool isOurs;  // no other application reports it
        bool hasPlaceReports = false;
    };
    enum class HostsChoice { Awaited, Overdue, Made } hostsChoice = HostsChoice::Made;
    std::vector<Candidate> candidates;               // they may be reported
    bool areAllKnown = true;                         // false: the keychain couldn't tell about some,
    ULRReportedAccounts::Accounts reportedUntilNow;  // of which these are reported, and stay so
    bool hasBursts = false, hasBackgroundMode = true;
    std::optional<CLAuthorizationStatus> authorization = kCLAuthorizationStatusAuthorizedAlways;  // none without location services
    bool mayAskToLocate = false, mayRunInBackground = true, hasTriggers = true;
};

struct ULRReportingDecision {
    ULRReportedAccounts::Accounts reported, withPlaceReports, left;  // those with place reports are reported, too
    const ULRReportingObstacle* obstacle;                            // null: nothing is in the way
};

/// Two obstacles are met outside, in reporting.cc: `keychainUnusable` before anything can be decided, and `triggersFailed` when the
/// decision is carried out.
ULRReportingDecision ulrDecideWhomToReport(const ULRReportingFacts& facts);

}  // namespace dulm

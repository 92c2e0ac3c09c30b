#include "location_reporting/manager/reporting_decision.h"

namespace dulm {

using Obstacle = ULRReportingObstacle;

constexpr Obstacle Obstacle::keychainUnusable{nullptr, "", Everything & ~(AccountsCaches | OtherCaches)};
constexpr Obstacle Obstacle::waiting{"%@ not a candidate for reporting responsibility, waiting for reportable SSO identities.", "",
                                     Bursts | Collection | UnsentReports};
constexpr Obstacle Obstacle::noReportingIdentities{"%@ not a candidate for reporting responsibility, no reporting identities.",
                                                   "noReportingIdentities", Everything};
constexpr Obstacle Obstacle::identitiesNotSet{"%@ not a candidate for reporting responsibility, reportable SSO identities not set.",
                                              "noReportingIdentities",
                                              Everything & ~(AccountsCaches | OtherCaches)};  // the host may still find out who may
constexpr Obstacle Obstacle::notResponsible{"%@ not responsible for any reporting.", "noResponsibleIdentities",
                                            Triggers | Bursts | Collection | Responsibility | OtherCaches};
constexpr Obstacle Obstacle::locationServicesUnavailable{
    "%@ not a candidate for reporting responsibility, Location Services background access denied.", "locationServicesUnavailable",
    Bursts | BurstRequests | Collection | Responsibility};
constexpr Obstacle Obstacle::backgroundRefreshDenied{"%@ not a candidate for reporting responsibility, Background Refresh denied.",
                                                     "backgroundAppRefreshUnavailable",
                                                     Bursts | BurstRequests | Collection | Responsibility};
constexpr Obstacle Obstacle::noTriggers{"%@ not a candidate for reporting responsibility, no device trigger support.",
                                        "triggersUnavailable", Triggers | Responsibility};
constexpr Obstacle Obstacle::triggersFailed{nullptr, "triggerStartFailed", Triggers | Responsibility};

static const Obstacle* obstacleFor(const ULRReportingFacts& facts, bool reportsAny) {
    using Choice = ULRReportingFacts::HostsChoice;
    if (!reportsAny) {
        if (!facts.areAllKnown) return nullptr;  // what goes on, goes on
        if (!facts.candidates.empty()) return &Obstacle::notResponsible;
        if (facts.hostsChoice == Choice::Awaited) return &Obstacle::waiting;
        return facts.hostsChoice == Choice::Made ? &Obstacle::noReportingIdentities : &Obstacle::identitiesNotSet;
    }
    const bool mayLocate = facts.authorization == kCLAuthorizationStatusAuthorizedAlways ||
                           (facts.authorization == kCLAuthorizationStatusNotDetermined && facts.mayAskToLocate);
    if (!mayLocate) return &Obstacle::locationServicesUnavailable;
    if (!facts.mayRunInBackground) return &Obstacle::backgroundRefreshDenied;
    return facts.hasTriggers ? nullptr : &Obstacle::noTriggers;
}

ULRReportingDecision ulrDecideWhomToReport(const ULRReportingFacts& facts) {
    ULRReportingDecision decision{.reported = facts.reportedUntilNow};
    for (auto& [account, isOurs, hasPlaceReports] : facts.candidates) {
        const bool isReported = isOurs || hasPlaceReports || facts.hasBursts || !facts.hasBackgroundMode;
        (isReported ? decision.reported : decision.left).push_back(account);
        if (hasPlaceReports) decision.withPlaceReports.push_back(account);
    }
    decision.obstacle = obstacleFor(facts, !decision.reported.empty());
    return decision;
}

}  // namespace dulm

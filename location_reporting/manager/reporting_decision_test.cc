#include "location_reporting/manager/reporting_decision.h"

#include <gmock/gmock.h>

#include "location_reporting/testing/shared_keychain.h"

namespace dulm {
using namespace testing;

TEST(ReportingDecision, SaysWhoseLocationsAreReportedAndWhatIsInTheWay) {
    using Facts = ULRReportingFacts;
    using Obstacle = ULRReportingObstacle;
    SimulatedWorld world;
    const auto account = [](const char* userID) {
        return ULRIdentity::create({.ssoIdentity = make<SampleSSOIdentity>(userID),
                                    .device = ULRDevice::create(-7),
                                    .lastModifiedDate = Date(1e9),
                                    .lastModifiedLibraryLevel = 10,
                                    .lastModifiedIdentifyingURLScheme = "alphaulr",
                                    .keychainMetadata = {{"libraryLevel", 10}},
                                    .keychainEntry = {{kSecAttrGeneric, Data("1")}}});
    };
    const auto a = account("a"), b = account("b"), c = account("c");
    const auto names = [](auto& accounts) {
        std::string all;
        for (auto& one : accounts) all += one->userID();
        return all;
    };
    const std::vector<Facts::Candidate> ours{{a, true}}, others{{a, false}}, oursWithPlace{{a, true, true}};
    const struct {
        const char* what;
        Facts facts;
        const char *reported, *left;
        const Obstacle* obstacle;
    } cases[] = {
        {"each by who has it", {.candidates = {{a, true}, {b, false}, {c, false, true}}}, "ac", "b", nullptr},
        {"a burst is for all", {.candidates = {{a, true}, {b, false}}, .hasBursts = true}, "ab", "", nullptr},
        {"who never runs alone has nothing", {.candidates = others, .hasBackgroundMode = false}, "a", "", nullptr},
        {"others report it", {.candidates = others}, "", "a", &Obstacle::notResponsible},
        {"the host lets nobody", {}, "", "", &Obstacle::noReportingIdentities},
        {"the host hasn't said", {.hostsChoice = Facts::HostsChoice::Awaited}, "", "", &Obstacle::waiting},
        {"the host doesn't say", {.hostsChoice = Facts::HostsChoice::Overdue}, "", "", &Obstacle::identitiesNotSet},
        {"it can't be read, and is reported", {.areAllKnown = false, .reportedUntilNow = {a}}, "a", "", nullptr},
        {"it can't be read, and wasn't", {.candidates = others, .areAllKnown = false}, "", "a", nullptr},
        {"location is off", {.candidates = ours, .authorization = {}}, "a", "", &Obstacle::locationServicesUnavailable},
        {"only while in use",
         {.candidates = ours, .authorization = kCLAuthorizationStatusAuthorizedWhenInUse, .mayAskToLocate = true},
         "a",
         "",
         &Obstacle::locationServicesUnavailable},
        {"not asked yet", {.candidates = ours, .authorization = kCLAuthorizationStatusNotDetermined, .mayAskToLocate = true}, "a", "", {}},
        {"not to be asked",
         {.candidates = ours, .authorization = kCLAuthorizationStatusNotDetermined},
         "a",
         "",
         &Obstacle::locationServicesUnavailable},
        {"it sleeps", {.candidates = ours, .mayRunInBackground = false}, "a", "", &Obstacle::backgroundRefreshDenied},
        {"nothing would wake it", {.candidates = oursWithPlace, .hasTriggers = false}, "a", "", &Obstacle::noTriggers},
    };
    for (auto& one : cases) {
        const auto decision = ulrDecideWhomToReport(one.facts);
        EXPECT_EQ(names(decision.reported), one.reported) << one.what;
        EXPECT_EQ(names(decision.left), one.left) << one.what;
        EXPECT_EQ(decision.obstacle, one.obstacle) << one.what;
    }
}

}  // namespace dulm

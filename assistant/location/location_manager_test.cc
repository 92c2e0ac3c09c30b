#include "assistant/location/location_manager.h"

#include <gmock/gmock.h>

#include "accounts/testing/accounts_world.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "platform/location/location_service.h"
#include "platform/system/device.h"
#include "platform/system/phone_user.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
constexpr CLLocationCoordinate2D home{47, 8};

JEULocationManager& manager() { return JEULocationManager::sharedLocationManager(); }
LocationService& service() { return LocationService::current(); }
UIApplication& application() { return UIApplication::sharedApplication(); }

TEST(LocationManager, FollowsWhatTheUserAllows) {
    SimulatedWorld world;
    RecordedEvents events;
    service().moveTo(home, 65.8);
    manager();
    world.run(1s);
    EXPECT_FALSE(manager().hasLocationPromptBeenShown());

    service().setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
    world.run(1s);
    EXPECT_TRUE(manager().isLocationServicesEnabled());
    EXPECT_FALSE(manager().isEnabled());

    manager().requestLocationAuthorization();
    service().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    world.run(1s);
    EXPECT_EQ(manager().currentLocationAsGeoPosition(), "47.000000;8.000000 epu=65");
    EXPECT_THAT(events.take(), Contains("Location | Authorization Status For Always Request | Authorized - Always"));

    Posted denials(kJEULocationManagerStateChangeNotification);
    service().setAuthorization(kCLAuthorizationStatusDenied);
    world.run(1s);
    EXPECT_EQ(manager().currentLocation(), nullptr);
    EXPECT_EQ(denials.count(), 1u);

    service().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    world.run(130s);
    EXPECT_NE(manager().currentLocation(), nullptr);
}

TEST(LocationManager, LooksAnewForTheNextPersonThoughThePhoneRests) {
    SimulatedWorld world;
    PhoneUser::current().becomes("Ada");
    service().moveTo(home);
    manager().setEnabled(true);
    world.run(1s);
    ASSERT_TRUE(manager().currentLocation());
    PhoneUser::current().becomes("Ben");
    EXPECT_FALSE(manager().currentLocation());
    world.run(1s);
    EXPECT_TRUE(manager().currentLocation());
}

TEST(LocationManager, ALateRefreshDoesNotUndoANewerStatus) {
    SimulatedWorld world;
    service().answerToPrompt = LocationService::Answer::None;
    manager();
    world.run(1s);
    manager().setEnabled(true);
    const auto nobodyLeaves = make<Group>();
    nobodyLeaves->enter();
    nobodyLeaves->wait(1s);  // the refresh reads its status, and its answer waits for this thread
    nobodyLeaves->leave();
    manager().vrnLocationManagerDidChangeAuthorizationStatus(*make<VRNLocationManager>(false), kCLAuthorizationStatusDenied);
    world.run(1s);
    EXPECT_EQ(manager().lastKnownAuthorizationStatus(), kCLAuthorizationStatusDenied);
}

TEST(LocationManager, RestsInTheBackgroundWhileItsFixGrowsOld) {
    SimulatedWorld world;
    service().moveTo(home);
    manager().setEnabled(true);
    world.run(1s);
    application().enterBackground();
    Posted fixes(kJEULocationManagerLocationDidChangeNotification);
    world.run(238s);
    EXPECT_TRUE(manager().hasFreshLocation());
    world.run(2s);
    EXPECT_FALSE(manager().hasFreshLocation());
    EXPECT_EQ(fixes.count(), 0u);
    application().enterForeground();
    world.run(1s);
    EXPECT_EQ(fixes.last(kJEULocationManagerNewLocation), Value(manager().currentLocation()));
    EXPECT_TRUE(manager().hasFreshLocation());
}

TEST(LocationManager, BeginsOnlyInFrontOfTheUser) {
    for (const bool isAllowedLater : {false, true}) {
        SimulatedWorld world;
        application().finishLaunching(true);  // the watch has started it
        const auto isLocating = [] {
            const auto all = service().managers();
            return std::any_of(all.begin(), all.end(), [](auto& one) { return one->activities().updates; });
        };
        if (!isAllowedLater) service().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        manager().setEnabled(!isAllowedLater);
        world.run(1s);
        service().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        for (int i = 0; i < 200; ++i) {
            world.run(1s);
            ASSERT_FALSE(isLocating());
        }
        application().enterForeground();
        EXPECT_TRUE(isLocating());
    }
}

TEST(LocationManager, TurnsOnTheSatellitesOnceAndOnlyForAPoorFix) {
    for (const double accuracy : {300, 301}) {
        SimulatedWorld world;
        RecordedEvents events;
        service().moveTo(home, accuracy);
        manager().setEnabled(true);
        world.run(2s);
        application().enterBackground();
        application().enterForeground();
        world.run(22s);
        EXPECT_EQ(manager().desiredAccuracy(), accuracy > 300 ? 10 : 100);
        world.run(2s);
        EXPECT_EQ(manager().desiredAccuracy(), 100);
        const auto all = events.take();
        EXPECT_EQ(std::count(all.begin(), all.end(), "Location | Location Manager GPS Status | Enabled"), accuracy > 300 ? 1 : 0);
    }
}

// Who may report

/// Answers what it is told when the test says so.
struct RecordedLibrary : ServiceModule, ULRManagerProtocol {
    void configure() override {
        bindProvider<ULRManagerProtocol>([this] { return strong(this); });
    }
    Result<> setReportableSSOIdentities(const std::vector<Identity>& identities) override {
        if (refusal) return refusal;
        reportable.clear();
        for (const auto& identity : identities) reportable.push_back(identity->userID());
        return {};
    }
    void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity&, bool, ErrorCallback done) override { hear("both", done); }
    void enableLocationHistoryForSSOIdentity(const Identity&, bool, ErrorCallback done) override { hear("history", done); }
    void disableLocationHistoryForSSOIdentity(const Identity&, ErrorCallback done) override { hear("no history", done); }
    void enableLocationReportingForSSOIdentity(const Identity&, bool, ErrorCallback done) override { hear("reporting", done); }
    void disableLocationReportingForSSOIdentity(const Identity&, ErrorCallback done) override { hear("no reporting", done); }
    Result<int32_t> currentDeviceIDForSSOIdentity(const Identity&) override { return 1; }
    void requestReportingStateForSSOIdentity(const Identity&, StateCompletion) override {}
    void requestRemoteDeviceInfoForSSOIdentity(const Identity&, RemoteDevicesCompletion) override {}
    void hear(const char* what, ErrorCallback done) {
        heard.emplace_back(what);
        answers.push_back(std::move(done));
    }
    std::vector<std::string> takeHeard() { return std::exchange(heard, {}); }

    std::vector<std::string> reportable, heard;
    std::vector<ErrorCallback> answers;
    NSError refusal;
};

TEST(LocationReporting, OnlyForTheCurrentAccountWhileItAgrees) {
    const auto library = make<RecordedLibrary>();
    AccountsWorld world(1, {library});
    manager().setEnabled(true);
    const auto account = world.signIn();
    manager().optUserIn();
    EXPECT_THAT(world.log->lines(), Contains("E Could not sign user in, aborting opt in"));
    for (const auto decision : {JEUDecision::VeyCards, JEUDecision::LocationReporting}) {
        account->setOptedInToVey(true);
        manager().optUserIn();
        EXPECT_TRUE(manager().isLocationReportingEnabled());
        EXPECT_THAT(library->reportable, ElementsAre(services::sampleUser().id));
        account->decide(decision, false);
        EXPECT_THAT(library->reportable, IsEmpty());
        EXPECT_FALSE(manager().isLocationReportingEnabled());
    }
    manager().optUserIn();
    library->refusal = NSError("library", 1);
    world.manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run();
    library->refusal = {};
    world.run(2min);
    EXPECT_THAT(library->reportable, IsEmpty());
    EXPECT_FALSE(manager().isLocationReportingEnabled());
}

static JEUAccount::Ref signInWhoAgrees(AccountsWorld& world) {
    const auto account = world.signIn();
    account->setOptedInToVey(true);
    manager().optUserIn();
    world.run();
    return account;
}

TEST(LocationReporting, EachDecisionIsToldUntilItIsHeardAndALaterOneTakesItsPlace) {
    const auto library = make<RecordedLibrary>();
    AccountsWorld world(1, {library});
    const auto account = signInWhoAgrees(world);
    ASSERT_THAT(library->takeHeard(), ElementsAre("both"));
    account->decide(JEUDecision::LocationHistory, false);
    EXPECT_THAT(library->reportable, IsEmpty()) << "the service would go on storing";
    world.run();
    ASSERT_THAT(library->takeHeard(), ElementsAre("no history"));
    library->answers[0]({});
    world.run();
    EXPECT_FALSE(account->hasAgreedTo(JEUDecision::LocationHistory));
    EXPECT_TRUE(account->isUntold(JEUDecision::LocationHistory));
    library->answers[1](NSError("network", 1));
    world.run(9s);
    EXPECT_THAT(library->takeHeard(), IsEmpty());
    world.run(2s);
    EXPECT_THAT(library->takeHeard(), ElementsAre("no history"));

    world.phone->kill();
    library->answers.clear();
    world.launchAgain();
    manager().locationReporter->makeCurrentSSOIdentityReportable();
    world.run();
    ASSERT_THAT(library->takeHeard(), ElementsAre("no history"));
    library->answers.back()({});
    world.run(1h);
    EXPECT_THAT(library->takeHeard(), IsEmpty());
    EXPECT_THAT(library->reportable, ElementsAre(services::sampleUser().id)) << "the service knows best now";
}

TEST(LocationReporting, AYesThatCannotBeReadIsNotToldAsANoAndHoldsUpNoOther) {
    const auto library = make<RecordedLibrary>();
    AccountsWorld world(1, {library});
    const auto account = signInWhoAgrees(world);
    ASSERT_THAT(library->takeHeard(), ElementsAre("both"));
    library->answers.back()({});
    account->decide(JEUDecision::LocationHistory, false);
    world.run();
    ASSERT_THAT(library->takeHeard(), ElementsAre("no history"));

    world.phone->kill();
    world.launchAgain();
    world.expectComplaint("can't be read now");
    NSFileManager::defaultManager().setReadFault(
        [](const std::string& path) { return path.find("/Decisions/" + services::sampleUser().id) == path.npos ? 0 : EIO; });
    manager().locationReporter->makeCurrentSSOIdentityReportable();
    world.run();
    for (const Duration pause : {10s, 20s, 40s, 80s, 160s, 320s}) {
        ASSERT_THAT(library->takeHeard(), ElementsAre("no history"));
        library->answers.back()(NSError("network", 1));
        world.run(pause - 1s);
        EXPECT_THAT(library->takeHeard(), IsEmpty()) << "the service is left in peace";
        world.run(1s);
    }
    ASSERT_THAT(library->takeHeard(), ElementsAre("no history"));
    library->answers.back()({});
    world.run(1h);
    NSFileManager::defaultManager().setReadFault(nullptr);
    world.run(2min);
    EXPECT_THAT(library->takeHeard(), IsEmpty());
    EXPECT_THAT(library->reportable, ElementsAre(services::sampleUser().id));
}

TEST(LocationReporting, AYesOfWhoeverHasNotThePhoneIsToldOnceItCanBeRead) {
    const auto library = make<RecordedLibrary>();
    AccountsWorld world(1, {library});
    signInWhoAgrees(world);
    world.signIn(services::secondUser());
    world.phone->kill();
    world.launchAgain();
    world.expectComplaint("can't be read now");
    NSFileManager::defaultManager().setReadFault(
        [](const std::string& path) { return path.find("/Decisions/" + services::sampleUser().id) == path.npos ? 0 : EIO; });
    manager();
    world.run();
    library->heard.clear();
    NSFileManager::defaultManager().setReadFault(nullptr);
    world.run(2min);
    EXPECT_THAT(library->takeHeard(), ElementsAre("history"));
}

/// Answers when the test says so.
struct SlowSignIn : JEUAuthService {
    SlowSignIn() : JEUAuthService(make<SSOService>(make<JEUAuthConfiguration>())) {}
    void signInIdentityIfNecessary(const SSOIdentity::Ref& identity, const SSOService::SignInCallback& callback) override {
        answer = [identity, callback] { callback(identity); };
    }
    Job answer;
};

struct SlowSignInModule : ServiceModule {
    void configure() override { bindObject<JEUAuthService>(make<SlowSignIn>()); }
};

TEST(LocationReporting, ALateSignInCountsOnlyIfTheUserStillWantsIt) {
    const struct {
        const char* meanwhile;
        std::function<void()> change;
        size_t reportable;
    } cases[] = {
        {"nothing", [] {}, 1},
        {"opts out", [] { JEUAccount::currentAccount()->setOptedInToVey(false); }, 0},
        {"signs out", [] { AccountsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests); }, 0},
    };
    for (const auto& one : cases) {
        const auto library = make<RecordedLibrary>();
        AccountsWorld world(1, {make<SlowSignInModule>(), library});
        manager();
        world.signIn()->setOptedInToVey(true);
        manager().locationReporter->optUserIn();
        const Job answer = std::static_pointer_cast<SlowSignIn>(serviceInstance<JEUAuthService>())->answer;
        one.change();
        world.run();
        answer();
        EXPECT_EQ(library->reportable.size(), one.reportable) << one.meanwhile;
    }
}

// In the background

struct BackgroundWorld : SimulatedWorld {
    BackgroundWorld() {
        service().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        service().moveTo(home);
        manager().backgroundLocationManager = background;
        background->setEnabled(true);
        run(1s);
    }
    RecordedEvents events;
    Posted fixes{kJEULocationManagerBackgroundLocationDidChangeNotification};
    const std::shared_ptr<VRNBackgroundLocationManager> background = make<VRNBackgroundLocationManager>(weak(&manager()));
};

TEST(BackgroundLocation, ChecksEachMinuteUntilThePhoneRestsAndWakesWhenItHasGoneFar) {
    BackgroundWorld world;
    application().enterBackground();
    world.run(30s);
    EXPECT_EQ(world.fixes.count(), 1u);
    service().moveTo(coordinateFrom(home, 400));
    world.run(60s);
    EXPECT_EQ(world.fixes.count(), 2u);
    EXPECT_EQ(application().backgroundTasks(), 1u);
    world.run(40s);
    EXPECT_EQ(world.fixes.count(), 2u);
    EXPECT_EQ(application().backgroundTasks(), 0u);

    service().moveTo(coordinateFrom(home, 2000));
    world.run(1s);
    EXPECT_EQ(world.fixes.count(), 3u);
    EXPECT_THAT(world.events.take(), Contains(HasSubstr("For Significant Location Change | Battery state: Unplugged (80%)")));
    world.run(60s);
    EXPECT_EQ(application().backgroundTasks(), 0u);  // the time is up
}

TEST(BackgroundLocation, WithLittleTimeLeftItReportsWhatItHas) {
    for (const int secondsLeft : {20, 10}) {
        BackgroundWorld world;
        application().enterBackground();
        world.run(UIApplication::backgroundTimeLimit - 1s * secondsLeft);
        service().moveTo(coordinateFrom(home, 2000), 500);  // too coarse to end a retrieval
        world.run(4s);
        EXPECT_EQ(world.background->isGettingFix(), secondsLeft == 20);
        EXPECT_EQ(world.fixes.count(), secondsLeft == 20 ? 1u : 2u);
        world.run(2s);
        EXPECT_EQ(world.fixes.count(), 2u);
    }
}

TEST(BackgroundLocation, SparesALowBattery) {
    const struct {
        float level;
        UIDeviceBatteryState state;
        bool goesOn;
    } cases[] = {{0.2F, UIDeviceBatteryStateUnplugged, false},
                 {0.21F, UIDeviceBatteryStateUnplugged, true},
                 {-1, UIDeviceBatteryStateUnknown, true},
                 {0.1F, UIDeviceBatteryStateCharging, true},
                 {0.1F, UIDeviceBatteryStateFull, false}};
    for (const auto& one : cases) {
        BackgroundWorld world;
        application().enterBackground();
        world.run(1s);
        UIDevice::current().setBattery(one.level, one.state);
        world.run(20s);
        EXPECT_EQ(application().backgroundTasks(), one.goesOn ? 1u : 0u) << one.level << " " << one.state;
    }
}

}  // namespace
}  // namespace dulm

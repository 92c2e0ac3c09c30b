/*
 * Runs the panel in a simulated app with a simulated network and counts how often it asks its
 * delegate for another try. The fixture starts off line; the tests switch the network, let the
 * world run so that fades and waits can finish, and compare the count.
 */
#include "analytics/lost_connection/lost_connection_view_controller.h"

#include <gtest/gtest.h>

#include "analytics/gateway/network_monitor.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "foundation/config/service_locator.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

using Panel = JEULostConnectionViewController;

// Binds the two services that the panel looks up; the monitor is built on the same reachability
// object, so both follow one source.
struct NetworkModule : ServiceModule {
    void configure() override {
        const auto reachability = make<VRNReachability>("host.test");
        reachability->start();
        bindObject(reachability);
        bindObject(make<JEUNetworkConnectionMonitor>(reachability, strong(&NSNotificationCenter::defaultCenter())));
    }
};

struct Loader : JEULostConnectionViewControllerDelegate {
    int retries = 0;
    void retryLostConnection(Panel&) override { ++retries; }
};

struct LostConnectionPanel : testing::Test {
    // Declared first, so that it is built before the panel and outlives it.
    FrameworkWorld world;
    RecordedEvents events;
    // The panel holds its delegate weakly, so the fixture has to own it.
    const std::shared_ptr<Loader> loader = std::make_shared<Loader>();
    const std::shared_ptr<Panel> panel = make<Panel>(Panel::WebPage);

    LostConnectionPanel() {
        BXRServiceLocator::sharedInstance().configureWithModules({make<NetworkModule>()});
        panel->delegate = loader;
        setOnLine(false);
    }
    void setOnLine(bool on) {
        PhoneNetwork::current().setFlags(on ? uint32_t(kSCNetworkReachabilityFlagsReachable) : 0);
        world.run(1s);
    }
    void show() {
        panel->showConnectionErrorInView(world.screen(), world.controller());
        world.run(1s);
    }
};

TEST_F(LostConnectionPanel, TriesAgainWhenTheNetworkIsBackWhileItShows) {
    show();
    EXPECT_TRUE(world.user.find("You are not connected to the internet."));
    EXPECT_EQ(loader->retries, 0);
    setOnLine(true);
    EXPECT_EQ(loader->retries, 1);

    panel->removeConnectionError();
    setOnLine(false);
    setOnLine(true);
    // Once removed, the panel lets the network come back without asking.
    EXPECT_EQ(loader->retries, 1);
    EXPECT_FALSE(panel->parentViewController());

    events.take();
    show();
    EXPECT_TRUE(world.user.find("The webpage is not available."));
    // This try comes from `viewDidAppear`, since the phone is already on line.
    EXPECT_EQ(loader->retries, 2);
    EXPECT_EQ(events.take().at(0),
              "Network | Network error automatically retried | Connected when lost connection view controller appeared");
}

TEST_F(LostConnectionPanel, TriesAgainWhileTheServerIsAwayThoughTheNetworkIsThere) {
    setOnLine(true);
    panel->showConnectionErrorInView(world.screen(), world.controller());
    world.run(1s);
    // Read and not assumed, as a panel that appears on line asks at once.
    const int atFirst = loader->retries;
    world.run(5s);
    EXPECT_EQ(loader->retries, atFirst + 1);
    panel->showConnectionErrorInView(world.screen(), world.controller());  // it has failed, too
    world.run(10s);
    // One more reported failure brings one more timed try, not a series.
    EXPECT_EQ(loader->retries, atFirst + 2);

    panel->showConnectionErrorInView(world.screen(), world.controller());
    UIApplication::sharedApplication().enterBackground();
    world.run(1min);
    EXPECT_EQ(loader->retries, atFirst + 2) << "nobody looks";
    UIApplication::sharedApplication().enterForeground();
    // The try held back in the background comes at once on return, before the world runs on.
    EXPECT_EQ(loader->retries, atFirst + 3);
    panel->removeConnectionError();
    world.run(1min);
    EXPECT_EQ(loader->retries, atFirst + 3);
}

TEST_F(LostConnectionPanel, DoesNotAskForWhatHasComeWhileItFades) {
    show();
    panel->removeConnectionError();
    // The fade hasn't had time to end, so the panel is still in place but no longer counts as
    // shown.
    NSNotificationCenter::defaultCenter().post(kJEUNotificationNetworkConnected);
    EXPECT_EQ(loader->retries, 0);

    // The end of the first fade must now leave the panel where it is, or the button couldn't be
    // tapped.
    panel->showConnectionErrorInView(world.screen(), world.controller());  // lost again before it has gone
    world.run(1s);
    EXPECT_TRUE(world.user.tap("Try again"));
    panel->removeConnectionError();
    world.run(1s);
    EXPECT_FALSE(panel->parentViewController() || panel->view()->superview());
}

TEST_F(LostConnectionPanel, WithoutMonitoringOnlyTheButtonAsks) {
    panel->connectionMonitoringEnabled = false;
    show();
    setOnLine(true);
    EXPECT_TRUE(world.user.tap("Try again"));
    // The tap accounts for this one; coming on line added nothing.
    EXPECT_EQ(loader->retries, 1);
}

}  // namespace
}  // namespace dulm

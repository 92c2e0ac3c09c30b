/*
 * Runs the same story against both monitors with a scripted server: no newer build, then one that
 * is declined, then one that is accepted. Time is moved on by hand, and each return to the
 * foreground is posted twice to see that a running check is not doubled. The monitors must be made
 * with an interval of 100 seconds, as the waits are cut to it.
 */
#include <gmock/gmock.h>

#include "foundation/config/hosts.h"
#include "platform/system/notification_center.h"
#include "platform/url/testing/scripted_server.h"
#include "ui/framework/testing/framework_world.h"
#include "ui/framework/updates/update_monitor.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

template <class Monitor>
void offersAgainOnlyAfterTheInterval(std::function<std::shared_ptr<Monitor>()> makeMonitor) {
    FrameworkWorld world;
    auto& phone = UIApplication::sharedApplication();
    auto& servers = ScriptedServer::install();
    ServerAnswer answer{.status = 404};
    servers.on(hosts::https(hosts::internalBuilds, "/update"), [&](auto&) { return answer; });
    const auto monitor = makeMonitor();
    const auto comeBackAfter = [&](Duration away) {
        world.run(away);
        NSNotificationCenter::defaultCenter().post(UIApplicationWillEnterForegroundNotification);
        NSNotificationCenter::defaultCenter().post(UIApplicationWillEnterForegroundNotification);  // while the check is running
        world.run(1s);
    };
    const auto isOffered = [&] { return world.user.find("Upgrade") != nullptr; };
    comeBackAfter(1s);
    answer = {.body = ""};
    comeBackAfter(1s);
    EXPECT_FALSE(isOffered());
    // One check at the start and one for each of the two returns, whose second notification adds
    // none.
    EXPECT_EQ(servers.heard().size(), 3U);
    EXPECT_EQ(servers.heard()[0].request.body, "app=a.b&v=1.2");

    answer = {.body = "https://builds.test/new"};
    comeBackAfter(1s);
    EXPECT_TRUE(world.user.tap("Not now"));
    comeBackAfter(50s);
    EXPECT_FALSE(isOffered());
    // By the end of this wait 50 + 1 + 50 seconds have passed since the refusal, just over the
    // 100.
    comeBackAfter(50s);
    // Known only from here on, in time for the tap that opens the link.
    phone.knownSchemes.insert(phone.knownSchemes.end(), {"quembavastel", "quembavastels"});
    EXPECT_TRUE(world.user.tap("Upgrade"));
    world.run(1s);
    EXPECT_THAT(phone.openedURLs, ElementsAre("quembavastels://builds.test/new"));
}

TEST(UpdateMonitor, OffersAgainOnlyAfterTheInterval) {
    offersAgainOnlyAfterTheInterval<VRNDogfoodUpdateMonitor>([] { return make<VRNDogfoodUpdateMonitor>("a.b", "1.2", 100); });
    offersAgainOnlyAfterTheInterval<FUEDogfoodUpdateMonitor>([] { return make<FUEDogfoodUpdateMonitor>("a.b", "1.2", 100); });
}

}  // namespace
}  // namespace dulm

/*
 * Runs the warning against a simulated phone whose system version and foreground state the test
 * sets. Told plays both protocols the code looks up and writes them into one log, so a single
 * string shows which messages went out and in which order.
 */
#include "watch_link/settings/ble_regression.h"

#include <gtest/gtest.h>

#include "foundation/config/service_locator.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "watch_link/rpc/link_notifications.h"

namespace dulm {
namespace {

struct Told : NSObject, BXRLinkNotifications, BXEBLERegressionPresenter {
    // The prompt on the watch adds "watch " and a link adds its address and text, so both together
    // read as one line.
    std::string log;
    void presentText(const std::string&) override {}
    void presentLink(const std::string& url, const std::string& text) override { log += url + " " + text; }
    void presentWifiManualEntry(const std::string&, int32_t) override {}
    void showiOSUpdatePromptForBLERegressionOnWatch() override { log += "watch "; }
    std::shared_ptr<NSObject> webViewControllerWithURL(const std::string& url) override { return make<Boxed<std::string>>(url); }
};
struct PromptingApplication : ServiceModule {
    std::shared_ptr<Told> told = make<Told>();
    void configure() override {
        bindObject<BXRLinkNotifications>(told);
        bindObject<BXEBLERegressionPresenter>(told);
    }
};

TEST(BLERegression, TellsUsersOfTheBrokenReleasesOnly) {
    SimulatedWorld world;
    const auto module = make<PromptingApplication>();
    const auto told = module->told;
    BXRServiceLocator::sharedInstance().configureWithModules({module});
    auto& application = UIApplication::sharedApplication();
    // Returns what this one call added, as the log is emptied each time.
    auto tell = [&] {
        BXEiOS10BLERegression::notifyUserIfRequired();
        return std::exchange(told->log, "");
    };
    // Versions on both sides of the range, with 10.0.2 as the first one past it.
    for (auto version : {"9.3.5", "10.0.2", "10.1", "11"}) {
        UIDevice::current().systemVersion = version;
        EXPECT_EQ(tell(), "") << version;
    }
    EXPECT_EQ(application.applicationIconBadgeNumber, 0);
    // "10.0" has to count as 10.0.0, the start of the range.
    for (auto version : {"10.0", "10.0.1"}) {
        UIDevice::current().systemVersion = version;
        EXPECT_EQ(tell(), "watch ") << version;
    }
    EXPECT_EQ(application.applicationIconBadgeNumber, 1);
    // From here on the link joins the prompt; in the foreground the prompt stood alone.
    application.enterBackground();
    EXPECT_EQ(tell(), "watch https://support.quemba.test/dulm?p=reconnect_watch_ios10 Upgrade iOS to use Brisken Dulm. Learn more");
}

}  // namespace
}  // namespace dulm

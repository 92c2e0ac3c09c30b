/*
 * Runs the two managers against a simulated phone and assistant's server. The small application
 * stands between them as the delegate that hands on the system's answers, and `PushWorld` collects
 * the tokens that are announced. The tests change the user's answer, the account or the opt-in,
 * run the world, then look at whether the phone is registered, which tokens came or how many ends
 * of pushes the server has counted.
 */
#include "assistant/notifications/registration_manager.h"

#include <gtest/gtest.h>

#include "assistant/client/testing/assistant_world.h"
#include "assistant/notifications/permissions_manager.h"
#include "platform/system/permissions.h"
#include "platform/system/user_notifications.h"

namespace dulm {
namespace {

using Manager = JEUNotificationPermissionsManager;
Manager& permissions() { return *serviceInstance<Manager>(); }
JEUNotificationRegistrationManager& registration() { return JEUNotificationRegistrationManager::sharedRegistrationManager(); }
bool isRegistered() { return UserNotifications::current().isRegisteredForRemoteNotifications(); }

struct SmallApplication : ServiceModule, UIApplicationDelegate {
    // One instance for all: the delegate has to clear the same flag that a test's
    // `requestPermission()` set.
    void configure() override { bindSingleton<Manager>(); }
    void applicationDidRegisterUserNotificationSettings(UIApplication&, unsigned types) override {
        permissions().applicationDidRegisterUserNotificationSettings(types);
    }
    void applicationDidRegisterForRemoteNotificationsWithDeviceToken(UIApplication&, const Data& token) override {
        registration().didRegisterWithDeviceToken(token);
    }
    void applicationDidFailToRegisterForRemoteNotificationsWithError(UIApplication&, const NSError& error) override {
        registration().didFailToRegisterForRemoteNotificationsWithError(error);
    }
};

struct PushWorld : AssistantWorld {
    explicit PushWorld(const std::shared_ptr<SmallApplication>& application = make<SmallApplication>()) : AssistantWorld(1, {application}) {
        UIApplication::sharedApplication().setDelegate(application);
        // Before the first update, so that no token is missed.
        registration().addRegistrationObserver(application.get(), [this](const Data& token) { tokens.push_back(token); });
        update();
    }
    void update() {
        registration().updateRegistrationInfoIfNecessary();
        run();
    }
    void answer(Permissions::Status status) {
        Permissions::current().answerToPrompt = status;
        permissions().requestPermission();
        // The question stays open until the world runs.
        EXPECT_EQ(permissions().currentStatus(), Manager::Undetermined);
        run();
    }
    int64_t endedPushes() { return assistantService()->report()["endedPushes"].int64(); }
    std::vector<Data> tokens;
};

TEST(Pushes, WaitForTheUsersYes) {
    for (const bool yes : {true, false}) {
        PushWorld world;
        EXPECT_EQ(permissions().currentStatus(), Manager::NotPrompted);
        EXPECT_FALSE(isRegistered());
        world.answer(yes ? Permissions::Authorized : Permissions::Denied);
        EXPECT_EQ(permissions().currentStatus(), yes ? Manager::Enabled : Manager::Disabled);
        EXPECT_EQ(isRegistered(), yes);
    }
}

TEST(Pushes, AFailureAnnouncesTheTokenFromBefore) {
    PushWorld world;
    world.answer(Permissions::Authorized);
    UserNotifications::current().registrationFailure = NSError("push", 1);
    world.update();
    // One from the yes, and the same again from the failed try, read from the defaults.
    ASSERT_EQ(world.tokens.size(), 2u);
    EXPECT_EQ(world.tokens[0], world.tokens[1]);
}

TEST(Pushes, EndWithTheAccountAndTheServerIsToldUntilItHears) {
    PushWorld world;
    world.answer(Permissions::Authorized);
    world.assistantService()->misbehave({});
    world.manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run();
    EXPECT_FALSE(isRegistered());
    EXPECT_EQ(world.endedPushes(), 0);
    // Time for the retry, which alone brings the message this time.
    world.run(1min);  // without another change
    EXPECT_EQ(world.endedPushes(), 1);
}

TEST(Pushes, GoOnWhileTheOptInCannotBeReadYet) {
    PushWorld world;
    world.answer(Permissions::Authorized);
    world.relaunch();
    world.expectComplaint("can't be read now");
    // An opt-in that fails to load with EIO is unknown and not refused, so the phone neither
    // unregisters nor tells the server.
    NSFileManager::defaultManager().setReadFault([](auto& path) { return path.ends_with(".VeyCards.plist") ? EIO : 0; });
    world.update();
    EXPECT_EQ(world.endedPushes(), 0);
}

TEST(Pushes, ATokenThatComesAfterTheOptOutIsGivenBack) {
    PushWorld world;
    // Keeps the yes from bringing a token, so that none is saved or announced before the opt-out.
    UserNotifications::current().registrationFailure = NSError("push", 1);
    world.answer(Permissions::Authorized);
    UserNotifications::current().registrationFailure = {};
    // Called without running the world, so that the opt-out comes between the request and its
    // token.
    registration().updateRegistrationInfoIfNecessary();
    JEUAccount::currentAccount()->setOptedInToVey(false);
    world.run();
    EXPECT_FALSE(isRegistered());
    // The late token goes straight to `unregister`, before the observers would hear of it.
    EXPECT_TRUE(world.tokens.empty());
}

}  // namespace
}  // namespace dulm

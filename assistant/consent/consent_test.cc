/*
 * Shows the consent screen modally on a simulated phone of 320 by 480 points, turns the phone,
 * answers in three ways and checks what reaches the delegate and the recorded events. The test
 * sets up no account, so the answers have to get through without one. Each showing is followed by
 * a run of the world that outlasts the animation of 0.3 seconds.
 */
#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "assistant/consent/consent_screen.h"
#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/window.h"
#include "ui/kit/core/registration.h"

namespace dulm {
namespace {

struct Asker : NSObject, JEUVeyConsentViewControllerDelegate {
    void consentViewControllerDidOptIn(JEUVeyConsentViewController&) override { answers += "yes "; }
    void consentViewControllerDidCancel(JEUVeyConsentViewController&) override { answers += "no "; }
    std::string answers;
};

TEST(Consent, ShowsItsAnswersOnATurnedPhoneAndNeedsNoAccount) {
    SimulatedWorld world;
    UIDevice::current().screenWidth = 320;
    UIDevice::current().screenHeight = 480;
    registerKitClasses();
    RecordedEvents events;
    const auto asker = make<Asker>();
    const auto consent = make<JEUVeyConsentViewController>();
    consent->delegate = asker;
    consent->setModalPresentationStyle(UIModalPresentationCustom);
    consent->transitioningDelegate = weak(consent.get());
    const auto window = make<UIWindow>();
    window->setRootViewController(make<UIViewController>());
    window->makeKeyAndVisible();
    window->rootViewController()->presentViewController(consent, true);
    User user;
    world.run(1s);

    const auto card = user.find("kJEUAutomationVeyCardConsent")->superview();
    // Upright the card may take at most 480 - 48 = 432 points; how much it does take depends on
    // the measured texts.
    EXPECT_LE(card->frame().height, 432);
    EXPECT_EQ(card->frame().width, 296);
    ASSERT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    // Turned, the screen is 320 high and the texts want more than fits, so the card has exactly
    // the limit.
    EXPECT_EQ(card->frame().height, 320 - 48);
    EXPECT_TRUE(card->accessibilityFrame().contains(User::middleOf(*user.find("kJEUAutomationVeyOptInYesImInButton"))));
    const CGPoint yes = User::middleOf(*user.find("kJEUAutomationVeyOptInYesImInButton"));
    // The asker only notes the answers and leaves the screen up, so three can follow each other: a
    // no, a yes, and the escape gesture as another no.
    EXPECT_TRUE(user.tap("kJEUAutomationVeyOptInNoMaybeLaterButton"));
    EXPECT_TRUE(user.tap("kJEUAutomationVeyOptInYesImInButton"));
    EXPECT_TRUE(UIScreenReader::current().performEscape());
    EXPECT_EQ(asker->answers, "no yes no ");
    // The yes leaves an event, the two refusals none.
    EXPECT_THAT(events.take(), testing::ElementsAre("Rotation | Rotated to Landscape", "Quemba Vey | Quemba Vey Opt In User Opted In"));
    consent->dismissViewControllerAnimated(true);
    world.run(1s);
    EXPECT_FALSE(window->rootViewController()->presentedViewController());

    user.tap(yes);
    window->rootViewController()->presentViewController(consent, true);
    world.run(500ms);
    user.tap(yes);
    EXPECT_EQ(asker->answers, "no yes no ") << "the same tap twice has only led here";
}

}  // namespace
}  // namespace dulm

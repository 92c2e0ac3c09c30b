/*
 * Shows an action sheet on a simulated phone or tablet, moves time on by hand and checks where
 * things land and who is told when. The handlers and the delegate append to one string that lives
 * in the listener, so a single comparison covers both the calls and their order.
 */
#include "ui/kit/dialogs/action_sheet_controller.h"

#include <gtest/gtest.h>

#include "ui/kit/core/testing/screen_world.h"

namespace dulm {
namespace {

struct ChoiceListener : FUEActionSheetControllerDelegate {
    void actionSheetDidDisappear(FUEActionSheetController&, bool cancel) override { log += cancel ? "cancelled" : "chosen"; }
    std::string log;
};

struct ChoiceWorld : ScreenWorld {
    using ScreenWorld::ScreenWorld;
    std::shared_ptr<FUEActionSheetController> choices() {
        const auto sheet = make<FUEActionSheetController>("The picture");
        // If something is still presented over the root when the handler runs, " too early " gets
        // into the log and the comparison fails.
        const auto handler = [this](const FUEAction& action) {
            log += action.title + (root->presentedViewController() ? " too early " : " ");
        };
        sheet->addAction({.title = "Remove", .style = FUEActionStyleDestructive, .handler = handler});
        sheet->addAction({.title = "Keep", .style = FUEActionStyleCancel, .handler = handler});
        sheet->delegate = listener;
        sheet->sourceView = source;
        root->view()->addSubview(source);
        return sheet;
    }
    const std::shared_ptr<UIView> source = make<UIView>(CGRect(200, 500, 40, 40));
    const std::shared_ptr<ChoiceListener> listener = std::make_shared<ChoiceListener>();
    // Refers into the listener, so it must stay declared after it: members are initialised in
    // order of declaration.
    std::string& log = listener->log;
};

TEST(ActionSheetController, LivesUntilItHasGoneAndThenTells) {
    const std::pair<const char*, const char*> cases[] = {{"Remove", "Remove chosen"}, {"Keep", "Keep cancelled"}, {nullptr, "cancelled"}};
    for (const auto idiom : {UIDevice::Phone, UIDevice::Pad})
        for (const auto& [tapped, told] : cases) {
            ChoiceWorld device(idiom);
            auto made = device.choices();
            EXPECT_EQ(made->popoverViewController() != nullptr, idiom == UIDevice::Pad);
            made->present();
            // Gives up the test's own reference; from here the presentation has to keep the sheet
            // alive.
            const std::weak_ptr sheet = std::exchange(made, nullptr);
            device.world.run(1s);
            if (tapped)
                device.user.tap(tapped);
            else
                device.user.tap(CGPoint{10, 60});
            // The tap has already started the closing, so this second dismissal must add nothing
            // to the log.
            sheet.lock()->dismiss();
            device.world.run(1s);
            EXPECT_EQ(device.log, told);
            EXPECT_TRUE(sheet.expired());
        }
}

TEST(ActionSheetController, MovesItsArrowByTheOffset) {
    ChoiceWorld tablet(UIDevice::Pad);
    const auto sheet = tablet.choices();
    sheet->offset = {10, 0};
    sheet->present();
    tablet.world.run(1s);
    // The source's centre is at 200 + 40 / 2 = 220 and the offset adds 10; the container is
    // expected one point beyond that.
    EXPECT_NEAR(sheet->containerViewController()->view()->center().x, 231, 0.5);
}

TEST(ActionSheetController, WaitsForAScreenThatIsLeaving) {
    ChoiceWorld phone;
    phone.root->presentViewController(make<UIViewController>(), false);
    // Animated, so the root is still busy with the old screen when the sheet asks to be presented.
    phone.root->dismissViewControllerAnimated(true);
    phone.choices()->present();
    phone.world.run(2s);
    EXPECT_EQ(phone.placeOf("Keep"), CGRect(0, 512, 320, 56));
}

TEST(ActionSheetController, OneThatIsDismissedWhileItWaitsDoesNotStay) {
    ChoiceWorld phone;
    phone.root->presentViewController(make<UIViewController>(), false);
    phone.root->dismissViewControllerAnimated(true);
    const auto sheet = phone.choices();
    sheet->present();
    // The leading space shows the order: the delegate writes first, the completion after it.
    sheet->dismissViewControllerAnimated(true, [&] { phone.log += " done"; });
    phone.world.run(2s);
    EXPECT_EQ(phone.root->presentedViewController(), nullptr);
    EXPECT_EQ(phone.log, "cancelled done");
}

}  // namespace
}  // namespace dulm

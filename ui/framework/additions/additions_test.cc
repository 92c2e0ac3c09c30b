#include <gtest/gtest.h>

#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/text_field.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/additions/application.h"
#include "ui/framework/additions/buttons.h"
#include "ui/framework/additions/controllers.h"
#include "ui/framework/additions/image_views.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/labels.h"
#include "ui/framework/additions/screenshot.h"
#include "ui/framework/additions/scroll_views.h"
#include "ui/framework/additions/view_tree.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

const UIColor red = UIColor::colorWithRed(1, 0, 0);

TEST(ViewTree, AMovedViewStaysWhereItIsOnTheScreen) {
    FrameworkWorld world;
    const auto from = world.add<UIView>(CGRect(10, 20, 100, 100)), view = make<UIView>(CGRect(5, 5, 10, 10));
    from->addSubview(view);
    const auto otherWindow = make<UIWindow>(CGRect(100, 100, 200, 200));
    otherWindow->setHidden(false);
    EXPECT_EQ(rootView(*view).get(), &world.screen());

    moveToSuperview(*view, world.screen());
    EXPECT_EQ(view->frame(), CGRect(15, 25, 10, 10));
    moveToSuperview(*view, *otherWindow);
    EXPECT_EQ(view->frame(), CGRect(-85, -75, 10, 10));
}

TEST(ViewTree, AWalkThatIsStoppedSkipsOnlyThatView) {
    FrameworkWorld world;
    const auto first = world.add<UIView>(), second = world.add<UIView>();
    first->tag = 1;
    second->tag = 2;
    first->addSubview(make<UIView>());
    std::vector<int64_t> seen;
    const auto before = [&](UIView& view, bool& stop) {
        seen.push_back(view.tag);
        stop = view.tag == 1;
    };
    jeu_enumerateSubviewsWithBreadthFirstBlock(world.screen(), before, [&](UIView& view, bool&) { seen.push_back(10 + view.tag); });
    EXPECT_EQ(seen, (std::vector<int64_t>{0, 1, 2, 12, 10}));
}

TEST(ViewTree, TheDumpTellsNothingThatLiesInATextField) {
    struct TalkativeLayer : CALayer {
        std::string description() const override { return name; }
    };
    struct Talkative : UIView {
        explicit Talkative(const std::string& text) : UIView({}, make<TalkativeLayer>()) { layer()->name = text; }
        std::string description() const override { return layer()->name; }
    };
    FrameworkWorld world;
    const auto secret = make<Talkative>("swordfish");
    world.add<UITextField>()->addSubview(secret);
    setDebuggingName(*world.add<Talkative>("harmless"), "note");

    const std::string dump = recursiveDescriptionWithRedactions(world.screen());
    EXPECT_NE(dump.find("\n  [note] harmless\n   harmless\n"), std::string::npos) << dump;
    EXPECT_EQ((dump + recursiveDescriptionWithRedactions(*secret)).find("swordfish"), std::string::npos);
}

TEST(Screenshot, CoversTheWantedSizeAndThePartThatItShows) {
    FrameworkWorld world;
    const auto view = world.add<UIView>(CGRect(10, 20, 100, 100)), dot = make<UIView>(CGRect(50, 50, 10, 10));
    dot->setBackgroundColor(red);
    view->addSubview(dot);
    EXPECT_EQ(screenshotWithSize(*view, {1, 1})->bitmap()->width, 10);
    EXPECT_EQ(screenshotWithSize(*view, {50, 300})->bitmap()->width, 300);
    EXPECT_FALSE(screenshot(*make<UIView>()));

    const auto part = screenshotViewWithBounds(*view, dot->frame());
    EXPECT_EQ(part->frame(), CGRect(60, 70, 10, 10));
    EXPECT_EQ(part->image()->bitmap()->at(0, 0), 0xffff0000);
    EXPECT_EQ(worldSpaceClones({dot}).at(0)->frame(), part->frame());
}

TEST(Animations, APausedOneGoesOnFromWhereItStood) {
    FrameworkWorld world;
    const auto view = world.add<UIView>();
    bool ended = false;
    UIView::animateWithDuration(
        1, 0, UIViewAnimationOptionCurveLinear, [&] { view->setAlpha(0); }, [&](bool) { ended = true; });
    world.run(250ms);
    jeu_pauseAnimation(*view);
    world.run(5s);
    EXPECT_NEAR(view->layer()->presentationLayer()->opacity(), 0.75, 0.01);
    jeu_resumeAnimation(*view);
    world.run(500ms);
    EXPECT_NEAR(view->layer()->presentationLayer()->opacity(), 0.25, 0.01);
    EXPECT_FALSE(ended);
    world.run(300ms);
    EXPECT_TRUE(ended);
}

TEST(Animations, AComponentTakesSixtyStepsASecond) {
    FrameworkWorld world;
    for (const auto& [duration, count] : {std::pair(0.5, 30u), {0.01, 1u}, {0.0, 0u}}) {
        std::vector<double> steps;
        animateKeyframesForComponent(*make<VRNBasicAnimationComponent>([&](double step) { steps.push_back(step); }), duration, 0, 0);
        ASSERT_EQ(steps.size(), count);
        EXPECT_TRUE(steps.empty() || steps.back() == 1);
    }
}

TEST(Animations, APopOvershootsOnACurve) {
    FrameworkWorld world;
    const auto view = world.add<UIView>();
    JEUPopIn{.duration = 1, .fromScale = 0.8, .peakScale = 1.1, .peakTime = 0.6}.addTo(*view->layer());
    world.run(300ms);
    EXPECT_NEAR(view->layer()->presentationLayer()->transform().a, 0.95625, 0.001);
    world.run(300ms);
    EXPECT_NEAR(view->layer()->presentationLayer()->transform().a, 1.1, 0.001);
}

TEST(Controllers, BlocksWaitForTheFingerAndTheTransition) {
    FrameworkWorld world;
    const auto navigation = make<UINavigationController>(make<UIViewController>());
    world.window->setRootViewController(navigation);
    std::string heard;
    const auto note = [&](std::string what) {
        return [&heard, what](auto* coordinator) { heard += what + (!coordinator ? "- " : coordinator->isCancelled() ? "! " : " "); };
    };
    executeTransitionCompletionBlock(*navigation, note("now"));
    navigation->pushViewController(make<UIViewController>(), false);
    world.run(1s);

    mainQueue()->after(500ms, [&] {
        executeTransitionCompletionBlock(*navigation, note("done"));
        executeInteractionEndedAnimationBlock(*navigation, note("lifted"));
        heard += "asked ";
    });
    world.user.drag({2, 300}, {60, 300}, 200ms, 1s);
    world.run(1s);
    EXPECT_EQ(heard, "now- asked lifted! done! ");

    const auto top = make<UIViewController>();
    navigation->presentViewController(top, false);
    EXPECT_EQ(topPresentedController(*navigation->viewControllers().front()), top);
}

TEST(ScrollsToTop, BelongsToTheLastThatAsked) {
    SimulatedWorld world;
    const auto a = make<UIScrollView>(), b = make<UIScrollView>(), c = make<UIScrollView>();
    const auto owners = [&] {
        return std::string(a->scrollsToTop ? "a" : "") + (b->scrollsToTop ? "b" : "") + (c->scrollsToTop ? "c" : "");
    };
    for (auto& one : {a, b, c}) startManagingScrollsToTop(*one);
    allowScrollsToTop(*a, true);
    allowScrollsToTop(*b, true);
    EXPECT_EQ(owners(), "b");
    suspendScrollsToTop();
    allowScrollsToTop(*c, false);
    EXPECT_EQ(owners(), "");
    resumeScrollsToTop();
    replaceManagedScrollsToTopWithScrollView(*b, *c);
    EXPECT_EQ(owners(), "c");
    stopManagingScrollsToTop(*c);
    EXPECT_EQ(owners(), "a");
}

TEST(Images, ATintKeepsShapeAndCaps) {
    SimulatedWorld world;
    const auto lowerHalf = imageOfSize({4, 4}, [](CGContext& context) { context.fill(CGRect(0, 0, 4, 2), UIColor::blackColor()); });
    const auto tinted = imageWithColor(*lowerHalf->resizableImageWithCapInsets({.right = 1}), red);
    EXPECT_EQ(tinted->bitmap()->at(2, 1), 0u);
    EXPECT_EQ(tinted->bitmap()->at(2, 6), 0xffff0000);
    EXPECT_EQ(tinted->capInsets(), UIEdgeInsets{.right = 1});
    EXPECT_EQ(imageMaskedByImage(*imageOfColor(red, {4, 4}), *lowerHalf)->bitmap()->pixels, tinted->bitmap()->pixels);
    EXPECT_FALSE(imageWithColor(*lowerHalf, std::nullopt));
    EXPECT_EQ(imageStretchableInTheMiddle(imageOfColor(red, {20, 30}))->capInsets(), (UIEdgeInsets{15, 10, 14, 9}));
    EXPECT_EQ(imageScaledForScreenWithExpectedSize(imageOfColor(red, {250, 1}), {100, 1})->scale(), 3);
    EXPECT_EQ(sizeThatFillsBoundsSize(*imageOfColor(red, {20, 10}), {300, 100}), (CGSize{300, 150}));
}

TEST(Images, BrightnessIsThatOfThePartThatShows) {
    SimulatedWorld world;
    // 300 wide, of which the middle third shows: black up to 150, then clear, which counts as white.
    const auto view =
        make<UIImageView>(imageOfSize({300, 100}, [](CGContext& c) { c.fill(CGRect(0, 0, 150, 100), UIColor::blackColor()); }));
    view->setFrame({0, 0, 50, 50});
    EXPECT_FALSE(isBrightInRect(*view, {0, 0, 25, 50}));
    EXPECT_TRUE(isBrightInRect(*view, {25, 0, 25, 50}));
    EXPECT_FALSE(isBrightInRect(*view, {500, 0, 25, 50}));
    EXPECT_NEAR(averageBrightnessFromCGImageRef(*imageOfColor(red, {5, 5})->bitmap()), 0.299, 1e-6);
}

TEST(Buttons, StaySelectedHalfASecondAfterTheLastTap) {
    FrameworkWorld world;
    const auto button = world.add<UIButton>(CGRect(50, 50, 50, 50));
    setShouldProlongSelectedState(*button, true);
    for (int tap = 0; tap < 2; ++tap) {
        world.user.tap(*button);
        world.run(400ms);
        EXPECT_TRUE(button->isSelected());
    }
    world.run(200ms);
    EXPECT_FALSE(button->isSelected());
    setShouldProlongSelectedState(*button, false);
    world.user.tap(*button);
    EXPECT_FALSE(button->isSelected());
}

TEST(Labels, ArePlacedByTheirLetters) {
    FrameworkWorld world;
    const auto label = world.add<UILabel>(CGRect(5, 0, 100, 61));
    label->setFont(UIFont::systemFontOfSize(10));  // capitals 7, ascender 10, line 12
    label->setText("Hello");
    centerVertically(*label);
    EXPECT_EQ(label->frame(), CGRect(5, 24, 100, 12));
    alignToYCoordinate(*label, 100);
    EXPECT_EQ(frameTop(*label), 97);
    alignBaselineToYCoordinate(*label, 100);
    EXPECT_EQ(frameTop(*label), 90);
}

TEST(Device, TellsItsBatteryInWholePerCent) {
    SimulatedWorld world;
    UIDevice& device = UIDevice::current();
    EXPECT_EQ(batteryLevelIntegerValue(device), -100);
    device.batteryMonitoringEnabled = true;
    device.setBattery(0.57F, UIDeviceBatteryStateUnplugged);
    EXPECT_EQ(batteryLevelIntegerValue(device), 57);
}

}  // namespace
}  // namespace dulm

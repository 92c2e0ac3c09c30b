/*
 * Tests the base of the user interface: rounding and clamping, colours as bytes, the cache of
 * pictures, pictures by the shape of the watch, and the base controller's rotation and
 * accessibility. Tests that touch the screen, the loaders or the notifications first create a
 * simulated world and work inside it. The arithmetic of clamping and of colours runs without one.
 */
#include <gtest/gtest.h>

#include "platform/system/notification_center.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/image_reference.h"
#include "ui/framework/base/view_controller.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(Pixels, RoundAwayFromZero) {
    const struct {
        double scale;
        double (*function)(double);
        // At scale 2 the value 2.25 is 4.5 pixels, which goes to 5 and so to 2.5 points; -2.25
        // goes to -2.5 in the same way. At scale 3 the value 1.5 is also 4.5 pixels and becomes 5
        // / 3.
        double value, rounded;
    } cases[] = {{2, JEURoundToPixel, 2.3, 2.5}, {2, JEURoundToPixel, 2.25, 2.5}, {2, JEURoundToPixel, -2.25, -2.5},
                 {2, JEUCeilToPixel, 2.1, 2.5},  {2, JEUFloorToPixel, 2.4, 2},    {3, JEURoundToPixel, 1.5, 5.0 / 3}};
    SimulatedWorld world;
    for (auto& one : cases) {
        UIDevice::current().screenScale = one.scale;
        EXPECT_DOUBLE_EQ(one.function(one.value), one.rounded) << one.value;
    }
    const auto view = make<UIView>(CGRect(0, 0, 21, 21));
    // This overload rounds to whole points, whatever scale the loop left behind: 10.3 + 10.5 =
    // 20.8 becomes 21, so the centre is 10.5 and the frame starts at 0.
    setRoundedCenter(*view, {10.3, 10.3});
    EXPECT_EQ(view->frame(), CGRect(0, 0, 21, 21));
}

TEST(Geometry, ClampPrefersTheMaximumAndTakesNoNumberForTheMinimum) {
    EXPECT_EQ(JEUClamp(NAN, 0, 1), 0);
    EXPECT_EQ(JEUClamp(-1, 0, 1), 0);
    // Crossed limits: 0 is raised to 3 and then cut down to 2.
    EXPECT_EQ(JEUClamp(0, 3, 2), 2);
}

TEST(Colors, BecomeBytesByCuttingOff) {
    EXPECT_EQ(jeu_argbColor(jeu_standardBlue()), 0xff4285f4);
    // 0.5 * 255 = 127.5, cut to 127, which is 0x7f; rounding would give 0x80.
    EXPECT_EQ(jeu_argbColor(jeu_blackColorWithAlpha(0.5)), 0x7f000000u);
    EXPECT_EQ(jeu_argbColor(UIColor::colorWithWhite(0.5)), 0xff7f7f7f);
    EXPECT_EQ(jeu_argbColor(jeu_tessalineDefaultColor()), 0u);
    EXPECT_EQ(jeu_argbColor(UIColor::colorWithPatternImage(make<UIImage>(std::make_shared<Bitmap>(1, 1)))), 0u);
    // The factor repeats the byte in all four channels. A component that came back slightly too
    // small would lose a whole step by the cut, so all 256 values are tried.
    for (uint32_t byte = 0; byte < 256; ++byte) ASSERT_EQ(jeu_argbColor(bxr_colorFromARGB(byte * 0x01010101)), byte * 0x01010101);
}

TEST(ImageReference, EqualOnesShareAPictureUntilMemoryRunsShort) {
    SimulatedWorld world;
    // A new reference on each call, so a shared picture shows that equal content counts and not
    // the same object.
    const auto reference = [](double cap) { return JEUImageReference::referenceWithName("tip-bg.png", UIEdgeInsets{.right = cap}); };
    const auto first = reference(4).image();
    ASSERT_TRUE(first);
    EXPECT_EQ(reference(4).image(), first);
    EXPECT_EQ(reference(5).image()->capInsets().right, 5);
    EXPECT_FALSE(reference(4).referenceWithLoader(tessalineBundleLoader()).image());
    // The entries are those for the caps 4 and 5; the failed load has left none.
    EXPECT_EQ(JEUImageReference::cache().count(), 2u);

    NSNotificationCenter::defaultCenter().post(kJEUApplicationDidReceiveMemoryWarning);
    // The old picture is still held by this test, so the new one can't have the same address by
    // chance.
    EXPECT_NE(reference(4).image(), first);
}

TEST(Pictures, ComeInTheShapeOfTheWatch) {
    SimulatedWorld world;
    bool round = false;
    // The variable is captured by reference: changing it later has to alter the lookup without
    // another setup.
    setupTessalineBundleLoader([&] { return round; });
    const auto picture = searchImage("tip-bg.png");
    tessalineBundleLoader()->put(picture, "face_round.png");
    EXPECT_FALSE(deviceShapedImageNamed("face.png"));
    round = true;
    EXPECT_EQ(deviceShapedImageNamed("face.png"), picture);
}

TEST(BaseController, TurnsUpsideDownOnlyOnATablet) {
    for (const auto idiom : {UIDevice::Phone, UIDevice::Pad}) {
        FrameworkWorld world(idiom);
        world.window->setRootViewController(make<JEUViewController>());
        // The landscape turn must succeed on both devices, which shows that a refusal below is due
        // to the orientation.
        EXPECT_TRUE(world.user.rotate(UIInterfaceOrientationLandscapeLeft));
        EXPECT_EQ(world.user.rotate(UIInterfaceOrientationPortraitUpsideDown), idiom == UIDevice::Pad);
    }
}

TEST(BaseController, TellsTheScreenReaderOnceWhenItIsExposedAgain) {
    SimulatedWorld world;
    const auto controller = make<JEUViewController>();
    controller->setExposedToAccessibility(false);
    // Hiding must not load the view; the wish is kept until view() loads it.
    EXPECT_FALSE(controller->isViewLoaded());
    EXPECT_TRUE(controller->view()->accessibilityElementsHidden);
    controller->setExposedToAccessibility(true);
    controller->setExposedToAccessibility(true);
    EXPECT_FALSE(controller->view()->accessibilityElementsHidden);
    // One event in all: neither the hiding nor the repeated exposure adds another.
    EXPECT_EQ(UIScreenReader::current().events.size(), 1u);
}

}  // namespace
}  // namespace dulm

/*
 * Checks colour groups by value: tones looked up by number, id and name, text colours on a group's
 * own tones, black or white chosen by contrast, groups made from a given colour, and text over a
 * picture. Tones are compared exactly, which works because the literals here and the palette both
 * hold three decimals in single precision. Several computed numbers are compared with a tolerance
 * instead. Each test gets a fresh fixture that registers the kit's classes before its body runs.
 */
#include "ui/kit/core/color_group.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/core/typography.h"

namespace dulm {
namespace {

struct ColorGroup : testing::Test {
    // The member `world` is built before this body runs, so the classes are registered inside a
    // simulated world.
    ColorGroup() { registerKitClasses(); }
    // With double parameters a plain 0.91 would differ from the palette's single-precision 0.91,
    // and exact comparisons would fail.
    static UIColor rgb(float red, float green, float blue) { return UIColor::colorWithRed(red, green, blue); }
    SimulatedWorld world;
};
using Group = BWLColorGroup;

TEST_F(ColorGroup, Tones) {
    const auto blue = Group::quembaBlueColors();
    EXPECT_EQ(blue->colorWithTone(0), rgb(0.91F, 0.941F, 0.996F));
    EXPECT_EQ(Group::greyColors()->colorWithTone(9), rgb(0.129F, 0.129F, 0.129F));
    // Grey's table ends at tone 9, yet 11 and 12 answer black and white. Tone 14 is past the last
    // number, 13, of even the longest table.
    EXPECT_EQ(Group::greyColors()->colorWithTone(11), UIColor::blackColor());
    EXPECT_EQ(Group::greyColors()->colorWithTone(12), UIColor::whiteColor());
    EXPECT_FALSE(Group::greyColors()->colorWithTone(14));
    EXPECT_FALSE(blue->colorWithTone(-1));
    const auto brown = Group::colorGroupWithID(Group::Brown);
    EXPECT_FALSE(brown->hasAccentColors());
    EXPECT_FALSE(brown->accentColor());
    // An id alone can't tell the tones of a custom group, so asking for Custom gives black.
    EXPECT_EQ(Group::colorGroupWithID(Group::Custom)->groupID(), Group::Black);
    EXPECT_FALSE(Group::colorGroupWithID(23));
    EXPECT_FALSE(Group::colorGroupWithID(-1));
    EXPECT_EQ(Group::colorGroupWithName("deepOrange")->groupID(), Group::DeepOrange);
    EXPECT_FALSE(Group::colorGroupWithName("mauve"));
}

TEST_F(ColorGroup, TextsAndButtonsAsDesigned) {
    const auto pink = Group::colorGroupWithID(Group::Pink), white = Group::whiteColors();
    EXPECT_EQ(pink->bodyTextColorOnLightestColor(), UIColor::colorWithWhite(0, 0.73));
    // Pink's row gives a shade only for its text and for the lightest tone, so the darker tone
    // falls back to the 0.97 white.
    EXPECT_EQ(pink->bodyTextColorOnDarkerColor(), UIColor::colorWithWhite(1, 0.97));
    EXPECT_EQ(Group::quembaBlueColors()->bodyTextColor(), UIColor::whiteColor());
    EXPECT_EQ(white->lightBodyTextColor(), UIColor::colorWithWhite(0, 0.54F));
    EXPECT_EQ(Group::clearColors()->bodyTextColor(), UIColor::clearColor());
    EXPECT_EQ(Group::greyColors()->bodyTextColorOnAccentColor(), UIColor::colorWithWhite(1, 0.87F));
    EXPECT_EQ(pink->buttonInkColor(), pink->lighterColor().colorWithAlphaComponent(0.5));
    EXPECT_EQ(white->buttonTextColor(), UIColor::colorWithWhite(0, 0.87F));
}

TEST_F(ColorGroup, TextColorByContrast) {
    const UIColor blue = Group::quembaBlueColors()->regularColor(), white = UIColor::whiteColor(), black = UIColor::blackColor();
    // (1 + 0.05) / (0 + 0.05) = 21, the highest ratio there is.
    EXPECT_NEAR(Group::contrastRatioForColor(black, white), 21, 1e-9);
    // -1 means that no alpha is enough: white on white stays at 1:1.
    EXPECT_EQ(Group::minAlphaOfColor(white, white, 0), -1);
    // Black at 0.54 over white looks like grey 0.46, about 4.6:1 against white and so just above
    // 4.5:1.
    EXPECT_NEAR(Group::minAlphaOfColor(black, white, 0), 0.54, 0.01);

    EXPECT_EQ(Group::textColorOnColor(white, 0.87, 0U), UIColor::colorWithWhite(0, 0.87));
    EXPECT_EQ(Group::textColorOnColor(blue, 0.87, 0U), white);  // though the contrast is too low
    EXPECT_EQ(Group::textColorOnColor(blue, 0.87, 4U), UIColor::colorWithWhite(0, 0.87));
    // Too faint a black is made as strong as it takes, unless its alpha is fixed.
    const auto raised = Group::textColorOnColor(white, 0.2, 0U);
    EXPECT_EQ(raised->alpha(), Group::minAlphaOfColor(black, white, 0));
    EXPECT_FALSE(Group::textColorOnColor(white, 0.2, 2U));
    // Large text needs less, and what is large depends on the font's name.
    const UIColor green = Group::quembaGreenColors()->regularColor();
    // White on this green is about 3.5:1, enough for large text at 3:1 but not for ordinary text
    // at 4.5:1. The same size therefore gives white in one font and black in the other.
    EXPECT_EQ(Group::textColorOnColor(green, 1, FUETypography::fenlixMediumWithSize(14)), white);
    EXPECT_EQ(Group::textColorOnColor(green, 1, UIFont::boldSystemFontOfSize(14)), black);
}

TEST_F(ColorGroup, FromAColor) {
    const UIColor green = rgb(0.059F, 0.616F, 0.345F);
    // The three decimals match the palette's regular green exactly, so the existing group comes
    // back. Passing false below skips that match.
    EXPECT_EQ(Group::colorGroupFromTargetColor(green), Group::colorGroupWithID(Group::QuembaGreen));
    const auto custom = Group::colorGroupFromTargetColor(green, false);
    EXPECT_EQ(custom->groupID(), Group::Custom);
    EXPECT_FALSE(custom->name());
    const auto regular = *custom->regularColor().getRed();
    EXPECT_NEAR(regular.red, 0.059, 1e-6);  // the tone in the middle is the colour itself
    EXPECT_NEAR(regular.green, 0.616, 1e-6);
    EXPECT_NEAR(regular.blue, 0.345, 1e-6);
    // The green's own saturation is (0.616 - 0.059) / 0.616 = 0.90422, which puts the lightest
    // tone at about 0.106.
    EXPECT_NEAR(custom->colorWithTone(0)->getHue()->saturation, 0.06 + 0.06 * (0.90422 - 0.6) / 0.4, 1e-3);
    EXPECT_NEAR(custom->colorWithTone(13)->getHue()->brightness, 0.92, 1e-9);
    // The same green in unrounded bytes: 15 / 255 is 0.0588 and not 0.059, so no palette group
    // matches.
    EXPECT_EQ(Group::colorGroupFromTargetColor(rgb(15 / 255.0F, 157 / 255.0F, 88 / 255.0F))->groupID(), Group::Custom);

    const auto other = Group::colorGroupFromTargetColor(UIColor::colorWithWhite(0.3));
    // Custom groups count as equal even when their colours differ.
    EXPECT_TRUE(equal(custom, other));
    const auto archived = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(Array{custom, Group::quembaRedColors()}));
    ASSERT_TRUE(archived);
    const auto& groups = *archived->getIf<Array>();
    // A custom group loses its own tones in an archive and returns as black, while a palette group
    // returns as itself.
    EXPECT_EQ(groups[0].object<Group>()->groupID(), Group::Black);
    EXPECT_EQ(groups[1].object<Group>()->groupID(), Group::QuembaRed);
}

TEST_F(ColorGroup, TextOnAPicture) {
    // 4 by 2 points at scale 2 make 8 by 4 pixels. The rectangles below count in pixels, so the
    // first covers just the black half.
    CGContext context({4, 2}, 2);
    context.fill(CGRect(0, 0, 2, 2), UIColor::blackColor());
    context.fill(CGRect(2, 0, 2, 2), UIColor::whiteColor());
    const auto image = context.image();
    const UIFont font = UIFont::systemFontOfSize(14);
    EXPECT_EQ(Group::bodyTextColorOnBackgroundImage(*image, CGRect(0, 0, 4, 4), font)->getWhite()->white, 1);
    // Reaches past the picture; only the white part inside it counts.
    EXPECT_EQ(Group::bodyTextColorOnBackgroundImage(*image, CGRect(5, 0, 9, 9), font)->getWhite()->white, 0);
    EXPECT_EQ(Group::bodyTextColorOnBackgroundImage(*image, font)->getWhite()->white, 0);  // all of it, a middle grey
    // Starts at the right edge, so it covers no pixel and there is no colour to give.
    EXPECT_FALSE(Group::bodyTextColorOnBackgroundImage(*image, CGRect(8, 0, 1, 1), font));
}

}  // namespace
}  // namespace dulm

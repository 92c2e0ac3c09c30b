/*
 * Tests the kit's helpers together with its geometry, icons and bundled resources. Each test
 * stands alone and compares results with values worked out by hand; only the picture test draws
 * something first and then reads single pixels. Many cases sit on a border or outside the valid
 * range, to pin down what callers get there.
 */
#include "ui/kit/core/kit_functions.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/geometry.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/resources.h"

namespace dulm {
namespace {

// Every test gets a new world, built before its body runs, so nothing set up in one reaches the
// next.
struct Kit : testing::Test {
    SimulatedWorld world;
};

TEST_F(Kit, Geometry) {
    // Read as a value with a lower and an upper limit, the limits cross here and the lower one
    // wins. In the next line they are in order, and 5 is cut to 2.
    EXPECT_EQ(BWLGeometry::boundf(5, 10, 2), 10);
    EXPECT_EQ(BWLGeometry::boundf(5, 0, 2), 2);
    EXPECT_EQ(BWLGeometry::exponentialValue(30, 0.1, 20), 0.1);
    EXPECT_EQ(BWLGeometry::intersectionOfBounds({0, 0, 100, 50}, {150, 25}, 100, 40), (CGPoint{110, 15}));
    EXPECT_EQ(BWLGeometry::intersectionOfBounds({0, 0, 100, 50}, {10, 25}, 100, 40), (CGPoint{10, 25}));
}

TEST_F(Kit, ResourcesAreThere) {
    auto& resources = FUEResources::sharedInstance();
    // Runs through every type up to the last, so a type without a picture or a label fails with
    // its number.
    for (int32_t type = 0; type <= BWLIconTextSMS; ++type) {
        const auto image = BWLIcon::imageWithType(type, UIColor::colorWithRed(1, 0, 0, 0.5));
        ASSERT_TRUE(image) << type;
        EXPECT_EQ(image->size(), (CGSize{24, 24}));
        const auto label = BWLIcon::accessibilityLabelForType(type);
        // A text that isn't found comes back as its key, as "No such" does below. A label that
        // begins with the bundle's name would be such a key.
        EXPECT_TRUE(label && !label->starts_with("QuembaKitCore")) << type;
    }
    // Types outside the range, on either side, must give nothing or -1 rather than some other
    // icon's data.
    EXPECT_FALSE(BWLIcon::imageWithType(29));
    EXPECT_FALSE(BWLIcon::identifierForType(-1));
    EXPECT_EQ(BWLIcon::localizedStringIDForType(29), -1);
    EXPECT_EQ(BWLIcon::fileNameForType(24), "fue_ic_reply_all");
    EXPECT_FALSE(resources.coreStringForID(30));
    EXPECT_EQ(resources.accessibilityNavigateBackString(), "Back");
    // An unknown key in a bundle that exists returns the key itself, while a bundle that doesn't
    // exist returns nothing.
    EXPECT_EQ(resources.stringForKey("No such", "QuembaKitCore.bundle"), "No such");
    EXPECT_FALSE(resources.stringForKey("No such", "Nowhere.bundle"));

    for (const auto& image :
         {resources.cellDividerImage(), resources.cellDisclosureAccessoryImage(), resources.checkmarkImage(),
          resources.cellBackgroundSelectedDarkImage(), resources.fadedVerticalDividerImage(), resources.checkboxImageForState(0),
          resources.checkboxImageForState(5), resources.blueButtonBackgroundImageForState(0), resources.redButtonBackgroundImageForState(5),
          resources.lightButtonBackgroundImageForState(1), resources.darkButtonBackgroundImageForState(0)})
        EXPECT_TRUE(image);
    // Not every state has a picture of its own. For the others the answer is null, and callers
    // have to expect that.
    EXPECT_FALSE(resources.checkboxImageForState(1));
    EXPECT_FALSE(resources.blueButtonBackgroundImageForState(2));
    EXPECT_FALSE(resources.imageWithResourceName("nothing", "QuembaKitCore.bundle"));
    // Heights that differ by a fraction of a point share one picture.
    EXPECT_EQ(resources.highlightedBackgroundForHeight(44.2), resources.highlightedBackgroundForHeight(44.9));
}

TEST_F(Kit, PicturesTakeColors) {
    // Two points at scale 2 make four pixels across. Only the left point is filled, so pixel 0 has
    // colour and pixel 3 is empty.
    CGContext context({2, 1}, 2);
    context.fill(CGRect(0, 0, 1, 1), UIColor::colorWithRed(0.5, 1, 1));
    const auto image = context.image()->resizableImageWithCapInsets({0, 0, 0, 1});
    const auto blended = fue_imageWithBlendMode(*image, kCGBlendModeMultiply, UIColor::colorWithRed(1, 0, 0, 0.5));
    EXPECT_EQ(blended->capInsets(), image->capInsets());
    EXPECT_EQ(blended->bitmap()->at(0, 0) >> 24, 0x80U);            // half of its own alpha
    // Pixels are alpha, red, green, blue, with the colours multiplied by alpha. Red 0.5 times 1 at
    // alpha 0.5 is 0.25, or 0x40; green and blue are multiplied by 0.
    EXPECT_NEAR(blended->bitmap()->at(0, 0) >> 16 & 255, 0x40, 1);  // half red, at that alpha
    EXPECT_EQ(blended->bitmap()->at(0, 0) & 0xffff, 0U);
    // The empty pixel stays empty, so the fill kept to the picture's shape.
    EXPECT_EQ(blended->bitmap()->at(3, 0), 0U);
    // Alpha 0.5 halves every stored part: red goes from 0.5 to 0x40, green and blue from 1 to
    // 0x80.
    EXPECT_EQ(imageByApplyingAlpha(0.5, *image)->bitmap()->at(0, 0), 0x80408080U);
}

TEST_F(Kit, Colors) {
    EXPECT_TRUE(fue_requiresLightContent(BWLColorGroup::quembaBlueColors()->regularColor()));
    EXPECT_FALSE(fue_requiresLightContent(UIColor::whiteColor()));
    // From opaque black a quarter of the way to clear white: the greys rise to 0.25 while alpha
    // falls from 1 to 0.75.
    EXPECT_EQ(fue_interpolateFromColor(UIColor::blackColor(), UIColor::colorWithWhite(1, 0), 0.25),
              UIColor::colorWithRed(0.25, 0.25, 0.25, 0.75));
}

TEST_F(Kit, DescribesInSeveralLines) {
    // The closing bracket of the inner list is indented too, and even the last element has its
    // comma.
    EXPECT_EQ(FUEMultilineDescription(Array{"a", Array{"b"}}), "[\n  a,\n  [\n    b,\n  ],\n]");
    EXPECT_EQ(FUEMultilineDescription(Array()), "[\n]");
    EXPECT_EQ(FUEMultilineDescription("a"), "a");
}

TEST_F(Kit, AddressesForTheYoung) {
    struct Case {
        const char* url;
        int64_t age;
        bool allowed;
    };
    // The first two rows differ only in age. The next ones cover the home page, then single pages
    // with and without a query or parameters, then a deeper path. The last four aren't web pages
    // of the search site, so the rule leaves them alone; the empty text counts among them because
    // it has no web scheme.
    const Case cases[] = {{"https://www.quemba.com/", 17, true},
                          {"https://www.quemba.com/", 13, false},
                          {"HTTP://Quemba.co.uk", 13, false},
                          {"http://quemb.com/?q=x", 13, false},
                          {"https://quemba.com/search?q=x", 13, false},
                          {"https://quemba.com/search;x", 13, false},
                          {"https://quemba.com/search", 13, true},
                          {"https://quemba.com/url?q=x", 13, true},
                          {"https://quemba.com/a/b?q=x", 13, true},
                          {"ftp://quemba.com/", 13, true},
                          {"https://maps.quemba.com/", 13, true},
                          {"https://quembas.com/", 13, true},
                          {"", 13, true}};
    // The address is printed on failure, since all rows share this line.
    for (auto& one : cases) EXPECT_EQ(FUEURLAllowedForMinimumAge(one.url, one.age), one.allowed) << one.url;
}

TEST_F(Kit, SortsOneListByAnother) {
    // Sorting the keys 3, 1, 2 gives the index order 1, 2, 0, which picks "a", "b" and "c" from
    // the other list.
    EXPECT_EQ(fue_sortArray(std::vector{3, 1, 2}, std::vector<std::string>{"c", "a", "b"}, std::less<>()),
              (std::vector<std::string>{"a", "b", "c"}));
}

TEST_F(Kit, MirrorsWithinBoundsThatBeginAnywhere) {
    // The bounds end at 250, and 250 - 10 - 30 = 210. The gap of 10 is now on the right; y and
    // size don't change.
    EXPECT_EQ(FUERectFlippedForRTL({50, 0, 200, 9}, {10, 1, 30, 2}), CGRect(210, 1, 30, 2));
}

}  // namespace
}  // namespace dulm

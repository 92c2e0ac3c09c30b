/*
 * Checks the content area, the drawn pixels and the cases without enough room. The sources are
 * bitmaps of ten by ten, made from four strings that stand for the borders, with coloured corners
 * that show whether fixed parts kept their place and size. Expected values follow from sharing out
 * the points that the fixed parts leave.
 */
#include "platform_utils/images/nine_patch_image.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/device.h"

namespace dulm {
namespace {

constexpr uint32_t red = 0xffff0000, green = 0xff00ff00, blue = 0xff0000ff;

/// Four sides of eight: "#" is a marker, "g" grey, "h" half-transparent black. Green inside, with a red and a blue corner.
struct Border {
    std::string top, left, bottom, right;
};
std::shared_ptr<Bitmap> sourceWith(const Border& border) {
    // Grey and half-transparent are near misses: close to a marker, but not to be taken for one.
    const std::map<char, uint32_t> colors{{'#', 0xff000000}, {'g', 0xff010101}, {'h', 0x80000000}, {'.', 0}};
    auto source = std::make_shared<Bitmap>(10, 10);
    for (int i = 0; i < 8; ++i) {
        source->at(i + 1, 0) = colors.at(border.top[i]);
        source->at(0, i + 1) = colors.at(border.left[i]);
        source->at(i + 1, 9) = colors.at(border.bottom[i]);
        source->at(9, i + 1) = colors.at(border.right[i]);
        // The corners are two pixels square, just the parts that most borders here leave fixed.
        for (int j = 0; j < 8; ++j) source->at(i + 1, j + 1) = i < 2 && j < 2 ? red : i > 5 && j > 5 ? blue : green;
    }
    return source;
}

TEST(NinePatchImage, FindsTheContentArea) {
    const SimulatedWorld world;
    // In the third case the columns have 6 fixed points and 34 for two markers, 17 each. Content
    // from 1 to 7 thus begins at 17 and is 6 wide. In the second, rows 3 to 5 lie in a run
    // stretched from 4 to 36: 2 + 36 * 1 / 4 = 11 and 2 + 36 * 3 / 4 = 29.
    const std::pair<Border, CGRect> cases[] = {
        {{"..####..", "..####..", ".######.", ".######."}, {1, 1, 38, 38}},
        {{"..####..", "..####..", "########", "...##..#"}, {0, 11, 40, 18}},  // to the very end; only the first run
        {{"#......#", "......##", ".######.", "......#."}, {17, 6, 6, 17}},   // runs at the ends
        {{"gg####hh", "........", ".######.", ".######."}, {1, 1, 38, 6}},    // what is no marker; nothing to stretch
        {{"..####..", "..####..", "........", ".######."}, {}},
    };
    for (const auto& [border, area] : cases)
        EXPECT_EQ(BXRNinePatchImage::ninePatchWithImage(UIImage(sourceWith(border)), {40, 40})->contentArea(), area) << border.top;
}

TEST(NinePatchImage, KeepsTheCornersAndLeavesNoSeams) {
    const SimulatedWorld world;
    UIDevice::current().screenScale = 2;
    // Three markers share 76 points across, so edges fall inside pixels. The orientation must
    // change nothing.
    const UIImage source(sourceWith({"..#.##..", "..##.#..", ".######.", ".######."}), 1, UIImageOrientationRight);
    const auto image = BXRNinePatchImage::ninePatchWithImage(source, {81, 120})->image();
    EXPECT_EQ(image->size(), (CGSize{162, 240}));
    // A corner of 2 points is 4 pixels at scale 2. A seam would show as a pixel of another colour.
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 162; ++x)
            ASSERT_EQ(image->bitmap()->at(x, y), x < 4 && y < 4 ? red : x >= 158 && y >= 236 ? blue : green) << x << ", " << y;
}

TEST(NinePatchImage, CopesWithTooLittleRoom) {
    const SimulatedWorld world;
    const UIImage source(sourceWith({"..####..", "........", ".######.", ".######."}));
    // No row stretches, so the picture ends after 8 points and row 30 stays transparent.
    EXPECT_EQ(BXRNinePatchImage::ninePatchWithImage(source, {40, 40})->image()->bitmap()->at(20, 30), 0u);
    // The fixed columns need 4 points. The middle shrinks to 0, and the content runs from 1 to 3.
    EXPECT_EQ(BXRNinePatchImage::ninePatchWithImage(source, {3, 40})->contentArea(), CGRect(1, 1, 2, 6));
    EXPECT_FALSE(BXRNinePatchImage::ninePatchWithImage(source, {0, 40}));
    EXPECT_FALSE(BXRNinePatchImage::ninePatchWithImage(UIImage(std::make_shared<Bitmap>(2, 9)), {40, 40}));
}

}  // namespace
}  // namespace dulm

/*
 * Feeds CSS strings, hexadecimal strings and packed integers to the color parsers and checks the
 * components that come out, or that malformed text gives no color. The CSS cases form a table and
 * are compared component by component within 1e-9; the other forms are held against one
 * half-transparent red.
 */
#include "foundation/drawing/web_colors.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

constexpr double half = 128 / 255.0;

TEST(WebColors, CSSStrings) {
    struct Case {
        const char* text;
        std::optional<UIColor::RGB> color;
    };
    // Numbers beyond the range are clamped, so 300 gives 1 and -5 gives 0, while hues wrap: -90
    // counts as 270 and 480 as 120. A blank in front is accepted before a function but not before
    // a hash sign.
    const Case cases[] = {
        {"#0a0", {{0, 170 / 255.0, 0, 1}}},
        {"#ff8000", {{1, half, 0, 1}}},
        {" #fff", {}},
        {"#ffff", {}},
        {"#gg0000", {}},
        {"red", {}},
        {"rgb(255, 128, 0)", {{1, half, 0, 1}}},
        {" RGB(300,-5 , 0 ) ", {{1, 0, 0, 1}}},
        {"rgb(100%, 0%, 50%)", {{1, 0, 0.5, 1}}},
        {"rgb(100%, 0, 0)", {}},
        {"rgb(12.5, 0, 0)", {}},
        {"rgb(0, 0, 0) x", {}},
        {"rgb(0, 0)", {}},
        {"rgba(0, 0, 255, 0.5)", {{0, 0, 1, 0.5}}},
        {"rgba(0, 0, 0, 50%)", {}},
        {"hsl(-90, 100%, 50%)", {{0.5, 0, 1, 1}}},
        {"hsl(480, 100%, 25%)", {{0, 0.5, 0, 1}}},
        {"hsl(0, 0%, 0%)", {{0, 0, 0, 1}}},
        {"hsl(120, 100, 50)", {}},
        {"hsla(0, 100%, 75%, 2)", {{1, 0.5, 0.5, 1}}},
    };
    for (auto& one : cases) {
        const auto color = bxr_colorFromCSSString(one.text);
        // Stops the test on a mismatch, since the lines below dereference both colors.
        ASSERT_EQ(color.has_value(), one.color.has_value()) << one.text;
        if (!color) continue;
        const auto [red, green, blue, alpha] = *color->getRed();
        EXPECT_NEAR(red, one.color->red, 1e-9) << one.text;
        EXPECT_NEAR(green, one.color->green, 1e-9) << one.text;
        EXPECT_NEAR(blue, one.color->blue, 1e-9) << one.text;
        EXPECT_NEAR(alpha, one.color->alpha, 1e-9) << one.text;
    }
}

TEST(WebColors, HexadecimalForms) {
    const UIColor red = UIColor::colorWithRed(1, 0, 0, half);
    EXPECT_EQ(bxr_briskenColorFromHexString("#80ff0000"), red);
    // Five digits are two of alpha and one per color, so f00 counts as ff0000.
    EXPECT_EQ(bxr_briskenColorFromHexString("#80f00"), red);
    for (const char* wrong : {"", "#", "#8", "#80", "#x0ff0000", "80ff0000"}) EXPECT_FALSE(bxr_briskenColorFromHexString(wrong)) << wrong;
    EXPECT_EQ(bxr_colorFromARGB(0x80ff0000), red);
    // The top byte, 0x12, is ignored in favor of the alpha argument.
    EXPECT_EQ(bxr_colorFromRGB(0x12ff0000, 0.5), red);
    EXPECT_EQ(bxr_colorFromRGB(0, 1.5).alpha(), 1);
    EXPECT_EQ(bxr_colorFromRGB(0, NAN).alpha(), 0);
}

}  // namespace
}  // namespace dulm

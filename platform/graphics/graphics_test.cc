/*
 * Checks colours, attributed strings, text layout, fonts, drawing and image files by exact numbers
 * wherever these can be worked out by hand. The `Text` tests install a `FixedTypesetter`, while
 * the `Font` tests measure with real fonts. Drawing is checked by reading single pixels back
 * through `at`, and image tests compare whole bitmaps or write a file and read it again. Pixels
 * are written as 0xAARRGGBB with the colours already multiplied by alpha, so half-transparent red
 * is 0x80800000.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/graphics/text_layout.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {
namespace {

const UIColor red = UIColor::colorWithRed(1, 0, 0), green = UIColor::colorWithRed(0, 1, 0), blue = UIColor::colorWithRed(0, 0, 1);

TEST(Color, KeepsItsSpace) {
    // A grey colour and an RGB colour differ even when they look the same, and `getWhite` gives
    // nothing for an RGB one. The other way works: a grey gives its white value for red, green and
    // blue alike.
    EXPECT_NE(UIColor::whiteColor(), UIColor::colorWithRed(1, 1, 1));
    EXPECT_EQ(UIColor::clearColor(), UIColor::colorWithWhite(0, 0));
    EXPECT_FALSE(red.getWhite());
    EXPECT_EQ(UIColor::colorWithWhite(0.5, 0.25).getRed()->blue, 0.5);
    // Values are brought into 0 to 1: the 2 becomes 1, and NAN becomes 0.
    EXPECT_EQ(UIColor::colorWithWhite(2, NAN), UIColor::colorWithWhite(1, 0));
    EXPECT_EQ(UIColor::blackColor().colorWithAlphaComponent(0), UIColor::clearColor());
}

TEST(Color, HueSaturationAndBrightnessBothWays) {
    struct Case {
        UIColor color;
        double hue, saturation, brightness;
    };
    // For the fourth colour the largest part is 0.5 and the smallest 0.25, so brightness is 0.5
    // and saturation 0.25 / 0.5 = 0.5; equal red and blue put the hue midway between 2/3 and 1. A
    // grey has no hue of its own and reports 0.
    const Case cases[] = {{red, 0, 1, 1},
                          {green, 1.0 / 3, 1, 1},
                          {blue, 2.0 / 3, 1, 1},
                          {UIColor::colorWithRed(0.5, 0.25, 0.5), 5.0 / 6, 0.5, 0.5},
                          {UIColor::colorWithRed(0.2, 0.2, 0.2), 0, 0, 0.2}};
    for (auto& one : cases) {
        const auto hsb = *one.color.getHue();
        EXPECT_NEAR(hsb.hue, one.hue, 1e-9) << one.color.description();
        EXPECT_NEAR(hsb.saturation, one.saturation, 1e-9);
        EXPECT_NEAR(hsb.brightness, one.brightness, 1e-9);
        const auto back = *UIColor::colorWithHue(hsb.hue, hsb.saturation, hsb.brightness).getRed(), rgb = *one.color.getRed();
        EXPECT_NEAR(back.red, rgb.red, 1e-9);
        EXPECT_NEAR(back.green, rgb.green, 1e-9);
        EXPECT_NEAR(back.blue, rgb.blue, 1e-9);
    }
}

TEST(AttributedString, RunsFollowEveryChange) {
    const TextAttributes plain, marked{.foregroundColor = red};
    NSAttributedString text("one two three");
    text.setAttributes(marked, {4, 3});
    EXPECT_EQ(text.runs(), (std::vector<NSAttributedString::Run>{{{0, 4}, plain}, {{4, 3}, marked}, {{7, 6}, plain}}));
    // Replaced characters take the look of those they replace, so "EN" stays marked like the "wo"
    // before it.
    text.replaceCharacters({5, 2}, "EN");
    EXPECT_EQ(text.attributedSubstring({4, 3}), NSAttributedString("tEN", marked));
    text.replaceCharacters({7, 0}, "!");  // looks like what stands before it
    EXPECT_EQ(text.runs()[1].range, (NSRange{4, 4}));
    // A range that reaches past the end is cut to the text. With the marks gone the runs must join
    // up again, or the text would not equal a plain one.
    text.changeAttributes({0, 100}, [](auto& look) { look = {}; });
    EXPECT_EQ(text, NSAttributedString("one tEN! three"));
    text.replaceCharacters({3, 100}, "");
    EXPECT_EQ(text, NSAttributedString("one"));
    // The text is 3 long now, so index 3 is just past the last character.
    EXPECT_THROW(text.attributesAtIndex(3), NSException);
}

struct Text : testing::Test {
    // The body runs after `font` was made. That order does not matter, because a system font is
    // put together without asking a typesetter.
    Text() { Typesetter::use(make<FixedTypesetter>()); }
    SimulatedWorld world;
    const UIFont font = UIFont::systemFontOfSize(10);

    // Lays the text out and returns the text of its lines; a `most` of 0 sets no limit. It also
    // checks that no line is wider than allowed, with a little room for rounding.
    std::vector<std::string> lines(std::string text, double width, size_t most = 0, NSLineBreakMode mode = NSLineBreakByWordWrapping) {
        std::vector<std::string> result;
        const TextAttributes look{.font = font, .paragraphStyle = NSParagraphStyle{.lineBreakMode = mode}};
        const TextLayout layout(NSAttributedString(std::move(text), look), width, most);
        for (auto& line : layout.lines()) {
            result.push_back(line.text.string());
            EXPECT_LE(line.width, width + 1e-6) << line.text.string();
        }
        return result;
    }
};

TEST_F(Text, BreaksIntoLines) {
    using Lines = std::vector<std::string>;
    // At size 10 a letter is 6 wide and a space 3. "aaa bbb" takes 39, which fits into 45 but not
    // into 38, and the space at a break belongs to neither line.
    EXPECT_EQ(lines("aaa bbb ccc", 45), (Lines{"aaa bbb", "ccc"}));
    EXPECT_EQ(lines("aaa bbb ccc", 38), (Lines{"aaa", "bbb", "ccc"}));
    // A word too long for a line is broken between letters: three take 18 and a fourth would make
    // 24. Its last letter shares a line with the next word, 6 + 3 + 6 = 15.
    EXPECT_EQ(lines("aaaaaaa b", 20), (Lines{"aaa", "aaa", "a b"}));
    // A line break at the very end opens one more, empty line.
    EXPECT_EQ(lines("a\n\nb\n", 20), (Lines{"a", "", "b", ""}));
    // No spaces are needed to break here; two characters take 12 of the 13.
    EXPECT_EQ(lines("日本語文", 13), (Lines{"日本", "語文"}));
    // "aa b" takes exactly 21. Breaking by words would have moved both b's down.
    EXPECT_EQ(lines("aa bb", 21, 0, NSLineBreakByCharWrapping), (Lines{"aa b", "b"}));
    EXPECT_EQ(lines("", 20), Lines{});
    EXPECT_EQ(sizeOfText("ab", font, 0), (CGSize{6, 24})) << "a line takes one character at least";
}

// Each line that it takes must not measure all the rest.
TEST_F(Text, AWordMayBeLongerThanABook) {
    const std::string word(300000, 'a');
    // Ten letters of 6 fill a width of 60, hence 30000 lines. Measuring the whole rest for each
    // line would come to some 4.5 billion letters.
    EXPECT_EQ(TextLayout(NSAttributedString(word, {.font = font}), 60).lines().size(), 30000u);
}

TEST_F(Text, ShowsThatSomethingIsLeftOut) {
    using Lines = std::vector<std::string>;
    // The sign takes 6 like a letter, so "ccc ddd…" is 18 + 3 + 18 + 6 = 45 and just fits.
    EXPECT_EQ(lines("aaa bbb ccc dddd e", 45, 2, NSLineBreakByTruncatingTail), (Lines{"aaa bbb", "ccc ddd…"}));
    EXPECT_EQ(lines("abcdefgh", 30, 1, NSLineBreakByTruncatingHead), (Lines{"…efgh"}));
    EXPECT_EQ(lines("abcdefgh", 30, 1, NSLineBreakByTruncatingMiddle), (Lines{"ab…gh"}));
    // Without a truncating mode the rest is dropped with no sign of it.
    EXPECT_EQ(lines("aaa bbb ccc", 20, 2), (Lines{"aaa", "bbb"}));
    // Also where what is left out begins on a line of its own.
    EXPECT_EQ(lines("abc\ndef", 30, 1, NSLineBreakByTruncatingTail), (Lines{"abc…"}));
    // "abcde" fills the 30 by itself, so a letter has to make way for the sign.
    EXPECT_EQ(lines("abcde\nf", 30, 1, NSLineBreakByTruncatingTail), (Lines{"abcd…"}));
    EXPECT_EQ(lines("abc\ndef", 30, 1), (Lines{"abc"}));
    // Only an empty line is left out here, and that needs no sign.
    EXPECT_EQ(lines("abc\n", 30, 1, NSLineBreakByTruncatingTail), (Lines{"abc"}));
}

TEST_F(Text, Measures) {
    EXPECT_EQ(sizeOfText("aaa bbb", font), (CGSize{39, 12}));
    // An empty text has no lines, yet it measures one line high.
    EXPECT_EQ(sizeOfText("", font), (CGSize{0, 12}));
    EXPECT_EQ(sizeOfText("aaa bbb", font, 20), (CGSize{18, 24}));
    // The width is that of the lines that are kept, 18, and not the 20 on offer.
    EXPECT_EQ(sizeOfText("aaa bbb", font, 20, 1), (CGSize{18, 12}));
    // The text is 24 wide at size 10, so a width of 18 asks for 10 × 18 / 24 = 7.5. The third
    // argument is the smallest size allowed: 9 stops the shrinking early, and a minimum of 12 does
    // not enlarge a font that fits already.
    EXPECT_DOUBLE_EQ(fontShrunkToFit("aaaa", font, 5, 18).pointSize(), 7.5);
    EXPECT_EQ(fontShrunkToFit("aaaa", font, 9, 18).pointSize(), 9);
    EXPECT_EQ(fontShrunkToFit("aaaa", font, 12, 24), font);

    const NSParagraphStyle spaced{.lineSpacing = 3, .minimumLineHeight = 20, .maximumLineHeight = 20};
    const TextLayout layout(NSAttributedString("a\na", {.font = font, .paragraphStyle = spaced}), 100);
    // Two lines of 20 with 3 between them make 43. The second starts at 23, and its baseline lies
    // 18 below that, at 41.
    EXPECT_EQ(layout.size(), (CGSize{6, 43}));
    EXPECT_EQ(layout.lines()[1].baseline, 41);
}

TEST(Font, ATextFitsTheWidthThatWasMeasuredForIt) {
    SimulatedWorld world;  // with real fonts, whose letters move closer together
    for (const char* text : {"Display 2", "To AVAT, To Yo.", "A 1 V T"}) {
        const NSAttributedString styled(text, {.font = UIFont::systemFontOfSize(45)});
        // The inner layout gives the natural width, and the outer one gets exactly that. If
        // measuring and breaking treated the spacing between letters differently, the last word
        // would drop to a second line.
        EXPECT_EQ(TextLayout(styled, TextLayout(styled).size().width).lines().size(), 1U) << text;
    }
}

TEST(Font, FilesGiveFontsUnderTheirOwnName) {
    SimulatedWorld world;
    EXPECT_FALSE(UIFont::fontWithName("Fenlix-Medium", 10));
    const auto file = NSBundle::mainBundle().pathForResource("Fenlix-Medium", "ttf", "BosquoneFenlixFontLoader.bundle");
    ASSERT_TRUE(file);
    ASSERT_TRUE(registerFontFile(*file));
    EXPECT_EQ(registerFontFile(*file).error().code(), CTFontManagerAlreadyRegistered);
    EXPECT_EQ(registerFontFile(*file + "x").error().code(), CTFontManagerFileNotFound);
    // A file that exists and can be read but holds no font, unlike the missing one above.
    EXPECT_EQ(registerFontFile("/proc/self/exe").error().code(), CTFontManagerUnrecognizedFormat);
    const auto font = UIFont::fontWithName("Fenlix-Medium", 10);
    ASSERT_TRUE(font);
    EXPECT_EQ(font->fontName(), "Fenlix-Medium");
    EXPECT_TRUE(font->hasGlyphsForText("Zoë"));
    // One character that the font lacks is enough to make the answer false.
    EXPECT_FALSE(font->hasGlyphsForText("Zoë 漢"));
    EXPECT_GT(font->ascender(), font->capHeight());
    EXPECT_LT(font->descender(), 0);
    // A different width shows that the text is really measured in this font and not in the
    // system's.
    EXPECT_NE(sizeOfText("wide", *font).width, sizeOfText("wide", UIFont::systemFontOfSize(10)).width);
}

/// The colour of the pixel in which the point lies.
uint32_t at(const CGContext& context, double x, double y) {
    // Copies the whole sheet for each call, and needs a context that makes an image. At scale 2
    // the point 5.4 falls into pixel 10.
    const auto image = context.image();
    return image->bitmap()->at(int(x * image->scale()), int(y * image->scale()));
}

TEST(Context, BlendModes) {
    struct Case {
        CGBlendMode mode;
        uint32_t over, beside;  // where the half-transparent red meets opaque blue, and where it meets nothing
    };
    // The red has alpha 128. Normally 127/255 of the blue stays under it, which gives 0x80 red and
    // 0x7f blue. Multiplying red by blue gives black, so just that rest of blue is left. Source-in
    // keeps the red where blue was, destination-in keeps the blue at the red's alpha, and both
    // leave nothing where the sheet was empty.
    const Case cases[] = {{kCGBlendModeNormal, 0xff80007f, 0x80800000},
                          {kCGBlendModeMultiply, 0xff00007f, 0x80800000},
                          {kCGBlendModeCopy, 0x80800000, 0x80800000},
                          {kCGBlendModeSourceIn, 0x80800000, 0},
                          {kCGBlendModeDestinationIn, 0x80000080, 0}};
    for (auto& one : cases) {
        CGContext context({4, 2});
        context.fill(CGRect(0, 0, 2, 2), blue);
        context.setBlendMode(one.mode);
        context.fill(CGRect(1, 0, 2, 2), red.colorWithAlphaComponent(128 / 255.0));
        // Copy and the two "in" modes must not clear the sheet beyond the shape; column 0 is blue
        // that the red does not touch.
        EXPECT_EQ(at(context, 0, 0), 0xff0000ff) << one.mode << ": what lies outside the shape stays";
        EXPECT_EQ(at(context, 1, 0), one.over) << one.mode;
        EXPECT_EQ(at(context, 2, 0), one.beside) << one.mode;
    }
}

TEST(Context, MasksGradientsAndShadows) {
    CGContext grey({11, 1}, 1, CGContext::Grey);
    grey.drawLinearGradient({{{0, UIColor::whiteColor()}, {1, UIColor::blackColor()}}}, {0, 0}, {11, 0});
    CGContext context({11, 1}, 2);
    context.fill(CGRect(0, 0, 11, 1), blue);
    context.drawThroughMask(*grey.image(), {0, 0, 11, 1}, [&] { context.fill(CGRect(0, 0, 11, 1), red); });
    EXPECT_GT(at(context, 0, 0), 0xfff00000);
    // Point 5.4 lies in the pixel from 5 to 5.5. The mask has fallen to 1 - 5.25 / 11 = 0.523
    // there, which gives 133 of red and leaves 122 of blue.
    EXPECT_NEAR(int(at(context, 5.4, 0) >> 16 & 255), 133, 2);  // the pixel's middle lies at 5.25 of 11
    EXPECT_NEAR(int(at(context, 5.4, 0) & 255), 122, 2);

    CGContext shadowed({20, 20}, 2);
    shadowed.setShadow({5, 0}, 0, UIColor::blackColor());
    shadowed.scale(2, 2);  // doesn't move the shadow
    shadowed.fill(CGRect(2, 2, 4, 4), red);
    // The square covers 4 to 12 in points, and its shadow 9 to 17 behind it. Had the offset been
    // scaled to 10, the shadow would reach point 18, which must stay empty.
    EXPECT_EQ(at(shadowed, 5, 5), 0xffff0000);
    EXPECT_EQ(at(shadowed, 14, 5), 0xff000000);
    EXPECT_EQ(at(shadowed, 18, 5), 0u);
}

TEST(Context, AlphaHoldsForEverythingThatIsDrawn) {
    SimulatedWorld world;
    CGContext context({40, 10});
    context.setAlpha(0.5);
    context.stroke(UIBezierPath::bezierPathWithRect({2, 2, 6, 6}), red, 4);
    context.drawText(NSAttributedString("HH", {.font = UIFont::systemFontOfSize(20), .backgroundColor = UIColor::blackColor()}),
                     {15, -5, 30, 20});
    CGContext mask({40, 10}, 1, CGContext::Grey);
    mask.fill(CGRect(30, 0, 10, 10), UIColor::whiteColor());
    context.drawThroughMask(*mask.image(), {0, 0, 40, 10}, [&] { context.fill(CGRect(0, 0, 40, 10), blue); });
    EXPECT_EQ(at(context, 2, 2), 0x80800000);
    // The letters lie on their black background. Faded one by one, the two would add up to an
    // alpha of 0.75 where they overlap; 0x80 shows that they fade as one. Just the alpha is
    // compared, as the point may hit a letter or the background.
    EXPECT_EQ(at(context, 20, 5) >> 24, 0x80u);
    // The alpha counts once, not for the fill and again for the mask, which would give a quarter.
    EXPECT_EQ(at(context, 35, 5), 0x80000080);
}

TEST(Context, HolesInPaths) {
    CGContext context({12, 4});
    // Both rectangles run the same way round, so the inner one is wound twice: filled by the usual
    // rule, a hole by the even-odd one. The second path is moved by 6, which puts its hole at 7 to
    // 9.
    for (const bool evenOdd : {false, true}) {
        UIBezierPath path = UIBezierPath::bezierPathWithRect({0, 0, 4, 4});
        path.append(UIBezierPath::bezierPathWithRect({1, 1, 2, 2}));
        path.setUsesEvenOddFillRule(evenOdd);
        if (evenOdd) path.applyTransform(CGAffineTransform::translation(6, 0));
        context.fill(path, red);
    }
    EXPECT_EQ(at(context, 1, 1), 0xffff0000);
    EXPECT_EQ(at(context, 7, 1), 0u);
    EXPECT_EQ(at(context, 6, 1), 0xffff0000);
}

TEST(Context, RefusesWhatIsEmptyOrTooLarge) {
    // The last size holds few pixels and is still refused for its length. Drawing on such a sheet
    // has to be harmless, too.
    for (const CGSize size : {CGSize{0, 5}, CGSize{-1, 5}, CGSize{1e6, 1e6}, CGSize{NAN, 1}, CGSize{40000, 1}}) {
        CGContext context(size);
        context.fill(CGRect(0, 0, 1, 1), red);
        EXPECT_FALSE(context.image());
    }
}

/// Three pixels by two: red, green, blue; below them black, white and nothing.
std::shared_ptr<UIImage> sample(UIImageOrientation orientation = UIImageOrientationUp) {
    auto bitmap = std::make_shared<Bitmap>(3, 2);
    bitmap->pixels = {0xffff0000, 0xff00ff00, 0xff0000ff, 0xff000000, 0xffffffff, 0};
    return make<UIImage>(std::move(bitmap), 1, orientation);
}

TEST(Image, StandsUprightInEveryOrientation) {
    struct Case {
        UIImageOrientation orientation;
        std::vector<uint32_t> pixels;
    };
    constexpr uint32_t r = 0xffff0000, g = 0xff00ff00, b = 0xff0000ff, k = 0xff000000, w = 0xffffffff, o = 0;
    // Each list reads row by row. Left and Right turn the three by two pixels into two by three:
    // for Left the right-hand column, blue over nothing, becomes the top row.
    const Case cases[] = {{UIImageOrientationUp, {r, g, b, k, w, o}},           {UIImageOrientationDown, {o, w, k, b, g, r}},
                          {UIImageOrientationLeft, {b, o, g, w, r, k}},         {UIImageOrientationRight, {k, r, w, g, o, b}},
                          {UIImageOrientationUpMirrored, {b, g, r, o, w, k}},   {UIImageOrientationDownMirrored, {k, w, o, r, g, b}},
                          {UIImageOrientationLeftMirrored, {r, k, g, w, b, o}}, {UIImageOrientationRightMirrored, {o, b, w, g, k, r}}};
    for (auto& one : cases) {
        const auto image = sample(one.orientation);
        // `size` already counts the turn, so drawing at that size and scale 1 gives the upright
        // pixels one to one.
        EXPECT_EQ(image->imageScaledToSize(image->size(), 1)->bitmap()->pixels, one.pixels) << one.orientation;
    }
}

TEST(Image, CapsKeepTheirWidth) {
    CGContext context({9, 4});
    // One pixel on either side is a cap. Stretched from 3 to 9, the caps stay in columns 0 and 8,
    // and green fills the seven between.
    context.drawImage(*sample()->resizableImageWithCapInsets({0, 1, 0, 1}), CGRect(0, 0, 9, 4));
    EXPECT_EQ(at(context, 0, 0), 0xffff0000);
    EXPECT_EQ(at(context, 1, 0), 0xff00ff00);
    EXPECT_EQ(at(context, 7, 0), 0xff00ff00);
    EXPECT_EQ(at(context, 8, 0), 0xff0000ff);
    const auto tinted = sample()->resizableImageWithCapInsets({0, 1, 0, 1})->imageWithTintColor(red);
    // The tint replaces the colours but keeps the alpha, so the clear pixel stays clear.
    EXPECT_EQ(tinted->bitmap()->pixels, (std::vector<uint32_t>{0xffff0000, 0xffff0000, 0xffff0000, 0xffff0000, 0xffff0000, 0}));
    EXPECT_EQ(tinted->capInsets().left, 1);
}

TEST(Image, PngKeepsEveryPixel) {
    auto bitmap = std::make_shared<Bitmap>(2, 1);
    // PNG stores colours not multiplied by alpha, so they are divided on the way out and
    // multiplied on the way in. Red 0x40 at alpha 0x80 is stored as about 128 and must return as
    // 0x40; at alpha 1 the rounding is coarsest.
    bitmap->pixels = {0x80402000, 0x01010100};
    const auto file = make<UIImage>(bitmap)->pngRepresentation();
    const auto image = UIImage::imageWithData(*file, 2);
    ASSERT_TRUE(image);
    EXPECT_EQ((*image)->bitmap()->pixels, bitmap->pixels);
    EXPECT_EQ((*image)->size(), (CGSize{1, 0.5}));
}

TEST(Image, JpegIsTurnedAsTheCameraSays) {
    CGContext context({16, 8});
    context.fill(CGRect(0, 0, 8, 8), red);  // the right half stays clear, and becomes white
    std::string file = context.image()->jpegRepresentation(0.9)->string();
    const char notes[] =
        "\xff\xe1\0\x22"
        "Exif\0\0"
        "MM\0*\0\0\0\x8"
        "\0\1"
        "\1\x12\0\3\0\0\0\1\0\6\0\0"
        "\0\0\0\0";
    // The notes go right behind the two bytes that open a JPEG file; the 1 taken off is the
    // literal's closing null.
    file.insert(2, notes, sizeof notes - 1);
    const auto image = UIImage::imageWithData(Data(file));
    ASSERT_TRUE(image) << image.error().description();
    EXPECT_EQ((*image)->imageOrientation(), UIImageOrientationRight);
    EXPECT_EQ((*image)->size(), (CGSize{8, 16}));
    // The size is turned but the bitmap keeps the layout of the file: columns 8 to 15 are still
    // the white half. Blue tells white from red, and the 6 allows for lossy compression.
    EXPECT_NEAR(int((*image)->bitmap()->at(12, 4) & 255), 255, 6);
    EXPECT_NEAR(int((*image)->bitmap()->at(3, 4) & 255), 0, 6);
}

TEST(Image, JpegMayLackTheMarkOfItsEnd) {
    CGContext context({40, 40});
    context.drawLinearGradient({{{0, red}, {1, blue}}}, {0, 0}, {40, 40});
    const std::string whole = context.image()->jpegRepresentation(1)->string();
    // The last two bytes are the end marker. All picture data is there without it, so the pixels
    // must match those of the whole file.
    const auto image = UIImage::imageWithData(Data(whole.substr(0, whole.size() - 2)));
    ASSERT_TRUE(image) << image.error().description();
    EXPECT_EQ((*image)->bitmap()->pixels, (*UIImage::imageWithData(Data(whole)))->bitmap()->pixels);
}

TEST(Image, PngWithSixteenBitsIsNoLighter) {
    const char middleGrey[] =
        "\x89PNG\r\n\x1a\n"
        "\0\0\0\15IHDR\0\0\0\1\0\0\0\1\20\0\0\0\0j\356G\26"
        "\0\0\0\13IDATx\234ch`\0\0\1\3\0\201>L\305\223"
        "\0\0\0\0IEND\256B`\202";
    const auto image = UIImage::imageWithData(Data(middleGrey, sizeof middleGrey - 1));
    ASSERT_TRUE(image) << image.error().description();
    // The middle grey has to come back as 0x80; a correction of brightness on the way to eight
    // bits would change it.
    EXPECT_EQ((*image)->bitmap()->pixels, std::vector<uint32_t>{0xff808080});
}

TEST(Image, GifWithTransparencyAndInterlace) {
    // Four rows of one pixel, stored in the order 0, 2, 1, 3: red, blue, nothing, red.
    const char file[] =
        "GIF89a\1\0\4\0\x91\0\0"
        "\xff\0\0"
        "\0\0\xff"
        "\0\xff\0"
        "\0\0\0"
        "!\xf9\4\1\0\0\2\0"
        ",\0\0\0\0\1\0\4\0@"
        "\2\3\x44\4\5\0"
        ";";
    const auto image = UIImage::imageWithData(Data(file, sizeof file - 1));
    ASSERT_TRUE(image) << image.error().description();
    // With four rows the second pass is empty, so the second stored row goes to row 2 and the
    // third to row 1.
    EXPECT_EQ((*image)->bitmap()->pixels, (std::vector<uint32_t>{0xffff0000, 0, 0xff0000ff, 0xffff0000}));
}

TEST(Image, NamedOnesSuitTheScreen) {
    SimulatedWorld world;
    const auto icon = UIImage::imageNamed("fue_ic_add");
    ASSERT_TRUE(icon);
    // 48 pixels for 24 points: the screen starts at scale 2 here. At scale 1 the smaller file is
    // chosen, and the ending in the name makes no difference.
    EXPECT_EQ(icon->bitmap()->width, 48);
    EXPECT_EQ(icon->size(), (CGSize{24, 24}));
    UIDevice::current().screenScale = 1;
    EXPECT_EQ(UIImage::imageNamed("fue_ic_add.png")->bitmap()->width, 24);
    EXPECT_FALSE(UIImage::imageNamed("fue_ic_none"));
}

// A few bytes a scan make the reader go over the whole picture again.
TEST(Image, JpegWithScansWithoutEndIsAnError) {
    auto jpeg = [](int scans) {
        // The lengths are given because the pieces contain null bytes, at which a plain literal
        // would end.
        std::string file("\xff\xd8\xff\xdb\0\x43\0", 7);
        file.append(64, 1);
        file.append("\xff\xc2\0\x0b\x08\4\0\4\0\1\1\x11\0", 13);                    // 1024 × 1024, progressive
        file.append("\xff\xc4\0\x14\x10\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\xe0", 22);  // one code: 16384 blocks without change
        for (int i = 0; i < scans; ++i) file.append("\xff\xda\0\x08\1\1\0\1\x3f\0\0\1", 12);
        return Data(file + "\xff\xd9");
    };
    EXPECT_TRUE(UIImage::imageWithData(jpeg(10)));
    // A thousand scans take 12000 bytes but would send the reader over 16384 blocks each time,
    // some 16 million in all. Ten are still accepted.
    EXPECT_FALSE(UIImage::imageWithData(jpeg(1000)));
}

TEST(Image, SpoiltFilesAreErrors) {
    CGContext context({40, 40});
    context.drawLinearGradient({{{0, red}, {1, blue}}}, {0, 0}, {40, 40});
    const std::string png = context.image()->pngRepresentation()->string(), jpeg = context.image()->jpegRepresentation(1)->string();
    std::string huge = png;
    // A PNG's width and height stand in the eight bytes from 16 on; both become 65535.
    huge.replace(16, 8, std::string("\0\0\xff\xff\0\0\xff\xff", 8));
    std::string spoilt = png;
    // The XOR value is not 0, so the byte is sure to change.
    spoilt[spoilt.size() / 2] ^= 0x55;
    // Half a JPEG must fail, although one that lacks just its end marker is read.
    for (const std::string& file : {std::string(), std::string("text"), png.substr(0, png.size() / 2), jpeg.substr(0, jpeg.size() / 2),
                                    jpeg.substr(0, 20), huge, spoilt, std::string("GIF89a\xff\xff\xff\xff\0\0\0,", 14)}) {
        EXPECT_FALSE(UIImage::imageWithData(Data(file))) << file.size();
    }
}

}  // namespace
}  // namespace dulm

/*
 * Checks GIF playback, the drawing of resizable images and saving to the photo album. The GIFs are
 * put together from strings, one pixel to a frame, so that whole frames can be compared exactly.
 */
#include "platform/graphics/image_source.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/photo_album.h"

namespace dulm {
namespace {

using namespace std::string_literals;
using Pixels = std::vector<uint32_t>;
constexpr uint32_t redPixel = 0xffff0000, bluePixel = 0xff0000ff, greenPixel = 0xff00ff00;
// What becomes of a frame's pixels before the next is painted: they stay, are erased, or give way
// to what was there before.
enum Disposal { Keep = 1, Clear = 2, Restore = 3 };

/// One pixel in one of the colours above.
std::string dot(char x, int color, Disposal disposal, char hundredths) {
    // Three codes of three bits, lowest first: colour 1 gives 4 + 8 + 320 = 332, sent as the bytes
    // 0x4c and 0x01.
    const int codes = 4 | color << 3 | 5 << 6;  // begin, the pixel, end
    // The s suffixes matter: without them each literal would end at its first zero byte.
    return "!\xf9\4"s + char(disposal << 2) + hundredths + "\0\0\0,"s + x + "\0\0\0\1\0\1\0\0\2\2"s + char(codes) + char(codes >> 8) + '\0';
}

const std::string film = "GIF89a\3\0\1\0\x91\0\0\xff\0\0\0\0\xff\0\xff\0\0\0\0!\xff\x0bLOOPING 1.0\3\1\2\1\0"s + dot(0, 0, Keep, 10) +
                         dot(1, 1, Restore, 0) + dot(0, 2, Clear, 25) + dot(2, 1, Keep, 1) + dot(9, 0, Keep, 1) + ";";

TEST(ImageSource, PaintsEachFrameOnWhatTheOthersLeft) {
    SimulatedWorld world;
    const auto source = make<CGImageSource>(Data(film));
    ASSERT_EQ(source->count(), 5u);
    EXPECT_EQ(source->loopCount(), 258u);
    EXPECT_EQ(source->delayAtIndex(2), 0.25);
    // The blue of frame 1 is taken back before frame 2, whose green is then erased, leaving frame
    // 3 alone with its blue. The last frame lies at x = 9, outside the three pixels, and changes
    // nothing.
    const Pixels frames[] = {{redPixel, 0, 0}, {redPixel, bluePixel, 0}, {greenPixel, 0, 0}, {0, 0, bluePixel}, {0, 0, bluePixel}};
    // Without caching, going from 3 to 0 and from 4 to 1 makes the reader start over, and going
    // from 2 to 4 makes it skip a frame.
    for (size_t index : {3, 0, 1, 2, 4, 1}) EXPECT_EQ((*source->imageAtIndex(index, false))->bitmap()->pixels, frames[index]) << index;
    EXPECT_FALSE(source->imageAtIndex(5));

    const auto kept = *source->imageAtIndex(1);
    EXPECT_EQ(*source->imageAtIndex(1), kept);
    source->removeCacheAtIndex(1);
    // Holding on to kept keeps its address in use, so a different pointer proves a new decoding.
    EXPECT_NE(*source->imageAtIndex(1), kept);
}

TEST(ImageSource, CountsOnlyWhatIsThereWhole) {
    SimulatedWorld world;
    // The cut takes the end mark and the last two bytes of the fifth frame, which then no longer
    // counts.
    EXPECT_EQ(make<CGImageSource>(Data(film.substr(0, film.size() - 3)))->count(), 4u);
    EXPECT_EQ(make<CGImageSource>(Data("GIF"s))->count(), 0u);
    EXPECT_EQ(make<CGImageSource>(Data("no picture"s))->count(), 0u);
    EXPECT_EQ(make<CGImageSource>(*UIImage(std::make_shared<Bitmap>(2, 2)).pngRepresentation())->count(), 1u);
}

TEST(ResizableImage, ShowsNoSeamWhereItEndsBetweenPixels) {
    auto bitmap = std::make_shared<Bitmap>(4, 1);
    bitmap->pixels = {redPixel, redPixel, redPixel, redPixel};
    CGContext context({8, 1});
    // The picture spans -0.4 to 8.4 and its caps end at 1.6 and 7.4, inside pixels 1 and 7, where
    // separately blended edges would show through.
    context.drawImage(*make<UIImage>(bitmap)->resizableImageWithCapInsets({0, 2, 0, 1}), CGRect(-0.4, 0, 8.8, 1));
    EXPECT_EQ(context.image()->bitmap()->pixels, Pixels(8, redPixel));
}

TEST(ResizableImage, RepeatsWhatLiesBetweenItsCaps) {
    auto bitmap = std::make_shared<Bitmap>(4, 1);
    bitmap->pixels = {greenPixel, redPixel, bluePixel, greenPixel};
    CGContext context({7, 1});
    // Five pixels lie between the caps, so the two in the middle repeat two and a half times.
    context.drawImage(*make<UIImage>(bitmap)->resizableImageWithCapInsets({0, 1, 0, 1}), CGRect(0, 0, 7, 1));
    EXPECT_EQ(context.image()->bitmap()->pixels, (Pixels{greenPixel, redPixel, bluePixel, redPixel, bluePixel, redPixel, greenPixel}));

    context.setBlendMode(kCGBlendModeHue);
    context.fill(CGRect(0, 0, 7, 1), UIColor::blackColor());
    // Black has no hue, so a grey of the same lightness remains: 0.11 * 255 is about 28, or 0x1c.
    EXPECT_EQ(context.image()->bitmap()->at(2, 0), 0xff1c1c1c);  // as light as bluePixel is
}

TEST(PhotoAlbum, TakesPicturesOnlyWhenTheUserAllowsIt) {
    SimulatedWorld world;
    std::vector<int64_t> codes;
    for (bool allowed : {true, false}) {
        PhotoAlbum::current().isAccessAllowed = allowed;
        UIImageWriteToSavedPhotosAlbum(make<UIImage>(std::make_shared<Bitmap>(1, 1)),
                                       [&](const NSError& error) { codes.push_back(error ? error.code() : 0); });
        world.run(1ms);
    }
    EXPECT_EQ(codes, (std::vector<int64_t>{0, -3311}));
    // The album outlives both rounds, so one photo means that the refused picture was not added.
    EXPECT_EQ(PhotoAlbum::current().photos.size(), 1u);
}

}  // namespace
}  // namespace dulm

/*
 * Checks resizing and the conversion for the watch on generated pictures. Both tests take their
 * input from picture(): its two coloured halves show where the drawing put the content, and its
 * noise keeps the encoded data big enough for a smaller picture to be worth using.
 */
#include "foundation/drawing/image_resizing.h"

#include <gtest/gtest.h>

#include "platform/graphics/context.h"

namespace dulm {
namespace {

/// Red on the left, blue on the right, with noise that doesn't compress.
std::shared_ptr<UIImage> picture(int width, int height) {
    auto bitmap = std::make_shared<Bitmap>(width, height);
    uint32_t noise = 1;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            noise = noise * 1664525 + 1013904223;
            // The mask lets the noise touch only five bits of the green byte, so red, blue and the
            // full alpha stay exact.
            bitmap->pixels[size_t(y * width + x)] = (2 * x < width ? 0xffff0000 : 0xff0000ff) | (noise >> 16 & 0x1f00);
        }
    return make<UIImage>(std::move(bitmap));
}

TEST(ImageResizing, KeepsProportionsWhenAsked) {
    struct Case {
        CGSize target;
        bool preserve, trim;
        CGSize result;
    };
    const Case cases[] = {{{240, 240}, false, true, {240, 240}}, {{240, 240}, true, false, {240, 160}},
                          {{240, 240}, true, true, {240, 240}},  {{600, 100}, true, false, {150, 100}},
                          {{600, 100}, true, true, {600, 100}},  {{100, 100}, true, false, {100, 67}}};
    for (auto& one : cases) {
        const auto image = bvk_imageByResizingToSize(*picture(480, 320), one.target, one.preserve, one.trim);
        EXPECT_EQ(image->size(), one.result) << one.target.width << one.preserve << one.trim;
        EXPECT_EQ(image->bitmap()->at(0, 0) >> 24, 255u) << "filled up to the edge";
    }
    EXPECT_FALSE(bvk_imageByResizingToSize(*picture(480, 320), {0.5, 100}, true, true));
    // Trimmed at both sides alike: red and blue still meet in the middle.
    const auto trimmed = bvk_imageByResizingToSize(*picture(400, 100), {100, 100}, true, true);
    // 400 by 100 trimmed to 100 by 100 is drawn from x = -150, so the border between the colours,
    // at 200, lands on 50. The columns 47 and 52 keep a little away from it, where scaling may
    // blend the two.
    EXPECT_GT(trimmed->bitmap()->at(47, 50) >> 16 & 255, 200u);
    EXPECT_GT(trimmed->bitmap()->at(52, 50) & 255, 200u);
}

TEST(ImageResizing, ForTheWatch) {
    const Data png = *picture(300, 100)->pngRepresentation(), jpeg = *picture(300, 600)->jpegRepresentation(1);
    EXPECT_EQ((*UIImage::imageWithData(resizeImageForWearable(png)))->size(), (CGSize{240, 80}));
    const Data smaller = resizeImageForWearable(jpeg);
    EXPECT_EQ((*UIImage::imageWithData(smaller))->size(), (CGSize{120, 240}));
    EXPECT_EQ(imageContentType(smaller), "image/jpeg");

    CGContext plain({241, 240});
    plain.fill(CGRect(0, 0, 241, 240), UIColor::whiteColor());
    // These come back byte for byte: a picture already within 240 each way, a plain one slightly
    // too wide whose new encoding saves too little, data that isn't a picture, and no data.
    for (const Data& kept : {*picture(240, 240)->pngRepresentation(), *plain.image()->pngRepresentation(), Data("no picture"), Data()})
        EXPECT_EQ(resizeImageForWearable(kept), kept);
}

}  // namespace
}  // namespace dulm

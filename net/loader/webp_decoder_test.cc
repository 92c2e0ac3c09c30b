#include "net/loader/webp_decoder.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/image.h"

namespace net::webp_transcode {
namespace {

std::optional<TranscodedPicture> Transcoded(const std::string& file, bool is_wanted = true) {
    return Transcode({reinterpret_cast<const uint8_t*>(file.data()), file.size()}, [=] { return is_wanted; });
}

std::string Grey(int width, int height, bool half_transparent) {
    std::mt19937 random(1);
    const std::string alpha = half_transparent ? '\0' + std::string(size_t(width * height), '\x80') : "";
    return webp::WrapLossyInRiff(webp::WriteLossy({.width = width, .height = height, .detail = 0}, random), alpha);
}

TEST(WebpTranscoding, GivesAFileThatThePhoneShows) {
    std::mt19937 random(1);
    const std::tuple<std::string, TranscodedFormat, std::string, uint32_t> cases[] = {
        {Grey(64, 64, false), kTiff, "II*", 0xff828282},
        {Grey(64, 64, true), kTiff, "II*", 0x80414141},
        {Grey(241, 17, false), kJpeg, "\xff\xd8", 0xff828282},
        {Grey(241, 17, true), kPng, "\x89PNG", 0x80414141},
        {webp::WrapInRiff(webp::WriteLossless({2, 1, {0xff000000, 0xff112233}}, {}, random)), kTiff, "II*", 0xff112233},
    };
    for (const auto& [file, format, beginning, last_pixel] : cases) {
        const auto picture = Transcoded(file);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->format, format);
        EXPECT_TRUE(picture->file.view().starts_with(beginning)) << format;
        EXPECT_EQ((*dulm::UIImage::imageWithData(picture->file))->bitmap()->pixels.back(), last_pixel) << format;
        EXPECT_FALSE(Transcoded(file, false));
    }
    EXPECT_EQ(Transcoded(Grey(5, 3, false))->file.size(), 210u + 3 * 5 * 3);
}

TEST(WebpTranscoding, CountsTheFormatsThatItSends) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    for (const std::string& file : {Grey(8, 8, false), Grey(8, 8, true), Grey(241, 17, false), std::string("no picture")}) Transcoded(file);
    EXPECT_EQ(RecordedSamples("WebP.DecodedImageFormat"), (CountsByBucket{{kJpeg, 1}, {kTiff, 2}}));
}

TEST(WebpTranscoding, GivesNothingOfWhatIsBrokenOrTooLarge) {
    const std::string good = Grey(64, 64, true);
    std::string animated = good;
    animated[20] |= 2;
    std::mt19937 random(1);
    std::string huge = webp::WriteLossless({1, 1, {0xff112233}}, {}, random);  // a few bytes are enough for any size
    huge.replace(1, 4, webp::LittleEndian(7999 | 7999 << 14, 4));
    for (const std::string& file :
         {std::string(), std::string("GIF89a, or anything else"), good.substr(0, good.size() - 12), animated, huge})
        EXPECT_FALSE(Transcoded(file)) << file.size();
}

}  // namespace
}  // namespace net::webp_transcode

#include "net/loader/webp_decoder.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/image.h"

namespace net::webp_transcode {
namespace {

struct Sink : WebpDecoderSink {
    std::string log;
    dulm::Data file;
    size_t size = 0;
    void OnFinishedDecoding(bool success) override { log += success ? "done" : "failed"; }
    void SetImageFeatures(size_t total_size, TranscodedFormat format) override {
        size = total_size;
        log += format == kTiff ? "TIFF " : format == kPng ? "PNG " : "JPEG ";
    }
    void OnDataDecoded(const dulm::Data& data) override {
        file = data;
        log += "data ";
    }
};

Sink Transcoded(const std::string& file, size_t piece_size) {
    const auto sink = std::make_shared<Sink>();
    WebpDecoder decoder(sink);
    for (size_t at = 0; at < file.size(); at += piece_size) decoder.FeedData(dulm::Data(file.substr(at, piece_size)));
    decoder.EndOfInput();
    decoder.FeedData(dulm::Data(file));
    return *sink;
}

std::string Grey(int width, int height, bool half_transparent) {
    std::mt19937 random(1);
    const std::string alpha = half_transparent ? '\0' + std::string(size_t(width * height), '\x80') : "";
    return webp::WrapLossyInRiff(webp::WriteLossy({.width = width, .height = height, .detail = 0}, random), alpha);
}

TEST(WebpTranscoding, GivesAFileThatThePhoneShows) {
    std::mt19937 random(1);
    const std::tuple<std::string, std::string, std::string, uint32_t> cases[] = {
        {Grey(64, 64, false), "TIFF data done", "II*", 0xff828282},
        {Grey(64, 64, true), "TIFF data done", "II*", 0x80414141},
        {Grey(241, 17, false), "JPEG data done", "\xff\xd8", 0xff828282},
        {Grey(241, 17, true), "PNG data done", "\x89PNG", 0x80414141},
        {webp::WrapInRiff(webp::WriteLossless({2, 1, {0xff000000, 0xff112233}}, {}, random)), "TIFF data done", "II*", 0xff112233},
    };
    for (const auto& [file, log, beginning, last_pixel] : cases) {
        const Sink sink = Transcoded(file, file.size());
        ASSERT_EQ(sink.log, log);
        EXPECT_EQ(sink.size, sink.file.size());
        EXPECT_TRUE(sink.file.view().starts_with(beginning)) << log;
        EXPECT_EQ((*dulm::UIImage::imageWithData(sink.file))->bitmap()->pixels.back(), last_pixel) << log;
        EXPECT_EQ(Transcoded(file, 1).file, sink.file) << log;
    }
    EXPECT_EQ(Transcoded(Grey(5, 3, false), 7).size, 210u + 3 * 5 * 3);
}

TEST(WebpTranscoding, CountsTheFormatsThatItSends) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    for (const std::string& file : {Grey(8, 8, false), Grey(8, 8, true), Grey(241, 17, false), std::string("no picture")})
        Transcoded(file, 100);
    EXPECT_EQ(RecordedSamples("WebP.DecodedImageFormat"), (CountsByBucket{{kJpeg, 1}, {kTiff, 2}}));
}

TEST(WebpTranscoding, FailsOnce) {
    const std::string good = Grey(64, 64, true);
    std::string huge = good, animated = good;
    huge.replace(24, 6, webp::LittleEndian(60000, 3) + webp::LittleEndian(60000, 3));
    animated[20] |= 2;
    for (const std::string& file :
         {std::string(), std::string("GIF89a, or anything else"), good.substr(0, good.size() - 12), huge, animated})
        for (const size_t piece_size : {1, 10000}) EXPECT_EQ(Transcoded(file, piece_size).log, "failed") << file.size();
}

}  // namespace
}  // namespace net::webp_transcode

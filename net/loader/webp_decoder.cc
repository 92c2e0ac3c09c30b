#include "net/loader/webp_decoder.h"

#include <new>

#include "net/runtime/metrics/histogram_site.h"
#include "platform/graphics/image.h"

namespace net::webp_transcode {

using webp::DecodeStatus;

constexpr int32_t kLargestSide = 16384;  // only animations claim more
constexpr int kMostPixelsAsTiff = 4096;
constexpr double kJpegQuality = 0.85;
constexpr uint32_t kBitsPerSampleAt = 194, kResolutionAt = 202, kTiffHeaderSize = 210;

const HistogramSite kDecodedImageFormat = HistogramSite::Enumeration("WebP.DecodedImageFormat", kTiff + 1);

static void WriteTiffHeader(uint32_t width, uint32_t height, bool has_alpha, uint8_t* out) {
    enum Type : uint16_t { kNone, kShort = 3, kLong = 4, kRational = 5 };
    struct Entry {
        uint16_t tag;
        Type type;
        uint32_t count, value;
    };
    const uint32_t samples = has_alpha ? 4 : 3;
    const Entry entries[] = {
        {256, kShort, 1, width},
        {257, kShort, 1, height},
        {258, kShort, samples, kBitsPerSampleAt},
        {259, kShort, 1, 1},  // not compressed
        {262, kShort, 1, 2},  // RGB
        {273, kLong, 1, kTiffHeaderSize},
        {274, kShort, 1, 1},  // upright
        {277, kShort, 1, samples},
        {278, kShort, 1, height},  // one strip
        {279, kLong, 1, width * height * samples},
        {282, kRational, 1, kResolutionAt},
        {283, kRational, 1, kResolutionAt},
        {284, kShort, 1, 1},                                           // a pixel's samples lie together
        {296, kShort, 1, 2},                                           // inches
        has_alpha ? Entry{338, kShort, 1, 1} : Entry{0, kNone, 1, 1},  // premultiplied; or the directory's end
    };
    const auto put = [&out](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) *out++ = uint8_t(value >> 8 * i);
    };
    put('I' << 8 | 'I', 2);
    put(42, 2);
    put(8, 4);
    put(has_alpha ? 15 : 14, 2);
    for (const Entry& entry : entries) {
        put(entry.tag, 2);
        put(entry.type, 2);
        put(entry.count, 4);
        put(entry.value, 4);
    }
    put(0, 4);
    for (int i = 0; i < 4; ++i) put(8, 2);
    put(72, 4);
    put(1, 4);
}

void WebpDecoder::FeedData(const dulm::Data& data) {
    try {
        if (state_ == kAwaitingHeader) return ReadHeader(data);
        if (state_ == kDecoding) Decode({data.bytes(), data.size()});
    } catch (const std::bad_alloc&) {
        EndOfInput();  // a small file can be a large picture, and that is copied on its way out
    }
}

void WebpDecoder::EndOfInput() {
    if (state_ != kFinished) Finish(false);
}

void WebpDecoder::ReadHeader(const dulm::Data& data) {
    input_buffer_.insert(input_buffer_.end(), data.begin(), data.end());
    const DecodeStatus status = webp::ReadImageFeatures(input_buffer_, config_.features, &chunks_);
    if (status == DecodeStatus::kNeedMoreData) return;
    if (status != DecodeStatus::kOk || !PrepareOutput()) return Finish(false);
    state_ = kDecoding;
    incremental_decoder_.emplace(config_.output);
    Decode(std::exchange(input_buffer_, {}));
}

/// The memory is only promised here: it isn't touched before rows are decoded into it.
bool WebpDecoder::PrepareOutput() {
    const webp::ImageFeatures& features = config_.features;
    if (std::max(features.width, features.height) > kLargestSide || !dulm::Bitmap::canBe(features.width, features.height)) return false;
    webp::OutputBuffer& output = config_.output;
    output.color_mode = features.alpha_present ? webp::kModeRgbaPremultiplied : webp::kModeRgb;
    const int32_t stride = webp::BytesPerPixel(output.color_mode) * features.width;
    const uint64_t pixel_bytes = uint64_t(stride) * features.height;
    output_buffer_ = webp::AllocateArray<uint8_t>(kTiffHeaderSize + pixel_bytes);
    if (!output_buffer_) return false;
    WriteTiffHeader(features.width, features.height, features.alpha_present, output_buffer_.get());
    output.caller_memory = true;
    output.rgba = {output_buffer_.get() + kTiffHeaderSize, stride, pixel_bytes};
    return true;
}

void WebpDecoder::Decode(std::span<const uint8_t> piece) {
    const DecodeStatus status = incremental_decoder_->AppendToDecoder(piece);
    if (status != DecodeStatus::kPaused) Finish(status == DecodeStatus::kOk && Send());
}

bool WebpDecoder::Send() {
    const auto area = incremental_decoder_->GetDecodedRgb();
    if (!area) return false;
    dulm::Result<dulm::Data> file = dulm::Data(std::exchange(output_buffer_, nullptr).get(), kTiffHeaderSize + config_.output.rgba.size);
    TranscodedFormat format = kTiff;
    if (area->width * area->height > kMostPixelsAsTiff) {
        const auto image = dulm::UIImage::imageWithData(*file);
        if (!image) return false;
        format = config_.features.alpha_present ? kPng : kJpeg;
        file = format == kPng ? (*image)->pngRepresentation() : (*image)->jpegRepresentation(kJpegQuality);
        if (!file) return false;
    }
    kDecodedImageFormat.Add(format);
    delegate_->SetImageFeatures(file->size(), format);
    delegate_->OnDataDecoded(*file);
    return true;
}

void WebpDecoder::Finish(bool success) {
    state_ = kFinished;
    incremental_decoder_.reset();
    output_buffer_.reset();
    delegate_->OnFinishedDecoding(success);
}

}  // namespace net::webp_transcode

#pragma once
#include "net/webp/incremental_decoder.h"
#include "platform/base/data.h"

namespace net::webp_transcode {

enum TranscodedFormat { kJpeg = 1, kPng = 2, kTiff = 3 };

/// Hears either of features, data and success, in this order, or of one failure.
class WebpDecoderSink {
public:
    virtual ~WebpDecoderSink() = default;
    virtual void OnFinishedDecoding(bool success) = 0;
    virtual void SetImageFeatures(size_t total_size, TranscodedFormat format) = 0;
    virtual void OnDataDecoded(const dulm::Data& data) = 0;
};

/// Turns a WebP file that arrives in pieces into one that the phone can show: a small one into TIFF, a larger one into PNG if it has
/// alpha, else into JPEG. Lives on the thread that decodes.
class WebpDecoder {
public:
    explicit WebpDecoder(std::shared_ptr<WebpDecoderSink> sink) : delegate_(std::move(sink)) {}

    void FeedData(const dulm::Data& data);
    void EndOfInput();  // a failure, unless the picture was complete

private:
    enum DecoderState { kAwaitingHeader, kDecoding, kFinished };

    void ReadHeader(const dulm::Data& data);
    bool PrepareOutput();
    void Decode(std::span<const uint8_t> piece);
    bool Send();
    void Finish(bool success);

    const std::shared_ptr<WebpDecoderSink> delegate_;
    DecoderState state_ = kAwaitingHeader;
    webp::DecoderConfig config_;
    std::vector<uint8_t> input_buffer_;        // until the header can be read
    webp::OptionalChunks chunks_;              // in it
    webp::OwnedArray<uint8_t> output_buffer_;  // a TIFF file: the pixels are decoded straight behind its header
    std::optional<webp::IncrementalDecoder> incremental_decoder_;
};

}  // namespace net::webp_transcode

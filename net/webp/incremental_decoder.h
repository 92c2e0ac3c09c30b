#pragma once
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "net/webp/row_io.h"

namespace net::webp {

class Vp8Decoder;
class Vp8lDecoder;

/// Decodes a WebP file while it arrives, in pieces of any size, straight into the caller's buffer. Belongs to one thread at a time.
class IncrementalDecoder {
public:
    /// Both must outlive it. The output has its color mode, and planes if they are the caller's; without options the whole picture is
    /// wanted.
    explicit IncrementalDecoder(OutputBuffer& output, const DecoderOptions* options = nullptr);
    ~IncrementalDecoder();

    /// Copies the piece and decodes as far as it can. kOk: the picture is complete; kPaused: it needs more. After any other answer it is
    /// of no more use, but for a kNoMemory that only means the copy: that piece may be given again.
    DecodeStatus AppendToDecoder(std::span<const uint8_t> piece);

    struct DecodedRgb {
        const uint8_t* pixels;
        int last_y;  // so many rows are finished
        int width, height, stride;
    };
    /// None before the picture's own headers are read, and for planes of YUV.
    std::optional<DecodedRgb> GetDecodedRgb() const;

private:
    //  kReadContainer ─┬─ kReadVp8Partition0 ── kDecodeVp8Rows ──┬─ kDone        and from each: kError
    //                  └─ kReadVp8lHeader ───── kDecodeVp8lData ─┘
    enum IncrementalState { kReadContainer, kReadVp8Partition0, kDecodeVp8Rows, kReadVp8lHeader, kDecodeVp8lData, kDone, kError };

    DecodeStatus Step();
    DecodeStatus ReadContainer();
    DecodeStatus ReadVp8Partition0();
    DecodeStatus ReadVp8lHeader();
    DecodeStatus BeginPixels(const RowIo& io, IncrementalState state);
    DecodeStatus FinishIfDone(DecodeStatus status);
    void ShowData();

    IncrementalState state_ = kReadContainer;
    DecodeParams params_;
    std::vector<uint8_t> data_;  // it moves as it grows, so everybody keeps offsets
    size_t image_offset_ = 0;
    uint64_t chunk_size_ = 0;
    OptionalChunks chunks_;
    uint64_t header_tried_with_ = 0;  // bytes of a lossless picture
    std::unique_ptr<Vp8Decoder> lossy_;
    std::unique_ptr<Vp8lDecoder> lossless_;
};

}  // namespace net::webp

/*
 * Decodes a picture as its bytes arrive, as a state machine. AppendToDecoder adds the piece to
 * data_ and calls Step until the picture is done, a step fails or the data runs out; the state
 * stays where it paused, and the next piece goes on from there. The container tells which of the
 * two decoders is created, and that one then reads its header and writes rows into the caller's
 * output.
 */
#include "net/webp/incremental_decoder.h"

#include <new>

#include "net/webp/vp8_decoder.h"

namespace net::webp {

using enum DecodeStatus;

IncrementalDecoder::IncrementalDecoder(OutputBuffer& output, const DecoderOptions* options) : params_{&output, options} {}
// Defined here because unique_ptr can delete only complete types, and the header merely declares
// the two decoders.
IncrementalDecoder::~IncrementalDecoder() = default;

DecodeStatus IncrementalDecoder::AppendToDecoder(std::span<const uint8_t> piece) {
    // After a failure the answer is kCorruptData, whatever the cause was: the first answer alone
    // names it.
    if (state_ == kError) return kCorruptData;
    if (state_ == kDone) return kOk;
    try {
        data_.insert(data_.end(), piece.begin(), piece.end());
    } catch (const std::bad_alloc&) { return kNoMemory; }

    DecodeStatus status = kOk;
    try {
        while (status == kOk && state_ != kDone) status = Step();
    } catch (const std::bad_alloc&) { status = kNoMemory; }
    if (status == kPaused || status == kNeedMoreData) return kPaused;
    if (status != kOk) state_ = kError;
    // Assigning a new vector gives the memory back, which clear() would not. The pixels are in the
    // caller's buffer, so nothing here is needed any more.
    data_ = std::vector<uint8_t>();
    lossy_.reset();
    lossless_.reset();
    return status;
}

/// kOk: it has reached the next state.
DecodeStatus IncrementalDecoder::Step() {
    if (state_ == kReadContainer) return ReadContainer();
    // Must come before any decoder reads: the last piece may have moved data_. ReadContainer does
    // without, as there is no decoder yet.
    ShowData();
    if (state_ == kReadVp8Partition0) return ReadVp8Partition0();
    if (state_ == kReadVp8lHeader) return ReadVp8lHeader();
    return FinishIfDone(state_ == kDecodeVp8Rows ? lossy_->DecodeRows(params_) : lossless_->DecodeLosslessImage(params_));
}

DecodeStatus IncrementalDecoder::ReadContainer() {
    ContainerHeaders headers;
    if (const DecodeStatus status = ParseHeadersForDecoding(data_, headers, &chunks_); status != kOk) return status;
    image_offset_ = headers.offset;
    chunk_size_ = headers.compressed_size;
    if (headers.is_lossless)
        lossless_ = std::make_unique<Vp8lDecoder>();
    else
        lossy_ = std::make_unique<Vp8Decoder>();
    state_ = headers.is_lossless ? kReadVp8lHeader : kReadVp8Partition0;
    return kOk;
}

void IncrementalDecoder::ShowData() {
    const std::span<const uint8_t> all = data_, image = all.subspan(image_offset_);
    // A lossless decoder sees its own chunk and no further, and is told whether that is complete.
    if (lossless_) return lossless_->SetBuffer(image.first(std::min<uint64_t>(image.size(), chunk_size_)), image.size() >= chunk_size_);
    const auto& alpha = chunks_.alpha_data;
    lossy_->SetBuffer(image, alpha ? std::optional(all.subspan(alpha->offset, alpha->size)) : std::nullopt);
}

DecodeStatus IncrementalDecoder::ReadVp8Partition0() {
    RowIo io;
    const DecodeStatus status = lossy_->DecodeHeaders(io);
    return status == kOk ? BeginPixels(io, kDecodeVp8Rows) : status;
}

/// The header can only be read from its beginning, and an end too early looks like damage: so it is tried once for each eighth of the
/// picture.
DecodeStatus IncrementalDecoder::ReadVp8lHeader() {
    const size_t arrived = data_.size() - image_offset_;
    // With a chunk of 8000 bytes that comes byte by byte, it tries at 1000, 2000 and so on: eight
    // times, the last with everything there.
    if (arrived < std::min(header_tried_with_ + chunk_size_ / 8, chunk_size_)) return kPaused;
    header_tried_with_ = arrived;
    RowIo io;
    const DecodeStatus status = lossless_->DecodeLosslessHeader(io);
    // Damage is believed once the whole chunk has arrived.
    if (status == kCorruptData && arrived < chunk_size_) return kPaused;
    return status == kOk ? BeginPixels(io, kDecodeVp8lData) : status;
}

DecodeStatus IncrementalDecoder::BeginPixels(const RowIo& io, IncrementalState state) {
    // Set before the allocation; should that fail, AppendToDecoder puts kError in its place.
    state_ = state;
    return AllocateOutputBuffer(io.width, io.height, params_.options, *params_.output);
}

DecodeStatus IncrementalDecoder::FinishIfDone(DecodeStatus status) {
    if (status != kOk) return status;
    // The rows have been written bottom up. For the caller, the buffer begins at its beginning again.
    if (params_.options && params_.options->flip) FlipOutputBuffer(*params_.output);
    state_ = kDone;
    return kOk;
}

std::optional<IncrementalDecoder::DecodedRgb> IncrementalDecoder::GetDecodedRgb() const {
    const OutputBuffer& output = *params_.output;
    // Finished rows can still be fetched after an error, hence the look at last_y.
    const bool has_pixels = state_ == kDecodeVp8Rows || state_ == kDecodeVp8lData || state_ == kDone || params_.last_y > 0;
    if (!has_pixels || !IsRgbMode(output.color_mode)) return std::nullopt;
    return DecodedRgb{output.rgba.pixels, params_.last_y, output.width, output.height, output.rgba.stride};
}

}  // namespace net::webp

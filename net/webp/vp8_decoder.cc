/*
 * Decodes a lossy frame row by row and can stop and go on when data runs short. DecodeHeaders has
 * to come first; DecodeRows sets up the stages on its first successful entry, then parses and
 * emits one macroblock row at a time. The position lives in members, so a later call with a new
 * buffer continues where the last one paused.
 */
#include "net/webp/vp8_decoder.h"

#include <new>

namespace net::webp {

using enum DecodeStatus;

constexpr size_t kLargestMacroblock = 4096;  // bytes

// Only views are kept, so the bytes must stay alive while decoding uses them.
void Vp8Decoder::SetBuffer(std::span<const uint8_t> frame, std::optional<std::span<const uint8_t>> alpha_data) {
    data_ = frame;
    alpha_data_ = alpha_data;
}

DecodeStatus Vp8Decoder::SetDecodeError(Vp8Outcome outcome) {
    error_message_ = outcome.error_message;
    return outcome.status;
}

DecodeStatus Vp8Decoder::DecodeHeaders(RowIo& io) {
    const DecodeStatus status = SetDecodeError(ParseFrameHeaders(data_, headers_, modes_));
    io = io_ = {.width = headers_.width, .height = headers_.height};
    return status;
}

DecodeStatus Vp8Decoder::EnterFrame(DecodeParams& params) {
    if (!ApplyOptionsToIo(params.options, io_, kModeYuv) || !FitsOutput(io_, *params.output))
        return SetDecodeError({kAborted, "Frame setup failed"});
    try {
        tokens_.resize(headers_.token_partitions.size());
        parser_.emplace(headers_);
        frame_.emplace(headers_, io_, params.options ? params.options->dither_percent : 0);
        if (alpha_data_) alpha_decoder_.emplace(io_, params.options ? params.options->alpha_dither_percent : 0);
        // This comes last because DecodeRows takes a filled output_ as the sign that setup is
        // complete; after a failed allocation it would set up again.
        output_.emplace(io_, *params.output);
    } catch (const std::bad_alloc&) { return SetDecodeError({kNoMemory, "no memory during frame initialization."}); }
    return kOk;
}

DecodeStatus Vp8Decoder::DecodeRows(DecodeParams& params) {
    if (!output_) {
        if (const DecodeStatus status = EnterFrame(params); status != kOk) return status;
    }
    // The buffer may have been replaced since the last call, so the readers are pointed at the
    // current one.
    modes_.SetBuffer(headers_.first_partition.In(data_));
    for (size_t i = 0; i < tokens_.size(); ++i) tokens_[i].SetBuffer(headers_.token_partitions[i].In(data_));
    for (; mb_y_ < frame_->RowsNeeded(); ++mb_y_) {
        if (const DecodeStatus status = ParseRow(); status != kOk) return status;
        if (!EmitRow()) return SetDecodeError({kAborted, "Could not decode alpha data."});
        params.last_y = output_->RowsEmitted();
    }
    return kOk;
}

DecodeStatus Vp8Decoder::ParseRow() {
    // After a pause in row 3 rows_parsed_ is already 4, so the modes are not read twice and mb_x_
    // keeps its column.
    if (rows_parsed_ == mb_y_) {
        if (!parser_->ParseIntraModeRow(modes_)) return kCorruptData;
        ++rows_parsed_;
        mb_x_ = 0;
    }
    BoolReader& tokens = tokens_[size_t(mb_y_) % tokens_.size()];
    for (; mb_x_ < headers_.mb_w; ++mb_x_) {
        // A failure normally means waiting for more data. With a single partition and over 4096
        // bytes left, more data would not help, so the frame counts as corrupt.
        if (!parser_->DecodeMacroblock(mb_x_, tokens))
            return tokens_.size() == 1 && tokens.BytesLeft() > kLargestMacroblock ? kCorruptData : kPaused;
    }
    return kOk;
}

bool Vp8Decoder::EmitRow() {
    YuvRows rows = frame_->ProcessRow(mb_y_, parser_->row_blocks());
    rows.end_row = std::min(rows.end_row, io_.crop_y1);
    // No rows ready, or none above the lower crop edge, is no error.
    if (rows.first_row >= rows.end_row) return true;
    if (alpha_decoder_) {
        const uint8_t* const plane = alpha_decoder_->DecodeAlphaRows(*alpha_data_, rows.end_row);
        if (!plane) return false;
        rows.a = plane + size_t(rows.first_row) * io_.width;
    }
    output_->PutRows(rows);
    return true;
}

}  // namespace net::webp

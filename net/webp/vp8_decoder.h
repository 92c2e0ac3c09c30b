#pragma once
#include <optional>

#include "net/webp/alpha_decoder.h"
#include "net/webp/vp8_frame.h"

namespace net::webp {

/// Decodes one lossy picture, as far as its data has come.
///
///     Vp8Decoder decoder;
///     decoder.SetBuffer(frame, alpha);
///     decoder.DecodeHeaders(io);     // tells the size; kPaused or kNeedMoreData: again after SetBuffer() with more
///     decoder.DecodeRows(params);    // kPaused: likewise
class Vp8Decoder {
public:
    Vp8Decoder() = default;
    Vp8Decoder(const Vp8Decoder&) = delete;

    /// The frame from its first byte on, and the payload of the picture's alpha chunk if it has one. Borrowed.
    void SetBuffer(std::span<const uint8_t> frame, std::optional<std::span<const uint8_t>> alpha_data);
    DecodeStatus DecodeHeaders(RowIo& io);
    /// Writes finished rows to the output as it goes. The parameters must be the same each time.
    DecodeStatus DecodeRows(DecodeParams& params);
    const char* error_message() const { return error_message_; }

private:
    DecodeStatus EnterFrame(DecodeParams& params);
    DecodeStatus ParseRow();
    bool EmitRow();
    DecodeStatus SetDecodeError(Vp8Outcome outcome);

    std::span<const uint8_t> data_;
    std::optional<std::span<const uint8_t>> alpha_data_;
    const char* error_message_ = "OK";

    Vp8Headers headers_;
    RowIo io_;
    BoolReader modes_;
    std::vector<BoolReader> tokens_;  // rows take turns
    int mb_x_ = 0, mb_y_ = 0;
    int rows_parsed_ = 0;  // whose modes are read

    std::optional<MacroblockParser> parser_;
    std::optional<Vp8Frame> frame_;
    std::optional<AlphaDecoder> alpha_decoder_;
    std::optional<LossyOutput> output_;
};

}  // namespace net::webp

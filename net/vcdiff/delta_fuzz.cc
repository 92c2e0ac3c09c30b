/*
 * Turns fuzzer input into a dictionary and a delta, decodes the delta once in a single piece and
 * once in small pieces, and aborts when the two outcomes differ. Both runs have a decoder of their
 * own, so nothing carries over between them. A refusal is an outcome too: two refusals are equal,
 * a refusal and a text are not.
 */
#include <cstdlib>
#include <optional>
#include <string>

#include "net/runtime/logging.h"
#include "net/vcdiff/delta_stream_decoder.h"

using namespace net::vcdiff;

namespace {

std::optional<std::string> Decode(std::span<const uint8_t> dictionary, std::span<const uint8_t> delta, size_t piece_size,
                                  bool allow_target) {
    DeltaStreamDecoder decoder;
    std::string text;
    OutputString output(text);
    decoder.SetAllowVcdTarget(allow_target);
    decoder.StartDecoding(dictionary);
    for (size_t at = 0; at < delta.size(); at += piece_size) {
        // A copy that is gone after this round: a decoder that kept pointers into an earlier piece
        // would show it here.
        const std::string piece(delta.begin() + at, delta.begin() + std::min(delta.size(), at + piece_size));
        if (!decoder.DecodePiece({reinterpret_cast<const uint8_t*>(piece.data()), piece.size()}, output)) return std::nullopt;
    }
    if (!decoder.FinishDecoding()) return std::nullopt;
    return text;
}

}  // namespace

// A delta decodes to the same text, or fails, whatever the pieces it comes in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    net::SetLogListener([](const std::string&) {});
    if (size < 2) return 0;
    const uint8_t options = bytes[0];
    // 1 to 32 bytes; a size of 0 would keep the loop in Decode() from advancing.
    const size_t piece_size = 1 + bytes[1] % 32;
    std::string delta(reinterpret_cast<const char*>(bytes) + 2, size - 2);
    // Most inputs get past the file header.
    if (options & 1) delta.insert(0, std::string("\xD6\xC3\xC4S", 4) + char(options & 2));
    const std::span<const uint8_t> all(reinterpret_cast<const uint8_t*>(delta.data()), delta.size());
    const std::span<const uint8_t> dictionary(bytes, size);
    if (Decode(dictionary, all, all.size() + 1, options & 4) != Decode(dictionary, all, piece_size, options & 4)) std::abort();
    return 0;
}

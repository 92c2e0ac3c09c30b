// Chunked bodies from a stranger, whole and in pieces: both must give the same bytes, or both an error.
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "net/http/chunked_body_decoder.h"

// Null on an error, otherwise the body with the number of surplus bytes appended, so that the
// comparison covers that count too.
static std::optional<std::string> Decode(std::string_view input, size_t piece_size) {
    net::ChunkedBodyDecoder decoder;
    std::string body;
    // The minimum keeps remove_prefix inside the view at the last piece, and for SIZE_MAX, which
    // takes the whole input at once.
    for (; !input.empty(); input.remove_prefix(std::min(piece_size, input.size()))) {
        std::string piece(input.substr(0, piece_size));
        const int count = decoder.FilterChunkedData(piece.data(), int(piece.size()));
        if (count < 0) return std::nullopt;
        if (size_t(count) > piece.size()) std::abort();
        body.append(piece, 0, size_t(count));
    }
    return body + std::to_string(decoder.bytes_after_eof());
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(bytes + 1), size - 1);
    // The first byte only picks the piece size, from 1 to 32: 33 gives 1 + 33 % 32 = 2.
    const auto whole = Decode(input, SIZE_MAX), pieces = Decode(input, 1 + bytes[0] % 32);
    if (whole == pieces) return 0;
    std::fprintf(stderr, "whole:\n%s\npieces:\n%s\n", whole.value_or("error").c_str(), pieces.value_or("error").c_str());
    std::abort();
}

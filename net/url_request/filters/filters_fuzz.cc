// Compressed bodies from a stranger, whole and in pieces: both must give the same text, or both an error.
#include <cstdio>
#include <cstdlib>

#include "net/url_request/testing/coded_bodies.h"

static std::string Unpack(std::string_view body, size_t piece, int output_size) {
    const std::string text = net::Decoded(*net::ContentFilter::MakeGzipOnly(), body, piece, output_size);
    return text.ends_with("failed") ? "failed" : text;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size < 4) return 0;
    // Random bytes seldom are such a body: most inputs are packed first, and then damaged.
    std::string body(reinterpret_cast<const char*>(bytes + 4), size - 4);
    if (bytes[0] % 8 > 0) {
        body = net::Compressed(body, net::kGzipFormat);
        if (bytes[0] % 8 > 1) body[(bytes[1] * 256u + bytes[2]) % body.size()] ^= char(1 << bytes[0] % 8);
    }
    const std::string whole = Unpack(body, SIZE_MAX, 100000), pieces = Unpack(body, 1 + bytes[3] % 16, 1 + bytes[3]);
    if (whole == pieces) return 0;
    std::fprintf(stderr, "whole:\n%s\npieces:\n%s\n", whole.c_str(), pieces.c_str());
    std::abort();
}

// Frames from a stranger, in every version, whole and in pieces: both must give the same calls.
#include <cstdio>
#include <cstdlib>

#include "net/runtime/logging.h"
#include "net/spdy/testing/call_log.h"

using namespace net;

static std::string Calls(SpdyMajorVersion version, bool compressed, std::string_view input, size_t piece) {
    SpdyFramer framer(version);
    framer.set_enable_compression(compressed);
    CallLog log(&framer);
    while (!input.empty()) {
        const size_t consumed = framer.ProcessInput(input.substr(0, piece));
        // An error must be looked for before the count is, since ProcessInput may then stop short;
        // without one it has to take the whole piece.
        if (framer.state() == SpdyFramerState::FRAMER_ERROR) break;
        if (consumed != std::min(piece, input.size())) std::abort();
        input.remove_prefix(consumed);
    }
    return log.text;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    if (size < 2) return 0;
    // The first byte picks the version by its remainder and compression by its top bit: 0x81 is
    // 129, remainder 0, so SPDY/2 with compression.
    const SpdyMajorVersion version = SpdyMajorVersion(SPDY2 + bytes[0] % 3);
    const bool compressed = bytes[0] & 0x80;
    const std::string_view input(reinterpret_cast<const char*>(bytes + 2), size - 2);
    // Pieces are 1 to 32 bytes long; with a length of 0 the loop in Calls would never end.
    const std::string whole = Calls(version, compressed, input, SIZE_MAX), pieces = Calls(version, compressed, input, 1 + bytes[1] % 32);
    if (whole == pieces) return 0;
    std::fprintf(stderr, "whole:\n%s\npieces:\n%s\n", whole.c_str(), pieces.c_str());
    std::abort();
}

// Rebuilds a text from a dictionary and a delta.
//
//     vcdiff-apply DICTIONARY DELTA > TEXT
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>

#include "net/vcdiff/delta_stream_decoder.h"

namespace {

struct StandardOutput : net::vcdiff::DeltaOutput {
    void Append(std::span<const uint8_t> bytes) override { std::fwrite(bytes.data(), 1, bytes.size(), stdout); }
};

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fputs("usage: vcdiff-apply DICTIONARY DELTA > TEXT\n", stderr);
        return 2;
    }
    std::ifstream dictionary_file(arguments[1], std::ios::binary), delta_file(arguments[2], std::ios::binary);
    if (!dictionary_file || !delta_file) {
        std::fprintf(stderr, "Cannot read %s\n", arguments[dictionary_file ? 2 : 1]);
        return 1;
    }
    const std::string dictionary(std::istreambuf_iterator<char>(dictionary_file), {});
    StandardOutput output;
    net::vcdiff::DeltaStreamDecoder decoder;
    decoder.StartDecoding({reinterpret_cast<const uint8_t*>(dictionary.data()), dictionary.size()});
    char piece[1 << 16];
    while (delta_file.read(piece, sizeof piece), delta_file.gcount() > 0) {
        if (!decoder.DecodePiece({reinterpret_cast<const uint8_t*>(piece), size_t(delta_file.gcount())}, output)) return 1;
    }
    if (!decoder.FinishDecoding()) return 1;
    if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
        std::fputs("Cannot write the text\n", stderr);
        return 1;
    }
    return 0;
}

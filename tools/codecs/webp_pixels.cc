// Turns a WebP picture into raw pixels: red, green, blue and alpha, a byte each, from the top left on. Tells the size.
//
//     webp-pixels PICTURE > PIXELS
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>

#include "net/webp/decode.h"

using namespace net::webp;

int main(int count, char** arguments) {
    if (count != 2) {
        std::fputs("usage: webp-pixels PICTURE > PIXELS\n", stderr);
        return 2;
    }
    std::ifstream file(arguments[1], std::ios::binary);
    if (!file) {
        std::fprintf(stderr, "Cannot read %s\n", arguments[1]);
        return 1;
    }
    const std::string data(std::istreambuf_iterator<char>(file), {});
    DecoderConfig config;
    config.output.color_mode = kModeRgba;
    const DecodeStatus status = DecodePicture({reinterpret_cast<const uint8_t*>(data.data()), data.size()}, config);
    if (status != DecodeStatus::kOk) {
        static constexpr const char* reasons[] = {
            "",          "there is not enough memory",  "the size does not fit",  "the data is corrupt", "animations are not supported",
            "it paused", "its transparency is corrupt", "the file ends too early"};
        std::fprintf(stderr, "Cannot decode %s: %s\n", arguments[1], reasons[int(status)]);
        return 1;
    }
    const Plane& pixels = config.output.rgba;
    if (std::fwrite(pixels.pixels, 1, pixels.size, stdout) != pixels.size || std::fflush(stdout) != 0) {
        std::fputs("Cannot write the pixels\n", stderr);
        return 1;
    }
    std::fprintf(stderr, "%d x %d\n", config.output.width, config.output.height);
    return 0;
}

// The plainest kind of TIFF, which is what the network stack makes of small pictures: RGB with or without alpha, a byte a sample, in one
// strip, not compressed.

#include "platform/graphics/codecs.h"

namespace dulm {

// Collects the directory's tags first, turns away by them what it can't read, and only then walks
// through the strip, three or four bytes a pixel.
Result<Bitmap> bitmapFromTiff(const Data& data) {
    enum Tag { Width = 256, Height = 257, Compression = 259, Colors = 262, Strip = 273, Samples = 277, StripSize = 279, Alpha = 338 };
    constexpr size_t entrySize = 12;
    // The lowest byte comes first: 0x34, 0x12 is 0x1234. Bytes beyond the end count as 0.
    const auto number = [&](size_t at, size_t count) {
        size_t value = 0;
        for (size_t i = 0; i < count && at + i < data.size(); ++i) value |= size_t(data[at + i]) << 8 * i;
        return value;
    };
    std::map<size_t, size_t> tags;
    const size_t directory = number(4, 4);
    for (size_t i = 0; i < number(directory, 2); ++i) {
        const size_t entry = directory + 2 + i * entrySize;
        // An entry is tag, type, count and value in 2, 2, 4 and 4 bytes. With a higher count the
        // value may be an offset to a list elsewhere, so such entries are passed over.
        if (number(entry + 4, 4) == 1) tags[number(entry, 2)] = number(entry + 8, 4);
    }
    const size_t samples = tags[Samples];
    if (!Bitmap::canBe(double(tags[Width]), double(tags[Height]))) return imageError("it has no usable size");
    // A missing tag reads as 0 and so fails here. 2 by 2 pixels of 4 samples need a strip of
    // exactly 16 bytes.
    if (tags[Compression] != 1 || tags[Colors] != 2 || (samples != 3 && samples != 4) ||
        tags[StripSize] != tags[Width] * tags[Height] * samples)
        return imageError("it is a kind of TIFF that we don't know");
    const Data strip = data.subdata(tags[Strip], tags[StripSize]);
    if (strip.size() != tags[StripSize]) return imageError("it ends too early");

    const bool isPremultiplied = tags[Alpha] == 1;
    Bitmap bitmap{int(tags[Width]), int(tags[Height])};
    const uint8_t* in = strip.bytes();
    for (uint32_t& pixel : bitmap.pixels) {
        const uint32_t alpha = samples == 4 ? in[3] : 255;
        // A premultiplied colour can't exceed its alpha: 200 at alpha 128 becomes 128.
        const auto color = [&](int which) { return std::min<uint32_t>(in[which], alpha); };
        pixel = isPremultiplied ? alpha << 24 | color(0) << 16 | color(1) << 8 | color(2) : premultiplied(in[0], in[1], in[2], alpha);
        in += samples;
    }
    return bitmap;
}

}  // namespace dulm

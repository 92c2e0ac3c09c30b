/*
 * Encodes a picture as a WebP lossless stream, drawing at random among several forms the format
 * allows. WriteLossless puts the header, passes a working copy through the requested transforms,
 * which rewrite it and may store side pictures of their own, and hands the rest to WritePixels.
 * That turns pixels into tokens, counts their symbols, writes prefix codes made from the counts
 * and then the tokens. One BitWriter and one random generator run through these steps, so the
 * order of calls fixes both the layout of the stream and the choices drawn.
 */
#include "net/webp/testing/lossless_writer.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <optional>

namespace net::webp {
namespace {

constexpr int kLongestCode = 15;

// As the format's definition lists them: to the left, upwards.
constexpr int8_t kNearOffsets[120][2] = {
    {0, 1},  {1, 0},  {1, 1},  {-1, 1}, {0, 2},  {2, 0},  {1, 2},  {-1, 2}, {2, 1},  {-2, 1}, {2, 2},  {-2, 2}, {0, 3},  {3, 0},  {1, 3},
    {-1, 3}, {3, 1},  {-3, 1}, {2, 3},  {-2, 3}, {3, 2},  {-3, 2}, {0, 4},  {4, 0},  {1, 4},  {-1, 4}, {4, 1},  {-4, 1}, {3, 3},  {-3, 3},
    {2, 4},  {-2, 4}, {4, 2},  {-4, 2}, {0, 5},  {3, 4},  {-3, 4}, {4, 3},  {-4, 3}, {5, 0},  {1, 5},  {-1, 5}, {5, 1},  {-5, 1}, {2, 5},
    {-2, 5}, {5, 2},  {-5, 2}, {4, 4},  {-4, 4}, {3, 5},  {-3, 5}, {5, 3},  {-5, 3}, {0, 6},  {6, 0},  {1, 6},  {-1, 6}, {6, 1},  {-6, 1},
    {2, 6},  {-2, 6}, {6, 2},  {-6, 2}, {4, 5},  {-4, 5}, {5, 4},  {-5, 4}, {3, 6},  {-3, 6}, {6, 3},  {-6, 3}, {0, 7},  {7, 0},  {1, 7},
    {-1, 7}, {5, 5},  {-5, 5}, {7, 1},  {-7, 1}, {4, 6},  {-4, 6}, {6, 4},  {-6, 4}, {2, 7},  {-2, 7}, {7, 2},  {-7, 2}, {3, 7},  {-3, 7},
    {7, 3},  {-7, 3}, {5, 6},  {-5, 6}, {6, 5},  {-6, 5}, {8, 0},  {4, 7},  {-4, 7}, {7, 4},  {-7, 4}, {8, 1},  {8, 2},  {6, 6},  {-6, 6},
    {8, 3},  {5, 7},  {-5, 7}, {7, 5},  {-7, 5}, {8, 4},  {6, 7},  {-6, 7}, {7, 6},  {-7, 6}, {8, 5},  {7, 7},  {-7, 7}, {8, 6},  {8, 7}};

using Channels = std::array<int, 4>;
// Channel 0 is blue, 1 green, 2 red and 3 alpha. Plain ints let sums and differences leave 0 to
// 255 for a while.
Channels Split(uint32_t pixel) { return {int(pixel & 255), int(pixel >> 8 & 255), int(pixel >> 16 & 255), int(pixel >> 24)}; }
// Masking makes subtraction wrap modulo 256: 3 - 5 = -2 is stored as 254, and a reader that adds 5
// modulo 256 gets 3 back.
uint32_t Join(const Channels& c) {
    return uint32_t(c[0] & 255) | uint32_t(c[1] & 255) << 8 | uint32_t(c[2] & 255) << 16 | uint32_t(c[3] & 255) << 24;
}

// Rounds up, so that a partly filled tile at the edge counts: size 10 with bits 2 gives 13 >> 2 =
// 3.
int Tiles(int size, int bits) { return (size + (1 << bits) - 1) >> bits; }

// ---- Prefix codes

struct Code {
    std::vector<int> lengths;
    std::vector<uint32_t> bits;  // as they are written, the first lowest
    size_t symbol_count = 0;

    // A code with a single symbol costs no bits, since the reader knows the symbol from the code
    // itself.
    void Write(BitWriter& writer, size_t symbol) const {
        if (symbol_count > 1) writer.Put(bits[symbol], lengths[symbol]);
    }
};

// Builds a Huffman tree by joining the two lightest trees until one is left; a symbol's length is
// the number of joins it went through. Unused symbols keep length 0. The counts must not be empty,
// because the longest length is looked up through an iterator.
std::vector<int> MakeLengths(std::vector<size_t> counts, int longest) {
    for (;;) {
        std::vector<int> lengths(counts.size());
        std::multimap<size_t, std::vector<size_t>> trees;
        for (size_t symbol = 0; symbol < counts.size(); ++symbol) {
            if (counts[symbol]) trees.emplace(counts[symbol], std::vector<size_t>{symbol});
        }
        // A lone symbol is never joined and would keep length 0, which stands for unused.
        if (trees.size() == 1) lengths[trees.begin()->second[0]] = 1;
        while (trees.size() > 1) {
            auto first = trees.extract(trees.begin()), second = trees.extract(trees.begin());
            first.mapped().insert(first.mapped().end(), second.mapped().begin(), second.mapped().end());
            for (const size_t symbol : first.mapped()) ++lengths[symbol];
            trees.emplace(first.key() + second.key(), std::move(first.mapped()));
        }
        if (*std::max_element(lengths.begin(), lengths.end()) <= longest) return lengths;
        // Halving brings the counts closer together and so flattens the tree; rounding up keeps a
        // used symbol above zero. Counts 1, 1, 2, 4 give lengths 3, 3, 2, 1. If 2 is the longest
        // allowed, they become 1, 1, 1, 2 and give 2, 2, 2, 2.
        for (size_t& count : counts) count = (count + 1) / 2;
    }
}

// Hands out canonical codes, by rising length and within a length by rising symbol, so that a
// reader can rebuild them from the lengths alone. Lengths 3, 3, 2, 1 give the codes 110, 111, 10
// and 0.
Code MakeCode(const std::vector<size_t>& counts, int longest) {
    Code code{MakeLengths(counts, longest), std::vector<uint32_t>(counts.size())};
    uint32_t next = 0;
    for (int length = 1; length <= longest; ++length, next <<= 1) {
        for (size_t symbol = 0; symbol < counts.size(); ++symbol) {
            if (code.lengths[symbol] != length) continue;
            ++code.symbol_count;
            // Prefix codes are read from their highest bit, but BitWriter puts the lowest first,
            // so the code is stored reversed: 110 becomes 011.
            for (int i = 0; i < length; ++i) code.bits[symbol] |= (next >> (length - 1 - i) & 1) << i;
            ++next;
        }
    }
    return code;
}

// Writes the lengths only, in the short form where it fits and otherwise packed by a second prefix
// code. The symbols in used rise, so the check of the last one covers both.
void WriteCode(BitWriter& writer, const Code& code, std::mt19937& random) {
    std::vector<size_t> used;
    for (size_t symbol = 0; symbol < code.lengths.size(); ++symbol) {
        if (code.lengths[symbol]) used.push_back(symbol);
    }
    // Neither form is used for an empty code; symbol 0 is named instead, and no token will ask for
    // it.
    if (used.empty()) used.push_back(0);
    if (used.size() <= 2 && used.back() < 256) {
        writer.Put(1, 1);
        writer.Put(uint32_t(used.size() - 1), 1);
        // The first symbol takes one bit if it is 0 or 1 and eight otherwise; a second one takes
        // eight in either case.
        const bool is_long = used[0] > 1;
        writer.Put(is_long, 1);
        writer.Put(uint32_t(used[0]), is_long ? 8 : 1);
        if (used.size() == 2) writer.Put(uint32_t(used[1]), 8);
        return;
    }

    struct Token {
        int code, extra, extra_bits;
    };
    std::vector<Token> tokens;
    // The zeros behind the last used symbol may be left out, provided the number of tokens is told
    // further down.
    const size_t end = random() % 2 ? used.back() + 1 : code.lengths.size();
    // The format has the reader start with 8 as the previous nonzero length, so a repeat may refer
    // to it before any length was written.
    int last = 8;
    for (size_t i = 0; i < end;) {
        const int length = code.lengths[i];
        size_t run = 1;
        while (i + run < end && code.lengths[i + run] == length) ++run;
        // Token 18 stands for 11 to 138 zeros, 17 for 3 to 10, and 16 for 3 to 6 repeats of the
        // last nonzero length. A run of 150 zeros becomes 138 and then 12, both as token 18.
        if (length == 0 && run >= 11) {
            run = std::min<size_t>(run, 138);
            tokens.push_back({18, int(run) - 11, 7});
        } else if (length == 0 && run >= 3) {
            tokens.push_back({17, int(run) - 3, 3});
        } else if (length == last && run >= 3) {
            run = std::min<size_t>(run, 6);
            tokens.push_back({16, int(run) - 3, 2});
        } else {
            run = 1;
            tokens.push_back({length, 0, 0});
        }
        // Zeros leave the remembered length alone: after 5, 0, 5, 5, 5 the last three can still be
        // a repeat of 5.
        if (length) last = length;
        i += run;
    }
    std::vector<size_t> counts(19);
    for (const Token& token : tokens) ++counts[token.code];
    // These lengths are written in three bits each, hence the limit of 7.
    const Code length_code = MakeCode(counts, 7);
    writer.Put(0, 1);
    // The field holds the number of lengths less 4, so 15 announces all 19, in the order the
    // format prescribes.
    writer.Put(15, 4);
    for (const int symbol : {17, 18, 0, 1, 2, 3, 4, 5, 16, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}) writer.Put(length_code.lengths[symbol], 3);
    const bool tells_count = end < code.lengths.size() || tokens.size() > 1;
    writer.Put(tells_count, 1);
    if (tells_count) {
        // The width of the next field is 2 + 2 * 4 = 10 bits.
        writer.Put(4, 3);
        // The format counts from 2. There are at least two tokens here: one token can't reach a
        // symbol from 256 on, nor describe three or more used symbols.
        writer.Put(uint32_t(tokens.size() - 2), 10);
    }
    for (const Token& token : tokens) {
        length_code.Write(writer, token.code);
        writer.Put(token.extra, token.extra_bits);
    }
}

// ---- Pixels

struct PrefixCoded {
    int symbol, extra_bits;
    uint32_t extra;
};
// Splits a value from 1 up into a symbol and extra bits: the symbol tells the highest bit of value
// - 1 and the one below it, the extra bits are the rest. For 11, rest is 10 = 1010 in binary,
// highest is 3, and the result is symbol 6 with 2 extra bits holding 2.
PrefixCoded EncodePrefix(uint32_t value) {
    if (value <= 4) return {int(value) - 1, 0, 0};
    const uint32_t rest = value - 1;
    int highest = 31;
    while (!(rest >> highest)) --highest;
    const int extra_bits = highest - 1;
    return {2 * highest + int(rest >> extra_bits & 1), extra_bits, rest & ((1u << extra_bits) - 1)};
}

// Pixels close by in two dimensions have the codes 1 to 120; other distances are moved up by 120.
// At width 10 a distance of 10, straight above, has code 1, and 9, above and one to the right, has
// code 4.
uint32_t DistanceCode(size_t distance, int width) {
    for (int i = 0; i < 120; ++i) {
        // In narrow pictures an offset to the right can come out below 1, which the format reads
        // as 1.
        if (std::max(1, kNearOffsets[i][1] * width + kNearOffsets[i][0]) == int(distance)) return i + 1;
    }
    return uint32_t(distance) + 120;
}

struct PixelToken {
    // Index of the token's first pixel, which decides the group of codes it is written with.
    size_t at;
    // Below 256 the green of a literal, from 256 to 279 a copy length, from 280 on a slot of the
    // color cache.
    int green;  // symbol
    uint32_t literal = 0;
    PrefixCoded length{}, distance{};
};

std::vector<PixelToken> MakeTokens(const Picture& picture, int cache_bits, bool copies, std::mt19937& random) {
    const std::vector<uint32_t>& pixels = picture.pixels;
    std::vector<PixelToken> tokens;
    std::vector<uint32_t> cache(size_t(1) << cache_bits);
    // The top bits of the 32-bit product choose the slot. Without a cache there is a single slot,
    // which also avoids a shift by 32.
    auto slot = [&](uint32_t color) -> uint32_t& { return cache[cache_bits ? 0x1e35a7bdu * color >> (32 - cache_bits) : 0]; };
    for (size_t at = 0; at < pixels.size();) {
        size_t longest = 0, distance = 0;
        for (int tries = copies ? 12 : 0; tries--;) {
            // Tries four random distances, then those around one row back, then 1 to 4. In narrow
            // pictures width - 5 + tries can be zero or negative; as size_t a negative value is
            // huge, so the next line drops both.
            const size_t far = tries < 4 ? 1 + tries : tries < 8 ? picture.width - 5 + tries : 1 + random() % (at + 1);
            if (far == 0 || far > at) continue;
            // The source may overlap the target: with far = 1 a run of one color is a single copy.
            // 4096 is the longest length the format can express.
            size_t length = 0;
            while (at + length < pixels.size() && length < 4096 && pixels[at + length] == pixels[at + length - far]) ++length;
            if (length > longest) longest = length, distance = far;
        }
        PixelToken token{at, 0};
        size_t count = 1;
        if (longest >= 3) {
            count = longest;
            token.length = EncodePrefix(uint32_t(longest));
            token.distance = EncodePrefix(DistanceCode(distance, picture.width));
            // A length of 4096 gives symbol 23, hence 279, just short of the cache slots.
            token.green = 256 + token.length.symbol;
        } else if (cache_bits && slot(pixels[at]) == pixels[at]) {
            token.green = 280 + int(0x1e35a7bdu * pixels[at] >> (32 - cache_bits));
        } else {
            token.literal = pixels[at];
            token.green = pixels[at] >> 8 & 255;
        }
        tokens.push_back(token);
        // The reader puts copied pixels into its cache too, so each pixel of the token goes in, or
        // later slots would differ.
        for (; count--; ++at) slot(pixels[at]) = pixels[at];
    }
    return tokens;
}

// Writes one entropy-coded picture. The side pictures pass is_top as false, because the format
// gives them neither the flag nor the picture for several groups.
void WritePixels(BitWriter& writer, const Picture& picture, const LosslessWriterOptions& options, bool is_top, std::mt19937& random) {
    writer.Put(options.cache_bits > 0, 1);
    if (options.cache_bits) writer.Put(options.cache_bits, 4);

    Picture groups{Tiles(picture.width, options.tile_bits), Tiles(picture.height, options.tile_bits), {}};
    const int group_count = is_top ? options.group_count : 1;
    if (is_top) writer.Put(group_count > 1, 1);
    if (group_count > 1) {
        // The reader takes the highest group number plus one as the count of groups, so the first
        // tile is given the last group. The number sits from bit 8 up, with its low byte in green.
        for (int i = 0; i < groups.width * groups.height; ++i)
            groups.pixels.push_back(uint32_t(i ? random() % group_count : group_count - 1) << 8);
        writer.Put(options.tile_bits - 2, 3);
        WritePixels(writer, groups, {}, false, random);
    }
    // A copy that runs on into another tile keeps the group of its first pixel.
    auto group_of = [&](const PixelToken& token) {
        const int x = int(token.at % picture.width), y = int(token.at / picture.width);
        return group_count > 1 ? groups.At(x >> options.tile_bits, y >> options.tile_bits) >> 8 : 0;
    };

    const std::vector<PixelToken> tokens = MakeTokens(picture, options.cache_bits, options.copies, random);
    const size_t green_codes = 280 + (options.cache_bits ? size_t(1) << options.cache_bits : 0);
    std::vector<std::array<std::vector<size_t>, 5>> counts(
        group_count, {std::vector<size_t>(green_codes), std::vector<size_t>(256), std::vector<size_t>(256), std::vector<size_t>(256),
                      std::vector<size_t>(40)});
    // The five codes are green with lengths and slots, red, blue, alpha and distance. This pass
    // has to count just what the last loop writes, since a symbol not counted has no code.
    for (const PixelToken& token : tokens) {
        auto& group = counts[group_of(token)];
        ++group[0][token.green];
        if (token.green < 256)
            ++group[1][token.literal >> 16 & 255], ++group[2][token.literal & 255], ++group[3][token.literal >> 24];
        else if (token.green < 280)
            ++group[4][token.distance.symbol];
    }
    std::vector<std::array<Code, 5>> codes(group_count);
    for (int group = 0; group < group_count; ++group) {
        for (int i = 0; i < 5; ++i) WriteCode(writer, codes[group][i] = MakeCode(counts[group][i], kLongestCode), random);
    }
    for (const PixelToken& token : tokens) {
        const auto& group = codes[group_of(token)];
        group[0].Write(writer, token.green);
        if (token.green < 256) {
            group[1].Write(writer, token.literal >> 16 & 255);
            group[2].Write(writer, token.literal & 255);
            group[3].Write(writer, token.literal >> 24);
        } else if (token.green < 280) {
            // The extra bits of the length come before the distance symbol, the order in which
            // they are read.
            writer.Put(token.length.extra, token.length.extra_bits);
            group[4].Write(writer, token.distance.symbol);
            writer.Put(token.distance.extra, token.distance.extra_bits);
        }
    }
}

// ---- Transforms

Channels Average(const Channels& a, const Channels& b) {
    Channels result;
    for (int i = 0; i < 4; ++i) result[i] = (a[i] + b[i]) / 2;
    return result;
}

// Works on pixels before the transform, which the reader has restored by the time it needs them.
// The first row and column ignore the mode, so the switch can rely on a left and an upper
// neighbor.
Channels Predict(const Picture& picture, int x, int y, int mode) {
    const Channels black{0, 0, 0, 255};
    if (x == 0 && y == 0) return black;
    if (y == 0) return Split(picture.At(x - 1, 0));
    const Channels top = Split(picture.At(x, y - 1));
    if (x == 0) return top;
    const Channels left = Split(picture.At(x - 1, y)), top_left = Split(picture.At(x - 1, y - 1));
    // To the right of the last pixel above lies, in memory, the first of this row.
    const Channels top_right = Split(x + 1 < picture.width ? picture.At(x + 1, y - 1) : picture.At(0, y));
    Channels result;
    switch (mode) {
        case 1:
            return left;
        case 2:
            return top;
        case 3:
            return top_right;
        case 4:
            return top_left;
        case 5:
            return Average(Average(left, top_right), top);
        case 6:
            return Average(left, top_left);
        case 7:
            return Average(left, top);
        case 8:
            return Average(top_left, top);
        case 9:
            return Average(top, top_right);
        case 10:
            return Average(Average(left, top_left), Average(top, top_right));
        case 11: {
            int to_left = 0, to_top = 0;
            for (int i = 0; i < 4; ++i) {
                // The estimate less left equals top less top_left, so left wins if the row above
                // changes less here than the left column does. A tie goes to top.
                const int estimate = left[i] + top[i] - top_left[i];
                to_left += std::abs(estimate - left[i]);
                to_top += std::abs(estimate - top[i]);
            }
            return to_left < to_top ? left : top;
        }
        case 12:
            for (int i = 0; i < 4; ++i) result[i] = std::clamp(left[i] + top[i] - top_left[i], 0, 255);
            return result;
        case 13: {
            const Channels average = Average(left, top);
            // The division rounds toward zero: with average 10 and top_left 13 it gives 10 - 1 =
            // 9, where a shift would give 8.
            for (int i = 0; i < 4; ++i) result[i] = std::clamp(average[i] + (average[i] - top_left[i]) / 2, 0, 255);
            return result;
        }
        // Modes 0, 14 and 15 end up here.
        default:
            return black;
    }
}

// Both operands count as signed bytes, and a factor of 32 stands for one: 0xf0 is -16, and with
// color 64 the result is -1024 >> 5 = -32.
int Delta(uint32_t factor, int color) { return int8_t(factor) * int8_t(color) >> 5; }

// The colors in rising order without repeats, as a picture one row high; nothing if there are more
// than 256.
std::optional<Picture> MakePalette(const Picture& picture) {
    Picture palette{0, 1, picture.pixels};
    std::sort(palette.pixels.begin(), palette.pixels.end());
    palette.pixels.erase(std::unique(palette.pixels.begin(), palette.pixels.end()), palette.pixels.end());
    palette.width = int(palette.pixels.size());
    return palette.width > 256 ? std::nullopt : std::optional(palette);
}

// Writes one transform with its data and changes the picture to what remains to be coded. A
// palette that can't be made returns before the first bit, so the stream holds no trace of it.
void WriteTransform(BitWriter& writer, Picture& picture, LosslessTransform::Kind kind, const LosslessWriterOptions& options,
                    std::mt19937& random) {
    const std::optional<Picture> palette = MakePalette(picture);
    if (kind == LosslessTransform::kColorIndexing && !palette) return;
    writer.Put(1, 1);
    writer.Put(kind, 2);
    // The loops read from this copy, because the picture is overwritten on the way and predictions
    // need unchanged neighbors.
    const Picture original = picture;

    if (kind == LosslessTransform::kColorIndexing) {
        writer.Put(uint32_t(palette->width - 1), 8);
        Picture differences = *palette;
        // The palette is stored as differences between neighboring colors, channel by channel
        // modulo 256.
        for (int i = 1; i < palette->width; ++i) {
            Channels color = Split(palette->pixels[i]), before = Split(palette->pixels[i - 1]);
            for (int j = 0; j < 4; ++j) color[j] -= before[j];
            differences.pixels[i] = Join(color);
        }
        WritePixels(writer, differences, {}, false, random);
        // Few colors let several indices share a pixel: up to 2 colors eight, up to 4 four, up to
        // 16 two.
        const int bits = palette->width > 16 ? 0 : palette->width > 4 ? 1 : palette->width > 2 ? 2 : 3;
        picture.width = Tiles(original.width, bits);
        picture.pixels.assign(size_t(picture.width) * picture.height, 0xff000000);
        for (int y = 0; y < original.height; ++y) {
            for (int x = 0; x < original.width; ++x) {
                const auto found = std::lower_bound(palette->pixels.begin(), palette->pixels.end(), original.At(x, y));
                // Indices lie in the green byte, the leftmost lowest. With 3 colors bits is 2, so
                // x = 5 goes to pixel 1 at shift 8 + 1 * 2 = 10.
                const int shift = 8 + (x & ((1 << bits) - 1)) * (8 >> bits);
                picture.pixels[size_t(y) * picture.width + (x >> bits)] |= uint32_t(found - palette->pixels.begin()) << shift;
            }
        }
        return;
    }

    Picture tiles{Tiles(picture.width, options.tile_bits), Tiles(picture.height, options.tile_bits), {}};
    if (kind != LosslessTransform::kSubtractGreen) {
        // The kind numbered 0 has a mode from 0 to 15 in green; the other uses three bytes as
        // factors.
        for (int i = 0; i < tiles.width * tiles.height; ++i) tiles.pixels.push_back(uint32_t(random()) & (kind ? 0xffffff : 0xf00));
        writer.Put(options.tile_bits - 2, 3);
        WritePixels(writer, tiles, {}, false, random);
    }
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            Channels pixel = Split(original.At(x, y));
            if (kind == LosslessTransform::kSubtractGreen) {
                pixel[0] -= pixel[1];
                pixel[2] -= pixel[1];
            } else if (const uint32_t tile = tiles.At(x >> options.tile_bits, y >> options.tile_bits);
                       kind == LosslessTransform::kPredictor) {
                const Channels prediction = Predict(original, x, y, int(tile >> 8));
                for (int i = 0; i < 4; ++i) pixel[i] -= prediction[i];
            } else {
                // Blue comes first because it needs the red that the next line changes; a reader
                // restores red before blue.
                pixel[0] -= Delta(tile >> 8, pixel[1]) + Delta(tile >> 16, pixel[2]);
                pixel[2] -= Delta(tile, pixel[1]);
            }
            picture.pixels[size_t(y) * picture.width + x] = Join(pixel);
        }
    }
}

}  // namespace

// Appends the lowest bits of value, lowest first, and starts a zero byte whenever the last one is
// full.
void BitWriter::Put(uint32_t value, int bits) {
    for (int i = 0; i < bits; ++i) {
        if (free_bits_ == 0) {
            bytes += '\0';
            free_bits_ = 8;
        }
        bytes.back() = char(bytes.back() | (value >> i & 1) << (8 - free_bits_--));
    }
}

std::string WriteLossless(const Picture& picture, const LosslessWriterOptions& options, std::mt19937& random) {
    BitWriter writer;
    writer.Put(0x2f, 8);
    // Sizes are stored less one, so 14 bits reach from 1 to 16384.
    writer.Put(picture.width - 1, 14);
    writer.Put(picture.height - 1, 14);
    writer.Put(std::any_of(picture.pixels.begin(), picture.pixels.end(), [](uint32_t pixel) { return pixel >> 24 < 255; }), 1);
    writer.Put(0, 3);
    Picture coded = picture;
    // Each transform works on the result of the one before; a reader undoes them in reverse. The
    // zero bit behind the loop ends the list.
    for (const LosslessTransform::Kind kind : options.transforms) WriteTransform(writer, coded, kind, options, random);
    writer.Put(0, 1);
    WritePixels(writer, coded, options, true, random);
    return writer.bytes;
}

// Bytes above count are dropped: 0x1234 in 2 bytes is 34 12.
std::string LittleEndian(uint64_t value, int count) {
    std::string bytes;
    for (int i = 0; i < count; ++i) bytes += char(value >> 8 * i);
    return bytes;
}

// The size leaves out the padding byte: a payload of 5 is announced as 5 but the chunk takes 4 + 4
// + 5 + 1 = 14 bytes.
std::string RiffChunk(const std::string& tag, const std::string& payload) {
    return tag + LittleEndian(payload.size(), 4) + payload + std::string(payload.size() % 2, '\0');
}

std::string WrapInRiff(const std::string& stream) { return RiffChunk("RIFF", "WEBP" + RiffChunk("VP8L", stream)); }

}  // namespace net::webp

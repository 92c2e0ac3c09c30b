/*
 * Decodes a lossless WebP picture, or the alpha of a lossy one that is written the same way. The
 * header holds transforms and prefix codes, and some of these contain small pictures that go
 * through the same ReadPixelCodes() and DecodePixels() as the main one. Decoded pixels stay in a
 * buffer for the whole picture, since copies may reach back to its first pixel. Finished rows
 * leave it in batches, through the inverse transforms in reverse order, for the output or an alpha
 * plane. Between calls, progress_ holds where reading stands and rows_output_ which rows have been
 * delivered, so the header must be read before any rows.
 */
#include "net/webp/vp8l_decoder.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "net/webp/alpha_kernels.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

constexpr int kRowsAtOnce = 16;                            // that go through the transforms
constexpr int kMostBitsOfAPixel = 4 * kLongestPrefixCode;  // a copy takes fewer
constexpr int kImageHeaderBits = 8 + 14 + 14 + 1 + 3;
constexpr int kLargestColorCacheBits = 11;

// Rounds up, so that a partly filled block at the edge counts: 9 pixels in blocks of 4 give (9 +
// 3) >> 2 = 3.
constexpr int SubSampledSize(int size, int bits) { return (size + (1 << bits) - 1) >> bits; }

// The first distance codes stand for the pixels around the current one, the nearest first.
struct Offset {
    int8_t x, y;  // to the left, upwards
};
constexpr int kNearCodes = 120;
// Row 0 has only the 8 pixels to the left; the 7 rows above have 16 each, from 7 to the right to 8
// to the left: 8 + 112 = 120.
constexpr std::array<Offset, kNearCodes> MakeNearOffsets() {
    std::array<Offset, kNearCodes> offsets{};
    size_t count = 0;
    for (int y = 0; y <= 7; ++y) {
        for (int x = y ? -7 : 1; x <= 8; ++x) offsets[count++] = {int8_t(x), int8_t(y)};
    }
    std::sort(offsets.begin(), offsets.end(), [](Offset a, Offset b) {
        // Orders by squared distance, then by |x|, then left before right. The pixel above (0, 1)
        // gets 32 and the one to the left (1, 0) gets 34, so they become codes 1 and 2. No two
        // offsets share a key, so the result doesn't depend on how the sort treats equals.
        auto order = [](Offset o) { return ((o.x * o.x + o.y * o.y) * 16 + (o.x < 0 ? -o.x : o.x)) * 2 + (o.x < 0); };
        return order(a) < order(b);
    });
    return offsets;
}
constexpr std::array<Offset, kNearCodes> kNearOffsets = MakeNearOffsets();

// Codes begin at 1. In a picture 100 wide, code 1 is the pixel above, at distance 100, and code
// 121 is plain distance 1. In a very narrow picture an offset to the right can come out at 0 or
// less, hence the lower limit of 1.
size_t DistanceFromCode(uint32_t code, int width) {
    if (code > kNearCodes) return code - kNearCodes;
    const Offset offset = kNearOffsets[code - 1];
    return size_t(std::max(1, offset.y * width + offset.x));
}

// Lengths and distances: the symbol tells the highest bits and how many more follow.
uint32_t ReadPrefixCoded(uint32_t symbol, LosslessBitReader& reader) {
    // Symbols 0 to 3 are the values 1 to 4. Symbol 6 has two extra bits and covers (2 << 2) + 1 =
    // 9 to 12; symbol 7 goes on with 13 to 16.
    if (symbol < 4) return symbol + 1;
    const int extra_bits = int(symbol - 2) >> 1;
    return ((2 + (symbol & 1)) << extra_bits) + reader.ReadBits(extra_bits) + 1;
}

// Stores a literal pixel and gives 0; or gives the green symbol of something else, from kLiteralCodes on.
inline uint32_t ReadPixel(const CodeGroup& group, LosslessBitReader& reader, uint32_t& pixel) {
    // Such a group takes no bits at all: its pixel is known beforehand.
    if (group.single_code) {
        pixel = group.literal_bits;
        return 0;
    }
    reader.FillWindow();
    // One look replaces up to four symbols. An entry holds either a whole pixel or a green symbol
    // that isn't a literal, and the number of bits to skip for it.
    if (group.packed_lookup_on) {
        const CodeGroup::PackedEntry& entry = group.packed_lookup[reader.Peek() & ((1 << CodeGroup::kPackedBits) - 1)];
        reader.Skip(entry.bits);
        if (!entry.is_pixel) return entry.value;
        pixel = entry.value;
        return 0;
    }
    const uint32_t green = ReadSymbol(group.tables[CodeGroup::kGreen], reader);
    if (green >= kLiteralCodes) return green;
    if (group.single_literal) {
        pixel = group.literal_bits | green << 8;
        return 0;
    }
    const uint32_t red = ReadSymbol(group.tables[CodeGroup::kRed], reader);
    const uint32_t blue = ReadSymbol(group.tables[CodeGroup::kBlue], reader);
    // The parts are joined by OR, so literal_bits must be 0 in the channels that are read here. It
    // supplies the alpha when that has a single value.
    pixel = group.literal_bits | red << 16 | green << 8 | blue;
    if (group.single_alpha) return 0;
    static_assert(3 * kLongestPrefixCode <= LosslessBitReader::kFullWindow);
    reader.FillWindow();
    pixel |= ReadSymbol(group.tables[CodeGroup::kAlpha], reader) << 24;
    return 0;
}

struct Copy {
    size_t length, distance;
};
// The green symbol has already told the class of the length. Its extra bits come next in the
// stream, then the distance symbol and the extra bits of that.
inline Copy ReadCopy(uint32_t length_symbol, const CodeGroup& group, int width, LosslessBitReader& reader) {
    const size_t length = ReadPrefixCoded(length_symbol, reader);
    reader.FillWindow();
    const uint32_t distance_symbol = ReadSymbol(group.tables[CodeGroup::kDistance], reader);
    return {length, DistanceFromCode(ReadPrefixCoded(distance_symbol, reader), width)};
}

// Copies may overlap what they write, and then repeat it.
template <class Pixel>
void CopyPixels(Pixel* to, size_t distance, size_t count) {
    // The caller must have checked that `distance` pixels exist before `to`.
    const Pixel* from = to - distance;
    if (distance >= count) {
        std::copy_n(from, count, to);
    } else if (distance == 1) {
        std::fill_n(to, count, *from);
    } else {
        // Has to go forwards one by one, as it reads what it has just written: after A B, distance
        // 2 and count 5 give A B A B A.
        for (size_t i = 0; i < count; ++i) to[i] = from[i];
    }
}

}  // namespace

void Vp8lDecoder::SetBuffer(std::span<const uint8_t> data, bool is_complete) {
    data_ = data;
    is_complete_ = is_complete;
    progress_.reader.SetBuffer(data);
}

// Clearing output_ also tells DecodeLosslessImage() to set up its buffers again.
DecodeStatus Vp8lDecoder::DecodeLosslessHeader(RowIo& io) {
    progress_ = {};
    progress_.reader = LosslessBitReader(data_);
    transforms_.clear();
    codes_ = {};
    pixels_.reset();
    output_.reset();
    try {
        return ReadHeader(io);
    } catch (const std::bad_alloc&) { return kNoMemory; }
}

DecodeStatus Vp8lDecoder::ReadHeader(RowIo& io) {
    bool alpha_present;
    io = {};
    if (!ReadVp8lImageInfo(data_, io.width, io.height, alpha_present)) return kCorruptData;
    io_ = io;
    // ReadVp8lImageInfo() has already taken the values out of these 40 bits; here they are only
    // passed over, 20 at a time.
    progress_.reader.ReadBits(kImageHeaderBits / 2);
    progress_.reader.ReadBits(kImageHeaderBits / 2);
    return ReadTransformsAndCodes() ? kOk : kCorruptData;
}

bool Vp8lDecoder::ReadTransformsAndCodes() {
    // A palette may narrow coded_width_ on the way, and whatever is read after it uses the
    // narrower width.
    coded_width_ = io_.width;
    while (progress_.reader.ReadBits(1)) {
        if (!ReadTransform(coded_width_, io_.height)) return false;
    }
    return ReadPixelCodes(coded_width_, io_.height, true, progress_, codes_);
}

bool Vp8lDecoder::ReadTransform(int& width, int height) {
    LosslessTransform transform;
    transform.kind = LosslessTransform::Kind(progress_.reader.ReadBits(2));
    // Each kind may occur once, which also ends the caller's loop after four transforms at most.
    for (const LosslessTransform& earlier : transforms_) {
        if (earlier.kind == transform.kind) return false;
    }
    // Noted before a palette narrows `width`: this is the width that the inverse transform has to
    // restore.
    transform.width = width;
    transform.height = height;
    switch (transform.kind) {
        case LosslessTransform::kPredictor:
        case LosslessTransform::kCrossColor:
            transform.bits = 2 + int(progress_.reader.ReadBits(3));
            if (!ReadSubImage(SubSampledSize(width, transform.bits), SubSampledSize(height, transform.bits), transform.data)) return false;
            break;
        case LosslessTransform::kColorIndexing: {
            const int color_count = 1 + int(progress_.reader.ReadBits(8));
            // With few colors, one pixel holds 2, 4 or 8 indices. Five colors give bits = 1, so a
            // row of 300 pixels is coded as 150.
            transform.bits = color_count > 16 ? 0 : color_count > 4 ? 1 : color_count > 2 ? 2 : 3;
            width = SubSampledSize(width, transform.bits);
            if (!ReadSubImage(color_count, 1, transform.data)) return false;
            // Each color is written as the difference from the one before: just as a row predicted from the left.
            kLosslessPredictors[1](transform.data.data() + 1, transform.data.data(), color_count - 1);
            // Room for each index that can be written, so that one beyond the palette finds a zero
            // pixel and not the end of the table. Five colors grow to 1 << (8 >> 1) = 16 entries.
            transform.data.resize(size_t(1) << (8 >> transform.bits));
            break;
        }
        case LosslessTransform::kSubtractGreen:
            break;
    }
    transforms_.push_back(std::move(transform));
    return true;
}

bool Vp8lDecoder::ReadPixelCodes(int width, int height, bool is_top, Progress& progress, PixelCodes& codes) {
    LosslessBitReader& reader = progress.reader;
    if (reader.ReadBits(1)) {
        const int bits = int(reader.ReadBits(4));
        if (bits < 1 || bits > kLargestColorCacheBits) return false;
        progress.cache = ColorCache(bits);
    }
    size_t group_count = 1;
    // Only the main picture may have a map of groups. As the map is itself read with `is_top`
    // false, the recursion stops there.
    if (is_top && reader.ReadBits(1)) {
        codes.map_bits = 2 + int(reader.ReadBits(3));
        codes.map_width = SubSampledSize(width, codes.map_bits);
        // ReadSubImage() moves progress_.reader on, and `reader` sees that only because the main
        // picture is read with progress_ itself.
        if (!ReadSubImage(codes.map_width, SubSampledSize(height, codes.map_bits), codes.group_map)) return false;
        for (uint32_t& pixel : codes.group_map) {
            // The group's number is in red and green: 0xff000102 means group 1. The highest number
            // tells how many groups of codes follow.
            pixel = pixel >> 8 & 0xffff;
            group_count = std::max<size_t>(group_count, pixel + 1);
        }
    }
    // The size of the cache is needed here because its entries are further symbols of the green
    // code.
    return codes.codes.Read(reader, progress.cache.Size(), group_count);
}

// Small pictures within the header have codes of their own, but no transforms.
bool Vp8lDecoder::ReadSubImage(int width, int height, std::vector<uint32_t>& pixels) {
    // The small picture gets a color cache and a pixel count of its own; only the reader's
    // position goes back to progress_.
    Progress progress;
    progress.reader = progress_.reader;
    PixelCodes codes;
    if (!ReadPixelCodes(width, height, false, progress, codes)) return false;
    pixels.resize(size_t(width) * height);
    // Passing `true` for `is_complete` makes missing data an error and not a pause: a header is
    // read in one go or begun again.
    if (DecodePixels(codes, progress, pixels.data(), width, height, height, true, nullptr) != kOk) return false;
    progress_.reader = progress.reader;
    return true;
}

// Goes on from progress.pixels_decoded to the end of row `last_row` - 1. A copy may run beyond
// that, so `pixels` must have room for the full height, and the next call starts behind the copy.
// Single bytes keep only the green, which is enough only without a color cache.
template <class Pixel>
DecodeStatus Vp8lDecoder::DecodePixels(const PixelCodes& codes, Progress& progress, Pixel* const pixels, const int width, const int height,
                                       const int last_row, const bool is_complete, const RowHook& row_hook) {
    Pixel* next = pixels + progress.pixels_decoded;
    Pixel* const end = pixels + size_t(width) * height;
    Pixel* const last = pixels + size_t(width) * last_row;
    int x = int(progress.pixels_decoded % width), y = int(progress.pixels_decoded / width);
    // A copy of our own stays in registers.
    LosslessBitReader reader = progress.reader;

    ColorCache& cache = progress.cache;
    const size_t cache_size = cache.Size();
    // Pixels from here to `next` are decoded but not yet in the cache. They go in, in order,
    // before a lookup, a save, and at the end of a row or a copy, so none are left over when kOk
    // is returned.
    const Pixel* uncached = next;
    auto fill_cache = [&] {
        if (!cache_size) return;
        while (uncached < next) cache.Insert(*uncached++);
    };
    auto end_rows = [&] {
        // One copy can finish several rows: with width 10, x = 8 and length 25 make 33, which is
        // three rows and x = 3.
        for (; x >= width; x -= width) {
            ++y;
            if (row_hook && y <= last_row && y % kRowsAtOnce == 0) row_hook(y);
        }
    };

    // A pause leads back to the first pixel for which the data might not have been enough.
    Progress saved;
    bool must_save = !is_complete;
    // With a single group the mask is ~0, and the group is looked up only at x = 0.
    const int block_mask = codes.group_map.empty() ? ~0 : (1 << codes.map_bits) - 1;
    // Decoding may resume in the middle of a block, where the loop wouldn't look the group up.
    const CodeGroup* group = next < last ? &codes.codes.Group(codes.GroupIndex(x, y)) : nullptr;
    while (next < last) {
        // Checked before each pixel until the rest could be too short for one. The state is saved
        // just once, as it includes a copy of the cache; what is decoded after it is decoded again
        // after a pause.
        if (must_save && reader.BitsLeft() < kMostBitsOfAPixel) {
            fill_cache();
            saved = {reader, size_t(next - pixels), cache};
            must_save = false;
        }
        if ((x & block_mask) == 0) group = &codes.codes.Group(codes.GroupIndex(x, y));
        uint32_t pixel = 0;
        const uint32_t symbol = ReadPixel(*group, reader, pixel);
        if (symbol >= kLiteralCodes + kLengthCodes) {
            fill_cache();
            pixel = cache.Lookup(symbol - kLiteralCodes - kLengthCodes);
        } else if (symbol >= kLiteralCodes) {
            const auto [length, distance] = ReadCopy(symbol - kLiteralCodes, *group, width, reader);
            // Must come before the checks of the copy: past the end, its values mean nothing, and
            // a pause would be taken for corrupt data.
            if (reader.IsPastEnd()) break;
            if (distance > size_t(next - pixels) || length > size_t(end - next)) return kCorruptData;
            CopyPixels(next, distance, length);
            next += length;
            x += int(length);
            end_rows();
            fill_cache();
            // A copy may end in the middle of another block, where the test of block_mask doesn't
            // notice the change.
            if (next < last) group = &codes.codes.Group(codes.GroupIndex(x, y));
            continue;
        }
        if (reader.IsPastEnd()) break;
        *next++ = Pixel(sizeof(Pixel) == 1 ? pixel >> 8 : pixel);
        if (++x == width) {
            end_rows();
            fill_cache();
        }
    }
    if (reader.IsPastEnd()) {
        if (is_complete) return kCorruptData;
        // The reader can't get past the end without the save above having happened. This also
        // takes back what went into the cache since then.
        progress = std::move(saved);
        return kPaused;
    }
    // Hands over the last rows, which needn't fill a batch. `y` may lie beyond `last_row` after a
    // long copy.
    if (row_hook) row_hook(std::min(y, last_row));
    progress.reader = reader;
    progress.pixels_decoded = size_t(next - pixels);
    return kOk;
}

DecodeStatus Vp8lDecoder::DecodeLosslessImage(DecodeParams& params) {
    try {
        if (!output_) {
            if (const DecodeStatus status = SetUpImage(params); status != kOk) return status;
        }
        // Rows below the crop aren't decoded. After a pause the hook may name rows that are
        // already out; OutputRows() passes over them.
        const DecodeStatus status = DecodePixels(codes_, progress_, pixels_.get(), coded_width_, io_.height, io_.crop_y1, is_complete_,
                                                 [this](int end_row) { OutputRows(end_row, nullptr); });
        params.last_y = output_->RowsEmitted();
        return status;
    } catch (const std::bad_alloc&) { return kNoMemory; }
}

DecodeStatus Vp8lDecoder::SetUpImage(DecodeParams& params) {
    if (!ApplyOptionsToIo(params.options, io_, kModeBgra) || !FitsOutput(io_, *params.output)) return kBadArgument;
    // The full height, even when cropped, because a copy may run on below the last row wanted.
    pixels_ = AllocateArray<uint32_t>(uint64_t(coded_width_) * io_.height);
    if (!pixels_) return kNoMemory;
    row_cache_.resize(size_t(io_.width) * (1 + kRowsAtOnce));
    rows_output_ = 0;
    // Comes last: after a failure output_ is still empty, and the next call sets up from the
    // start.
    output_.emplace(io_, *params.output);
    return kOk;
}

void Vp8lDecoder::OutputRows(int end_row, uint8_t* alpha_plane) {
    // The spare row in front is for the row above, which the transforms may look back to.
    uint32_t* const rows = row_cache_.data() + io_.width;
    while (rows_output_ < end_row) {
        const int batch_end = std::min(end_row, rows_output_ + kRowsAtOnce);
        const uint32_t* finished = pixels_.get() + size_t(coded_width_) * rows_output_;
        for (auto transform = transforms_.rbegin(); transform != transforms_.rend(); ++transform) {
            // The first transform reads from pixels_ and writes to the row cache, and the others
            // work in place there. pixels_ itself must stay as decoded, since later copies take
            // from it.
            ApplyInverseTransform(*transform, rows_output_, batch_end, finished, rows);
            finished = rows;
        }
        if (alpha_plane) {
            const uint8_t* const green = reinterpret_cast<const uint8_t*>(finished) + 1;
            // Rows lie without gaps in the source and in the plane, so the batch goes over as one
            // long row.
            GatherAlpha(green, 0, io_.width * (batch_end - rows_output_), 1, alpha_plane + size_t(io_.width) * rows_output_, 0);
        } else {
            output_->WriteRows(finished, rows_output_, batch_end);
        }
        rows_output_ = batch_end;
    }
}

// As the alpha of a lossy picture

bool Vp8lDecoder::DecodeLosslessAlphaHeader(int width, int height) {
    // Resets nothing, so it needs a fresh decoder that has been given its data by SetBuffer().
    io_ = {.width = width, .height = height};
    if (!ReadTransformsAndCodes()) return false;
    const uint64_t count = uint64_t(coded_width_) * height;
    // Then a pixel is nothing but palette indices in its green, and a byte each will do in place
    // of a word. With a color cache, whole pixels would be needed for the lookups.
    if (transforms_.size() == 1 && transforms_[0].kind == LosslessTransform::kColorIndexing && !progress_.cache.Size()) {
        indices_ = AllocateArray<uint8_t>(count);
        return indices_ != nullptr;
    }
    row_cache_.resize(size_t(width) * (1 + kRowsAtOnce));
    pixels_ = AllocateArray<uint32_t>(count);
    return pixels_ != nullptr;
}

bool Vp8lDecoder::DecodeLosslessAlphaRows(int end_row, uint8_t* plane) {
    const auto decode = [&](auto* pixels, const RowHook& row_hook) {
        // No pauses here: data that ends before `end_row` makes the call fail.
        return DecodePixels(codes_, progress_, pixels, coded_width_, io_.height, end_row, true, row_hook) == kOk;
    };
    if (!indices_) return decode(pixels_.get(), [&](int rows) { OutputRows(rows, plane); });
    if (!decode(indices_.get(), nullptr)) return false;
    // The rows from the previous `end_row` on are still to be expanded, so `end_row` must not go
    // down from one call to the next.
    const size_t first_row = size_t(std::exchange(rows_output_, end_row));
    // Rows of indices are coded_width_ bytes apart, those of the plane io_.width: 150 and 300 when
    // two indices share a byte.
    ExpandColorIndexAlpha(transforms_[0], end_row - int(first_row), indices_.get() + first_row * coded_width_,
                          plane + first_row * io_.width);
    return true;
}

}  // namespace net::webp

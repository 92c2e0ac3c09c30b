/*
 * Decodes an alpha plane in steps, as far down as the caller asks. The first call runs Begin,
 * which reads the header byte and allocates the plane. Each call then adds the rows after
 * rows_decoded_, copied or from the lossless decoder, undoes their filter and, if the header wants
 * it, smooths the cropped part.
 */
#include "net/webp/alpha_decoder.h"

#include <algorithm>
#include <utility>

#include "net/webp/alpha_kernels.h"

namespace net::webp {

bool AlphaDecoder::Begin(std::span<const uint8_t> chunk) {
    if (chunk.size() < 2) return false;
    // Byte 0x15 means method 1, filter 1 and preprocessing 1; 0x40 gives preprocessing 4 and is
    // refused.
    const int method = chunk[0] & 3, preprocessing = chunk[0] >> 4;  // with the two bits that must be 0
    if (method > 1 || preprocessing > 1) return false;
    filter_ = chunk[0] >> 2 & 3;
    level_smoothing_ = preprocessing == 1;
    if (method == 1) {
        lossless_decoder_.emplace().SetBuffer(chunk.subspan(1), true);
        if (!lossless_decoder_->DecodeLosslessAlphaHeader(io_.width, io_.height)) return false;
    } else if (chunk.size() - 1 < size_t(io_.width) * io_.height) {
        return false;
    }
    // Rows past the crop are not kept, but those above it are, since lower rows may be predicted
    // from them. A plane that is set marks Begin as done, so it comes last.
    plane_ = AllocateArray<uint8_t>(uint64_t(io_.width) * io_.crop_y1);
    return plane_ != nullptr;
}

const uint8_t* AlphaDecoder::DecodeAlphaRows(std::span<const uint8_t> chunk, int end_row) {
    if (end_row > io_.crop_y1 || (!plane_ && !Begin(chunk))) return nullptr;
    if (end_row <= rows_decoded_) return plane_.get();
    if (level_smoothing_) end_row = io_.crop_y1;  // it must see the whole plane

    const size_t width = size_t(io_.width);
    if (lossless_decoder_) {
        lossless_decoder_->SetBuffer(chunk.subspan(1), true);
        if (!lossless_decoder_->DecodeLosslessAlphaRows(end_row, plane_.get())) return nullptr;
    } else {
        const size_t done = rows_decoded_ * width;
        CopyPlane(chunk.data() + 1 + done, io_.width, plane_.get() + done, io_.width, io_.width, end_row - rows_decoded_);
    }
    if (filter_) PlaneUnfilters[filter_](io_.width, io_.width, rows_decoded_, end_row - rows_decoded_, plane_.get());
    rows_decoded_ = end_row;
    if (end_row == io_.crop_y1) lossless_decoder_.reset();
    // Runs once, as the plane is now complete and later calls return early. It must follow the
    // unfiltering, which needs unsmoothed neighbours.
    if (level_smoothing_) {
        uint8_t* const wanted = plane_.get() + io_.crop_y0 * width + io_.crop_x0;
        SmoothAlphaLevels(wanted, io_.crop_x1 - io_.crop_x0, io_.crop_y1 - io_.crop_y0, io_.width, std::clamp(alpha_dithering_, 0, 100));
    }
    return plane_.get();
}

// Smoothing: a value moves towards the average around it, unless that is a level or more away, as it is at a real edge.

static std::vector<int> LevelsInUse(const uint8_t* data, int width, int height, ptrdiff_t stride) {
    bool is_used[256] = {};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) is_used[data[y * stride + x]] = true;
    std::vector<int> levels;
    for (int level = 0; level < 256; ++level)
        if (is_used[level]) levels.push_back(level);
    return levels;
}

/// `distance` in quarters.
static int CorrectionTowards(int distance, int smallest_step) {
    if (distance < 0) return -CorrectionTowards(-distance, smallest_step);
    // With a step of 16, edge is 64 and near 48: a distance of 40 gives 10, 56 gives 6 and 64
    // gives 0.
    const int edge = 4 * smallest_step, near = 3 * smallest_step;
    if (distance >= edge) return 0;
    return (distance <= near ? distance : near * (edge - distance) / (edge - near)) >> 2;
}

/// Of the columns within `radius` of x, from their running sums; mirrored at the borders.
static int SumAround(const std::vector<int>& sums, int x, int radius) {
    // Each case adds up 2 * radius + 1 columns, so one factor fits all. With radius 1 and last 4,
    // x = 0 takes column 0 twice and column 1; x = 4 takes column 4 twice and column 3.
    const int last = int(sums.size()) - 1;
    if (x <= radius) return sums[x + radius - 1] + sums[radius - x];
    if (x + radius <= last) return sums[x + radius] - sums[x - radius - 1];
    return 2 * sums[last] - sums[2 * last - radius - x] - sums[x - radius - 1];
}

bool SmoothAlphaLevels(uint8_t* data, int width, int height, ptrdiff_t stride, int strength) {
    if (!data || width <= 0 || height <= 0 || strength < 0 || strength > 100) return false;
    // Strength 60 gives radius 2 if the width allows; the limit by width keeps SumAround's indexes
    // within the row.
    const int radius = std::min(strength / 25, (width - 1) / 2), side = 2 * radius + 1;
    if (radius == 0) return true;
    const std::vector<int> levels = LevelsInUse(data, width, height, stride);
    // The lowest and highest levels are kept below, so with only two there is nothing to change.
    if (levels.size() <= 2) return true;
    int smallest_step = 255;
    for (size_t i = 1; i < levels.size(); ++i) smallest_step = std::min(smallest_step, levels[i] - levels[i - 1]);

    // 2^18 rather than 2^16, so that the later shift by 16 leaves the average times 4.
    const int to_quarters = (1 << 18) / (side * side);
    std::vector<int> sums(width);                        // over the last `side` rows
    std::vector<std::vector<int>> row_sums(side, sums);  // of each of them, as it was before it changed
    for (int k = -radius; k < height; ++k) {
        std::vector<int>& oldest = row_sums[(k + radius) % side];
        const uint8_t* const source = data + std::max(k, 0) * stride;
        for (int x = 0, running = 0; x < width; ++x) {
            running += source[x];
            // Takes out the row that leaves the window by its stored sums, as its pixels may have
            // been smoothed already.
            sums[x] += running - std::exchange(oldest[x], running);
        }
        if (k < radius) continue;
        uint8_t* const row = data + (k - radius) * stride;
        for (int x = 0; x < width; ++x) {
            if (row[x] == levels.front() || row[x] == levels.back()) continue;
            const int average = SumAround(sums, x, radius) * to_quarters >> 16;
            row[x] = uint8_t(std::clamp(row[x] + CorrectionTowards(average - 4 * row[x], smallest_step), 0, 255));
        }
    }
    return true;
}

}  // namespace net::webp

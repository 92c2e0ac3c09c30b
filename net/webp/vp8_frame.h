#pragma once
#include <random>

#include "net/webp/lossy_output.h"
#include "net/webp/vp8_filters.h"
#include "net/webp/vp8_macroblocks.h"

namespace net::webp {

/// Turns rows of macroblocks into rows of samples. It holds one such row, and above it the few lines that the filter of the next may
/// still change: those go out a row later.
class Vp8Frame {
public:
    /// Dithering, 0 to 100, hides the edges between flat colours.
    Vp8Frame(const Vp8Headers& headers, const RowIo& io, int dither_percent);

    /// No later row of macroblocks matters for the part of the picture that is wanted.
    int RowsNeeded() const { return crop_mb_y1_; }
    /// Rows must come in order. Answers the lines that are finished by now, uncropped and without alpha; they last until the next call.
    YuvRows ProcessRow(int mb_y, std::span<const Macroblock> row);

private:
    /// One of Y, U and V.
    struct Component {
        Component(int size, int mb_w, int lag);
        uint8_t* Row(int y) { return cache.data() + (lag + y) * stride; }  // from the top of the current macroblocks

        const int size;  // of a macroblock's side
        const int lag;
        const ptrdiff_t stride;
        std::vector<uint8_t> cache;
        std::vector<uint8_t> top_samples;  // the line above, unfiltered, as predictions want it
    };
    void ReconstructRow(int mb_y, std::span<const Macroblock> row, Component& component, int first_block);
    void FilterRow(int mb_y, std::span<const Macroblock> row);
    void DitherRow(std::span<const Macroblock> row);

    const Vp8Headers::FilterType filter_type_;
    const int lag_;
    const int crop_mb_x0_, crop_mb_x1_, crop_mb_y0_, crop_mb_y1_;  // the macroblocks that are filtered
    FilterStrength filter_strengths_[Vp8Headers::kSegments][2];    // by segment and `uses_4x4`
    int dither_amplitudes_[Vp8Headers::kSegments] = {};
    std::minstd_rand noise_;  // always the same
    Component y_, u_, v_;
};

}  // namespace net::webp

#pragma once
#include <cstddef>
#include <cstdint>

namespace net::webp {

// The loop filter, which smooths the edges between blocks (RFC 6386, section 15).

struct FilterStrength {
    uint8_t edge_limit = 0;  // 0: no filtering
    uint8_t interior_limit = 0;
    uint8_t hev_thresh = 0;  // from here on a neighbourhood has "high edge variance", and only its two nearest samples change
};

struct FilteredEdges {
    bool left, top, inner_edges;
};

/// One macroblock, in place. Up to four rows above it and columns to its left are read, and three changed.
void FilterSimply(uint8_t* y, ptrdiff_t stride, FilterStrength strength, FilteredEdges edges);
void FilterNormally(uint8_t* y, ptrdiff_t y_stride, uint8_t* u, uint8_t* v, ptrdiff_t uv_stride, FilterStrength strength,
                    FilteredEdges edges);

}  // namespace net::webp

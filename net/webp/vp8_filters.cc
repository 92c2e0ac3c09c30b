/*
 * Smooths the block edges of one macroblock in place. Samples are copied into an array of
 * sixteen-place lines, filtered there and copied back; columns are transposed on the way in and
 * out, so that one edge filter serves both directions. The order matters, because each edge reads
 * what earlier ones wrote: edges that run down come before those that run across, and in each
 * direction the outer edge comes before the inner ones. For chroma, eight places of U and eight of
 * V share a line.
 */
#include "net/webp/vp8_filters.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace net::webp {
namespace {

// An edge is sixteen places long: one of luma, or the same one of U and of V. Its samples are copied into lines that run along it, and
// there filtered without a branch, so that compilers do all places side by side.

constexpr int kPlaces = 16;
// The limit is doubled in FilterEdge, so this allows a macroblock's outer edge a step sum that is
// larger by 8.
constexpr int kMacroblockEdgeBonus = 4;
enum EdgeKind { kSimpleEdge, kSubblockEdge, kMacroblockEdge };
using Line = uint8_t[kPlaces];
using Sample = int16_t;

// The value is narrowed to 16 bits before it is clamped, so callers must stay within them; the
// largest here is 3 * 255 + 127 = 892.
Sample Within(int value, Sample lowest, Sample highest) { return std::min(std::max(Sample(value), lowest), highest); }
Sample Signed8(int value) { return Within(value, -128, 127); }
uint8_t Unsigned8(int value) { return uint8_t(Within(value, 0, 255)); }
uint8_t Apart(uint8_t a, uint8_t b) { return uint8_t(std::max(a, b) - std::min(a, b)); }
// The negated condition is a mask: all ones for true, which keeps the value, and 0 for false.
Sample OnlyIf(bool condition, int value) { return Sample(Sample(value) & -Sample(condition)); }

/// `edge` is the first line behind the edge; four on each side are read.
template <EdgeKind kKind>
void FilterEdge(Line* edge, Sample limit, FilterStrength strength) {
    for (int i = 0; i < kPlaces; ++i) {
        const uint8_t p3 = edge[-4][i], p2 = edge[-3][i], p1 = edge[-2][i], p0 = edge[-1][i];
        const uint8_t q0 = edge[0][i], q1 = edge[1][i], q2 = edge[2][i], q3 = edge[3][i];
        const uint8_t variance = std::max(Apart(p1, p0), Apart(q1, q0));
        const uint8_t roughness =
            std::max(std::max(std::max(Apart(p3, p2), Apart(p2, p1)), std::max(Apart(q3, q2), Apart(q2, q1))), variance);
        // The same as 2 * |p0 - q0| + |p1 - q1| / 2 <= limit, but without losing a bit to the
        // halving. With a limit of 10, steps of 4 and 5 give 21 <= 21 and pass; 4 and 6 give 22
        // and don't.
        const bool is_small_step = Sample(4 * Apart(p0, q0) + Apart(p1, q1)) <= Sample(2 * limit + 1);
        // Single & and | evaluate both sides, which keeps the loop free of branches.
        const bool is_filtered = is_small_step & ((kKind == kSimpleEdge) | (roughness <= strength.interior_limit));
        const bool only_nearest = (kKind == kSimpleEdge) | (variance > strength.hev_thresh);

        const Sample outer_step = OnlyIf(only_nearest | (kKind == kMacroblockEdge), Signed8(p1 - q1));
        // A place that isn't filtered gets a step of 0. All changes below then round to 0 (3 >> 3,
        // 4 >> 3, 63 >> 7), so its samples can be written back regardless.
        const Sample step = OnlyIf(is_filtered, Signed8(3 * (q0 - p0) + outer_step));
        const Sample near_step = kKind == kMacroblockEdge ? OnlyIf(only_nearest, step) : step;
        // The different rounding keeps both sides from moving equally when the step doesn't divide
        // evenly: a step of 4 changes p0 by 0 and q0 by 1.
        Sample p0_change = Sample(Signed8(near_step + 3) >> 3), q0_change = Sample(Signed8(near_step + 4) >> 3);
        Sample second_change = OnlyIf(!only_nearest, Sample(q0_change + 1) >> 1);
        // Either near_step or wide_step is 0 at each place, so adding the shares never mixes the
        // two filters. A wide step of 40 moves the samples by 8, 6 and 3, from the edge outwards.
        if constexpr (kKind == kMacroblockEdge) {
            const Sample wide_step = OnlyIf(!only_nearest, step);
            const auto share = [wide_step](int weight) { return Sample(Sample(weight * wide_step + 63) >> 7); };
            p0_change += share(27);
            q0_change += share(27);
            second_change = share(18);
            edge[-3][i] = Unsigned8(p2 + share(9));
            edge[2][i] = Unsigned8(q2 - share(9));
        }
        edge[-2][i] = Unsigned8(p1 + second_change);
        edge[-1][i] = Unsigned8(p0 + p0_change);
        edge[0][i] = Unsigned8(q0 - q0_change);
        edge[1][i] = Unsigned8(q1 - second_change);
    }
}

/// A macroblock's luma, or its U and V, as two halves of eight places each.
struct Halves {
    // Top and bottom half of the luma for columns, left and right half for rows; U and V for
    // chroma in both cases.
    uint8_t* half[2];
    ptrdiff_t stride;
};

/// Turns sixteen lines about their diagonal: interleaving the first eight with the last eight four times does that.
void Transpose(Line (&lines)[kPlaces]) {
    using Bytes = uint8_t __attribute__((vector_size(kPlaces)));
    std::array<Bytes, kPlaces> from, to;
    std::memcpy(from.data(), lines, sizeof lines);
#pragma GCC unroll 4
    for (int round = 0; round < 4; ++round) {
        for (int i = 0; i < 8; ++i) {
            to[2 * i] = __builtin_shufflevector(from[i], from[i + 8], 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
            to[2 * i + 1] = __builtin_shufflevector(from[i], from[i + 8], 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
        }
        from = to;
    }
    std::memcpy(lines, from.data(), sizeof lines);
}

// `first` is the line just behind the outer edge. Inner edges lie at 4, 8 and 12 for a size of 16,
// and only at 4 for 8.
template <EdgeKind kOuter, EdgeKind kInner>
void FilterEdges(Line* first, int size, FilterStrength strength, bool outer, bool inner) {
    if (outer) FilterEdge<kOuter>(first, strength.edge_limit + kMacroblockEdgeBonus, strength);
    for (int at = 4; inner && at < size; at += 4) FilterEdge<kInner>(first + at, strength.edge_limit, strength);
}

/// The edges that run across: the lines are rows.
template <EdgeKind kOuter, EdgeKind kInner>
void FilterRows(Halves area, int size, FilterStrength strength, FilteredEdges edges) {
    // The simple filter gets only two rows above. FilterEdge still loads four lines, but the two
    // that stay zero only enter `roughness`, which that kind ignores.
    constexpr int kReach = kOuter == kSimpleEdge ? 2 : 4;  // no more rows lie above
    if (!edges.top && !edges.inner_edges) return;
    Line lines[4 + 16] = {};
    // The top edge alone needs no more than the four rows below it.
    const int begin = edges.top ? -kReach : 0, end = edges.inner_edges ? size : 4;
    for (int y = begin; y < end; ++y)
        for (int half = 0; half < 2; ++half) std::memcpy(lines[4 + y] + 8 * half, area.half[half] + y * area.stride, 8);
    FilterEdges<kOuter, kInner>(lines + 4, size, strength, edges.top, edges.inner_edges);
    for (int y = begin; y < end; ++y)
        for (int half = 0; half < 2; ++half) std::memcpy(area.half[half] + y * area.stride, lines[4 + y] + 8 * half, 8);
}

/// Calls `filter` with `kWidth` columns from `x` on as lines.
template <int kWidth>
void WithColumns(Halves area, int x, auto filter) {
    // Places beyond kWidth stay zero and are never copied back. After the first transposition,
    // lines[i] is column x + i.
    Line lines[kPlaces] = {};
    for (int y = 0; y < kPlaces; ++y) std::memcpy(lines[y], area.half[y / 8] + y % 8 * area.stride + x, kWidth);
    Transpose(lines);
    filter(lines);
    Transpose(lines);
    for (int y = 0; y < kPlaces; ++y) std::memcpy(area.half[y / 8] + y % 8 * area.stride + x, lines[y], kWidth);
}

/// The edges that run down.
template <EdgeKind kOuter, EdgeKind kInner, int kSize>
void FilterColumns(Halves area, FilterStrength strength, FilteredEdges edges) {
    if (edges.left) WithColumns<8>(area, -4, [&](Line* lines) { FilterEdges<kOuter, kInner>(lines + 4, kSize, strength, true, false); });
    if (edges.inner_edges)
        WithColumns<kSize>(area, 0, [&](Line* lines) { FilterEdges<kOuter, kInner>(lines, kSize, strength, false, true); });
}

template <EdgeKind kOuter, EdgeKind kInner>
void FilterLuma(uint8_t* y, ptrdiff_t stride, FilterStrength strength, FilteredEdges edges) {
    FilterColumns<kOuter, kInner, 16>({{y, y + 8 * stride}, stride}, strength, edges);
    FilterRows<kOuter, kInner>({{y, y + 8}, stride}, 16, strength, edges);
}

}  // namespace

void FilterSimply(uint8_t* y, ptrdiff_t stride, FilterStrength strength, FilteredEdges edges) {
    FilterLuma<kSimpleEdge, kSimpleEdge>(y, stride, strength, edges);
}

void FilterNormally(uint8_t* y, ptrdiff_t y_stride, uint8_t* u, uint8_t* v, ptrdiff_t uv_stride, FilterStrength strength,
                    FilteredEdges edges) {
    FilterLuma<kMacroblockEdge, kSubblockEdge>(y, y_stride, strength, edges);
    FilterColumns<kMacroblockEdge, kSubblockEdge, 8>({{u, v}, uv_stride}, strength, edges);
    FilterRows<kMacroblockEdge, kSubblockEdge>({{u, v}, uv_stride}, 8, strength, edges);
}

}  // namespace net::webp

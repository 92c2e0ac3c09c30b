#pragma once
#include <cstddef>
#include <cstdint>

namespace net::webp {

// Pixels of 4 or 2 bytes, in rows `stride` bytes apart: multiplies the colors by alpha.
void PremultiplyRgbaPlane(uint8_t* pixels, bool alpha_first, int width, int height, ptrdiff_t stride);
void PremultiplyRgba4444Plane(uint8_t* pixels, int width, int height, ptrdiff_t stride);

/// Multiplies colors by alpha, or divides them again, with the exactness that scaling in between needs.
void MultiplyArgbRow(uint32_t* pixels, int width, bool inverse);
void MultiplyByteRow(uint8_t* values, const uint8_t* alpha, int width, bool inverse);

/// Between a plane of alpha and the alpha bytes of 4-byte pixels, of which the second pointer gives the first. Spreading
/// tells whether any alpha is below 255, gathering whether none is.
bool SpreadAlpha(const uint8_t* alpha, ptrdiff_t alpha_stride, int width, int height, uint8_t* pixels, ptrdiff_t stride);
bool GatherAlpha(const uint8_t* pixels, ptrdiff_t stride, int width, int height, uint8_t* alpha, ptrdiff_t alpha_stride);

/// Undoes the prediction that a stored alpha plane may have gone through, on some rows, in place. The rows above them
/// must have been undone already.
using PlaneUnfilter = void (*)(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane);
void UnfilterHorizontal(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane);
void UnfilterVertical(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane);
void UnfilterGradient(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane);

/// By the number that stands in the alpha plane's header.
inline constexpr PlaneUnfilter PlaneUnfilters[] = {nullptr, UnfilterHorizontal, UnfilterVertical, UnfilterGradient};

}  // namespace net::webp

#pragma once
#include <cstdint>

namespace net::webp {

void ArgbRowToY(const uint32_t* pixels, uint8_t* y, int width);

void Rgb24RowToY(const uint8_t* bytes, uint8_t* y, int width);
void Bgr24RowToY(const uint8_t* bytes, uint8_t* y, int width);
/// Each U and V stands for 2 x 2 pixels: the even row stores, the odd row below it averages itself in.
void ArgbRowToUv(const uint32_t* pixels, uint8_t* u, uint8_t* v, int width, bool store);
/// From sums of 2 x 2 pixels: red, green, blue and alpha for each U and V.
void RgbaSumsToUv(const uint16_t* sums, uint8_t* u, uint8_t* v, int count);

/// Opaque pixels, from a U and a V for each.
void YuvRowToArgb(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t* pixels, int width);

// A row of U or V, made `width` long: by repeating each sample, or from the four nearest with weights 9, 3, 3 and 1.
void PointSampleChroma(const uint8_t* row, uint8_t* wide, int width);
void FancyUpsampleChroma(const uint8_t* near_row, const uint8_t* far_row, uint8_t* wide, int width);

}  // namespace net::webp

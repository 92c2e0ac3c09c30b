#pragma once
#include <cstdint>

namespace net::webp {

void ArgbRowToY(const uint32_t* pixels, uint8_t* y, int width);

/// Each U and V stands for 2 x 2 pixels: the even row stores, the odd row below it averages itself in.
void ArgbRowToUv(const uint32_t* pixels, uint8_t* u, uint8_t* v, int width, bool store);

}  // namespace net::webp

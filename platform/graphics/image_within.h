#pragma once
#include "platform/graphics/image.h"

namespace dulm {

/// All pictures of a web page together: 100 MB.
inline constexpr size_t mostPixelsOfPage = 25'000'000;

/// A stranger's picture, whose few bytes may announce a quarter of a gigabyte: what has more pixels than that isn't decoded.
Result<std::shared_ptr<UIImage>> imageWithin(size_t mostPixels, const Data& data, double scale = 1);

}  // namespace dulm

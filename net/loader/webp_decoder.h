#pragma once
#include <functional>
#include <optional>
#include <span>

#include "platform/base/data.h"

namespace net::webp_transcode {

enum TranscodedFormat { kJpeg = 1, kPng = 2, kTiff = 3 };

struct TranscodedPicture {
    TranscodedFormat format;
    dulm::Data file;
};

/// Turns a WebP file into one that the phone can show: a small one into TIFF, a larger one into PNG if it has alpha, else into JPEG. None
/// if it is broken, larger than a page could show, or not wanted any more, which is asked on the way.
std::optional<TranscodedPicture> Transcode(std::span<const uint8_t> file, const std::function<bool()>& is_wanted);

}  // namespace net::webp_transcode

#pragma once
#include "fetcher/session/session_fetcher.h"
#include "platform/graphics/image.h"

namespace dulm {

inline constexpr int64_t largestImageDownloadInBytes = 32 << 20;

/// Begins the fetch of a picture. The completion is called on the queue on which all pictures are decoded. A body that goes on beyond that
/// size isn't waited for: then it gets no bytes at all, which are no picture.
void beginImageDownload(const std::shared_ptr<BVKSessionFetcher>& fetcher, BVKSessionFetcher::CompletionHandler completion);

/// Decodes a stranger's picture for a place of so many pixels: a larger one is made smaller at once, and one of more than sixteen million
/// pixels is none. Takes its time, so call it where pictures are decoded.
std::shared_ptr<UIImage> imageForPlace(const Data& data, CGSize pixels);

}  // namespace dulm

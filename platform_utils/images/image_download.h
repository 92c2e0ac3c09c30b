#pragma once
#include "fetcher/session/session_fetcher.h"

namespace dulm {

inline constexpr int64_t largestImageDownloadInBytes = 32 << 20;

/// Begins the fetch of a picture. A body that goes on beyond that size isn't waited for: the completion gets no bytes at all, which are no
/// picture. The fetcher's callback queue must be a serial one.
void beginImageDownload(const std::shared_ptr<BVKSessionFetcher>& fetcher, BVKSessionFetcher::CompletionHandler completion);

}  // namespace dulm

#pragma once
#include "platform/url/url_cache.h"

namespace dulm {

bool isOnThisPhone(const NSURL& url);
/// "data:text/plain;base64,SGk=" holds its own answer, and so does a file. Any other address is unsupported.
Result<NSCachedURLResponse> localAnswer(const NSURL& url);

}  // namespace dulm

#pragma once
#include "net/url/qurl.h"
#include "platform/url/url.h"

namespace net {

/// None for a URL that isn't valid.
inline dulm::NSURL NSURLFromQURL(const QURL& url) { return dulm::NSURL::fromString(NSURLTextFromQURL(url).value_or("")); }
inline QURL QURLFromNSURL(const dulm::NSURL& url) { return QURL::FromText(url.absoluteString()); }

}  // namespace net

#pragma once
#include "net/url/qurl.h"
#include "platform/url/url.h"

namespace net {

/// None for a URL that isn't valid. What the platform takes in no address is escaped.
dulm::NSURL NSURLFromQURL(const QURL& url);
inline QURL QURLFromNSURL(const dulm::NSURL& url) { return QURL::FromText(url.absoluteString()); }

}  // namespace net

#pragma once
#include "platform/url/request.h"

namespace dulm {

/// Tells the maker's web server that the user has followed a link on one of its pages. Nobody waits for the answer.
struct JEUBzhClickTracker {
    static std::shared_ptr<NSMutableURLRequest> trackingRequestForURL(const NSURL& url, const NSURL& withReferringURL);
    static void trackURL(const NSURL& url, const NSURL& withReferringURL);
};

}  // namespace dulm

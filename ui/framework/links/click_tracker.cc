/*
 * Reports a followed link by fetching its address with an added query parameter and the page it
 * came from as the referrer. trackURL starts the fetch and returns at once.
 */
#include "ui/framework/links/click_tracker.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/logging/log.h"
#include "foundation/web/url_manipulation.h"

namespace dulm {

std::shared_ptr<NSMutableURLRequest> JEUBzhClickTracker::trackingRequestForURL(const NSURL& url, const NSURL& withReferringURL) {
    const auto request = make<NSMutableURLRequest>(bxr_URLBySettingQueryParameter(url, "rct", "j"));
    request->setValue(withReferringURL.absoluteString(), "Referer");
    return request;
}

void JEUBzhClickTracker::trackURL(const NSURL& url, const NSURL& withReferringURL) {
    const auto fetcher = BVKSessionFetcher::fetcherWithRequest(trackingRequestForURL(url, withReferringURL));
    // A failure is logged and goes no further, so the caller never learns of it.
    fetcher->beginFetchWithCompletionHandler([](auto&, const NSError& error) {
        if (error) logError("Click tracking fetch failed: %@", error);
    });
}

}  // namespace dulm

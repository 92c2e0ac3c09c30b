/*
 * Sets up fetching once at program start.
 */
#include "fetcher/start.h"

#include "fetcher/upload/upload_fetcher.h"
#include "foundation/categories/data_text.h"
#include "platform/url/connection.h"

namespace dulm {

void startFetching() {
    shared<URLContents>().read = [](const std::string& url) { return dataWithContentsOfURL(NSURL::fromString(url)); };
    NSURLSession::removeForgottenDownloads();
    // Upload fetchers are restored from the background sessions, so this waits until those are
    // known.
    BVKSessionFetcher::whenBackgroundSessionsAreKnown([] { BVKSessionUploadFetcher::uploadFetchersForBackgroundSessions(); });
}

}  // namespace dulm

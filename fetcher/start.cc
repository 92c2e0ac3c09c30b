#include "fetcher/start.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/data_text.h"
#include "platform/url/connection.h"

namespace dulm {

void startFetching() {
    shared<URLContents>().read = [](const std::string& url) { return dataWithContentsOfURL(NSURL::fromString(url)); };
    BVKSessionFetcher::fetchersForBackgroundSessions();
}

}  // namespace dulm

/*
 * Fetches a configuration file with a BVKSessionFetcher and turns its data and error into one
 * Result.
 */
#include "fetcher/config_fetch.h"

#include "fetcher/session/session_fetcher.h"

namespace dulm {

void fetchConfigFile(const std::string& url, const std::function<void(const Result<Data>&)>& completion) {
    BVKSessionFetcher::fetcherWithURL(NSURL::fromString(url))
        ->beginFetchWithCompletionHandler([completion](const std::optional<Data>& data, const NSError& error) {
            // Success without data counts as an empty file.
            completion(error ? Result<Data>(error) : data.value_or(Data()));
        });
}

}  // namespace dulm

/*
 * Asks the host of static files whether this version is still supported, and fetches assets that
 * are named by their digest. The version check keeps itself going: an answer schedules the next
 * call a day later, while network failures go through a shared retry. An asset counts only if its
 * bytes give the digest that was asked for; otherwise the promise resolves to none.
 */
#include "app/static_host.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/base/retry.h"
#include "platform/storage/json.h"
#include "platform/system/bundle.h"
#include "platform/text/unicode.h"
#include "platform/url/url_error.h"
#include "watch_link/transport/util.h"

namespace dulm {

constexpr Duration betweenUpdateChecks = 24h;  // about as often as the program is launched by those who end it

namespace {
// Shared because each attempt is a new call of whenUpdateIsRequired, and the state of the retry
// has to outlast it.
struct UpdateCheck : NSObject {
    Retry retry{Retry::service};
};
}  // namespace

void whenUpdateIsRequired(std::function<void(const std::string&)> required) {
    BVKSessionFetcher::fetcherWithURLString(hosts::https(hosts::staticFiles, "/dulm_ios/oldest_supported_version.json"))
        ->beginFetchWithCompletionHandler([required](const std::optional<Data>& body, const NSError& error) {
            const auto again = [required] { whenUpdateIsRequired(required); };
            auto& retry = shared<UpdateCheck>().retry;
            if (error.domain() == NSURLErrorDomain) return retry.later(mainQueue(), again);  // offline, perhaps
            retry.stop();
            // Scheduled before the answer is examined, so an HTTP error or a body that can't be
            // parsed still leads to another check.
            mainQueue()->after(betweenUpdateChecks, again);
            if (error || !body) return;
            const NSBundle& bundle = NSBundle::mainBundle();
            const Value entry = valueFromJsonData(*body).valueOr(Value())[bundle.bundleIdentifier];
            const auto* oldest = entry["version"].getIf<std::string>();
            const auto* url = entry["url"].getIf<std::string>();
            // Compared by number, so 1.9 is older than 1.10. An equal version still counts as
            // supported, and without both a version and a url nothing is called.
            if (oldest && url && compare(bundle.bundleVersion, *oldest, kCFCompareNumerically) < 0) required(*url);
        });
}

/// The digest comes from the watch, and becomes part of a path.
static bool looksLikeADigest(const std::string& text) {
    // A text like "../x" fails on its dots and slash. The unsigned char matters: isalnum is
    // undefined for the negative values that a plain char may hold.
    return !text.empty() &&
           std::all_of(text.begin(), text.end(), [](unsigned char one) { return std::isalnum(one) || one == '-' || one == '_'; });
}

Promise<std::optional<Data>> downloadAsset(const std::string& digest) {
    using Bytes = std::optional<Data>;
    if (!looksLikeADigest(digest)) return Promise<Bytes>::completed(Bytes());
    const Promise<Bytes> promise;
    const auto fetcher =
        BVKSessionFetcher::fetcherWithURLString(format("%@/%@", hosts::https(hosts::staticFiles, "/dulm_ios/assets"), digest));
    fetcher->setRetryEnabled(true);
    fetcher->beginFetchWithCompletionHandler([promise, digest](const Bytes& body, const NSError& error) {
        promise.resolve(!error && body && BXRUtil::computeDigest(*body) == digest ? body : Bytes());
    });
    return promise;
}

}  // namespace dulm

/*
 * Turns a scheduled refresh into one request for a container and reports its course through the
 * load callback. The scheduler holds at most one timer; when that fires, requestResource builds
 * the address from the overrides and the previous version, then hands copies of all it needs to a
 * loader. From there the fetch no longer depends on the scheduler, so closing or rescheduling
 * affects only a fetch that has not begun. The loader sorts the outcome by transport error, status
 * code and parsing.
 */
#include "tag_manager/containers/resource_loader.h"

#include "foundation/config/hosts.h"
#include "platform/base/text.h"
#include "platform/url/connection.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/version.h"
#include "tag_manager/containers/preview_manager.h"
#include "tag_manager/runtime/resource_util.h"

namespace dulm {

namespace {

/// One fetch.
struct TAGResourceLoader {
    std::string containerId;
    std::string urlForLog;
    TAGLoadCallback<TAGPSupplementedResource> callback;

    void loadResourceAsync(const NSURL& url) const;
    void didFail(const NSError& error) const;
    void didFinishLoading(int64_t statusCode, const Data& body) const;
    void didReceiveReply(const Data& body) const;
};

/// Takes only what can be read back once it is saved, where it lies one level deeper and must be complete.
std::shared_ptr<TAGPSupplementedResource> parseContainerReply(const Data& body) {
    auto reply = make<TAGPSupplementedResource>();
    PBCodedInputStream in(body, 1);
    reply->mergeFromCodedInputStream(in, &TAGResourceUtil::extensionRegistry());
    // Parsing also stops at a stray end-group tag. Only a last tag of 0 shows that the whole body
    // was read, so anything else is refused here.
    in.checkLastTagWas(0);
    if (!reply->isInitialized()) throw NSException(NSException::parseError, "A required field is missing");
    return reply;
}

void TAGResourceLoader::loadResourceAsync(const NSURL& url) const {
    // An address that can't be formed ends in onFailure with no startLoad before it.
    if (!url) return callback.onFailure(TAGLoadFailure::NotAvailable);
    // The loader is a temporary in requestResource and is gone before the reply comes, so the
    // completion carries its own copy.
    auto completion = [self = *this](const auto& response, const std::optional<Data>& body, const NSError& error) {
        if (error)
            self.didFail(error);
        else
            self.didFinishLoading(statusCodeOf(response), body.value_or(Data()));
    };
    NSURLConnection::sendAsynchronousRequest(make<NSMutableURLRequest>(url), mainQueue(), completion);
    // This runs on the main queue and the completion is queued there too, so startLoad still comes
    // before either end although the request has already been sent.
    callback.startLoad();
}

void TAGResourceLoader::didFail(const NSError& error) const {
    TAGLog::warning(format("Error when loading resources from url: %@ %@", urlForLog, error.localizedDescription()));
    callback.onFailure(TAGLoadFailure::NotAvailable);
}

// Only 200 is parsed. 404 gives ServerError, as an unreadable body does; other codes, 503 for
// instance, give IoError. Nothing is retried here.
void TAGResourceLoader::didFinishLoading(int64_t statusCode, const Data& body) const {
    if (statusCode == 200) return didReceiveReply(body);
    if (statusCode == 404) {
        TAGLog::warning(
            format("No data was retrieved from the given url:%@. Make sure container_id:%@ is correct.", urlForLog, containerId));
        return callback.onFailure(TAGLoadFailure::ServerError);
    }
    TAGLog::warning(format("Error when loading resources from url: %@ status code = %ld", urlForLog, statusCode));
    callback.onFailure(TAGLoadFailure::IoError);
}

void TAGResourceLoader::didReceiveReply(const Data& body) const {
    try {
        const auto reply = parseContainerReply(body);
        TAGLog::verbose(format("Successfully loaded supplemented resource: %lu bytes, fingerprint %@", body.size(), reply->fingerprint()));
        // A reply with neither a resource nor supplementals still counts as a success, so
        // onSuccess must be ready for one without a resource.
        if (!reply->hasResource() && reply->supplementalArray().empty()) TAGLog::verbose("No change for container: " + containerId);
        callback.onSuccess(reply);
    } catch (const NSException&) {
        TAGLog::warning("Error when parsing downloaded resources from url: " + urlForLog);
        callback.onFailure(TAGLoadFailure::ServerError);
    }
    TAGLog::verbose("Load resource from network finished");
}

}  // namespace

void TAGResourceLoaderScheduler::loadAfterDelay(Duration delay, std::string previousVersion) {
    TAGLog::verbose(format("scheduleTask: containerId=%@ delay=%f", containerId_, seconds(delay) * 1000));
    // Held across both steps, so that no other thread can set a timer between the cancelling and
    // the replacing. close() takes lock_ again, which means Lock must let the same thread in
    // twice.
    std::lock_guard guard(lock_);
    close();
    timer_ = mainQueue()->after(delay, weakly(this, [this, previousVersion] { requestResource(previousVersion); }));
}

void TAGResourceLoaderScheduler::close() {
    std::lock_guard guard(lock_);
    // The exchange empties timer_, so a second close() finds null and does nothing.
    if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

void TAGResourceLoaderScheduler::requestResource(const std::string& previousVersion) {
    if (const auto origin = buwoServerAddress()) TAGLog::debug("Setting BUWO server address to " + *origin);
    if (const auto path = buwoUrlPathAndQuery())
        TAGLog::debug("Setting BUWO url path to " + TAGPreviewManager::withoutAuthorization(*path));
    const std::string text = buwoUrl(previousVersion);
    // The fingerprint is the service's and is saved: a character in it that no URL may hold would make every later fetch fail.
    const NSURL url = NSURL::fromString(hosts::https(hosts::tagManager)).resolve(text);
    TAGResourceLoader{containerId_, TAGPreviewManager::withoutAuthorization(text), loadCallback_}.loadResourceAsync(url);
}

// For container "C1" and previous version "7" the usual address is the origin, then
// "/r?id=C1&v=i", the runtime version number and "&pv=7". Parameters are appended with "&", so an
// overriding path must already hold its "?". A blank previous version is left out; trimming serves
// only that test, and the text is otherwise added as it stands.
std::string TAGResourceLoaderScheduler::buwoUrl(const std::string& previousVersion) const {
    const std::string origin = buwoServerAddress().value_or(hosts::https(hosts::tagManager));
    const std::string path = buwoUrlPathAndQuery().value_or("/r?id=" + containerId_);
    const std::string url = format("%@%@&v=i%ld", origin, path, TAGRuntimeVersionNumber);
    return trim(previousVersion).empty() ? url : url + "&pv=" + previousVersion;
}

std::optional<std::string> TAGResourceLoaderScheduler::buwoServerAddress() const {
    std::lock_guard guard(lock_);
    return buwoServerAddress_;
}

void TAGResourceLoaderScheduler::setBuwoServerAddress(std::optional<std::string> origin) {
    std::lock_guard guard(lock_);
    buwoServerAddress_ = std::move(origin);
}

std::optional<std::string> TAGResourceLoaderScheduler::buwoUrlPathAndQuery() const {
    std::lock_guard guard(lock_);
    return buwoUrlPathAndQuery_;
}

void TAGResourceLoaderScheduler::setBuwoUrlPathAndQuery(std::optional<std::string> pathAndQuery) {
    std::lock_guard guard(lock_);
    buwoUrlPathAndQuery_ = std::move(pathAndQuery);
}

}  // namespace dulm

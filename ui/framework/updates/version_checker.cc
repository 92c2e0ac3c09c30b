/*
 * Posts the application's identifier and version to the update address and turns the reply into
 * one call to the delegate, if it is still there: a failure, or found with the address that the
 * body holds.
 */
#include "ui/framework/updates/version_checker.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"

namespace dulm {

constexpr int64_t statusNotFound = 404;

void VRNDogfoodVersionChecker::checkForNewVersion() {
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(hosts::https(hosts::internalBuilds, "/update")));
    request->HTTPMethod = "POST";
    request->HTTPBody = Data(format("app=%@&v=%@", privateUpdateIdentifier_, currentVersion_));
    const auto interpret = [this](const std::optional<Data>& data, const NSError& error) {
        const auto told = delegate.lock();
        if (!told) return;
        // A 404 is an answer, not a failure: it leaves the address empty, so found is false, as
        // with an empty body.
        const bool isNewest = error.domain() == BVKSessionFetcherStatusDomain && error.code() == statusNotFound;
        if (error && !isNewest) return told->dogfoodVersionCheckerFailed(*this, error);
        const std::string address = !error && data ? std::string(data->view()) : "";
        told->dogfoodVersionCheckerFoundNewVersion(*this, !address.empty(), address);
    };
    BVKSessionFetcher::fetcherWithRequest(request)->beginFetchWithCompletionHandler(weakly(this, interpret));
}

}  // namespace dulm

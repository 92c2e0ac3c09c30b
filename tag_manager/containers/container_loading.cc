// How a container gets newer versions. Versions arrive on the main queue, so never two at a time.
#include "tag_manager/base/log.h"
#include "tag_manager/containers/container.h"
#include "tag_manager/containers/preview_manager.h"

namespace dulm {

// The same loader failure reads differently by source: NotAvailable means NoSavedContainer from
// the disk but NoNetwork from the service. Values that the switch doesn't list end as
// UnknownError.
static TAGRefreshFailure failureToRefreshFailure(TAGLoadFailure failure, TAGRefreshType type) {
    const bool saved = type == TAGRefreshType::Saved;
    switch (failure) {
        case TAGLoadFailure::NotAvailable:
            return saved ? TAGRefreshFailure::NoSavedContainer : TAGRefreshFailure::NoNetwork;
        case TAGLoadFailure::IoError:
            return saved ? TAGRefreshFailure::IoError : TAGRefreshFailure::NetworkError;
        case TAGLoadFailure::ServerError:
            return TAGRefreshFailure::ServerError;
    }
    return TAGRefreshFailure::UnknownError;
}

void TAGContainer::loadWithCallback(std::shared_ptr<TAGContainerCallback> callback) {
    {
        std::lock_guard guard(lock_);
        // Checking and setting the state under one lock lets just one of two simultaneous callers
        // through. A container closed before loading returns quietly and drops the callback.
        if (state_ == Loading)
            throw NSException("ContainerAlreadyLoadedException", "Container already loaded: container Id:" + containerId_);
        if (state_ == Closed) return;
        state_ = Loading;
        // The callback must be in place before the load starts, or it would miss the beginning.
        callback_ = std::move(callback);
    }
    if (isDefaultContainerRefreshMode()) return TAGLog::info("Container is in DEFAULT_CONTAINER mode. Use default container.");
    // The preview path has to be set before any fetch is scheduled, so that the first request
    // already asks for the draft.
    if (auto path = TAGPreviewManager::instance().buwoUrlPath(containerId_)) setBuwoUrlPathAndQuery(std::move(path));
    // Only the disk is asked here. What comes of it decides when the first fetch takes place.
    resourceStorage_->loadResourceFromDiskInBackground(diskLoadCallback());
}

void TAGContainer::loadAfterDelay(Duration delay) {
    if (isDefaultContainerRefreshMode()) return;
    std::lock_guard guard(lock_);
    // The fingerprint tells the service which version is here, so that it can answer "unchanged".
    // It is that of the last accepted version.
    if (state_ == Loading) networkLoadScheduler_->loadAfterDelay(delay, lastLoadedSupplementedResource_->fingerprint());
}

/// False when what they push sets the container's tags going round, or takes too much work.
bool TAGContainer::setSupplementals(const TAGPSupplementedResource& version) {
    try {
        // A closed container has nothing to push into, and that counts as success.
        if (const auto runtime = runtime_.get()) runtime->setSupplementals(version.supplementalArray().vector());
        return true;
    } catch (const NSException& exception) {
        TAGLog::error(format("Caught exception: %@", exception.what()));
        return false;
    }
}

// From the disk

TAGLoadCallback<TAGPResourceWithMetadata> TAGContainer::diskLoadCallback() {
    // The callbacks hold the container weakly, so a load under way doesn't keep it alive.
    return {.startLoad = weakly(this, [this] { tellBegin(TAGRefreshType::Saved); }),
            .onSuccess = weakly(this, [this](const auto& record) { savedVersionArrived(*record); }),
            .onFailure = weakly(this, [this](TAGLoadFailure failure) { savedVersionFailed(failure); })};
}

// Records of the older form have a resource but no fingerprint, so the resource's version serves
// as one: a saved version "old" is announced as "pv=old" in the next request.
static std::shared_ptr<TAGPSupplementedResource> versionInRecord(const TAGPResourceWithMetadata& record) {
    if (record.hasSupplementedResource()) return record.supplementedResource();
    auto olderForm = make<TAGPSupplementedResource>();
    olderForm->setResource(record.resource());
    olderForm->setFingerprint(record.resource()->version());
    return olderForm;
}

void TAGContainer::savedVersionArrived(const TAGPResourceWithMetadata& record) {
    // The newer version stays, but the attempt still has to be reported.
    if (!isDefault()) return tellSuccess(TAGRefreshType::Saved);  // the network was faster
    const Reply version = versionInRecord(record);
    // A file that was read but holds an invalid resource is treated as a read error, which leads
    // to a fetch at once.
    if (!setupEvaluatorsWithResource(*version->resource())) return savedVersionFailed(TAGLoadFailure::IoError);

    TAGLog::verbose(format("Setting refresh time to saved time: %lld", record.timeStamp()));
    {
        std::lock_guard guard(lock_);
        // Version and time must be set before what follows: scheduling sends the fingerprint, and
        // the callback may ask how old the version is.
        lastLoadedSupplementedResource_ = version;
        lastRefreshTime_ = double(record.timeStamp());
    }
    const double period = seconds(refreshPeriodOnSuccess);
    const Date saved = Date::since1970(double(record.timeStamp()) / 1000);
    // The 12 hours count from the fetch and not from this start. For a version fetched 2 h ago,
    // 43200 - 7200 = 36000 s, so the next fetch is in 10 h.
    loadAfterDelay(isTimeAgain(saved, period) ? 0s : durationFromSeconds(period + saved.sinceNow()));
    setSupplementals(*version);
    tellSuccess(TAGRefreshType::Saved);
}

void TAGContainer::savedVersionFailed(TAGLoadFailure failure) {
    tellFailure(failureToRefreshFailure(failure, TAGRefreshType::Saved), TAGRefreshType::Saved);
    // If the network has delivered in the meantime, its reply has already scheduled the next
    // fetch.
    if (isDefault()) loadAfterDelay(0s);
}

// From the network

TAGLoadCallback<TAGPSupplementedResource> TAGContainer::networkLoadCallback() {
    return {.startLoad = weakly(this, [this] { tellBegin(TAGRefreshType::Network); }),
            .onSuccess = weakly(this, [this](const Reply& reply) { replyArrived(*reply); }),
            .onFailure = weakly(this, [this](TAGLoadFailure failure) { fetchFailed(failure); })};
}

void TAGContainer::replyArrived(const TAGPSupplementedResource& reply) {
    std::unique_lock guard(lock_);
    // Changes go into a copy, because the store may still be writing the current version on
    // another thread.
    const Reply version = copyOf(*lastLoadedSupplementedResource_);
    guard.unlock();

    // No resource means "unchanged". A version that is refused must leave no trace: its fingerprint would bring that answer for ever.
    const auto runtimeBefore = runtime_.get();
    // A reply without a resource is usable only if some version was loaded before. An empty body
    // on the very first fetch is therefore a failure.
    const bool isUsable = reply.hasResource() ? setupEvaluatorsWithResource(*reply.resource()) : version->hasResource();
    if (!isUsable) return fetchFailed(TAGLoadFailure::ServerError);
    // Supplementals are pushed into runtime_, so the new runtime has to be installed before it is
    // known whether they are acceptable. If they are not, the one before is put back.
    if (!setSupplementals(reply)) {
        runtime_ = runtimeBefore;
        return fetchFailed(TAGLoadFailure::ServerError);
    }
    if (reply.hasResource()) version->setResource(reply.resource());
    if (!reply.supplementalArray().empty()) version->setSupplementalArray(reply.supplementalArray().vector());
    // The check above guarantees a resource here, received now or earlier, whose version can stand
    // in for a missing fingerprint.
    version->setFingerprint(reply.fingerprint().empty() ? version->resource()->version() : reply.fingerprint());

    const double now = Date::now().since1970() * 1000;
    TAGLog::verbose(format("Setting refresh time to current time: %f", now));
    guard.lock();
    lastLoadedSupplementedResource_ = version;
    // This is set for "unchanged" too, so such a reply makes the version fresh for another 12
    // hours.
    lastRefreshTime_ = now;
    const bool isOpen = state_ == Loading;
    guard.unlock();

    // The container may have been closed while the reply was handled, hence the state read above.
    // A draft on the disk would be taken for the published version at the next start.
    if (isOpen && !TAGPreviewManager::instance().isPreviewingContainer(containerId_)) saveResourceToDisk(version);
    loadAfterDelay(refreshPeriodOnSuccess);
    tellSuccess(TAGRefreshType::Network);
}

void TAGContainer::fetchFailed(TAGLoadFailure failure) {
    // A refused reply comes here as well. Version, time and fingerprint are as before, so the next
    // try sends the same request.
    loadAfterDelay(refreshPeriodOnFailure);
    tellFailure(failureToRefreshFailure(failure, TAGRefreshType::Network), TAGRefreshType::Network);
}

void TAGContainer::saveResourceToDisk(const Reply& version) {
    TAGLog::verbose(format("Saving resource to disk with timestamp of %f", lastRefreshTime()));
    auto record = make<TAGPResourceWithMetadata>();
    // The fetch time is what is saved, in whole milliseconds, so the 12 hours go on across
    // launches.
    record->setTimeStamp(int64_t(lastRefreshTime()));
    record->setResource(make<TAGPResource>());
    // The whole version goes in here. versionInRecord() looks at this field first, so the empty
    // resource beside it is not used.
    record->setSupplementedResource(version);
    resourceStorage_->saveResourceToDiskInBackground(std::move(record));
}

// Telling whoever opened it

void TAGContainer::tellBegin(TAGRefreshType type) {
    // The local reference keeps the callback alive during the call even if close() clears the
    // property on another thread.
    if (const auto callback = callback_.get()) callback->containerRefreshBegin(strong(this), type);
}

void TAGContainer::tellSuccess(TAGRefreshType type) {
    if (const auto callback = callback_.get()) callback->containerRefreshSuccess(strong(this), type);
}

void TAGContainer::tellFailure(TAGRefreshFailure failure, TAGRefreshType type) {
    if (const auto callback = callback_.get()) callback->containerRefreshFailure(strong(this), failure, type);
}

}  // namespace dulm

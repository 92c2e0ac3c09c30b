#include "foundation/config/background_updater.h"

#include "foundation/logging/log.h"
#include "platform/storage/file_manager.h"

namespace dulm {

void XNConfigBackgroundUpdater::didMake() {
    resourceManifest_ = make<XNResourceSignatureStore>(manifestDescriptor_);
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, sigStoreUpdateAttemptFinished, nullptr, [this](auto&) {
        if (recurringTaskTimer_) checkForConfiguredResourceUpdates();
    });
    center.addObserver(this, kVRNReachabilityChangedNotification, nullptr, [this](auto&) {
        if (recurringTaskTimer_ && reachabilityMonitor_->isReachable()) checkForResourceManifestUpdate();
    });
}

void XNConfigBackgroundUpdater::start() {
    if (recurringTaskTimer_) return;
    Process::current().hold(strong(this));
    recurringTaskTimer_ =
        RunLoop::current().after(updateCheckPeriod_, weakly(this, [this] { checkForResourceManifestUpdate(); }), updateCheckPeriod_);
    checkForResourceManifestUpdate();
}

void XNConfigBackgroundUpdater::stop() {
    const auto timer = std::exchange(recurringTaskTimer_, nullptr);
    if (!timer) return;
    timer->invalidate();
    Process::current().letGo(this);
}

void XNConfigBackgroundUpdater::setUpdateCheckPeriod(Duration period) {
    updateCheckPeriod_ = period;
    if (!recurringTaskTimer_) return;
    const auto alive = strong(this);
    stop();
    start();
}

void XNConfigBackgroundUpdater::checkForResourceManifestUpdate() { checkForUpdateOnResource(manifestDescriptor_); }

void XNConfigBackgroundUpdater::checkForConfiguredResourceUpdates() {
    for (auto& file : resourceManifest_->resourceDescriptors())
        if (file->shouldCheckForUpdate()) checkForUpdateOnResource(file);
}

void XNConfigBackgroundUpdater::checkForUpdateOnResource(const Descriptor& file) {
    if (!beingFetched_.insert(file->resourceIdentifier).second) return;
    const std::string url = file->updateURL();
    fetch_(url, [self = strong(this), this, file, url](const Result<Data>& fetched) {
        beingFetched_.erase(file->resourceIdentifier);
        const NSError error = fetched.error();
        if (error && !(error.domain() == "com.quemba.HTTPStatus" && error.code() == 404))
            logError("There was an error downloading config file %@ from %@.\n%@", file->resourceIdentifier, url, error);
        file->updateCheckDidFinishWithSuccess(fetched && install(file, *fetched));
    });
}

bool XNConfigBackgroundUpdater::install(const Descriptor& file, const Data& fetched) {
    std::optional<Data> payload;
    if (descriptorIsManifestDescriptor(file))
        payload = resourceManifest_->verifiedPayloadInSignedData(fetched);
    else if (resourceManifest_->verifySignature(file->newestResourceSignature, fetched))
        payload = fetched;
    if (!payload) {
        logError("Successfully downloaded config file %@ from %@, but the signature validation failed!!", file->resourceIdentifier,
                 file->updateURL());
        return false;
    }
    return bool(NSFileManager::defaultManager().write(*payload, file->updateResourcePath()));
}

bool XNConfigBackgroundUpdater::descriptorIsManifestDescriptor(const Descriptor& file) const {
    return file->resourceIdentifier == manifestDescriptor_->resourceIdentifier;
}

}  // namespace dulm

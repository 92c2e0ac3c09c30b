#include "watch_faces/transfer/installation_transfer.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "watch_faces/hosted_files.h"
#include "watch_faces/library_files.h"
#include "watch_faces/transfer/pkg_sender.h"
#include "watch_faces/transfer/queue_regulator.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

using Transfer = BXRPkgInstallationTransfer;

constexpr const char* transferMetadataPrefix = "pkg_transfer_";
constexpr const char* cachedPackagePrefix = "pkg_asset_";

namespace {
struct LiveTransfers : NSObject {
    std::map<std::string, std::weak_ptr<Transfer>> byDigest;
};
}  // namespace

static Transfer::Ref existingInstanceForDigest(const std::string& digest) {
    const auto& live = shared<LiveTransfers>().byDigest;
    const auto found = live.find(digest);
    return found == live.end() ? nullptr : found->second.lock();
}

// Files

static std::string fileSystemPathForCachedAssetWithDigest(const std::string& digest) {
    return BXRFilePaths::filePaths().libraryPathWithName(cachedPackagePrefix + digest);
}

void Transfer::writeMetadataToFilesystem() const {
    const Dictionary metadata{{"package", packageName_},
                              {"version", versionNumber_},
                              {"digest", digest_},
                              {"permissions", Array(hostGrantedPermissions_.begin(), hostGrantedPermissions_.end())}};
    if (libraryDictionary(transferMetadataPrefix + digest_) == metadata) return;  // as whenever one is made anew from it
    if (!setLibraryDictionary(metadata, transferMetadataPrefix + digest_))
        logError("Failed to write filesystem record for digest %@", digest_);
}

void Transfer::writeAssetToCache(const Data& data) const {
    if (!NSFileManager::defaultManager().write(data, fileSystemPathForCachedAssetWithDigest(digest_)))
        logError("Failed to write filesystem cache for asset with digest %@", digest_);
}

std::optional<Data> Transfer::loadAssetFromCache() const {
    const auto data = NSFileManager::defaultManager().read(fileSystemPathForCachedAssetWithDigest(digest_));
    return data ? std::optional(*data) : std::nullopt;
}

void Transfer::deleteAssetFromCache() const {
    auto& files = NSFileManager::defaultManager();
    const std::string path = fileSystemPathForCachedAssetWithDigest(digest_);
    if (!files.exists(path)) return;
    if (const auto removed = files.remove(path); !removed) logError("Failed to delete cached asset %@", removed.error());
}

static void deleteLibraryPathsWithPrefix(const char* prefix) {
    auto& files = NSFileManager::defaultManager();
    const std::string folder = BXRFilePaths::filePaths().libraryDir();
    const auto names = files.list(folder);
    if (!names) return logError("Failed to list files associated with old device pairing! %@", names.error());
    for (const std::string& name : *names) {
        if (!name.starts_with(prefix)) continue;
        if (const auto removed = files.remove(pathAppending(folder, name)); !removed)
            logError("Failed to delete file associated with old device pairing! %@", removed.error());
    }
}

void Transfer::deleteCachedAssets() { deleteLibraryPathsWithPrefix(cachedPackagePrefix); }

void Transfer::onUnpairedFromOldDevice() {
    deleteCachedAssets();
    deleteLibraryPathsWithPrefix(transferMetadataPrefix);
}

// Making and finding

Transfer::BXRPkgInstallationTransfer(std::string digest, std::string packageName, uint64_t versionNumber, Permissions permissions)
    : digest_(std::move(digest)),
      packageName_(std::move(packageName)),
      versionNumber_(versionNumber),
      hostGrantedPermissions_(std::move(permissions)) {}

void Transfer::didMake() {
    shared<LiveTransfers>().byDigest[digest_] = weak(this);
    if (isInQueue()) status_ = BXRPkgTransferStatusQueued;
    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(this, [this, &link] { link.dataService()->addAssetProgressListener(strong(this)); });
}

Transfer::Ref Transfer::newOrExistingInstanceWithDigest(const std::optional<std::string>& digest, const std::optional<Data>& data,
                                                        const std::string& packageName, uint64_t versionNumber,
                                                        const Permissions& grantedPermissions) {
    if (!digest && !data) return nullptr;
    const std::string key = data ? BXRUtil::computeDigest(*data) : *digest;
    if (digest && data)
        logError("Non-nil digest %@ shouldn't be included with data to install package %@ (data digest: %@)", *digest, packageName, key);
    Ref transfer = existingInstanceForDigest(key);
    if (!transfer)
        transfer = make<Transfer>(key, packageName, versionNumber, grantedPermissions);
    else if (data)
        transfer->takeOverRequest(packageName, versionNumber, grantedPermissions);
    else
        transfer->compareWithRecord(packageName, versionNumber, grantedPermissions);
    transfer->writeMetadataToFilesystem();
    if (data && !transfer->isInQueue()) transfer->writeAssetToCache(*data);
    return transfer;
}

void Transfer::compareWithRecord(const std::string& packageName, uint64_t versionNumber, const Permissions& permissions) const {
    if (packageName == packageName_ && versionNumber == versionNumber_ && permissions == hostGrantedPermissions_) return;
    logError(
        "Record of digest %@ from the filesystem specified package %@ #%lu, but our own records identify it as %@ #%lu. "
        "This should never happen!",
        digest_, packageName, versionNumber, packageName_, versionNumber_);
}

void Transfer::takeOverRequest(const std::string& packageName, uint64_t versionNumber, const Permissions& permissions) {
    if (packageName != packageName_ || versionNumber != versionNumber_)
        logError(
            "Requested transfer for %@ #%lu with digest %@, but previously tracked transfer of %@ #%lu under the same digest. "
            "This should never happen!",
            packageName, versionNumber, digest_, packageName_, versionNumber_);
    if (isInQueue() && permissions != hostGrantedPermissions_) logWarningOfDuplicateRequestPermissionsChangeTo(permissions);
    packageName_ = packageName;
    versionNumber_ = versionNumber;
    hostGrantedPermissions_ = permissions;
}

static std::vector<std::string> permissionsOnlyIn(const Transfer::Permissions& these, const Transfer::Permissions& notThose) {
    std::vector<std::string> only;
    std::set_difference(these.begin(), these.end(), notThose.begin(), notThose.end(), std::back_inserter(only));
    return only;
}

void Transfer::logWarningOfDuplicateRequestPermissionsChangeTo(const Permissions& permissions) const {
    const auto newlyGranted = permissionsOnlyIn(permissions, hostGrantedPermissions_);
    const auto ungranted = permissionsOnlyIn(hostGrantedPermissions_, permissions);
    if (ungranted.empty())
        logError(
            "Requested duplicate transfer of digest: %@; the new request grants a different set of permissions from the old transfer, "
            "but the old transfer might still complete with its original permissions!\nNewly-granted permissions: %@",
            digest_, newlyGranted);
    else
        logError(
            "Requested duplicate transfer of digest %@; the new request doesn't grant permissions that were already granted for the old "
            "transfer, but the old transfer might still complete with its original permissions!\nUn-granted permissions: %@\n"
            "Newly-granted permissions: %@",
            digest_, ungranted, newlyGranted);
}

Transfer::Ref Transfer::installationTransferForDigest(const std::string& digest) {
    if (Ref live = existingInstanceForDigest(digest)) return live;
    Dictionary metadata = libraryDictionary(transferMetadataPrefix + digest);
    if (metadata.empty()) return nullptr;
    const auto permissions = textsIn(metadata["permissions"]);
    return newOrExistingInstanceWithDigest(digest, std::nullopt, textIn(metadata["package"]), uint64_t(metadata["version"].int64()),
                                           Permissions(permissions.begin(), permissions.end()));
}

Transfer::Ref Transfer::installationTransferForDigest(const std::string& digest, double observedPercentage, bool complete) {
    if (Ref live = existingInstanceForDigest(digest)) return live;
    const Ref rebuilt = installationTransferForDigest(digest);
    if (rebuilt) rebuilt->updateProgress(observedPercentage, complete);
    return rebuilt;
}

// Sending

Transfer::Ref Transfer::startInstallationTransferForPackage(const std::string& packageName, uint64_t versionNumber, const Data& data,
                                                            const Permissions& grantedPermissions) {
    const Ref transfer = newOrExistingInstanceWithDigest(std::nullopt, data, packageName, versionNumber, grantedPermissions);
    if (transfer->isInQueue()) {
        // The bytes outlive their item: an uninstall replaces it, a new watch never had it. It takes no turn, for it adds no load.
        if (BXRPkgSender::orderedFingerprintForPackageName(packageName) != transfer->digest_) (void)transfer->storeItem(data);
    } else if (transfer->status_ != BXRPkgTransferStatusWaiting) {
        transfer->commitProgress(0, BXRPkgTransferStatusWaiting);
        BXRPkgTransportQueueRegulator::enqueueCallbackForTransportQueueReady([transfer] { transfer->enqueueAtTransportLevel(); });
    }
    return transfer;
}

Result<> Transfer::storeItem(const Data& data) const {
    const std::vector permissions(hostGrantedPermissions_.begin(), hostGrantedPermissions_.end());
    return make<BXRPkgSender>()->sendPkgWithPermissions(permissions, packageName_, data, true);
}

bool Transfer::isInQueue() const {
    const auto& transport = BXRWearableService::sharedInstance().assetTransport();
    return transport && transport->hasOutstandingAssetTransferWithDigest(digest_);
}

void Transfer::enqueueAtTransportLevel() {
    const auto data = loadAssetFromCache();
    const bool isStored = data && storeItem(*data);
    deleteAssetFromCache();
    if (isInQueue()) return updateProgress(transferProgress_, false);
    // The data service sends no bytes that it had before. The watch has those, or asks for them: then there will be progress again.
    if (isStored) return commitProgress(100, BXRPkgTransferStatusComplete);
    commitProgress(0, BXRPkgTransferStatusIdle);
}

// Progress

void Transfer::onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) {
    if (digest == digest_) updateProgress(percentage, complete);
}

void Transfer::updateProgress(double percentage, bool complete) {
    if (isInQueue()) return commitProgress(percentage, percentage > 0 ? BXRPkgTransferStatusTransferring : BXRPkgTransferStatusQueued);
    const BXRPkgTransferStatus ended = complete ? BXRPkgTransferStatusComplete : BXRPkgTransferStatusIdle;
    commitProgress(complete ? percentage : 0, status_ == BXRPkgTransferStatusWaiting ? status_ : ended);
}

void Transfer::commitProgress(double percentage, BXRPkgTransferStatus status) {
    const Ref self = strong(this);
    if (percentage != transferProgress_ || status != status_) {
        transferProgress_ = percentage;
        status_ = status;
        progressListeners_.tell([&](auto& listener) { listener.installationProgressDidUpdate(self); });
    }
    if (status_ == BXRPkgTransferStatusComplete) updateProgress(0, false);
}

}  // namespace dulm

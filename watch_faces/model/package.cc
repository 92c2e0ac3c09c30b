#include "watch_faces/model/package.h"

#include "foundation/config/preference_keys.h"
#include "platform/storage/user_defaults.h"
#include "platform/ui/window.h"
#include "platform_utils/images/image_service_url.h"
#include "watch_faces/hosted_files.h"
#include "watch_faces/library_files.h"
#include "watch_faces/model/store.h"
#include "watch_faces/transfer/pkg_sender.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double installationPatience = 180;  // seconds
constexpr double previewSide = 72;            // points
constexpr const char* keptPreviewKey = "preview";

void BXRWatchFacePackage::didMake() {
    const Value kept = libraryDictionary(preferenceKey())[keptPreviewKey];
    const auto* png = kept.getIf<Data>();
    initializePreviewImageWithCachedImageOrFetch(png ? UIImage::imageWithData(*png).valueOr(nullptr) : nullptr);
    previewImage_.watch(this, [this](auto&, const BXRWatchFacePreviewImage::Ref& preview) {
        if (preview && !preview->placeholder()) keepPreview(*preview);
    });

    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(this, [this, &link] { link.dataService()->addAssetProgressListener(strong(this)); });
    notifyWhatTheWatchSays();
    BXRInstalledWatchFaces::sharedInstance().addListener(strong(this));
}

// The manifest

std::string BXRWatchFacePackage::text(const char* key) const { return textIn(manifest_[key]); }

std::set<std::string> BXRWatchFacePackage::requiredPermissions() const {
    const auto permissions = textsIn(manifest_["permissions"]);
    return {permissions.begin(), permissions.end()};
}

std::set<std::string> BXRWatchFacePackage::getPermissionsRequiringUserConfirmation() const {
    auto permissions = requiredPermissions();
    std::erase_if(permissions, BXRWatchFaceStore::isPermissionWhitelisted);
    return permissions;
}

NSURL BXRWatchFacePackage::URLForWatchFaceAsset(const NSURL& url) {
    constexpr std::string_view usual = "/dulm_ios/", development = "/dulm_ios/dev/";
    if (!NSUserDefaults::standardUserDefaults().boolForKey(kJEUPrefDebugUseDevWatchfaceStore)) return url;
    std::string address = url.absoluteString();
    const size_t authority = address.find("://");
    const size_t path = authority == std::string::npos ? authority : address.find_first_of("/?#", authority + 3);
    if (path == std::string::npos) return url;
    const std::string_view rest = std::string_view(address).substr(path);
    if (!rest.starts_with(usual) || rest.starts_with(development)) return url;
    return NSURL::fromString(address.replace(path, usual.size(), development));
}

/// A manifest doesn't get to name the phone's own files.
static NSURL hostedPictureURL(const NSURL& url) { return url.isFileURL() ? NSURL() : BXRWatchFacePackage::URLForWatchFaceAsset(url); }

NSURL BXRWatchFacePackage::bannerURL() const { return hostedPictureURL(NSURL::fromString(text("banner"))); }

std::vector<std::string> BXRWatchFacePackage::galleryURLs() const {
    std::vector<std::string> addresses;
    for (const std::string& address : textsIn(manifest_["gallery"]))
        if (const NSURL url = hostedPictureURL(NSURL::fromString(address))) addresses.push_back(url.absoluteString());
    return addresses;
}

NSURL BXRWatchFacePackage::previewImageURL() const {
    if (text("icon").empty()) return {};
    const NSURL url = hostedPictureURL(BXRWatchFaceStore::previewsURL().resolve(text("icon")));
    if (!isDOKUUrl(url)) return url;
    const double side = std::floor(previewSide * UIScreen::mainScreen().scale());
    return DOKUURLRequestingDimensions(url, {side, side});
}

// The kept preview

void BXRWatchFacePackage::keepPreview(const BXRWatchFacePreviewImage& preview) const {
    const auto png = preview.image()->pngRepresentation();
    Dictionary dictionary = libraryDictionary(preferenceKey());
    if (!png || dictionary[keptPreviewKey] == Value(*png)) return;
    dictionary[keptPreviewKey] = *png;
    (void)setLibraryDictionary(dictionary, preferenceKey());
}

// To the watch, and off it

void BXRWatchFacePackage::sendToWatch() {
    const auto self = strong(this);  // the download outlives the package's place in the store
    const NSURL url = text("bin").empty() ? NSURL() : BXRWatchFaceStore::packagesURL().resolve(text("bin"));
    watchHasNamedFace_ = false;
    notifyStatus(BXRWatchFaceInstallationStatusDownloading, 0);
    fetchHostedFile(BVKSessionFetcher::fetcherWithURL(url), [self](const Result<Data>& bytes) {
        if (!bytes) return self->notifyStatus(BXRWatchFaceInstallationStatusNotInstalled, 0);
        self->notifyStatus(BXRWatchFaceInstallationStatusPreparing, 0);
        self->follow(BXRPkgInstallationTransfer::startInstallationTransferForPackage(self->packageName(), uint64_t(self->versionNumber()),
                                                                                     *bytes, self->requiredPermissions()));
    });
}

void BXRWatchFacePackage::uninstallFromWatch() {
    const auto self = strong(this);
    notifyStatus(BXRWatchFaceInstallationStatusUninstalling, 0);
    if (!make<BXRPkgSender>()->uninstallPkg(packageName())) notifyWhatTheWatchSays();
}

void BXRWatchFacePackage::follow(const BXRPkgInstallationTransfer::Ref& transfer) {
    if (!std::count(activeTransfers_.begin(), activeTransfers_.end(), transfer)) activeTransfers_.push_back(transfer);
    transfer->addListener(strong(this));
    installationProgressDidUpdate(transfer);
}

static BXRWatchFaceInstallationStatus watchFaceInstallationStatusForTransferStatus(BXRPkgTransferStatus status) {
    switch (status) {
        case BXRPkgTransferStatusWaiting:
        case BXRPkgTransferStatusQueued:
            return BXRWatchFaceInstallationStatusPreparing;
        case BXRPkgTransferStatusTransferring:
            return BXRWatchFaceInstallationStatusTransferring;
        case BXRPkgTransferStatusComplete:
            return BXRWatchFaceInstallationStatusInstalling;
        case BXRPkgTransferStatusIdle:
            break;
    }
    return BXRWatchFaceInstallationStatusNotInstalled;
}

void BXRWatchFacePackage::installationProgressDidUpdate(const BXRPkgInstallationTransfer::Ref& transfer) {
    const BXRPkgTransferStatus status = transfer->status();
    if (status == BXRPkgTransferStatusComplete || status == BXRPkgTransferStatusIdle) {
        transfer->removeListener(strong(this));  // a complete one falls to idle at once, which isn't the watch's word
        std::erase(activeTransfers_, transfer);
    }
    // When the link swallowed the watch's receipt, the face was named before the bytes had gone a second time.
    if (status == BXRPkgTransferStatusComplete && watchHasNamedFace_) return notifyStatus(BXRWatchFaceInstallationStatusInstalled, 100);
    notifyStatus(watchFaceInstallationStatusForTransferStatus(status), transfer->transferProgress());
}

/// Finds a transfer that began before the program was last started.
void BXRWatchFacePackage::onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) {
    const auto transfer = BXRPkgInstallationTransfer::installationTransferForDigest(digest, percentage, complete);
    if (!transfer || transfer->packageName() != packageName()) return;
    if (transfer->status() == BXRPkgTransferStatusIdle) return;  // it has heard of its end before we did
    if (!std::count(activeTransfers_.begin(), activeTransfers_.end(), transfer)) follow(transfer);
}

void BXRWatchFacePackage::watchFaceIsInstalled(const BXRInstalledWatchFace::Ref& face) {
    if (face->package() != packageName()) return;
    watchHasNamedFace_ = true;
    notifyStatus(BXRWatchFaceInstallationStatusInstalled, 100);
}

void BXRWatchFacePackage::watchFaceDidUninstall(const std::string&, const std::string& package) {
    if (package != packageName()) return;
    watchHasNamedFace_ = false;
    notifyStatus(BXRWatchFaceInstallationStatusNotInstalled, 0);
}

// The status

void BXRWatchFacePackage::notifyStatus(BXRWatchFaceInstallationStatus status, double progress) {
    if (status != BXRWatchFaceInstallationStatusInstalling)
        installationWatchdogTimer_.cancel();
    else if (status != installationStatus_)
        resetInstallationWatchdog();
    installationStatus_ = status;
    transferProgress_ = progress;
    if (const ProgressListener listener = transferProgressListener_) listener(status, progress);
}

void BXRWatchFacePackage::notifyWhatTheWatchSays() {
    const auto& data = BXRWearableService::sharedInstance().dataService();
    if (data && !data->fetchWatchFaceDataItemsForPackage(packageName()).empty())
        notifyStatus(BXRWatchFaceInstallationStatusInstalled, 100);
    else
        notifyStatus(BXRWatchFaceInstallationStatusNotInstalled, 0);
}

void BXRWatchFacePackage::resetInstallationWatchdog() {
    installationWatchdogTimer_.schedule(installationPatience, weakly(this, [this] { installationWatchdogTimedOut(); }));
}

void BXRWatchFacePackage::installationWatchdogTimedOut() {
    if (BXRWearableService::sharedInstance().connectionState() != BXRConnectionStateConnected) return resetInstallationWatchdog();
    notifyWhatTheWatchSays();  // a face that it had already isn't named again
}

}  // namespace dulm

/*
 * Reads a store package's manifest, builds the addresses of its pictures and keeps its last
 * preview on disk. A new object starts from the kept preview, if there is one, and a newly fetched
 * picture is written back to the same file. Picture addresses pass a common filter, which drops
 * file addresses and can turn to the development folder. The way to the watch is left to the
 * installation transfer.
 */
#include "watch_faces/model/package.h"

#include "foundation/config/preference_keys.h"
#include "platform/storage/user_defaults.h"
#include "platform/ui/window.h"
#include "platform_utils/images/image_service_url.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "watch_faces/hosted_files.h"
#include "watch_faces/library_files.h"
#include "watch_faces/model/store.h"

namespace dulm {

constexpr double previewSide = 72;  // points
constexpr const char* keptPreviewKey = "preview";

void BXRWatchFacePackage::didMake() {
    // A copy, because the dictionary is a temporary and the pointer below must outlive it. An
    // entry of another type counts as no preview.
    const Value kept = libraryDictionary(preferenceKey())[keptPreviewKey];
    const auto* png = kept.getIf<Data>();
    initializePreviewImageWithCachedImageOrFetch(png ? std::optional(*png) : std::nullopt);
}

// The manifest

void BXRWatchFacePackage::setManifest(const Value& manifest) {
    // An index that repeats the same manifest causes no new picture request.
    if (manifest == manifest_) return;
    manifest_ = manifest;
    // Comes after the assignment, since the picture's address is read from the manifest.
    fetchPreviewImage();
}

std::string BXRWatchFacePackage::text(const char* key) const { return textIn(manifest_[key]); }

std::set<std::string> BXRWatchFacePackage::requiredPermissions() const {
    const auto permissions = textsIn(manifest_["permissions"]);
    return {permissions.begin(), permissions.end()};
}

std::set<std::string> BXRWatchFacePackage::getPermissionsRequiringUserConfirmation() const {
    auto permissions = requiredPermissions();
    // For a package as the store takes it from the index nothing remains, since the store drops
    // manifests that ask for more.
    std::erase_if(permissions, BXRWatchFaceStore::isPermissionWhitelisted);
    return permissions;
}

NSURL BXRWatchFacePackage::URLForWatchFaceAsset(const NSURL& url) {
    constexpr std::string_view usual = "/dulm_ios/", development = "/dulm_ios/dev/";
    if (!NSUserDefaults::standardUserDefaults().boolForKey(kJEUPrefDebugUseDevWatchfaceStore)) return url;
    std::string address = url.absoluteString();
    const size_t authority = address.find("://");
    // Skips the host, so that only the start of the path counts: /dulm_ios/previews/a.png becomes
    // /dulm_ios/dev/previews/a.png. An address already under dev, or with the folder only in its
    // query, stays as it is.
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
    // Resolving an empty name would give the previews folder itself.
    if (text("icon").empty()) return {};
    const NSURL url = hostedPictureURL(BXRWatchFaceStore::previewsURL().resolve(text("icon")));
    if (!isDOKUUrl(url)) return url;
    // In pixels: at a scale of 3, 72 points become 216.
    const double side = std::floor(previewSide * UIScreen::mainScreen().scale());
    return DOKUURLRequestingDimensions(url, {side, side});
}

void BXRWatchFacePackage::didFetchPreviewImage(const std::shared_ptr<UIImage>& image) {
    // Captures the picture and the file name but not this object, which may be gone when the work
    // runs.
    VRNNetworkImageFetcher::dispatchAsync([image, file = preferenceKey()] {
        const auto png = image->pngRepresentation();
        Dictionary dictionary = libraryDictionary(file);
        if (!png || dictionary[keptPreviewKey] == Value(*png)) return;
        dictionary[keptPreviewKey] = *png;
        (void)setLibraryDictionary(dictionary, file);
    });
}

void BXRWatchFacePackage::keepPreviewsOnlyOf(const std::set<std::string>& packageNames) {
    std::set<std::string> files;
    // Names must be formed as in preferenceKey(), or previews of listed packages would not be
    // spared.
    for (const std::string& name : packageNames) files.insert(keptPreviewPrefix + name);
    removeLibraryFiles(keptPreviewPrefix, files);
}

void BXRWatchFacePackage::sendToWatch() {
    // Without a bin, the transfer gets an empty address instead of the packages folder.
    const NSURL file = text("bin").empty() ? NSURL() : BXRWatchFaceStore::packagesURL().resolve(text("bin"));
    installation_->install(file, uint64_t(versionNumber()), requiredPermissions());
}

}  // namespace dulm

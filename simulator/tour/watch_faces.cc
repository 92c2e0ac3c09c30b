#include "simulator/services/watch_packages.h"
#include "simulator/tour/stops.h"
#include "watch_faces/model/favorite_watch_faces.h"
#include "watch_faces/model/store.h"
#include "watch_faces/transfer/hvq_core_updater.h"

namespace dulm::tour {

static BXRWatchFacePackage::Ref newestPackageInStore() {
    const auto offer = std::make_shared<std::optional<BXRWatchFaceStore::Packages>>();
    BXRWatchFaceStore::sharedInstance().fetchHostedWatchFaceMetaDataWithCompletionHandler(
        [offer](const auto& packages) { *offer = packages.valueOr({}); });
    return waitUntil([&] { return offer->has_value(); }) && !(*offer)->empty() ? (*offer)->front() : nullptr;
}

static Result<> activateFaceOf(const BXRWatchFacePackage& package) {
    for (const auto& face : BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces())
        if (face->package() == package.packageName()) face->activate();
    if (!waitUntil([&] { return askWatch("faces")["active"].string() == package.title(); }))
        return wentWrong("the watch shows another face");
    const auto isFirstFavorite = [&] {
        const auto& favorites = BXRFavoriteWatchFaces::sharedInstance().currentFavorites();
        return !favorites.empty() && favorites[0].starts_with(package.packageName());
    };
    return waitUntil(isFirstFavorite) ? NSError() : wentWrong("the active face isn't the first favourite");
}

Seen watchFaces() {
    const auto package = newestPackageInStore();
    if (!package) return wentWrong("the store is empty");
    if (!waitUntil([&] { return !package->previewImage()->placeholder(); })) return wentWrong("the store shows no preview");

    const auto comesTo = [&](auto status) { return waitUntil([&] { return package->getInstallationStatus() == status; }); };
    package->sendToWatch();
    if (!comesTo(BXRWatchFaceInstallationStatusInstalled)) return wentWrong("the face wasn't installed");
    if (const auto activated = activateFaceOf(*package); !activated) return activated.error();
    package->uninstallFromWatch();
    if (!comesTo(BXRWatchFaceInstallationStatusNotInstalled)) return wentWrong("the face wasn't removed");

    make<BXRHVQCoreUpdater>()->updateHVQCoreIfNecessaryWithTimeChecks(false, false, false, Date::now());  // else only at night
    if (!waitUntil([] { return askWatch("faces")["services"].int64() == services::WatchPackages::servicesVersion; }))
        return wentWrong("the watch's services weren't updated");
    return format("the watch has installed, shown and removed \"%@\" from the store, and has newer services", package->title());
}

}  // namespace dulm::tour

/*
 * Fetches the index of hosted packages, turns it into package objects and answers from memory
 * while these are fresh. Otherwise the watch's customizations decide the index's address, and the
 * reply is parsed, merged into the held packages and handed on sorted. Freshness rests on the held
 * packages, the time of the last index and the watch's model. A count of clearings shows whether a
 * reply was asked for before the state was cleared.
 */
#include "watch_faces/model/store.h"

#include "foundation/config/watch_locale.h"
#include "platform/storage/json.h"
#include "watch_faces/hosted_files.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {

constexpr double indexLifetime = 1200;  // seconds

static std::optional<std::string> modelOfPairedWatch() { return BXRSettingsManager::sharedInstance().pairedDeviceDisplayName(); }

// The slash at the end matters: without it, resolving a name would replace the folder instead of
// adding to it.
NSURL BXRWatchFaceStore::packagesURL() { return bxr_watchFaceStoreURL().resolve("packages/"); }
NSURL BXRWatchFaceStore::previewsURL() { return bxr_watchFaceStoreURL().resolve("previews/"); }

bool BXRWatchFaceStore::isComponentBlacklisted(const std::string& componentName) {
    return componentName ==
           "com.quemba.brisken.wearable.app/com.quemba.brisken.tessaline.watchfaces.communication.dulm.CommunicationWatchFaceService";
}

bool BXRWatchFaceStore::isPermissionWhitelisted(const std::string& permission) {
    // A permission added here has two effects: more packages enter the store, and the user is no
    // longer asked to confirm it.
    return permission == "com.quemba.brisken.permission.PROVIDE_BACKGROUND" || permission == "brisken.permission.WAKE_LOCK";
}

void BXRWatchFaceStore::clearState() {
    // Must precede the preload, whose request takes the new count along. A request made at count 1
    // finds 2 when its reply comes, and asks anew.
    ++clearings_;
    fetchedWatchFacePackagesByName_.reset();
    preloadHostedWatchFaceMetaData();
}

// What is held

bool BXRWatchFaceStore::isWatchFaceMetaDataAvailable() const {
    // An index fetched while the watch's name was unknown goes stale once the name arrives, even
    // within its lifetime.
    return fetchedWatchFacePackagesByName_ && modelOfIndex_ == modelOfPairedWatch() && !isTimeAgain(lastFetchTime_, indexLifetime);
}

std::optional<BXRWatchFaceStore::Packages> BXRWatchFaceStore::getHostedWatchFaceMetaDataIfAvailable() const {
    return isWatchFaceMetaDataAvailable() ? std::optional(packagesNewestFirst()) : std::nullopt;
}

// Needs a held map: the callers have checked for it or just filled it. Packages of the same date
// stay in the order of their names, as the sort is stable.
BXRWatchFaceStore::Packages BXRWatchFaceStore::packagesNewestFirst() const {
    Packages packages;
    for (const auto& [name, package] : *fetchedWatchFacePackagesByName_) packages.push_back(package);
    std::stable_sort(packages.begin(), packages.end(), [](auto& a, auto& b) { return a->lastUpdated() > b->lastUpdated(); });
    return packages;
}

void BXRWatchFaceStore::fetchHostedWatchFaceMetaDataWithCompletionHandler(Completion completion) {
    if (!completion) completion = [](auto&) {};
    const auto held = getHostedWatchFaceMetaDataIfAvailable();
    if (!held) return fetchWatchFaceIndexWithCompletionHandler(completion);
    completion(*held);
    // This list is a copy, so it stays whole even if the completion clears the store.
    for (const auto& package : *held) package->fetchPreviewImage();
}

// The index

static NSURL watchFaceIndexURL(const BXROEMCustomizations* customizations) {
    const auto variant = customizations ? customizations->watchFaceStoreVariantName() : std::nullopt;
    // With a variant x and the localization de, the file is index.x.de.json; without a variant,
    // index.de.json.
    const std::string stem = variant ? "index." + *variant : "index";
    return hostedFileURL(BXRWatchFaceStore::packagesURL(), format("%@.%@.json", stem, BXRLocale::tessalineLocalizationID()));
}

void BXRWatchFaceStore::fetchWatchFaceIndexWithCompletionHandler(const Completion& completion) {
    const auto take = weakly(this, [this, completion, clearings = clearings_, model = modelOfPairedWatch()](const Result<Data>& index) {
        // Comes before any look at the reply, so an error of an outdated request isn't passed on
        // either. The new attempt may find an index that another request has brought meanwhile.
        if (clearings != clearings_ || model != modelOfPairedWatch()) return fetchHostedWatchFaceMetaDataWithCompletionHandler(completion);
        completion(takeIndex(index));
    });
    const auto fetch = [take](const std::shared_ptr<BXROEMCustomizations>& customizations) {
        const auto fetcher = BVKSessionFetcher::fetcherWithURL(watchFaceIndexURL(customizations.get()));
        fetcher->setRetryEnabled(true);
        fetchHostedFile(fetcher, take);
    };
    // Without the customizations the variant is unknown, so the error ends the request before an
    // index is fetched.
    BXRSettingsManager::sharedInstance().OEMCustomizationsPromise().onSuccess(fetch).onFailure(
        [completion](const NSError& error) { completion(error); });
}

/// No permissions are known here but those that need no asking.
static bool isPackageDisplayableInUI(const Value& manifest) {
    // The name becomes part of the preview's file name, hence the check. A manifest that lists no
    // permissions passes.
    return isPackageName(manifest["package"]) &&
           std::ranges::all_of(textsIn(manifest["permissions"]), BXRWatchFaceStore::isPermissionWhitelisted);
}

static std::optional<Array> getWatchFaceMetaDataFromIndexJSONData(const Data& data) {
    const auto index = valueFromJsonData(data);
    if (!index) return std::nullopt;
    Array packages;
    if (const auto* manifests = index->getIf<Array>()) packages = *manifests;
    if (const auto* manifests = index->getIf<Dictionary>())
        for (const auto& [key, manifest] : *manifests) packages.push_back(manifest);
    std::erase_if(packages, [](const Value& manifest) { return !isPackageDisplayableInUI(manifest); });
    return packages;
}

Result<BXRWatchFaceStore::Packages> BXRWatchFaceStore::takeIndex(const Result<Data>& index) {
    // An error leaves the held packages and their time untouched.
    if (!index) return index.error();
    const auto manifests = getWatchFaceMetaDataFromIndexJSONData(*index);
    if (!manifests) return NSError(kBXEWatchFaceStoreErrorDomain, 0);
    updatePackages(*manifests);
    return packagesNewestFirst();
}

void BXRWatchFaceStore::updatePackages(const Array& manifests) {
    if (!fetchedWatchFacePackagesByName_) fetchedWatchFacePackagesByName_.emplace();
    std::set<std::string> listed;
    for (const Value& manifest : manifests) {
        const std::string name = textIn(manifest["package"]);
        // The first of two entries with the same name wins. With a and b held and b, c, b listed,
        // b is updated in place, c is made, the second b is skipped and a is erased below.
        if (!listed.insert(name).second) continue;
        BXRWatchFacePackage::Ref& held = (*fetchedWatchFacePackagesByName_)[name];
        held ? held->setManifest(manifest) : void(held = make<BXRWatchFacePackage>(*manifest.getIf<Dictionary>()));
    }
    std::erase_if(*fetchedWatchFacePackagesByName_, [&](const auto& held) { return !listed.contains(held.first); });
    BXRWatchFacePackage::keepPreviewsOnlyOf(listed);
    lastFetchTime_ = Date::now();
    // Still the model for which the index was asked, as the reply was compared with it just
    // before.
    modelOfIndex_ = modelOfPairedWatch();
}

}  // namespace dulm

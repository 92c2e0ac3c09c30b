/*
 * Stores each asset as a file in one folder and turns digests into the keys of those files.
 * Saving, deleting and loading first pass the digest through buildFileKeyForDigest, so a malformed
 * one touches no file: saving gives an error, deleting skips it, and loading gives null. The
 * listing applies the same test to file names.
 */
#include "watch_link/data/asset_storage.h"

#include "foundation/config/file_paths.h"
#include "watch_link/data/data_item.h"
#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* assetsFolder = "assets";
constexpr size_t digestLength = 27;

BXRPersistentAssetStorage::BXRPersistentAssetStorage() { allowDataItemsInArchives(); }

std::optional<std::string> BXRPersistentAssetStorage::buildFileKeyForDigest(const std::string& digest) {
    // The test for ASCII comes first because isalnum depends on the locale. Dots and slashes don't
    // pass, so "../nodeid" gives no key.
    auto belongs = [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '-' || c == '_'); };
    if (digest.size() != digestLength || !std::all_of(digest.begin(), digest.end(), belongs)) return std::nullopt;
    return pathAppending(assetsFolder, digest);
}

Result<> BXRPersistentAssetStorage::saveAsset(const std::shared_ptr<BXRAsset>& asset, bool flushed) {
    const auto key = buildFileKeyForDigest(asset->digest());
    return key ? saveLinkFile(asset, *key, flushed) : fileError(EINVAL, asset->digest(), true);
}

void BXRPersistentAssetStorage::deleteAssetsWithDigests(const std::vector<std::string>& digests) {
    for (auto& digest : digests)
        if (const auto key = buildFileKeyForDigest(digest)) BXRFileManager::deleteFileOrDirectoryWithKey(*key);
}

std::set<std::string> BXRPersistentAssetStorage::loadAllAssetDigests() {
    std::set<std::string> digests;
    // A folder that can't be listed gives the same empty set as one without files.
    for (auto& name : BXRFileManager::assetFilenames().value_or(std::vector<std::string>()))
        if (buildFileKeyForDigest(name)) digests.insert(name);
    return digests;
}

Result<std::shared_ptr<BXRAsset>> BXRPersistentAssetStorage::loadAssetWithDigest(const std::string& digest) {
    const auto key = buildFileKeyForDigest(digest);
    const auto asset = key ? loadLinkFile(*key) : Result<Value>(Value());
    return asset ? Result(asset->object<BXRAsset>()) : asset.error();
}

}  // namespace dulm

#pragma once
#include <set>

#include "watch_link/data/asset.h"

namespace dulm {

class BXRAssetStorage {
public:
    virtual ~BXRAssetStorage() = default;
    virtual Result<> saveAsset(const std::shared_ptr<BXRAsset>& asset, bool flushed) = 0;
    virtual void deleteAssetsWithDigests(const std::vector<std::string>& digests) = 0;
    virtual std::set<std::string> loadAllAssetDigests() = 0;
    /// Null when there is none, or a damaged one. An error when there is one that can't be read now.
    virtual Result<std::shared_ptr<BXRAsset>> loadAssetWithDigest(const std::string& digest) = 0;
};

/// Keeps each asset in a file named by its digest.
class BXRPersistentAssetStorage : public NSObject, public BXRAssetStorage {
public:
    BXRPersistentAssetStorage();
    Result<> saveAsset(const std::shared_ptr<BXRAsset>& asset, bool flushed) override;
    void deleteAssetsWithDigests(const std::vector<std::string>& digests) override;
    std::set<std::string> loadAllAssetDigests() override;
    Result<std::shared_ptr<BXRAsset>> loadAssetWithDigest(const std::string& digest) override;

    /// None for what can't be a digest: the watch names assets, too, and must not reach other files with a name.
    static std::optional<std::string> buildFileKeyForDigest(const std::string& digest);
};

}  // namespace dulm

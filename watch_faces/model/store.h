#pragma once
#include "watch_faces/model/package.h"

namespace dulm {

/// Its code 0: the index came, but is no list of packages.
inline constexpr const char* kBXEWatchFaceStoreErrorDomain = "kBXEWatchFaceStoreErrorDomain";

/// The packages that the maker hosts for the paired watch, in the user's language; without those that ask for permissions unknown here.
/// The index is good for twenty minutes. A package stays the same object from one index to the next. Lives on the main thread.
class BXRWatchFaceStore : public NSObject {
public:
    using Packages = std::vector<BXRWatchFacePackage::Ref>;
    using Completion = std::function<void(const Result<Packages>&)>;
    static BXRWatchFaceStore& sharedInstance() { return shared<BXRWatchFaceStore>(); }

    static NSURL packagesURL();
    static NSURL previewsURL();
    static bool isComponentBlacklisted(const std::string& componentName);  // a face that the phone never shows
    static bool isPermissionWhitelisted(const std::string& permission);    // granted without asking the user

    /// Newest first. The completion may be null; it is called at once when the index is fresh.
    void fetchHostedWatchFaceMetaDataWithCompletionHandler(Completion completion);
    void preloadHostedWatchFaceMetaData() { fetchHostedWatchFaceMetaDataWithCompletionHandler(nullptr); }
    bool isWatchFaceMetaDataAvailable() const;
    std::optional<Packages> getHostedWatchFaceMetaDataIfAvailable() const;
    bool mayHaveStorePackages() const { return !fetchedWatchFacePackagesByName_ || !fetchedWatchFacePackagesByName_->empty(); }
    void clearState();  // and preloads

private:
    void didMake() override { clearState(); }
    void fetchWatchFaceIndexWithCompletionHandler(const Completion& completion);
    Result<Packages> takeIndex(const Result<Data>& index);
    void updatePackages(const Array& manifests);
    Packages packagesNewestFirst() const;

    Date lastFetchTime_;
    std::optional<std::string> modelOfIndex_;  // a new watch tells its name only after the pairing
    uint64_t clearings_ = 0;                   // an index that was asked for before the last one is the former watch's
    std::optional<std::map<std::string, BXRWatchFacePackage::Ref>> fetchedWatchFacePackagesByName_;
};

}  // namespace dulm

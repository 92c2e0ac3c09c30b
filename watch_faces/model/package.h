#pragma once
#include "foundation/async/pending_call.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_faces/transfer/installation_transfer.h"

namespace dulm {

///     NotInstalled → Downloading → Preparing → Transferring → Installing → Installed → Uninstalling → NotInstalled
///
/// A failed download leads back to NotInstalled, and so does a connected watch that hasn't named the face three minutes after it got it.
enum BXRWatchFaceInstallationStatus : int32_t {
    BXRWatchFaceInstallationStatusInstalled = 0,
    BXRWatchFaceInstallationStatusNotInstalled = 1,
    BXRWatchFaceInstallationStatusPreparing = 2,    // downloaded, and waiting for its turn
    BXRWatchFaceInstallationStatusDownloading = 3,  // from the store
    BXRWatchFaceInstallationStatusTransferring = 4,
    BXRWatchFaceInstallationStatusInstalling = 5,  // the watch has it
    BXRWatchFaceInstallationStatusUninstalling = 6,
};

/// A package in the store: what its manifest says, and its way to the watch. What the manifest lacks, or has of the wrong type, is empty.
/// Made by the store, which checks the package's name. Lives on the main thread.
class BXRWatchFacePackage : public BXRWatchFaceBase,
                            public BXRAssetProgressListener,
                            public BXRPkgInstallationTransferProgressListener,
                            public BXEInstalledWatchFacesListener {
public:
    using Ref = std::shared_ptr<BXRWatchFacePackage>;
    using ProgressListener = std::function<void(BXRWatchFaceInstallationStatus status, double percentage)>;
    static NSURL URLForWatchFaceAsset(const NSURL& url);  // in the developers' store, where that is switched on

    explicit BXRWatchFacePackage(Dictionary manifest) : manifest_(std::move(manifest)) {}

    const Value& manifest() const { return manifest_; }
    std::string packageName() const { return text("package"); }
    std::string title() const { return text("label"); }
    std::string versionName() const { return text("version_name"); }
    int64_t versionNumber() const { return manifest_["version_code"].int64(); }
    std::string developerName() const { return text("developer"); }
    std::string developerEmail() const { return text("developer_email"); }
    NSURL developerWebsite() const { return NSURL::fromString(text("developer_url")); }
    NSURL developerPrivacyPolicy() const { return NSURL::fromString(text("developer_privacy_policy")); }
    std::string shortDescription() const { return text("shortdesc"); }
    std::string fullDescription() const { return text("desc"); }
    std::string recentChanges() const { return text("changes"); }
    Date lastUpdated() const { return Date::since1970(double(manifest_["updated"].int64()) / 1000); }
    uint64_t fileSize() const { return uint64_t(std::max<int64_t>(manifest_["size"].int64(), 0)); }
    std::string hostedBy() const { return text("host"); }
    std::set<std::string> requiredPermissions() const;
    std::set<std::string> getPermissionsRequiringUserConfirmation() const;
    NSURL bannerURL() const;
    std::vector<std::string> galleryURLs() const;
    NSURL previewImageURL() const override;

    void sendToWatch();
    void uninstallFromWatch();
    BXRWatchFaceInstallationStatus getInstallationStatus() const { return installationStatus_; }
    double transferProgress() const { return transferProgress_; }  // 0 to 100
    void setProgressListener(ProgressListener listener) { transferProgressListener_ = std::move(listener); }

    void onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) override;
    void installationProgressDidUpdate(const BXRPkgInstallationTransfer::Ref& transfer) override;
    void watchFaceIsInstalled(const BXRInstalledWatchFace::Ref& face) override;
    void watchFaceDidUninstall(const std::string& activity, const std::string& package) override;

private:
    void didMake() override;
    std::string text(const char* key) const;
    void follow(const BXRPkgInstallationTransfer::Ref& transfer);
    void notifyStatus(BXRWatchFaceInstallationStatus status, double progress);
    void notifyWhatTheWatchSays();
    void resetInstallationWatchdog();
    void installationWatchdogTimedOut();

    // The last real preview is kept in a file, so that the store is never grey twice.
    std::string preferenceKey() const { return "WATCHFACE_" + packageName(); }
    void keepPreview(const BXRWatchFacePreviewImage& preview) const;

    const Value manifest_;
    std::vector<BXRPkgInstallationTransfer::Ref> activeTransfers_;
    BXRWatchFaceInstallationStatus installationStatus_ = BXRWatchFaceInstallationStatusNotInstalled;
    double transferProgress_ = 0;
    bool watchHasNamedFace_ = false;  // since the package was last sent or removed
    ProgressListener transferProgressListener_;
    PendingCall installationWatchdogTimer_;  // while installing
};

}  // namespace dulm

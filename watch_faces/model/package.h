#pragma once
#include "platform/base/value.h"
#include "watch_faces/model/watch_face_base.h"
#include "watch_faces/transfer/installation_transfer.h"

namespace dulm {

/// A package in the store: what its manifest says, and its way to the watch. What the manifest lacks, or has of the wrong type, is empty.
/// Made by the store, which checks the package's name. Lives on the main thread.
class BXRWatchFacePackage : public BXRWatchFaceBase {
public:
    using Ref = std::shared_ptr<BXRWatchFacePackage>;
    static void keepPreviewsOnlyOf(const std::set<std::string>& packageNames);
    static NSURL URLForWatchFaceAsset(const NSURL& url);  // in the developers' store, where that is switched on

    explicit BXRWatchFacePackage(Dictionary manifest) : manifest_(std::move(manifest)) {}

    const Value& manifest() const { return manifest_; }
    void setManifest(const Value& manifest);  // of a newer version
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

    /// Its way to the watch, which goes on without this object.
    const BXRPkgInstallationTransfer::Ref& installation() const { return installation_; }
    void sendToWatch();
    void uninstallFromWatch() { installation_->uninstall(); }
    BXRWatchFaceInstallationStatus getInstallationStatus() const { return installation_->status(); }
    double transferProgress() const { return installation_->transferProgress(); }
    void setProgressListener(BXRPkgInstallationTransfer::ProgressListener listener) {
        installation_->setProgressListener(std::move(listener));
    }

private:
    void didMake() override;
    std::string text(const char* key) const;

    // The last real preview is kept in a file, so that the store is never grey twice.
    static constexpr const char* keptPreviewPrefix = "WATCHFACE_";
    std::string preferenceKey() const { return keptPreviewPrefix + packageName(); }
    void didFetchPreviewImage(const std::shared_ptr<UIImage>& image) override;

    Value manifest_;
    const BXRPkgInstallationTransfer::Ref installation_ = BXRPkgInstallationTransfer::transferOfPackage(packageName());
};

}  // namespace dulm

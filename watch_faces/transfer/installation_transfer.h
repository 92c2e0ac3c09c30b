#pragma once
#include <set>

#include "watch_link/data/asset_transport.h"

namespace dulm {

class BXRPkgInstallationTransfer;

///     Waiting → Queued → Transferring → Complete → Idle
///
/// Waiting leads straight to Complete when the bytes have gone to the watch before, and to Idle when they can't be sent.
enum BXRPkgTransferStatus : int64_t {
    BXRPkgTransferStatusIdle = 0,
    BXRPkgTransferStatusWaiting = 1,  // for the regulator
    BXRPkgTransferStatusQueued = 2,   // at the asset transport, with no progress yet
    BXRPkgTransferStatusTransferring = 3,
    BXRPkgTransferStatusComplete = 4,  // only while the listeners are told
};

class BXRPkgInstallationTransferProgressListener {
public:
    virtual ~BXRPkgInstallationTransferProgressListener() = default;
    virtual void installationProgressDidUpdate(const std::shared_ptr<BXRPkgInstallationTransfer>& transfer) = 0;
};

/// One package's way from the phone to the watch; there is one for each digest of bytes. The bytes wait in a file for their turn.
/// It lives as long as somebody holds it; a small file lets it be made anew, also after a restart. Lives on the main thread.
class BXRPkgInstallationTransfer : public NSObject, public BXRAssetProgressListener {
public:
    using Ref = std::shared_ptr<BXRPkgInstallationTransfer>;
    using Permissions = std::set<std::string>;

    /// Bytes that are waiting or on their way already aren't sent a second time.
    static Ref startInstallationTransferForPackage(const std::string& packageName, uint64_t versionNumber, const Data& data,
                                                   const Permissions& grantedPermissions);
    static Ref installationTransferForDigest(const std::string& digest);  // null when there never was one
    /// For who hears a report of progress: one that has to be made anew has missed it, and is told.
    static Ref installationTransferForDigest(const std::string& digest, double observedPercentage, bool complete);

    /// Sends nothing. With bytes it is a request: they give the digest and are cached, and the rest replaces what a living transfer held.
    /// Without, it is a record of the past, against which a living transfer is right. Null with neither digest nor bytes.
    static Ref newOrExistingInstanceWithDigest(const std::optional<std::string>& digest, const std::optional<Data>& preparedToSendData,
                                               const std::string& packageName, uint64_t versionNumber,
                                               const Permissions& grantedPermissions);

    static void onUnpairedFromOldDevice();  // deletes the files of all transfers
    static void deleteCachedAssets();       // only the bytes

    BXRPkgInstallationTransfer(std::string digest, std::string packageName, uint64_t versionNumber, Permissions permissions);

    const std::string& digest() const { return digest_; }
    const std::string& packageName() const { return packageName_; }
    uint64_t versionNumber() const { return versionNumber_; }
    const Permissions& hostGrantedPermissions() const { return hostGrantedPermissions_; }
    BXRPkgTransferStatus status() const { return status_; }
    double transferProgress() const { return transferProgress_; }  // 0 to 100

    void addListener(const std::shared_ptr<BXRPkgInstallationTransferProgressListener>& listener) { progressListeners_.add(listener); }
    void removeListener(const std::shared_ptr<BXRPkgInstallationTransferProgressListener>& listener) {
        progressListeners_.remove(listener);
    }

    void onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) override;

private:
    void didMake() override;
    void takeOverRequest(const std::string& packageName, uint64_t versionNumber, const Permissions& permissions);
    void compareWithRecord(const std::string& packageName, uint64_t versionNumber, const Permissions& permissions) const;
    void logWarningOfDuplicateRequestPermissionsChangeTo(const Permissions& permissions) const;
    bool isInQueue() const;
    void enqueueAtTransportLevel();
    Result<> storeItem(const Data& data) const;
    void updateProgress(double percentage, bool complete);
    void commitProgress(double percentage, BXRPkgTransferStatus status);

    void writeMetadataToFilesystem() const;
    void writeAssetToCache(const Data& data) const;
    std::optional<Data> loadAssetFromCache() const;
    void deleteAssetFromCache() const;

    const std::string digest_;
    std::string packageName_;
    uint64_t versionNumber_;
    Permissions hostGrantedPermissions_;
    Listeners<BXRPkgInstallationTransferProgressListener> progressListeners_;
    BXRPkgTransferStatus status_ = BXRPkgTransferStatusIdle;
    double transferProgress_ = 0;
};

}  // namespace dulm

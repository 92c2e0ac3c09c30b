#pragma once
#include <set>

#include "fetcher/session/session_fetcher.h"
#include "foundation/async/pending_call.h"
#include "platform/base/retry.h"

namespace dulm {

///     NotInstalled → Downloading → Preparing → Transferring → Installing → Installed → Uninstalling → NotInstalled
///
/// What fails leads back to what the watch says it has.
enum BXRWatchFaceInstallationStatus : int32_t {
    BXRWatchFaceInstallationStatusInstalled = 0,
    BXRWatchFaceInstallationStatusNotInstalled = 1,
    BXRWatchFaceInstallationStatusPreparing = 2,    // downloaded, and waiting for its turn
    BXRWatchFaceInstallationStatusDownloading = 3,  // from the store
    BXRWatchFaceInstallationStatusTransferring = 4,
    BXRWatchFaceInstallationStatusInstalling = 5,  // the watch has it
    BXRWatchFaceInstallationStatusUninstalling = 6,
};

/// A package's way onto the watch and off it, from the user's order to the watch's word: the one place that knows how far it has come. An
/// order belongs to the watch for which it was given, outlasts the end of the program, and can be called off at any time. There is one
/// such object for each package's name. Lives on the main thread.
class BXRPkgInstallationTransfer : public NSObject {
public:
    using Ref = std::shared_ptr<BXRPkgInstallationTransfer>;
    using Status = BXRWatchFaceInstallationStatus;
    using Permissions = std::set<std::string>;
    using ProgressListener = std::function<void(Status status, double percentage)>;

    static Ref transferOfPackage(const std::string& packageName);
    static void goOnAfterLaunch();          // with what was ordered before the program ended
    static void onUnpairedFromOldDevice();  // forgets what was ordered for it

    explicit BXRPkgInstallationTransfer(std::string packageName) : packageName_(std::move(packageName)) {}

    void install(const NSURL& file, uint64_t versionNumber, const Permissions& grantedPermissions);
    void uninstall();  // and calls off an installation, however far it has come

    const std::string& packageName() const { return packageName_; }
    Status status() const;
    double transferProgress() const;  // 0 to 100
    /// It goes on by itself when the watch is back.
    bool waitsForWatch() const;
    bool waitsForRoom() const { return waitsForRoom_; }  // on the phone's disk; the same
    bool outlastsProgram() const;                        // false while the disk doesn't know what was ordered
    /// How far the last order came, if it failed.
    std::optional<Status> failedIn() const { return failedIn_; }
    /// Also told when it begins or ceases to wait for the watch, or for room.
    void setProgressListener(ProgressListener listener) { progressListener_ = std::move(listener); }

private:
    struct All;
    struct Order {
        Status step;
        std::string watch;  // empty before the phone knows it: then it's the first that comes
        NSURL file = {};
        uint64_t versionNumber = 0;
        Permissions hostGrantedPermissions = {};
        std::string digest = {};    // of the bytes, once they are here
        int64_t formerStamp = 0;    // of an item that may have asked for the same bytes before
        bool isFromBefore = false;  // not just given
    };
    static Value valueFromOrder(const Order& order);
    static std::shared_ptr<Order> orderFromValue(const Value& value);

    void goOn();
    void download();
    void takeBytes(const Data& bytes);
    void waitForTurn();
    bool handOver();
    void bytesWent(const std::string& digest, double percentage, bool complete);
    void bytesArrived();
    void askWatchToUninstall();
    void watchNamesFace();
    void watchRemovedFace();
    void watchIsSilent();

    bool isInstalled() const;
    bool isWithWatch() const;  // which has been asked to install it
    bool isForPresentWatch() const;
    bool isItemStored() const;
    bool isInQueue() const;
    template <class F>
    auto whileOrdered(F function);
    void becomes(Status step, double progress = 0);
    void letGo();
    void end(std::optional<Status> failedIn = std::nullopt);
    void save() const;
    void tell() const;
    void setWaitsForRoom(bool waits);

    const std::string packageName_;
    std::shared_ptr<Order> order_;  // null when there is nothing to do
    double transferProgress_ = 0;
    bool waitsForRoom_ = false;
    std::optional<Status> failedIn_;
    ProgressListener progressListener_;
    std::shared_ptr<BVKSessionFetcher> fetcher_;
    Retry retry_{Retry::disk};
    PendingCall watchdog_;  // while it is the watch's turn
};

}  // namespace dulm

/*
 * Carries out the orders to install or uninstall a package on the watch, and keeps them in a file
 * so that they go on after a restart. There is one transfer per package name, and one shared
 * object holds them all and passes on what the link and the list of installed faces report. An
 * installation is downloaded, cached in a file, waits for its turn in the transport queue, is
 * handed to the data service, and ends when the watch names the face. Steps change through
 * `becomes`, which also saves, tells the listener and renews the watchdog. Callbacks are bound to
 * the order they were made for, so answers to a replaced order have no effect.
 */
#include "watch_faces/transfer/installation_transfer.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/kept_file.h"
#include "platform/url/url_error.h"
#include "watch_faces/hosted_files.h"
#include "watch_faces/library_files.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_faces/transfer/pkg_sender.h"
#include "watch_faces/transfer/queue_regulator.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

using Transfer = BXRPkgInstallationTransfer;

constexpr const char* cachedPackagePrefix = "pkg_asset_";
// Three minutes, counted anew from each change of step and each report of progress.
constexpr double installationPatience = 180;  // seconds

static BXRWearableService& link() { return BXRWearableService::sharedInstance(); }
static std::string presentWatch() { return BXRSettingsManager::sharedInstance().connectedDeviceUUID().value_or(""); }

// The bytes, which wait in a file for their turn

static std::string pathOfBytes(const std::string& digest) {
    // The name comes from the digest, so the saved order is enough to find the bytes after a
    // restart.
    return BXRFilePaths::filePaths().libraryPathWithName(cachedPackagePrefix + digest);
}

static void removeFile(const std::string& path) {
    auto& files = NSFileManager::defaultManager();
    // A missing file is normal: the bytes are removed once they are handed over, and the end of
    // the order tries it again.
    if (!files.exists(path)) return;
    if (const auto removed = files.remove(path); !removed) logError("Failed to delete cached asset %@", removed.error());
}

// All transfers, and what any of them may want to hear of

struct Transfer::All : NSObject, BXRAssetProgressListener, BXRConnectionListener, BXEInstalledWatchFacesListener {
    void didMake() override {
        BXRInstalledWatchFaces::sharedInstance().addListener(strong(this));  // made first, it knows the faces first
        file.read();
        // Listeners belong to one link's services, so they are added again for each link.
        link().attachToEveryLink(this, [this] {
            link().dataService()->addAssetProgressListener(strong(this));
            link().addConnectionListenerForMainQueue(strong(this));
        });
    }

    const Ref& ofPackage(const std::string& name) {
        // Nothing takes an entry out again, so a transfer and its listener stay when an order
        // ends, and the returned reference stays valid.
        Ref& transfer = byPackage[name];
        if (!transfer) transfer = make<Transfer>(name);
        return transfer;
    }
    void tellEach(const std::function<void(Transfer&)>& event) {
        // The loop runs over a copy, because an event can reach a listener whose code may ask for
        // further packages. Whether there is an order is checked only at each one's turn, since an
        // earlier event may have ended it.
        for (const auto& [name, transfer] : std::map(byPackage))
            if (transfer->order_) event(*transfer);
    }
    void goOn() {
        // This comes first because it ends the orders that belong to another watch; the files are
        // then compared with the orders that are left.
        tellEach([](Transfer& transfer) { transfer.goOn(); });
        removeStrayFiles();
    }
    void removeStrayFiles() {
        std::set<std::string> wanted;
        tellEach([&](Transfer& transfer) { wanted.insert(cachedPackagePrefix + transfer.order_->digest); });
        removeLibraryFiles(cachedPackagePrefix, wanted);
        removeLibraryFiles("pkg_transfer_");  // notes of former versions
    }

    void onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) override {
        // Every transfer with an order hears of each digest and picks out its own.
        tellEach([&](Transfer& transfer) { transfer.bytesWent(digest, percentage, complete); });
    }
    // Nothing in the order changes, but whether it waits for the watch does, so listeners have to
    // look again.
    void onPeerConnected() override { tellEach(&Transfer::tell); }
    void onPeerDisconnected() override { tellEach(&Transfer::tell); }
    void watchFaceIsInstalled(const BXRInstalledWatchFace::Ref& face) override { ofPackage(face->package())->watchNamesFace(); }
    void watchFaceDidUninstall(const std::string&, const std::string& package) override { ofPackage(package)->watchRemovedFace(); }

    // An order given before the file was read wins over the saved one for the same package.
    // Content that isn't a dictionary is refused.
    bool takeIn(const Value& saved) {
        const auto* orders = saved.getIf<Dictionary>();
        if (!orders) return false;
        for (const auto& [name, order] : *orders)
            if (const Ref& transfer = ofPackage(name); !transfer->order_) transfer->order_ = orderFromValue(order);
        return true;
    }
    // Only open orders are kept, so a failure is forgotten with the program. Without orders the
    // content is an empty value.
    Value content() const {
        Dictionary orders;
        for (const auto& [name, transfer] : byPackage)
            if (transfer->order_) orders[name] = valueFromOrder(*transfer->order_);
        return orders.empty() ? Value() : Value(orders);
    }

    std::map<std::string, Ref> byPackage;
    KeptFile file{
        *this,
        BXRFilePaths::filePaths().libraryPathWithName("pkg_transfers"),
        {.takeIn = [this](const Value& saved) { return takeIn(saved); }, .content = [this] { return content(); }, .queue = mainQueue()}};
};

Value Transfer::valueFromOrder(const Order& order) {
    return Dictionary{{"step", int64_t(order.step)},
                      {"watch", order.watch},
                      {"file", order.file.absoluteString()},
                      {"version", order.versionNumber},
                      {"permissions", Array(order.hostGrantedPermissions.begin(), order.hostGrantedPermissions.end())},
                      {"digest", order.digest},
                      {"formerStamp", order.formerStamp}};
}

// The mark `isFromBefore` makes a restored order patient: a download that fails for want of a
// connection is tried again instead of ending.
std::shared_ptr<Transfer::Order> Transfer::orderFromValue(const Value& value) {
    const auto permissions = textsIn(value["permissions"]);
    return std::make_shared<Order>(Order{.step = Status(value["step"].int64()),
                                         .watch = textIn(value["watch"]),
                                         .file = NSURL::fromString(textIn(value["file"])),
                                         .versionNumber = uint64_t(value["version"].int64()),
                                         .hostGrantedPermissions = {permissions.begin(), permissions.end()},
                                         .digest = textIn(value["digest"]),
                                         .formerStamp = value["formerStamp"].int64(),
                                         .isFromBefore = true});
}

Transfer::Ref Transfer::transferOfPackage(const std::string& packageName) { return shared<All>().ofPackage(packageName); }

void Transfer::goOnAfterLaunch() {
    auto& all = shared<All>();
    // Two things must be there before orders can go on: a link and the saved orders. The callback
    // holds `all` only weakly while the file is being read.
    link().attachToEveryLink(&all, [&all] { all.file.whenRead(weakly(&all, [&all] { all.goOn(); })); });
}

void Transfer::onUnpairedFromOldDevice() {
    auto& all = shared<All>();
    all.goOn();  // also with what the very same watch shall have, though it has begun anew
    for (const auto& [name, transfer] : std::map(all.byPackage)) transfer->tell();  // the faces have changed
}

// What is known

bool Transfer::isInstalled() const { return BXRInstalledWatchFaces::sharedInstance().hasFaceOfPackage(packageName_); }

/// Also while the phone doesn't know its watch: the order's turn comes only when there is one.
bool Transfer::isForPresentWatch() const {
    const std::string present = presentWatch();
    // An order given while no watch was known carries no name and fits whichever watch comes.
    return order_->watch.empty() || present.empty() || order_->watch == present;
}

bool Transfer::isItemStored() const {
    const auto ordered = BXRPkgSender::orderedForPackageName(packageName_);
    // The digest alone isn't enough, since the same package may have been sent before. So the
    // stamp must also differ from the one noted before this order was handed over. An order to
    // uninstall has no digest, and for it only the fingerprint is compared.
    return ordered.fingerprint == order_->digest && (order_->digest.empty() || ordered.forceInstallTimestamp != order_->formerStamp);
}

bool Transfer::isWithWatch() const {
    return order_ &&
           (order_->step == BXRWatchFaceInstallationStatusTransferring || order_->step == BXRWatchFaceInstallationStatusInstalling);
}

bool Transfer::isInQueue() const {
    const auto& transport = link().assetTransport();
    return transport && transport->hasOutstandingAssetTransferWithDigest(order_->digest);
}

// What is shown differs from the saved step in two cases. An uninstallation counts as done as soon
// as the face is gone, and a transfer that stands at 0 is still shown as preparing, because its
// bytes are only queued.
Transfer::Status Transfer::status() const {
    if (!order_) return isInstalled() ? BXRWatchFaceInstallationStatusInstalled : BXRWatchFaceInstallationStatusNotInstalled;
    if (order_->step == BXRWatchFaceInstallationStatusUninstalling && !isInstalled()) return BXRWatchFaceInstallationStatusNotInstalled;
    const bool isQueued = order_->step == BXRWatchFaceInstallationStatusTransferring && transferProgress_ == 0;
    return isQueued ? BXRWatchFaceInstallationStatusPreparing : order_->step;
}

double Transfer::transferProgress() const {
    // This starts from the shown status, not the step, so that the two agree: 0 while preparing,
    // the real value while transferring, 100 from installing on.
    const Status now = status();
    if (now == BXRWatchFaceInstallationStatusTransferring) return transferProgress_;
    return now == BXRWatchFaceInstallationStatusInstalling || now == BXRWatchFaceInstallationStatusInstalled ? 100 : 0;
}

// A download needs no watch, so it doesn't count as waiting for one.
bool Transfer::waitsForWatch() const {
    return order_ && order_->step != BXRWatchFaceInstallationStatusDownloading && status() != BXRWatchFaceInstallationStatusNotInstalled &&
           link().connectionState() != BXRConnectionStateConnected;
}

// How it changes

void Transfer::tell() const {
    // The copy keeps the listener alive while it runs, even if it replaces or clears itself.
    if (const ProgressListener listener = progressListener_) listener(status(), transferProgress());
}

void Transfer::setWaitsForRoom(bool waits) {
    if (std::exchange(waitsForRoom_, waits) != waits) tell();
}

bool Transfer::outlastsProgram() const { return shared<All>().file.save(); }

void Transfer::save() const { shared<All>().file.saveChange(); }

/// A callable for this order, and no other: what was called off may still be answered.
template <class F>
auto Transfer::whileOrdered(F function) {
    // The order is compared by identity. Holding the old one here also keeps its address from
    // being reused, so a new order can't be mistaken for it.
    return weakly(this, [this, order = order_, function = std::move(function)](const auto&... arguments) {
        if (order == order_) function(arguments...);
    });
}

// The order is changed before it is saved, and the listener is told last, so it sees the new state
// and may itself start something else.
void Transfer::becomes(Status step, double progress) {
    order_->step = step;
    transferProgress_ = progress;
    watchdog_.cancel();
    // Only steps in which the watch has to act are timed; a download or a wait in the queue may
    // take as long as it likes.
    if (isWithWatch() || step == BXRWatchFaceInstallationStatusUninstalling)
        watchdog_.schedule(installationPatience, whileOrdered([this] { watchIsSilent(); }));
    save();
    tell();
}

// Drops the order without saving or telling; callers do that through `end` or the next `becomes`.
// The digest is needed to remove the file, so the order goes last.
void Transfer::letGo() {
    if (const auto fetcher = std::exchange(fetcher_, nullptr)) fetcher->stopFetching();
    retry_.stop();
    watchdog_.cancel();
    waitsForRoom_ = false;
    if (order_ && !order_->digest.empty()) removeFile(pathOfBytes(order_->digest));
    order_ = nullptr;
}

// Without an argument, the order is done or no longer wanted, and an earlier failure is cleared as
// well.
void Transfer::end(std::optional<Status> failedIn) {
    letGo();
    failedIn_ = failedIn;
    save();
    tell();
}

// Takes an order up again at its saved step, after a launch, with a new link or after unpairing.
// It can run more than once for the same order, so each branch has to bear repetition.
void Transfer::goOn() {
    if (!isForPresentWatch()) return end();
    order_->isFromBefore = true;
    switch (order_->step) {
        case BXRWatchFaceInstallationStatusDownloading:
            // A download that is running or waiting to be retried isn't started a second time.
            return fetcher_ || retry_.isWaiting() ? void() : download();
        case BXRWatchFaceInstallationStatusPreparing:
            return waitForTurn();
        case BXRWatchFaceInstallationStatusUninstalling:
            return askWatchToUninstall();
        default:
            break;
    }
    // The order says that the bytes were handed over, but the data service doesn't hold this item.
    // That happens when the program was killed in between, so the order goes back to the queue.
    if (!isItemStored()) return waitForTurn();
    if (isInstalled()) return end();
    // The same step again, to save it and start a new wait for the watch.
    becomes(order_->step);
}

// Installing

void Transfer::install(const NSURL& file, uint64_t versionNumber, const Permissions& grantedPermissions) {
    // A second request while the first is on its way changes nothing, even if it names another
    // file or version. An uninstallation, or an order for another watch, is replaced instead.
    const bool isOnItsWay = order_ && order_->step != BXRWatchFaceInstallationStatusUninstalling && isForPresentWatch();
    if (isOnItsWay) return;
    letGo();
    failedIn_.reset();
    order_ = std::make_shared<Order>(Order{.step = BXRWatchFaceInstallationStatusDownloading,
                                           .watch = presentWatch(),
                                           .file = file,
                                           .versionNumber = versionNumber,
                                           .hostGrantedPermissions = grantedPermissions});
    download();
}

/// Whether the host has answered, or never will.
static bool isFinal(const NSError& error) {
    // This must come first, as a busy host does answer and would otherwise count as final below.
    if (BVKSessionFetcher::isRetryError(error)) return false;  // a host that is busy or being repaired
    const int64_t code = urlErrorCode(error);
    // Code 0 stands for an error that isn't one of the URL loading system's. Other codes, such as
    // a lost connection, may pass with time.
    return code == 0 || code == NSURLErrorBadServerResponse || code == NSURLErrorUnsupportedURL ||
           code == NSURLErrorDataLengthExceedsMaximum;
}

void Transfer::download() {
    becomes(BXRWatchFaceInstallationStatusDownloading);
    const auto take = [this](const Result<Data>& bytes) {
        // Cleared first, because `goOn` takes a fetcher that is set as a sign of a running
        // download.
        fetcher_ = nullptr;
        if (bytes) return takeBytes(*bytes);
        // Who has just asked for it sees that it fails, and may ask again. Of an older order nobody would notice.
        if (!order_->isFromBefore || isFinal(bytes.error())) return end(BXRWatchFaceInstallationStatusDownloading);
        retry_.later(mainQueue(), whileOrdered([this] { download(); }));
    };
    fetcher_ = BVKSessionFetcher::fetcherWithURL(order_->file);
    fetchHostedFile(fetcher_, whileOrdered(take));
}

void Transfer::takeBytes(const Data& bytes) {
    // The digest is saved only with the next step. A kill before that leaves the order
    // downloading, and it starts over.
    order_->digest = BXRUtil::computeDigest(bytes);
    const auto written = NSFileManager::defaultManager().write(bytes, pathOfBytes(order_->digest));
    setWaitsForRoom(!written);
    if (written) return waitForTurn();
    logError("Failed to write filesystem cache for asset with digest %@", order_->digest);
    // The bytes stay in memory and only the writing is repeated, so a full disk costs no second
    // download.
    retry_.later(mainQueue(), whileOrdered([this, bytes] { takeBytes(bytes); }));
}

void Transfer::waitForTurn() {
    becomes(BXRWatchFaceInstallationStatusPreparing);
    // The result tells the queue whether its turn was used. If the transfer is gone or the order
    // replaced, it is false.
    BXRPkgTransportQueueRegulator::enqueueCallbackForTransportQueueReady(
        weaklyOr(this, false, [this, order = order_] { return order == order_ && handOver(); }));
}

/// False when there is nothing to send.
bool Transfer::handOver() {
    // The same order may be queued twice, for instance when `goOn` runs again while it waits. The
    // first turn moves it on, and later ones are given back here.
    if (order_->step != BXRWatchFaceInstallationStatusPreparing) return false;
    const auto bytes = NSFileManager::defaultManager().read(pathOfBytes(order_->digest));
    if (!isForPresentWatch() || !bytes) {
        // If the cached file is gone, the bytes are fetched again; if the watch is another one,
        // the order ends. Either way the turn is given back.
        isForPresentWatch() ? download() : end();
        return false;
    }
    // Noted before sending, which may replace the stamp, and saved by the next line, so that
    // `isItemStored` can tell the new item from the old even after a restart.
    order_->formerStamp = BXRPkgSender::orderedForPackageName(packageName_).forceInstallTimestamp;
    becomes(BXRWatchFaceInstallationStatusTransferring);  // before the item is stored, or a kill in between would install it twice
    const std::vector permissions(order_->hostGrantedPermissions.begin(), order_->hostGrantedPermissions.end());
    const auto stored = make<BXRPkgSender>()->sendPkgWithPermissions(permissions, packageName_, *bytes, true);
    setWaitsForRoom(!stored);
    if (!stored) return true;  // that is done once there is room
    // The data service has the bytes now, so the cached copy is no longer needed. It is kept when
    // storing failed.
    removeFile(pathOfBytes(order_->digest));
    // The data service sends no bytes that it had before. The watch has those, or asks for them: then there will be progress.
    if (!isInQueue()) bytesArrived();
    return true;
}

void Transfer::bytesWent(const std::string& digest, double percentage, bool complete) {
    if (!isWithWatch() || digest != order_->digest) return;
    // Bytes that move must have been stored, so there was room.
    waitsForRoom_ = false;
    if (complete) return bytesArrived();
    // A late report, after the bytes have left the queue, must not take the order back from
    // installing to transferring.
    if (isInQueue()) becomes(BXRWatchFaceInstallationStatusTransferring, percentage);
}

/// A watch that has the face already doesn't name it again.
void Transfer::bytesArrived() { isInstalled() ? end() : becomes(BXRWatchFaceInstallationStatusInstalling); }

// The face's name is the proof that ends an installation, even if no report of completed bytes
// came before it.
void Transfer::watchNamesFace() { isWithWatch() ? end() : tell(); }

void Transfer::watchIsSilent() {
    // Silence is a failure only if the watch is connected, nothing is left in the queue and the
    // item is stored. Otherwise the watch couldn't have acted yet, and another three minutes begin
    // with the progress unchanged.
    const bool isItsTurn = link().connectionState() == BXRConnectionStateConnected && !isInQueue() && isItemStored();
    isItsTurn ? end(order_->step) : becomes(order_->step, transferProgress_);
}

// Uninstalling

void Transfer::uninstall() {
    // Asked before `letGo`, which drops the order that this depends on. A package that was still
    // being downloaded or queued is simply called off, without asking the watch.
    const bool watchMayHaveIt = isInstalled() || isWithWatch();
    letGo();
    if (!watchMayHaveIt) return end();
    failedIn_.reset();
    order_ = std::make_shared<Order>(Order{.step = BXRWatchFaceInstallationStatusUninstalling, .watch = presentWatch()});
    askWatchToUninstall();
}

void Transfer::askWatchToUninstall() {
    becomes(BXRWatchFaceInstallationStatusUninstalling);
    // If the request couldn't be stored, the order stays open and is shown as waiting for room.
    // `goOn` asks again, which also covers a restart.
    setWaitsForRoom(!make<BXRPkgSender>()->uninstallPkg(packageName_));
}

void Transfer::watchRemovedFace() {
    // One removed face isn't enough while the watch still has another of the same package.
    const bool isDone = order_ && order_->step == BXRWatchFaceInstallationStatusUninstalling && !isInstalled();
    isDone ? end() : tell();
}

}  // namespace dulm
